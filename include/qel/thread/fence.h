#pragma once

#include <qel/types.h>

#include <chrono>
#include <condition_variable>
#include <mutex>

namespace qel::thread {

// Blocks threads until another one signals. A signal releases all waiting threads, or without any
// the next one that waits; then the fence is reset.
class Fence {
 public:
  void Signal() {
    std::lock_guard lock(mutex_);
    signalled_ = true;
    condition_.notify_all();
  }

  void Wait() {
    std::unique_lock lock(mutex_);
    ++waiters_;
    condition_.wait(lock, [this] { return signalled_; });
    EndWait();
  }

  // Returns false if nobody signals within the limit.
  bool WaitFor(std::chrono::milliseconds limit) {
    std::unique_lock lock(mutex_);
    ++waiters_;
    const bool is_released = condition_.wait_for(lock, limit, [this] { return signalled_; });
    EndWait();
    return is_released;
  }

 private:
  // The last thread released resets it, so that all threads that waited for this signal are
  // released.
  void EndWait() {
    if (--waiters_ == 0) signalled_ = false;
  }

  std::mutex mutex_;
  std::condition_variable condition_;
  bool signalled_ = false;  // guarded by mutex_
  u32 waiters_ = 0;         // guarded by mutex_
};

}  // namespace qel::thread
