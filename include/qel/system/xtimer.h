#pragma once

#include <qel/system/xobject.h>

#include <memory>
#include <mutex>

namespace qel::thread {
class Timer;
}

namespace qel::system {

// A timer of the guest. When it expires it is signalled, and its routine is queued as an APC to the
// thread that set it. The timer's guest record is updated only by the next kernel call on the
// timer.
class XTimer : public XObject {
 public:
  static constexpr Type kObjectType = Type::kTimer;

  explicit XTimer(KernelState* kernel_state, FirstHandle first_handle = FirstHandle::kNow);
  ~XTimer() override;

  // Signalled until it is set again, or (`synchronization`) for one waiting thread.
  void Initialize(bool synchronization);

  // `due_time` is in units of 100 ns of the guest's clock: negative for a relative time, else a
  // system time. With a period of 0 it expires once. The routine receives its argument and the two
  // halves of the time.
  X_STATUS SetTimer(i64 due_time, u32 period_ms, u32 routine, u32 routine_argument);
  X_STATUS Cancel();

  void WaitCallback() override { PublishSignalState(); }
  thread::WaitHandle* GetWaitHandle() override;

 private:
  std::unique_ptr<thread::Timer> timer_;
  // Replaced when the timer is set, and gone when it is cancelled or closed. The calls that are
  // queued by then are not delivered any more.
  std::shared_ptr<const char> setting_;
  std::mutex setting_mutex_;  // held while `timer_` and `setting_` are changed together
};

}  // namespace qel::system
