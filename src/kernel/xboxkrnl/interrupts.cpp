#include <qel/ppc/export.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/guest_records.h>
#include <qel/system/native_list.h>
#include <qel/system/spin_lock.h>
#include <qel/system/thread_state.h>

#include <array>
#include <cstddef>
#include <optional>
#include <utility>

#include "kernel/xboxkrnl/guest_types.h"

// Interrupt levels, spin locks and deferred procedure calls.
//
// Every guest thread has a processor of its own, so a raised level does not keep other threads from
// running. It only delays deferred procedure calls.

namespace qel::kernel::xboxkrnl {
namespace {

using runtime::current_ppc_context;
using system::X_KSPINLOCK;

constexpr u8 kDispatchLevel = 2;

struct X_KDPC {
  u8 type;
  u8 importance;
  u8 unknown_02[2];
  system::X_LIST_ENTRY queue;  // zero while it is in none
  be_u32 routine;
  be_u32 context;
  be_u32 arguments[2];
};
static_assert(sizeof(X_KDPC) == 28);

u8& CurrentLevel() {
  return FromGuest<system::X_KPCR>(current_ppc_context()->r13.u32)->current_irql;
}

// Guards the kernel's queue of deferred calls.
constinit X_KSPINLOCK dpc_lock{};

u32 QueueEntry(u32 dpc) { return dpc + u32{offsetof(X_KDPC, queue)}; }

struct DeferredCall {
  u32 routine;
  std::array<u64, 4> arguments;
};

std::optional<DeferredCall> TakeFirstCall() {
  const SpinLockGuard lock(&dpc_lock);
  const u32 entry = system::kernel_state()->dpc_list()->Shift();
  if (!entry) return std::nullopt;
  const u32 address = entry - QueueEntry(0);
  const auto& dpc = *FromGuest<const X_KDPC>(address);
  return DeferredCall{dpc.routine, {address, dpc.context, dpc.arguments[0], dpc.arguments[1]}};
}

void RunDeferredCalls() {
  system::KernelState* const kernel = system::kernel_state();
  if (kernel->dpc_list()->IsEmpty()) return;
  const system::DPCImpersonationScope scope = kernel->BeginDPCImpersonation();
  while (const std::optional<DeferredCall> call = TakeFirstCall()) {
    kernel->function_dispatcher()->ExecuteTrap(runtime::ThreadState::Get(), call->routine,
                                               call->arguments.data(), call->arguments.size());
  }
  kernel->EndDPCImpersonation(scope);
}

}  // namespace

u32 KfRaiseIrql_entry(u32 level) { return std::exchange(CurrentLevel(), static_cast<u8>(level)); }
QEL_EXPORT(KfRaiseIrql)

u32 KeRaiseIrqlToDpcLevel_entry() { return KfRaiseIrql_entry(kDispatchLevel); }
QEL_EXPORT(KeRaiseIrqlToDpcLevel)

void KfLowerIrql_entry(u32 level) {
  CurrentLevel() = static_cast<u8>(level);
  if (level < kDispatchLevel) RunDeferredCalls();
}
QEL_EXPORT(KfLowerIrql)

u32 KfAcquireSpinLock_entry(MappedPtr<X_KSPINLOCK> lock) {
  return system::AcquireSpinLockForGuest(current_ppc_context(), lock.host_address());
}
QEL_EXPORT(KfAcquireSpinLock)

void KfReleaseSpinLock_entry(MappedPtr<X_KSPINLOCK> lock, u32 previous_level) {
  system::plKeKfReleaseSpinLock(current_ppc_context(), lock.host_address(), previous_level);
  if (previous_level < kDispatchLevel) RunDeferredCalls();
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

// The routine runs at once, unless the level is raised. 0 when the call is queued already.
u32 KeInsertQueueDpc_entry(MappedPtr<X_KDPC> dpc, u32 argument1, u32 argument2) {
  {
    const SpinLockGuard lock(&dpc_lock);
    if (dpc->queue.flink) return 0;
    dpc->arguments[0] = argument1;
    dpc->arguments[1] = argument2;
    system::kernel_state()->dpc_list()->Insert(QueueEntry(dpc));
  }
  if (CurrentLevel() < kDispatchLevel) RunDeferredCalls();
  return 1;
}
QEL_EXPORT(KeInsertQueueDpc)

u32 KeRemoveQueueDpc_entry(MappedPtr<X_KDPC> dpc) {
  const SpinLockGuard lock(&dpc_lock);
  if (!dpc->queue.flink) return 0;
  system::kernel_state()->dpc_list()->Remove(QueueEntry(dpc));
  return 1;
}
QEL_EXPORT(KeRemoveQueueDpc)

}  // namespace qel::kernel::xboxkrnl
