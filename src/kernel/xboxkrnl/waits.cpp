#include <qel/chrono/clock.h>
#include <qel/ppc/export.h>
#include <qel/status.h>
#include <qel/system/xthread.h>

#include <algorithm>
#include <array>
#include <span>
#include <utility>

#include "kernel/xboxkrnl/calls.h"
#include "kernel/xboxkrnl/guest_types.h"

// Waits and delays. Each may end its thread without unwinding, so none keeps a reference on the
// stack during the wait.

namespace qel::kernel::xboxkrnl {
namespace {

using system::object_ref;
using system::XObject;
using system::XThread;

constexpr u32 kMaximumCount = 64;

// A time-out as the kernel's objects take it.
class Timeout {
 public:
  explicit Timeout(MappedPtr<be_u64> time) : value_(time ? u64{*time} : 0), given_(time) {}
  const u64* get() const { return given_ ? &value_ : nullptr; }

 private:
  const u64 value_;
  const bool given_;
};

// An alertable wait is where a thread runs the calls that are queued for it: what is there already
// before the wait, and what ends the wait after it. The wake-up for an APC can outlive its
// delivery, so a wait that delivered nothing continues with the remaining time. The wake-up at the
// end of a title never gets here: the wait itself ends the thread.
template <typename Wait>
X_STATUS DeliverAround(u32 alertable, const u64* timeout, Wait wait) {
  XThread* const thread = XThread::GetCurrentThread();
  if (!alertable || !thread) return wait(timeout);
  if (thread->DeliverAPCs()) {
    // That ends the wait, unless an object is signalled already.
    constexpr u64 kNow = 0;
    const X_STATUS result = wait(&kNow);
    return result == status::kTimeout ? status::kUserApc : result;
  }
  const u64 start = chrono::Clock::QueryGuestSystemTime();
  u64 remaining = timeout ? *timeout : 0;
  while (true) {
    const X_STATUS result = wait(timeout ? &remaining : nullptr);
    if (result != status::kUserApc || thread->DeliverAPCs()) return result;
    if (timeout && static_cast<i64>(*timeout) < 0) {
      // A relative time-out is negative. Once the sum is not, it counts as expired.
      remaining = *timeout + (std::max(chrono::Clock::QueryGuestSystemTime(), start) - start);
    }
  }
}

// `look_up(i)` returns the i-th object, or null.
template <typename LookUp>
X_STATUS WaitForObjects(u32 count, LookUp look_up, u32 wait_type, u32 wait_reason, u32 wait_mode,
                        u32 alertable, const u64* timeout) {
  if (count == 0 || count > kMaximumCount) return status::kInvalidParameter;
  return DeliverAround(alertable, timeout, [&](const u64* remaining) {
    std::array<object_ref<XObject>, kMaximumCount> objects;
    for (u32 i = 0; i < count; ++i) {
      objects[i] = look_up(i);
      if (!objects[i]) return status::kInvalidParameter;
    }
    return XObject::WaitMultiple(std::span(objects).first(count), wait_type, wait_reason, wait_mode,
                                 alertable, remaining);
  });
}

}  // namespace

X_STATUS KeDelayExecutionThread_entry(u32 processor_mode, u32 alertable,
                                      MappedPtr<be_u64> interval) {
  const u64 time = *interval;
  // Like a wait for an object that is never signalled, but its time-out is a success.
  const X_STATUS result = DeliverAround(alertable, &time, [&](const u64* remaining) {
    const X_STATUS end =
        XThread::GetCurrentThread()->Delay(processor_mode, alertable, static_cast<i64>(*remaining));
    return end == status::kSuccess ? status::kTimeout : end;
  });
  return result == status::kTimeout ? status::kSuccess : result;
}
QEL_EXPORT(KeDelayExecutionThread)

X_STATUS KeWaitForSingleObject_entry(MappedPtr<void> record, u32 wait_reason, u32 processor_mode,
                                     u32 alertable, MappedPtr<be_u64> timeout) {
  return DeliverAround(alertable, Timeout(timeout).get(), [&](const u64* remaining) {
    auto object = XObject::GetNativeObject(system::kernel_state(), record.host_address());
    if (!object) return status::kInvalidParameter;
    return XObject::WaitFor(std::move(object), wait_reason, processor_mode, alertable, remaining);
  });
}
QEL_EXPORT(KeWaitForSingleObject)

X_STATUS NtWaitForSingleObjectEx_entry(u32 handle, u32 wait_mode, u32 alertable,
                                       MappedPtr<be_u64> timeout) {
  return DeliverAround(alertable, Timeout(timeout).get(), [&](const u64* remaining) {
    auto object = system::kernel_state()->object_table()->LookupObject(handle);
    if (!object) return status::kInvalidHandle;
    return XObject::WaitFor(std::move(object), 0, wait_mode, alertable, remaining);
  });
}
QEL_EXPORT(NtWaitForSingleObjectEx)

// The wait blocks of the last argument are the guest kernel's memory for the wait.
X_STATUS KeWaitForMultipleObjects_entry(u32 count, MappedPtr<be_u32> records, u32 wait_type,
                                        u32 wait_reason, u32 processor_mode, u32 alertable,
                                        MappedPtr<be_u64> timeout, u32 wait_blocks) {
  const auto look_up = [&](u32 i) {
    return XObject::GetNativeObject(system::kernel_state(),
                                    FromGuest<void>(records.host_address()[i]));
  };
  return WaitForObjects(count, look_up, wait_type, wait_reason, processor_mode, alertable,
                        Timeout(timeout).get());
}
QEL_EXPORT(KeWaitForMultipleObjects)

X_STATUS plNtWaitForMultipleObjectsEx(u32 count, const be_u32* handles, u32 wait_type,
                                      u32 wait_mode, u32 alertable, const u64* timeout) {
  const auto look_up = [&](u32 i) {
    return system::kernel_state()->object_table()->LookupObject(handles[i]);
  };
  return WaitForObjects(count, look_up, wait_type, 0, wait_mode, alertable, timeout);
}

X_STATUS NtWaitForMultipleObjectsEx_entry(u32 count, MappedPtr<be_u32> handles, u32 wait_type,
                                          u32 wait_mode, u32 alertable, MappedPtr<be_u64> timeout) {
  return plNtWaitForMultipleObjectsEx(count, handles.host_address(), wait_type, wait_mode,
                                      alertable, Timeout(timeout).get());
}
QEL_EXPORT(NtWaitForMultipleObjectsEx)

X_STATUS NtSignalAndWaitForSingleObjectEx_entry(u32 signal_handle, u32 wait_handle, u32 wait_mode,
                                                u32 alertable, MappedPtr<be_u64> timeout) {
  bool signalled = false;
  return DeliverAround(alertable, Timeout(timeout).get(), [&](const u64* remaining) {
    system::util::ObjectTable* const table = system::kernel_state()->object_table();
    auto wait_object = table->LookupObject(wait_handle);
    if (!wait_object) return status::kInvalidHandle;
    if (std::exchange(signalled, true)) {
      return XObject::WaitFor(std::move(wait_object), 0, wait_mode, alertable, remaining);
    }
    auto signal_object = table->LookupObject(signal_handle);
    if (!signal_object) return status::kInvalidHandle;
    return XObject::SignalAndWait(std::move(signal_object), std::move(wait_object), 0, wait_mode,
                                  alertable, remaining);
  });
}
QEL_EXPORT(NtSignalAndWaitForSingleObjectEx)

}  // namespace qel::kernel::xboxkrnl
