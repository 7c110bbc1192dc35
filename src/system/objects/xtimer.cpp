/*
 * Runs guest timers on host timers, with an optional guest routine that is delivered as an APC to
 * the thread that set the timer. Initialize chooses the kind of timer and must come first. The
 * mutex keeps the host timer and setting_ in step when threads set and cancel it at once.
 */
#include <qel/chrono/clock.h>
#include <qel/status.h>
#include <qel/system/guest_records.h>
#include <qel/system/xthread.h>
#include <qel/system/xtimer.h>
#include <qel/thread/wait.h>

#include <algorithm>
#include <chrono>
#include <limits>
#include <memory>
#include <utility>

#include "system/objects/signal_state_change.h"

namespace qel::system {

using chrono::Clock;

XTimer::XTimer(KernelState* kernel_state, FirstHandle first_handle)
    : XObject(kernel_state, kObjectType, first_handle) {}

XTimer::~XTimer() = default;

void XTimer::Initialize(bool synchronization) {
  dispatcher_type_ = synchronization ? kSynchronizationTimer : kNotificationTimer;
  timer_ = synchronization ? thread::Timer::CreateSynchronizationTimer()
                           : thread::Timer::CreateManualResetTimer();
}

X_STATUS XTimer::SetTimer(i64 due_time, u32 period_ms, u32 routine, u32 routine_argument) {
  thread::Timer::Callback callback;
  std::shared_ptr<const char> setting;
  if (routine != 0) {
    // Only the lifetime of this object matters, not its value. The callback holds it weakly, so it
    // expires once Cancel or a later SetTimer replaces setting_, and a call still queued can be
    // recognised as outdated.
    setting = std::make_shared<const char>();
    // Runs in an alertable wait of the calling thread, which then delivers the call.
    callback = [routine, routine_argument, setting = std::weak_ptr<const void>(setting)] {
      const u64 now = Clock::QueryGuestSystemTime();
      if (XThread* const thread = XThread::GetCurrentThread()) {
        thread->EnqueueTimerApc(routine, routine_argument, u32(now), u32(now >> 32), setting);
      }
    };
  }
  const std::chrono::milliseconds period(Clock::ScaleGuestDurationMillis(period_ms));
  // Declared before the lock, so it is destroyed after the mutex has been released.
  const SignalStateChange change(*this);
  const std::lock_guard lock(setting_mutex_);
  bool set;
  // A negative time counts from now in units of 100 ns: with unscaled time, -10,000,000 means one
  // second. Other values are absolute file times on the guest's clock.
  if (due_time < 0) {
    // The lowest value means "never" and cannot be negated.
    constexpr i64 kNever = std::numeric_limits<i64>::min() + 1;
    const i64 scaled = Clock::ScaleGuestDurationFileTime(due_time);
    const chrono::HundredNanoseconds delay(-std::max(scaled, kNever));
    set = timer_->SetRepeatingAfter(delay, period, std::move(callback));
  } else {
    const auto due = chrono::to_host(chrono::GuestNtClock::from_file_time(u64(due_time)));
    set = timer_->SetRepeatingAt(due, period, std::move(callback));
  }
  if (!set) return status::kInvalidParameter;
  // Replaced only once the host timer has accepted the new setting, which makes calls of the
  // previous one expire.
  setting_ = std::move(setting);
  return status::kSuccess;
}

X_STATUS XTimer::Cancel() {
  const SignalStateChange change(*this);
  const std::lock_guard lock(setting_mutex_);
  timer_->Cancel();
  setting_.reset();
  return status::kSuccess;
}

thread::WaitHandle* XTimer::GetWaitHandle() { return timer_.get(); }

}  // namespace qel::system
