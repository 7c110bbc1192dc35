#pragma once

#include <qel/types.h>

#include <condition_variable>
#include <mutex>

namespace qel::thread {

// Lets one thread wait until another has done something. A signal lets everybody through who waits,
// or, when nobody does, the next one who comes; after that the fence is closed again.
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
    // The last one out closes it, so that nobody who waited for this signal is left behind.
    if (--waiters_ == 0) signalled_ = false;
  }

 private:
  std::mutex mutex_;
  std::condition_variable condition_;
  bool signalled_ = false;  // guarded by mutex_
  u32 waiters_ = 0;         // guarded by mutex_
};

}  // namespace qel::thread
