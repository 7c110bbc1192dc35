#include <qel/ppc/context.h>
#include <qel/system/guest_records.h>
#include <qel/system/kernel_state.h>
#include <qel/system/spin_lock.h>
#include <qel/system/xmemory.h>
#include <qel/system/xthread.h>
#include <qel/thread/host_code.h>
#include <qel/thread/thread.h>

#include <atomic>
#include <chrono>
#include <optional>
#include <utility>

#include "system/threads/interrupt_scope.h"

namespace qel::system {
namespace {

// Interrupt levels: on the first two, threads run as usual.
constexpr u8 kApcLevel = 1;
constexpr u8 kDispatchLevel = 2;

X_KPCR* Processor(const PPCContext& context) {
  return kernel_state()->memory()->TranslateVirtual<X_KPCR*>(context.r13.u32);
}

std::atomic_ref<u32> Word(X_KSPINLOCK* lock) {
  static_assert(sizeof(lock->owner) == sizeof(u32));
  return std::atomic_ref<u32>(reinterpret_cast<u32&>(lock->owner));
}

bool TryAcquire(X_KSPINLOCK* lock, u32 owner) {
  u32 free = 0;
  return Word(lock).compare_exchange_strong(free, owner, std::memory_order_acquire);
}

// A lock whose holder has been terminated is never released, and a waiter inside the runtime or on
// a device's thread can be neither terminated nor joined. So while the title ends, such a waiter
// continues without the lock after a timeout that no live holder exceeds.
class Patience {
 public:
  bool IsOver() {
    using Clock = std::chrono::steady_clock;
    constexpr auto kPatience = std::chrono::milliseconds(200);
    if (!kernel_state()->is_shutting_down() && !kernel_state()->is_terminating_title()) {
      return false;
    }
    if (!deadline_) deadline_ = Clock::now() + kPatience;
    return Clock::now() > *deadline_;
  }

 private:
  std::optional<std::chrono::steady_clock::time_point> deadline_;
};

void Acquire(X_KSPINLOCK* lock, u32 owner) {
  Patience patience;
  while (!TryAcquire(lock, owner) && !patience.IsOver()) InterruptScope::YieldToSpinLockHolder();
}

// A thread of the runtime that runs guest code, such as a deferred call.
bool IsOnDeviceThread() {
  const XThread* const thread = XThread::GetCurrentThread();
  return thread && !thread->is_guest_thread();
}

u32 RaiseIrql(const PPCContext& context, bool raise) {
  return raise ? std::exchange(Processor(context)->current_irql, kDispatchLevel) : 0;
}

}  // namespace

u32 plKeKfAcquireSpinLock(PPCContext* context, X_KSPINLOCK* lock, bool raise) {
  const thread::HostCodeScope host_code;
  const u32 previous_irql = RaiseIrql(*context, raise);
  Acquire(lock, byte_swap(context->r13.u32));
  ++thread::detail::host_code.spin_locks;
  return previous_irql;
}

u32 AcquireSpinLockForGuest(PPCContext* context, X_KSPINLOCK* lock, bool raise) {
  // A depth above the export's own scope means an interrupt, which holds the global critical
  // region.
  if (thread::HostCodeDepth() > 1) return plKeKfAcquireSpinLock(context, lock, raise);
  const u32 previous_irql = RaiseIrql(*context, raise);
  Patience patience;
  while (!plKeTryToAcquireSpinLock(context, lock)) {
    XThread::CheckTitleTermination();
    if (IsOnDeviceThread() && patience.IsOver()) break;
    const thread::GuestCodeScope stoppable;
    thread::MaybeYield();
  }
  return previous_irql;
}

bool plKeTryToAcquireSpinLock(PPCContext* context, X_KSPINLOCK* lock) {
  const thread::HostCodeScope host_code;
  const bool acquired = TryAcquire(lock, byte_swap(context->r13.u32));
  if (acquired) ++thread::detail::host_code.spin_locks;
  return acquired;
}

void plKeKfReleaseSpinLock(PPCContext* context, X_KSPINLOCK* lock, u32 previous_irql, bool lower) {
  const thread::HostCodeScope host_code;
  Word(lock).store(0, std::memory_order_release);
  if (lower && previous_irql <= kApcLevel) {
    Processor(*context)->current_irql = static_cast<u8>(previous_irql);
  }
  // Guest code may release what it never acquired.
  if (u32& held = thread::detail::host_code.spin_locks; held > 0) --held;
}

}  // namespace qel::system
