#pragma once

#include <qel/memory/byte_order.h>
#include <qel/types.h>

// Kernel calls that the console's other modules make themselves. They stand behind the exports of
// the same names.
namespace qel::kernel::xboxkrnl {

// The code that programs know a status by; 0 stays 0.
u32 plRtlNtStatusToDosError(X_STATUS status);

// Both give 0xC0000008 when the handle is none of an event. The previous state may be null.
X_STATUS plNtSetEvent(u32 handle, be_u32* previous_state);
X_STATUS plNtClearEvent(u32 handle);

// Waits for all objects when `wait_type` is 0, else for one of them. The time-out counts 100 ns,
// negative from now on; null waits without end. On success the status tells which object it was.
X_STATUS plNtWaitForMultipleObjectsEx(u32 count, const be_u32* handles, u32 wait_type,
                                      u32 wait_mode, u32 alertable, const u64* timeout);

}  // namespace qel::kernel::xboxkrnl
