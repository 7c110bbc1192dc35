#include <qel/logging.h>
#include <qel/ppc/export.h>
#include <qel/system/xam/app_manager.h>
#include <qel/system/xevent.h>
#include <qel/system/xthread.h>

#include <atomic>
#include <utility>

#include "kernel/guest_access.h"
#include "kernel/xam/results.h"
#include "kernel/xboxkrnl/calls.h"

// Messages to the system apps, and the results of overlapped requests.

namespace qel::kernel::xam {
namespace {

using system::XEvent;
using system::XObject;
using system::XThread;

system::xam::AppManager& Apps() { return *system::kernel_state()->app_manager(); }

// The dispatch thread may be completing the record; it stores the result last.
X_RESULT LoadResult(OverlappedPtr overlapped) {
  return byte_swap(
      std::atomic_ref(reinterpret_cast<u32&>(overlapped->result)).load(std::memory_order_acquire));
}

X_RESULT GetResult(OverlappedPtr overlapped, bool may_wait) {
  if (const X_RESULT result = LoadResult(overlapped); result != error::kIoPending) return result;
  if (!may_wait) return error::kIoIncomplete;
  auto event = LookupObject<XEvent>(overlapped->event);
  if (!event) event = system::kernel_state()->FindDeferredCall(overlapped);
  if (event) {
    const X_STATUS wait = XObject::WaitFor(std::move(event));
    return status::Failed(wait) ? xboxkrnl::plRtlNtStatusToDosError(wait) : LoadResult(overlapped);
  }
  // The runtime may have finished with it just now.
  if (const X_RESULT result = LoadResult(overlapped); result != error::kIoPending) return result;
  return overlapped->event == 0 ? error::kIoIncomplete : error::kInvalidHandle;
}

}  // namespace

X_HRESULT XMsgInProcessCall_entry(u32 app_id, u32 message, u32 param1, u32 param2) {
  const X_HRESULT result = Apps().DispatchMessageSync(app_id, message, param1, param2);
  if (!Apps().HasApp(app_id)) {
    QEL_LOG_ERROR(log::krnl, "XMsgInProcessCall: app {:08X} undefined", app_id);
  }
  return result;
}
QEL_EXPORT(XMsgInProcessCall)

X_HRESULT XMsgSystemProcessCall_entry(u32 app_id, u32 message, u32 param1, u32 param2) {
  const X_HRESULT result = Apps().DispatchMessageAsync(app_id, message, param1, param2);
  if (!Apps().HasApp(app_id)) {
    QEL_LOG_ERROR(log::krnl, "XMsgSystemProcessCall: app {:08X} undefined", app_id);
  }
  return result;
}
QEL_EXPORT(XMsgSystemProcessCall)

u32 XMsgStartIORequest_entry(u32 app_id, u32 message, OverlappedPtr overlapped, u32 buffer_ptr,
                             u32 buffer_length) {
  u32 result = Apps().DispatchMessageAsync(app_id, message, buffer_ptr, buffer_length);
  if (result == hresult::kNotFound) {
    if (!Apps().HasApp(app_id)) {
      QEL_LOG_ERROR(log::krnl, "XMsgStartIORequestEx: app {:08X} undefined", app_id);
    }
    XThread::SetLastError(error::kNotFound);
    result = kInvalidArgument;
  }
  result = Complete(overlapped, result);
  if (result == error::kSuccess || result == error::kIoPending) XThread::SetLastError(0);
  return result;
}
QEL_EXPORT(XMsgStartIORequest)

// Its sixth argument is ignored.
constexpr auto& XMsgStartIORequestEx_entry = XMsgStartIORequest_entry;
QEL_EXPORT(XMsgStartIORequestEx)

// Nothing can be cancelled. The title may free the record afterwards, and what the request writes
// to, so this returns once the runtime has finished with it. A request that is over may have an
// auto-reset event that somebody has waited for already.
X_RESULT XMsgCancelIORequest_entry(OverlappedPtr overlapped, u32 wait) {
  if (!overlapped || !wait) return error::kSuccess;
  X_STATUS result = status::kUserApc;
  while (result == status::kUserApc) {
    auto event = system::kernel_state()->FindDeferredCall(overlapped);
    if (!event && LoadResult(overlapped) == error::kIoPending) {
      event = LookupObject<XEvent>(overlapped->event);
    }
    if (!event) break;
    result = XObject::WaitFor(std::move(event), 0, 0, /*alertable=*/true, nullptr);
  }
  return error::kSuccess;
}
QEL_EXPORT(XMsgCancelIORequest)

X_RESULT XMsgCompleteIORequest_entry(OverlappedPtr overlapped, u32 result, u32 extended_error,
                                     u32 length) {
  if (!overlapped) return error::kInvalidParameter;
  system::kernel_state()->CompleteOverlappedImmediateEx(overlapped, result, extended_error, length);
  return error::kSuccess;
}
QEL_EXPORT(XMsgCompleteIORequest)

// A request that only the title completes can be waited for only by its event.
X_RESULT XamGetOverlappedResult_entry(OverlappedPtr overlapped, MappedPtr<be_u32> length_out,
                                      u32 wait) {
  if (!overlapped) return error::kInvalidParameter;
  const X_RESULT result = GetResult(overlapped, wait != 0);
  // Error numbers come with a length; statuses and HRESULTs do not.
  if (!status::Failed(result)) StoreResult(length_out, overlapped->length);
  return result;
}
QEL_EXPORT(XamGetOverlappedResult)

}  // namespace qel::kernel::xam
