#pragma once

#include <mutex>

namespace qel::system {

// The locks under which a device interrupt runs guest code: one that excludes other interrupts, and
// the global critical region, which emulates the disabling of interrupts.
class InterruptScope {
 public:
  InterruptScope();
  ~InterruptScope();

  // Whether the calling thread runs an interrupt.
  static bool IsActive();

  // One iteration of a wait for a guest spin lock. The lock's holder may need the global critical
  // region before it can release the lock, so an interrupt leaves the region meanwhile. Other
  // interrupts stay excluded, and a callback that has disabled interrupts itself keeps the region.
  static void YieldToSpinLockHolder();

 private:
  const std::lock_guard<std::mutex> interrupt_lock_;
  std::unique_lock<std::recursive_mutex> global_lock_;
};

}  // namespace qel::system
