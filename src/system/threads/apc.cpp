/*
 * Queues asynchronous procedure calls (APCs) on guest threads and delivers them. A record is
 * initialised, linked into one of the thread's two lists under its apc_lock, and later unlinked
 * and copied by TakeFirstApc, after which DeliverAPCs runs it or RundownAPCs clears it away. The
 * runtime's own records come from the system heap and are recognised by their kernel routine
 * address, which decides whether the runtime frees them. Queueing one of these also wakes the
 * target thread through a user callback.
 */
#include <qel/logging.h>
#include <qel/perf/counter.h>
#include <qel/status.h>
#include <qel/system/apc.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/guest_records.h>
#include <qel/system/kernel_state.h>
#include <qel/system/spin_lock.h>
#include <qel/system/thread_state.h>
#include <qel/system/xmemory.h>
#include <qel/system/xthread.h>
#include <qel/thread/thread.h>

#include <array>
#include <cstddef>
#include <optional>
#include <utility>

#include "system/threads/guest_list.h"

namespace qel::system {
namespace {

constexpr u8 kApcObject = 18;
constexpr u32 kKernelMode = 0;
constexpr u32 kUserMode = 1;

// Routine addresses that mark the runtime's own APCs. The first also marks a record in the system
// heap, which the runtime has to free.
constexpr u32 kRuntimeKernelRoutine = 0xF00DFF00;
constexpr u32 kRuntimeRundownRoutine = 0xF00DFF01;

// The two list heads lie side by side in the thread record, kernel mode first. A head takes 8
// bytes, so the user-mode list starts 8 bytes past apc_queues.
GuestList Queue(const memory::Memory* memory, u32 thread, u32 processor_mode) {
  return {memory, thread + u32{offsetof(X_KTHREAD, apc_queues)} +
                      processor_mode * u32{sizeof(X_LIST_ENTRY)}};
}

// The lists link the queue field and not the start of the record. TakeFirstApc subtracts
// QueueEntry(0), the field's offset, to get back to the record.
u32 QueueEntry(u32 apc) { return apc + u32{offsetof(XAPC, queue)}; }

}  // namespace

void plKeInitializeApc(XAPC* apc, u32 thread, u32 kernel_routine, u32 rundown_routine,
                       u32 normal_routine, u32 processor_mode, u32 normal_context) {
  apc->type = kApcObject;
  // Without a normal routine the APC is put in kernel mode and its context dropped, whatever was
  // passed: processor_mode 1 with normal_routine 0 is stored as mode 0.
  apc->processor_mode = normal_routine ? static_cast<u8>(processor_mode) : kKernelMode;
  apc->inserted = 0;
  apc->thread = thread;
  apc->kernel_routine = kernel_routine;
  apc->rundown_routine = rundown_routine;
  apc->normal_routine = normal_routine;
  apc->normal_context = normal_routine ? normal_context : 0;
}

// Returns 1 if the record was queued, and 0 if it names no thread, is queued already or its thread
// no longer accepts APCs. A rejected record is left unchanged, so a second call cannot overwrite
// the arguments of a queued one.
u32 plKeInsertQueueApc(XAPC* apc, u32 argument1, u32 argument2, u32 priority_increment,
                       PPCContext* context) {
  if (!apc->thread) return 0;
  const memory::Memory* memory = kernel_state()->memory();
  auto* thread = memory->TranslateVirtual<X_KTHREAD*>(apc->thread);
  // The acceptance test and the linking share one hold of the lock. RundownAPCs clears
  // may_queue_apcs under the same lock, so nothing gets into a list after that.
  const SpinLockGuard lock(&thread->apc_lock, context);
  const bool accepted = thread->may_queue_apcs && !apc->inserted;
  if (accepted) {
    apc->arguments[0] = argument1;
    apc->arguments[1] = argument2;
    // The mask keeps the index within the two lists whatever the record holds; a mode of 3 would
    // select list 1.
    GuestList queue = Queue(memory, apc->thread, apc->processor_mode & 1);
    const u32 entry = QueueEntry(memory->HostToGuestVirtual(apc));
    // APCs without a normal routine go ahead of the others, the newest first. The rest keep the
    // order in which they were queued.
    if (apc->normal_routine) {
      queue.PushBack(entry);
    } else {
      queue.PushFront(entry);
    }
    apc->inserted = 1;
  }
  return accepted;
}

// An APC as it was when it left its queue. Its owner may use the record again at once.
struct XThread::TakenApc {
  u32 address;
  XAPC record;
};

X_STATUS XThread::EnqueueApc(u32 normal_routine, u32 normal_context, u32 argument1, u32 argument2) {
  u32 address;
  return QueueApc(normal_routine, normal_context, argument1, argument2, &address);
}

X_STATUS XThread::EnqueueTimerApc(u32 normal_routine, u32 normal_context, u32 argument1,
                                  u32 argument2, std::weak_ptr<const void> setting) {
  u32 address;
  const X_STATUS result = QueueApc(normal_routine, normal_context, argument1, argument2, &address);
  if (result == status::kSuccess) timer_settings_[address] = std::move(setting);
  return result;
}

// On success the record stays allocated until delivery or rundown frees it. On rejection it is
// freed here, so address_out is meaningful only with kSuccess.
X_STATUS XThread::QueueApc(u32 normal_routine, u32 normal_context, u32 argument1, u32 argument2,
                           u32* address_out) {
  const u32 address = memory()->SystemHeapAlloc(sizeof(XAPC));
  if (!address) {
    QEL_LOG_WARN(log::sys, "EnqueueApc: allocation failed (thid={}, normal={:08X})", thread_id_,
                 normal_routine);
    return status::kNoMemory;
  }
  *address_out = address;
  auto* apc = memory()->TranslateVirtual<XAPC*>(address);
  plKeInitializeApc(apc, guest_object(), kRuntimeKernelRoutine, kRuntimeRundownRoutine,
                    normal_routine, kUserMode, normal_context);
  // The lock is taken in the name of the calling thread. A caller without a thread state borrows
  // the target's context.
  runtime::ThreadState* caller = runtime::ThreadState::Get();
  PPCContext* context = (caller ? caller : thread_state_.get())->context();
  if (plKeInsertQueueApc(apc, argument1, argument2, 0, context)) {
    WakeForApc();
    return status::kSuccess;
  }
  memory()->SystemHeapFree(address);
  QEL_LOG_ERROR(log::sys,
                "EnqueueApc: queue rejected (thid={}, normal={:08X}, ctx={:08X}, arg1={:08X}, "
                "arg2={:08X})",
                thread_id_, normal_routine, normal_context, argument1, argument2);
  return status::kUnsuccessful;
}

// That there is a callback ends the thread's alertable wait, and the kernel's wait then delivers.
// One is enough: a thread whose waits never block delivers without running any.
void XThread::WakeForApc() {
  // Of several APCs queued before the callback runs, only the first finds the flag clear and adds
  // a callback.
  if (has_apc_wakeup_.exchange(true)) return;
  thread_->QueueUserCallback([this] { has_apc_wakeup_ = false; });
}

void XThread::LockApc() {
  plKeKfAcquireSpinLock(thread_state_->context(), &record()->apc_lock, false);
}

void XThread::UnlockApc(bool queue_user_apc) {
  // Read before the release, because other threads may change the lists as soon as the lock is
  // free.
  const bool pending = !Queue(memory(), guest_object(), kKernelMode).empty() ||
                       !Queue(memory(), guest_object(), kUserMode).empty();
  // LockApc did not raise the interrupt level, so nothing is lowered here and the level 0 has no
  // effect.
  plKeKfReleaseSpinLock(thread_state_->context(), &record()->apc_lock, 0, false);
  if (queue_user_apc && pending) WakeForApc();
}

// Gives nullopt for an empty list. The lock is free again on return, so the routines that the
// caller then runs can queue further APCs.
std::optional<XThread::TakenApc> XThread::TakeFirstApc(u32 processor_mode) {
  const SpinLockGuard lock(&record()->apc_lock, thread_state_->context());
  GuestList queue = Queue(memory(), guest_object(), processor_mode);
  if (queue.empty()) return std::nullopt;
  const u32 entry = queue.first();
  queue.Remove(entry);
  const u32 address = entry - QueueEntry(0);
  auto* apc = memory()->TranslateVirtual<XAPC*>(address);
  apc->inserted = 0;
  return TakenApc{address, *apc};
}

// Takes from the user-mode list only. The critical region count is read again before each APC,
// because the routine just run may have changed it. Cancelled timer APCs are freed unrun and do
// not make the result true.
bool XThread::DeliverAPCs() {
  bool delivered = false;
  while (record()->critical_regions == 0) {
    const std::optional<TakenApc> apc = TakeFirstApc(kUserMode);
    if (!apc) break;
    if (IsCancelled(*apc)) {
      memory()->SystemHeapFree(apc->address);
      continue;
    }
    perf::IncrementCounter(perf::CounterId::kApcQueueDepth);
    Deliver(*apc);
    delivered = true;
  }
  return delivered;
}

// An APC without an entry in timer_settings_ is not cancelled. Extracting also drops the entry, so
// a later record at the same heap address does not inherit it.
bool XThread::IsCancelled(const TakenApc& apc) {
  const auto setting = timer_settings_.extract(apc.address);
  return setting && setting.mapped().expired();
}

void XThread::Deliver(const TakenApc& apc) {
  runtime::FunctionDispatcher* dispatcher = kernel_state()->function_dispatcher();
  const u32 kernel_routine = apc.record.kernel_routine;
  // The kernel routine may change what the normal routine will get.
  auto* call = memory()->TranslateVirtual<be_u32*>(scratch_address_);
  call[0] = apc.record.normal_routine;
  call[1] = apc.record.normal_context;
  call[2] = apc.record.arguments[0];
  call[3] = apc.record.arguments[1];
  if (kernel_routine == kRuntimeKernelRoutine) {
    // The marker address stands for no guest function, so freeing the record takes the place of a
    // call. The code below needs only the copies.
    memory()->SystemHeapFree(apc.address);
  } else if (dispatcher->GetFunction(kernel_routine)) {
    // The kernel routine gets the record's address and a pointer to each of the four words written
    // above, at offsets 0, 4, 8 and 12.
    const u64 arguments[] = {apc.address, scratch_address_, scratch_address_ + 4,
                             scratch_address_ + 8, scratch_address_ + 12};
    dispatcher->ExecuteTrap(thread_state_.get(), kernel_routine, arguments, std::size(arguments));
  } else {
    QEL_LOG_ERROR(log::sys, "DeliverAPCs: kernel_routine {:08X} not found. {}", kernel_routine,
                  dispatcher->AdviseOnMissingFunction(kernel_routine));
  }

  // Read back from guest memory, so a kernel routine that has stored 0 in the first word
  // suppresses the normal routine.
  const u32 normal_routine = call[0];
  const u64 arguments[] = {call[1], call[2], call[3]};
  if (normal_routine && dispatcher->GetFunction(normal_routine)) {
    dispatcher->ExecuteTrap(thread_state_.get(), normal_routine, arguments, std::size(arguments));
  } else if (normal_routine) {
    QEL_LOG_ERROR(log::sys, "DeliverAPCs: normal_routine {:08X} not found. {}", normal_routine,
                  dispatcher->AdviseOnMissingFunction(normal_routine));
  }
  QEL_LOG_DEBUG(log::sys, "Completed delivery of APC to {:08X} ({:08X}, {:08X}, {:08X})",
                normal_routine, arguments[0], arguments[1], arguments[2]);
}

// Runtime records are freed without being run. Guest records are unlinked but not freed, and their
// rundown routine is called only if run_routines is set and there is one.
void XThread::RundownAPCs(bool run_routines) {
  {
    // This has to precede the loops: with insertion refused, a rundown routine cannot refill the
    // lists and they run empty.
    const SpinLockGuard lock(&record()->apc_lock, thread_state_->context());
    record()->may_queue_apcs = 0;
  }
  runtime::FunctionDispatcher* dispatcher = kernel_state()->function_dispatcher();
  for (const u32 mode : {kUserMode, kKernelMode}) {
    while (const std::optional<TakenApc> apc = TakeFirstApc(mode)) {
      const u32 rundown_routine = apc->record.rundown_routine;
      if (apc->record.kernel_routine == kRuntimeKernelRoutine) {
        memory()->SystemHeapFree(apc->address);
      } else if (!run_routines || !rundown_routine) {
        continue;
      } else if (dispatcher->GetFunction(rundown_routine)) {
        const u64 argument = apc->address;
        dispatcher->Execute(thread_state_.get(), rundown_routine, &argument, 1);
      } else {
        QEL_LOG_WARN(log::sys, "RundownAPCs: rundown_routine {:08X} not found. {}", rundown_routine,
                     dispatcher->AdviseOnMissingFunction(rundown_routine));
      }
    }
  }
}

// The count goes down on entry and up on leaving. Two nested entries take it from 0 to -2, and
// DeliverAPCs does nothing until two leaves have brought it back to 0.
void XThread::EnterCriticalRegion() { --record()->critical_regions; }

void XThread::LeaveCriticalRegion() { ++record()->critical_regions; }

}  // namespace qel::system
