#pragma once

#include <mutex>

namespace qel::system {

// The locks under which a device interrupt runs guest code: one that keeps other interrupts out,
// and the global critical region, which stands in for the guest's disabling of interrupts.
class InterruptScope {
 public:
  InterruptScope();
  ~InterruptScope();

  // One turn of a wait for a guest spin lock. The lock's holder may need the global critical region
  // before it can release it, so an interrupt leaves the region for the turn. Other interrupts stay
  // excluded, and a callback that has disabled interrupts itself keeps the region.
  static void YieldToSpinLockHolder();

 private:
  const std::lock_guard<std::mutex> interrupt_lock_;
  std::unique_lock<std::recursive_mutex> global_lock_;
};

}  // namespace qel::system
