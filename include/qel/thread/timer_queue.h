#pragma once

#include <qel/types.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <thread>

namespace qel::thread {

class TimerQueue;

// One callback of the timer queue. The queue owns it for as long as it can still run; everybody
// else holds a weak pointer.
class TimerQueueWaitItem {
 public:
  using Clock = std::chrono::steady_clock;
  using Callback = std::function<void(void*)>;

  TimerQueueWaitItem(TimerQueue* parent, Callback callback, void* userdata, Clock::time_point due,
                     std::chrono::nanoseconds interval)
      : callback_(std::move(callback)),
        userdata_(userdata),
        parent_(parent),
        due_(due),
        interval_(interval) {}

  // When this returns, the callback is not running and never runs again. Called from inside the
  // callback, it returns at once and the current call is the last.
  void Disarm();

 private:
  friend class TimerQueue;

  enum class State : u8 { kIdle, kInCallback, kInLastCallback, kDisarmed };

  const Callback callback_;
  void* const userdata_;
  TimerQueue* const parent_;
  Clock::time_point due_;                    // the dispatch thread's, once queued
  const std::chrono::nanoseconds interval_;  // 0: once
  std::atomic<State> state_{State::kIdle};
};

// Run the callback at `due`, and then every `interval`, on the process's timer thread: one callback
// at a time, so keep them short. A callback may queue and disarm items.
std::weak_ptr<TimerQueueWaitItem> QueueTimerOnce(std::function<void(void*)> callback,
                                                 void* userdata,
                                                 std::chrono::steady_clock::time_point due);
std::weak_ptr<TimerQueueWaitItem> QueueTimerRecurring(std::function<void(void*)> callback,
                                                      void* userdata,
                                                      std::chrono::steady_clock::time_point due,
                                                      std::chrono::nanoseconds interval);

// Runs a callback at once and then every period, until it is destroyed.
class HighResolutionTimer {
 public:
  static std::unique_ptr<HighResolutionTimer> CreateRepeating(std::chrono::milliseconds period,
                                                              std::function<void()> callback);
  ~HighResolutionTimer();

 private:
  explicit HighResolutionTimer(std::weak_ptr<TimerQueueWaitItem> item) : item_(std::move(item)) {}

  const std::weak_ptr<TimerQueueWaitItem> item_;
};

}  // namespace qel::thread
