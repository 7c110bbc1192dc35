#include <qel/ppc/context.h>
#include <qel/system/guest_records.h>
#include <qel/system/kernel_state.h>
#include <qel/system/spin_lock.h>
#include <qel/system/xmemory.h>
#include <qel/thread/host_code.h>
#include <qel/thread/thread.h>

#include <atomic>
#include <chrono>
#include <optional>
#include <utility>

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

// A lock whose holder has ended is never released, and a waiter can be neither terminated nor
// joined. So while the title ends, a waiter goes on without the lock once a live holder would long
// have released it.
void Acquire(X_KSPINLOCK* lock, u32 owner) {
  using Clock = std::chrono::steady_clock;
  constexpr auto kPatience = std::chrono::milliseconds(200);
  std::optional<Clock::time_point> deadline;
  while (!TryAcquire(lock, owner)) {
    if (kernel_state()->is_shutting_down() || kernel_state()->is_terminating_title()) {
      if (!deadline) deadline = Clock::now() + kPatience;
      if (Clock::now() > *deadline) return;
    }
    thread::MaybeYield();
  }
}

}  // namespace

u32 plKeKfAcquireSpinLock(PPCContext* context, X_KSPINLOCK* lock, bool raise) {
  const u32 previous_irql =
      raise ? std::exchange(Processor(*context)->current_irql, kDispatchLevel) : 0;
  // Before the first attempt, because a thread that stopped right behind it would keep the lock.
  thread::EnterHostCode();
  Acquire(lock, byte_swap(context->r13.u32));
  return previous_irql;
}

bool plKeTryToAcquireSpinLock(PPCContext* context, X_KSPINLOCK* lock) {
  thread::EnterHostCode();
  const bool acquired = TryAcquire(lock, byte_swap(context->r13.u32));
  if (!acquired) thread::LeaveHostCode();
  return acquired;
}

void plKeKfReleaseSpinLock(PPCContext* context, X_KSPINLOCK* lock, u32 previous_irql, bool lower) {
  Word(lock).store(0, std::memory_order_release);
  if (lower && previous_irql <= kApcLevel) {
    Processor(*context)->current_irql = static_cast<u8>(previous_irql);
  }
  // Guest code may release what it never acquired. The caller's own scope stays.
  if (thread::HostCodeDepth() > 1) thread::LeaveHostCode();
}

}  // namespace qel::system
