/*
 * Keeps a queue of deferred calls for each processor and runs them on the thread that owns it.
 * QueueDeferredCall links a record into the caller's queue, and RunDeferredCalls or
 * RunInterruptCalls drains it through RunAll, which also takes calls from the kernel's shared
 * dpc_list. AbandonDeferredCalls moves the leftovers of an ended thread to that shared list. The
 * links are changed under queue_lock, which is free while a routine runs, so a routine can queue
 * more calls.
 */
#include "system/threads/deferred_calls.h"

#include <qel/system/function_dispatcher.h>
#include <qel/system/kernel_state.h>
#include <qel/system/native_list.h>
#include <qel/system/spin_lock.h>
#include <qel/system/thread_state.h>
#include <qel/system/xmemory.h>

#include <array>
#include <cstddef>
#include <optional>

#include "system/threads/guest_list.h"
#include "system/threads/interrupt_scope.h"

namespace qel::system {
namespace {

using runtime::current_ppc_context;

// Guards all queues.
constinit X_KSPINLOCK queue_lock{};

// Held while calls run that interrupts have queued.
constinit X_KSPINLOCK interrupt_calls_lock{};

// The queue field is 4 bytes into the record, so a record at 0x1000 is linked as 0x1004, and
// TakeFirstCall subtracts the 4 again.
u32 QueueEntry(u32 dpc) { return dpc + u32{offsetof(X_KDPC, queue)}; }

// The queue of one processor.
class Queue {
 public:
  explicit Queue(const PPCContext& context)
      : list_(kernel_state()->memory(), context.r13.u32 + u32{offsetof(X_KPCR, deferred_calls)}) {}

  // A head that is still zero has never been used and counts as empty. Insert makes it circular on
  // first use.
  bool IsEmpty() const { return list_.first() == 0 || list_.empty(); }
  void Insert(u32 entry) {
    if (list_.first() == 0) list_.Initialize();
    list_.PushBack(entry);
  }
  // 0 when there is none.
  u32 Shift() {
    if (IsEmpty()) return 0;
    const u32 entry = list_.first();
    list_.Remove(entry);
    return entry;
  }

 private:
  GuestList list_;
};

struct DeferredCall {
  u32 routine;
  std::array<u64, 4> arguments;
};

// The processor's own queue goes before the shared list. The fields are copied under the lock,
// since the record can be queued again with other arguments once it is unlinked.
std::optional<DeferredCall> TakeFirstCall() {
  const SpinLockGuard lock(&queue_lock);
  u32 entry = Queue(*current_ppc_context()).Shift();
  if (!entry) entry = kernel_state()->dpc_list()->Shift();
  if (!entry) return std::nullopt;
  const u32 address = entry - QueueEntry(0);
  const auto& dpc = *kernel_state()->memory()->TranslateVirtual<const X_KDPC*>(address);
  return DeferredCall{dpc.routine, {address, dpc.context, dpc.arguments[0], dpc.arguments[1]}};
}

void RunAll() {
  KernelState* const kernel = kernel_state();
  const DPCImpersonationScope scope = kernel->BeginDPCImpersonation();
  while (const std::optional<DeferredCall> call = TakeFirstCall()) {
    kernel->function_dispatcher()->ExecuteTrap(runtime::ThreadState::Get(), call->routine,
                                               call->arguments.data(), call->arguments.size());
  }
  kernel->EndDPCImpersonation(scope);
}

}  // namespace

bool QueueDeferredCall(X_KDPC* dpc, u32 argument1, u32 argument2) {
  const SpinLockGuard lock(&queue_lock);
  // Nonzero links mean that the record is queued. Its earlier arguments then stay in force.
  if (dpc->queue.flink) return false;
  dpc->arguments[0] = argument1;
  dpc->arguments[1] = argument2;
  Queue(*current_ppc_context())
      .Insert(QueueEntry(kernel_state()->memory()->HostToGuestVirtual(dpc)));
  return true;
}

bool RemoveDeferredCall(X_KDPC* dpc) {
  const SpinLockGuard lock(&queue_lock);
  if (!dpc->queue.flink) return false;
  // The links suffice, whichever queue it is.
  kernel_state()->dpc_list()->Remove(QueueEntry(kernel_state()->memory()->HostToGuestVirtual(dpc)));
  return true;
}

void RunDeferredCalls() {
  // This look is taken without the lock, and TakeFirstCall repeats it under the lock. Calls on the
  // shared list alone do not start a run.
  if (!Queue(*current_ppc_context()).IsEmpty() && !InterruptScope::IsActive()) RunAll();
}

void RunInterruptCalls() {
  PPCContext* const context = current_ppc_context();
  if (Queue(*context).IsEmpty()) return;
  AcquireSpinLockForGuest(context, &interrupt_calls_lock, false);
  RunAll();
  plKeKfReleaseSpinLock(context, &interrupt_calls_lock, 0, false);
}

void AbandonDeferredCalls(PPCContext* context) {
  // The owner is the r13 value of the acquiring thread. One that ended during RunInterruptCalls
  // still holds the lock, and later interrupts would wait for it.
  if (interrupt_calls_lock.owner == context->r13.u32) {
    plKeKfReleaseSpinLock(context, &interrupt_calls_lock, 0, false);
  }
  Queue queue(*context);
  if (queue.IsEmpty()) return;
  const SpinLockGuard lock(&queue_lock, context);
  while (const u32 entry = queue.Shift()) kernel_state()->dpc_list()->Insert(entry);
}

}  // namespace qel::system
