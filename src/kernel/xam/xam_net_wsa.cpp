/*
 * Maps a title's socket start-up, last-error and event calls onto kernel objects and the calling
 * thread. Start-up only fills in a description record, and clean-up has nothing to undo. Socket
 * events are ordinary kernel events in the object table, so closing, setting, resetting and
 * waiting all work on plain handles. Failures of those calls pass through one helper that leaves a
 * translated code in the thread's last error, where the title then reads it.
 */
#include <qel/ppc/export.h>
#include <qel/status.h>
#include <qel/system/xevent.h>
#include <qel/system/xthread.h>

#include <algorithm>

#include "kernel/guest_access.h"
#include "kernel/xam/guest_text.h"
#include "kernel/xboxkrnl/calls.h"

// The socket library's start-up, last error and events.

namespace qel::kernel::xam {
namespace {

using system::XThread;

struct X_WSADATA {
  be_u16 version;
  be_u16 highest_version;
  char description[257];
  char system_status[129];
  be_u16 max_sockets;
  be_u16 max_datagram_size;
};
// The guest reads this record by offset: 2 + 2 + 257 + 129 = 390 is even, so the last two fields
// need no padding and end at 394.
static_assert(sizeof(X_WSADATA) == 394);

// Sets the last error only on failure, so a successful call leaves an earlier error in place.
bool Succeeded(X_STATUS result) {
  if (status::Failed(result)) XThread::SetLastError(xboxkrnl::plRtlNtStatusToDosError(result));
  return !status::Failed(result);
}

}  // namespace

X_RESULT NetDll_WSAStartup_entry(u32, u16 requested_version, X_WSADATA* data) {
  // Swapping the bytes puts the major version on top, so that min compares it first. A request for
  // 2.1 arrives as 0x0102, becomes 0x0201, is below 0x0202 and goes back as 0x0102.
  constexpr u16 kHighestVersion = 0x0202;
  if (!data) return error::kSuccess;
  // The major version is in the low byte.
  data->version = byte_swap(std::min(byte_swap(requested_version), byte_swap(kHighestVersion)));
  data->highest_version = kHighestVersion;
  WriteText(data->description, sizeof(data->description), "Qelvane sockets");
  WriteText(data->system_status, sizeof(data->system_status), "Running");
  data->max_sockets = 0x7FFF;
  // The largest UDP payload over IPv4: 65535 less 20 bytes of IP header and 8 of UDP header.
  data->max_datagram_size = 65507;
  return error::kSuccess;
}
QEL_EXPORT(NetDll_WSAStartup)

X_RESULT NetDll_WSACleanup_entry() { return error::kSuccess; }
QEL_EXPORT(NetDll_WSACleanup)

u32 NetDll_WSAGetLastError_entry() { return XThread::GetLastError(); }
QEL_EXPORT(NetDll_WSAGetLastError)

void NetDll_WSASetLastError_entry(u32 error) { XThread::SetLastError(error); }
QEL_EXPORT(NetDll_WSASetLastError)

u32 NetDll_WSACreateEvent_entry() {
  using system::XEvent;
  system::KernelState* const kernel = system::kernel_state();
  const auto event = system::make_object<XEvent>(kernel, XEvent::FirstHandle::kLater);
  // With manual reset the event stays signalled after a wait, until the title resets it.
  event->Initialize(/*manual_reset=*/true, /*initial_state=*/false);
  u32 handle;
  kernel->object_table()->AddHandle(event.get(), &handle);
  return handle;
}
QEL_EXPORT(NetDll_WSACreateEvent)

bool NetDll_WSACloseEvent_entry(u32 handle) {
  return Succeeded(system::kernel_state()->object_table()->ReleaseHandle(handle));
}
QEL_EXPORT(NetDll_WSACloseEvent)

bool NetDll_WSAResetEvent_entry(u32 handle) { return Succeeded(xboxkrnl::plNtClearEvent(handle)); }
QEL_EXPORT(NetDll_WSAResetEvent)

bool NetDll_WSASetEvent_entry(u32 handle) {
  return Succeeded(xboxkrnl::plNtSetEvent(handle, nullptr));
}
QEL_EXPORT(NetDll_WSASetEvent)

// Returns 0 for every wait that does not fail, whichever event or time-out ended it.
i32 NetDll_WSAWaitForMultipleEvents_entry(u32 count, const be_u32* handles, u32 wait_all,
                                          u32 timeout_ms, u32 alertable) {
  constexpr u32 kMaxEvents = 64;
  constexpr u32 kInfinite = 0xFFFFFFFF;
  constexpr u32 kWaitAll = 0, kWaitAny = 1, kUserMode = 1;
  constexpr u64 kTicksPerMillisecond = 10'000;
  if (count > kMaxEvents || !handles) {
    XThread::SetLastError(error::kInvalidParameter);
    return -1;
  }
  // The kernel counts in units of 100 ns, and a negative value means relative to now: 5 ms becomes
  // -50,000, held here in two's complement.
  const u64 relative_timeout = -(timeout_ms * kTicksPerMillisecond);
  // The kernel's wait type is the reverse of the title's flag, with 0 for all, and a null timeout
  // waits forever.
  const X_STATUS result = xboxkrnl::plNtWaitForMultipleObjectsEx(
      count, handles, wait_all ? kWaitAll : kWaitAny, kUserMode, alertable,
      timeout_ms == kInfinite ? nullptr : &relative_timeout);
  return Succeeded(result) ? 0 : -1;
}
QEL_EXPORT(NetDll_WSAWaitForMultipleEvents)

}  // namespace qel::kernel::xam
