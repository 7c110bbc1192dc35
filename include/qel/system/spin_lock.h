#pragma once

#include <qel/system/thread_state.h>
#include <qel/types.h>

struct PPCContext;

namespace qel::system {

struct X_KSPINLOCK;

// The guest kernel's spin locks. They are in guest memory, and guest code acquires them as well.
// The context identifies the processor that acquires the lock. Its thread cannot be suspended until
// it releases the lock, but it can be terminated once it is back in guest code.
//
// `raise` raises the processor's interrupt level so that nothing else runs on it. The result is the
// previous level, which must be passed to the release.
u32 plKeKfAcquireSpinLock(PPCContext* context, X_KSPINLOCK* lock, bool raise = true);
// The same for an export that holds nothing else: its thread can be stopped during the wait.
u32 AcquireSpinLockForGuest(PPCContext* context, X_KSPINLOCK* lock, bool raise = true);
// Acquires the lock only when it is free. Never raises.
bool plKeTryToAcquireSpinLock(PPCContext* context, X_KSPINLOCK* lock);
void plKeKfReleaseSpinLock(PPCContext* context, X_KSPINLOCK* lock, u32 previous_irql,
                           bool lower = true);

// Holds a spin lock without raising an interrupt level.
class SpinLockGuard {
 public:
  explicit SpinLockGuard(X_KSPINLOCK* lock, PPCContext* context = runtime::current_ppc_context())
      : lock_(lock), context_(context) {
    plKeKfAcquireSpinLock(context_, lock_, false);
  }
  ~SpinLockGuard() { plKeKfReleaseSpinLock(context_, lock_, 0, false); }
  SpinLockGuard(const SpinLockGuard&) = delete;
  SpinLockGuard& operator=(const SpinLockGuard&) = delete;

 private:
  X_KSPINLOCK* const lock_;
  PPCContext* const context_;
};

}  // namespace qel::system
