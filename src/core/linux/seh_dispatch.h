#pragma once

#include <qel/platform/exception_handler.h>

namespace qel::platform {

// For a fault in guest code that no other handler has handled. If the thread is inside a SEH_TRY,
// records the fault, makes the thread resume in that scope and returns true.
bool DispatchToSehScope(arch::Exception& exception);

}  // namespace qel::platform
