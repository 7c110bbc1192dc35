#include <qel/ppc/export.h>
#include <qel/system/guest_records.h>
#include <qel/system/spin_lock.h>
#include <qel/system/thread_state.h>

#include <utility>

#include "kernel/xboxkrnl/guest_types.h"
#include "system/threads/deferred_calls.h"

// Interrupt levels, spin locks and deferred procedure calls.
//
// Every guest thread has a processor of its own, so a raised level does not keep other threads from
// running. It only delays deferred procedure calls.

namespace qel::kernel::xboxkrnl {
namespace {

using runtime::current_ppc_context;
using system::X_KDPC;
using system::X_KSPINLOCK;

constexpr u8 kDispatchLevel = 2;

u8& CurrentLevel() {
  return FromGuest<system::X_KPCR>(current_ppc_context()->r13.u32)->current_irql;
}

}  // namespace

u32 KfRaiseIrql_entry(u32 level) { return std::exchange(CurrentLevel(), static_cast<u8>(level)); }
QEL_EXPORT(KfRaiseIrql)

u32 KeRaiseIrqlToDpcLevel_entry() { return KfRaiseIrql_entry(kDispatchLevel); }
QEL_EXPORT(KeRaiseIrqlToDpcLevel)

void KfLowerIrql_entry(u32 level) {
  CurrentLevel() = static_cast<u8>(level);
  if (level < kDispatchLevel) system::RunDeferredCalls();
}
QEL_EXPORT(KfLowerIrql)

u32 KfAcquireSpinLock_entry(MappedPtr<X_KSPINLOCK> lock) {
  return system::AcquireSpinLockForGuest(current_ppc_context(), lock.host_address());
}
QEL_EXPORT(KfAcquireSpinLock)

void KfReleaseSpinLock_entry(MappedPtr<X_KSPINLOCK> lock, u32 previous_level) {
  system::plKeKfReleaseSpinLock(current_ppc_context(), lock.host_address(), previous_level);
  if (previous_level < kDispatchLevel) system::RunDeferredCalls();
}
QEL_EXPORT(KfReleaseSpinLock)

void KeAcquireSpinLockAtRaisedIrql_entry(MappedPtr<X_KSPINLOCK> lock) {
  system::AcquireSpinLockForGuest(current_ppc_context(), lock.host_address(), false);
}
QEL_EXPORT(KeAcquireSpinLockAtRaisedIrql)

u32 KeTryToAcquireSpinLockAtRaisedIrql_entry(MappedPtr<X_KSPINLOCK> lock) {
  return system::plKeTryToAcquireSpinLock(current_ppc_context(), lock.host_address());
}
QEL_EXPORT(KeTryToAcquireSpinLockAtRaisedIrql)

void KeReleaseSpinLockFromRaisedIrql_entry(MappedPtr<X_KSPINLOCK> lock) {
  system::plKeKfReleaseSpinLock(current_ppc_context(), lock.host_address(), 0, false);
}
QEL_EXPORT(KeReleaseSpinLockFromRaisedIrql)

void KeInitializeDpc_entry(MappedPtr<X_KDPC> dpc, u32 routine, u32 context) {
  constexpr u8 kDpcObject = 19;
  *dpc = {.type = kDpcObject, .routine = routine, .context = context};
}
QEL_EXPORT(KeInitializeDpc)

// The routine runs at once, unless the level is raised or an interrupt runs. 0 when the call is
// queued already.
u32 KeInsertQueueDpc_entry(MappedPtr<X_KDPC> dpc, u32 argument1, u32 argument2) {
  if (!system::QueueDeferredCall(dpc.host_address(), argument1, argument2)) return 0;
  if (CurrentLevel() < kDispatchLevel) system::RunDeferredCalls();
  return 1;
}
QEL_EXPORT(KeInsertQueueDpc)

u32 KeRemoveQueueDpc_entry(MappedPtr<X_KDPC> dpc) {
  return system::RemoveDeferredCall(dpc.host_address());
}
QEL_EXPORT(KeRemoveQueueDpc)

}  // namespace qel::kernel::xboxkrnl
