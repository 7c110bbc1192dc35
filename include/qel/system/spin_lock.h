#pragma once

#include <qel/types.h>

struct PPCContext;

namespace qel::system {

struct X_KSPINLOCK;

// The guest kernel's spin locks. They lie in guest memory, and guest code takes them as well. The
// context names the processor that takes the lock. Its thread cannot be suspended until it
// releases it, but it can be terminated once it is back in guest code.
//
// `raise` lifts the processor's interrupt level so that nothing else runs on it. The result is the
// level from before, to be given back to the release.
u32 plKeKfAcquireSpinLock(PPCContext* context, X_KSPINLOCK* lock, bool raise = true);
// The same for an export that holds nothing else: its thread can be stopped while it waits.
u32 AcquireSpinLockForGuest(PPCContext* context, X_KSPINLOCK* lock, bool raise = true);
// Takes the lock only when it is free. Never raises.
bool plKeTryToAcquireSpinLock(PPCContext* context, X_KSPINLOCK* lock);
void plKeKfReleaseSpinLock(PPCContext* context, X_KSPINLOCK* lock, u32 previous_irql,
                           bool lower = true);

}  // namespace qel::system
