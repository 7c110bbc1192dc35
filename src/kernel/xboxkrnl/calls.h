#pragma once

#include <qel/memory/byte_order.h>
#include <qel/types.h>

// Kernel calls for the console's other modules. The exports of the same names use them too.
namespace qel::kernel::xboxkrnl {

// The Win32 error code of a status; 0 stays 0.
u32 plRtlNtStatusToDosError(X_STATUS status);

// Both return 0xC0000008 when the handle does not refer to an event. The previous state may be
// null.
X_STATUS plNtSetEvent(u32 handle, be_u32* previous_state);
X_STATUS plNtClearEvent(u32 handle);

// Waits for all objects when `wait_type` is 0, else for any of them. The timeout is in units of 100
// ns, negative for a relative time; null waits indefinitely. On success the status contains the
// object's index.
X_STATUS plNtWaitForMultipleObjectsEx(u32 count, const be_u32* handles, u32 wait_type,
                                      u32 wait_mode, u32 alertable, const u64* timeout);

}  // namespace qel::kernel::xboxkrnl
