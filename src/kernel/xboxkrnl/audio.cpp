#include <qel/ppc/export.h>
#include <qel/status.h>

namespace qel::kernel::xboxkrnl {

// There is no decoder that could give one out. The title must not go on with a context that it does
// not have.
QEL_EXPORT_STUB_RESULT(XMACreateContext, status::kNoMemory)

}  // namespace qel::kernel::xboxkrnl
