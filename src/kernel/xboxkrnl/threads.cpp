/*
 * Lets the title create, control and query threads, which XThread implements. Calls that take a
 * handle report a bad one by status, while those that take a guest record go through ObjectOf and
 * return 0 if no thread belongs to it. The TLS and critical region calls act on the calling
 * thread, with TLS slots handed out by the kernel state. The process type is kept in two places,
 * one for each processor while it runs a DPC and one for the whole kernel. An APC record is first
 * initialized, then queued to the thread that is named in it.
 */
#include <qel/ppc/export.h>
#include <qel/status.h>
#include <qel/system/apc.h>
#include <qel/system/guest_records.h>
#include <qel/system/thread_state.h>
#include <qel/system/xthread.h>
#include <qel/thread/mutex.h>
#include <qel/thread/thread.h>

#include <mutex>

#include "kernel/xboxkrnl/guest_types.h"

// Threads: their life, their scheduling, their thread-local slots and asynchronous calls.

namespace qel::kernel::xboxkrnl {

using runtime::current_ppc_context;
using system::object_ref;
using system::XThread;

X_STATUS ExCreateThread_entry(MappedPtr<be_u32> handle_out, u32 stack_size,
                              MappedPtr<be_u32> thread_id_out, u32 xapi_thread_startup,
                              u32 start_address, u32 start_context, u32 creation_flags) {
  constexpr u32 kGiveRecord = 0x80;  // in place of a handle
  system::KernelState* const kernel = system::kernel_state();
  if (stack_size == 0) {
    // Size 0 asks for the default, which is read from the record of the title's process.
    stack_size = FromGuest<const system::X_KPROCESS>(kernel->GetTitleProcess())->default_stack_size;
  }
  // Held across creation and Hide, so that threads which take this region do not come between the
  // two steps and see a thread that is meant to be hidden.
  std::unique_lock lock = thread::global_critical_region::Acquire();
  const auto thread = system::make_object<XThread>(
      kernel, stack_size, xapi_thread_startup, start_address, start_context, creation_flags, true);
  // Without `handle_out` the title never learns of the handle, so the thread is hidden from the
  // object table.
  if (!handle_out) kernel->object_table()->Hide(thread.get());
  lock.unlock();
  // The new thread may read its handle from the creator's variable.
  StoreResult(handle_out, thread->handle());
  StoreResult(thread_id_out, thread->thread_id());
  // Only now does the thread get going, so everything that it may read from the creator's
  // variables has to be stored above.
  const X_STATUS result = thread->Create();
  // The variable already holds the handle. After a failure it is reset to 0, and with kGiveRecord
  // it is overwritten with the address of the thread's record, which is known to be of use only
  // after success.
  if (status::Failed(result)) {
    StoreResult(handle_out, 0u);
  } else if (creation_flags & kGiveRecord) {
    StoreResult(handle_out, thread->guest_object());
  }
  // In both cases nobody else could close the handle: a failed call has handed out 0, and without
  // `handle_out` the title got nothing.
  if (status::Failed(result) || !handle_out) thread->ReleaseHandle();
  return result;
}
QEL_EXPORT(ExCreateThread)

void ExTerminateThread_entry(i32 exit_code) { XThread::GetCurrentThread()->Exit(exit_code); }
QEL_EXPORT(ExTerminateThread)

X_STATUS NtSuspendThread_entry(u32 handle, MappedPtr<be_u32> previous_count) {
  const auto thread = LookupObject<XThread>(handle);
  if (!thread) return status::kInvalidHandle;
  u32 previous;
  const X_STATUS result = thread->Suspend(&previous);
  StoreResult(previous_count, previous);
  return result;
}
QEL_EXPORT(NtSuspendThread)

X_STATUS NtResumeThread_entry(u32 handle, MappedPtr<be_u32> previous_count) {
  const auto thread = LookupObject<XThread>(handle);
  if (!thread) return status::kInvalidHandle;
  u32 previous;
  const X_STATUS result = thread->Resume(&previous);
  StoreResult(previous_count, previous);
  return result;
}
QEL_EXPORT(NtResumeThread)

// The calls below take the thread's record. What they return is the setting from before.

u32 KeSuspendThread_entry(MappedPtr<void> record) {
  const auto thread = ObjectOf<XThread>(record.host_address());
  // The result for a record without a thread, which the caller cannot tell from a real count of 0.
  u32 previous = 0;
  if (thread) thread->Suspend(&previous);
  return previous;
}
QEL_EXPORT(KeSuspendThread)

u32 KeResumeThread_entry(MappedPtr<void> record) {
  const auto thread = ObjectOf<XThread>(record.host_address());
  u32 previous = 0;
  if (thread) thread->Resume(&previous);
  return previous;
}
QEL_EXPORT(KeResumeThread)

u32 KeSetAffinityThread_entry(MappedPtr<void> record, u32 affinity,
                              MappedPtr<be_u32> previous_affinity) {
  const auto thread = ObjectOf<XThread>(record.host_address());
  if (!thread) return 0;
  // Affinity is a mask with one bit for each processor, while active_cpu() is an index: processor
  // 2 gives 1 << 2, or 4. The old value therefore names a single processor, and it must be read
  // before SetAffinity may move the thread.
  const u32 previous = 1u << thread->active_cpu();
  thread->SetAffinity(affinity);
  StoreResult(previous_affinity, previous);
  return previous;
}
QEL_EXPORT(KeSetAffinityThread)

i32 KeQueryBasePriorityThread_entry(MappedPtr<void> record) {
  const auto thread = ObjectOf<XThread>(record.host_address());
  return thread ? thread->priority() : 0;
}
QEL_EXPORT(KeQueryBasePriorityThread)

i32 KeSetBasePriorityThread_entry(MappedPtr<void> record, i32 priority) {
  const auto thread = ObjectOf<XThread>(record.host_address());
  if (!thread) return 0;
  const i32 previous = thread->priority();
  thread->SetPriority(priority);
  return previous;
}
QEL_EXPORT(KeSetBasePriorityThread)

i32 KeSetPriorityThread_entry(MappedPtr<void> record, i32 priority) {
  // There is one priority for each thread here, so this call and KeSetBasePriorityThread change
  // the same value.
  return KeSetBasePriorityThread_entry(record, priority);
}
QEL_EXPORT(KeSetPriorityThread)

// The host's scheduler boosts whom it likes.
u32 KeSetDisableBoostThread_entry(MappedPtr<void> record, u32 disabled) { return 0; }
QEL_EXPORT(KeSetDisableBoostThread)

// A DPC runs on a borrowed thread, so its process type is the processor's.
u32 KeGetCurrentProcessType_entry() {
  // While guest code runs, r13 holds the address of the present processor's control record.
  const auto* pcr = FromGuest<const system::X_KPCR>(runtime::current_ppc_context()->r13.u32);
  return pcr->in_dpc ? pcr->dpc_process_type : system::kernel_state()->process_type();
}
QEL_EXPORT(KeGetCurrentProcessType)

void KeSetCurrentProcessType_entry(u32 type) {
  auto* pcr = FromGuest<system::X_KPCR>(runtime::current_ppc_context()->r13.u32);
  // Must choose by the same test as KeGetCurrentProcessType, or a value set here would not be read
  // back. Inside a DPC only this processor's byte changes, and the type of the whole kernel stays
  // as it is.
  if (pcr->in_dpc) {
    pcr->dpc_process_type = static_cast<u8>(type);
  } else {
    system::kernel_state()->set_process_type(type);
  }
}
QEL_EXPORT(KeSetCurrentProcessType)

X_STATUS NtYieldExecution_entry() {
  thread::MaybeYield();
  return status::kSuccess;
}
QEL_EXPORT(NtYieldExecution)

// Floating-point exceptions never trap here.
void KeEnableFpuExceptions_entry(u32 enabled) {}
QEL_EXPORT(KeEnableFpuExceptions)

u32 KeTlsAlloc_entry() {
  constexpr u32 kNone = 0xFFFFFFFF;
  const u32 slot = system::kernel_state()->AllocateTLS(current_ppc_context());
  // Clears the new slot for the calling thread, so that it does not see a value from an earlier
  // use. When no slot is free, kNone goes back to the title and nothing is touched.
  if (slot != kNone) XThread::GetCurrentThread()->SetTLSValue(slot, 0);
  return slot;
}
QEL_EXPORT(KeTlsAlloc)

u32 KeTlsFree_entry(u32 slot) {
  system::kernel_state()->FreeTLS(current_ppc_context(), slot);
  return 1;
}
QEL_EXPORT(KeTlsFree)

u32 KeTlsGetValue_entry(u32 slot) {
  // The title gets no error from this call, so 0 is what it sees if GetTLSValue stores nothing.
  u32 value = 0;
  XThread::GetCurrentThread()->GetTLSValue(slot, &value);
  return value;
}
QEL_EXPORT(KeTlsGetValue)

u32 KeTlsSetValue_entry(u32 slot, u32 value) {
  return XThread::GetCurrentThread()->SetTLSValue(slot, value);
}
QEL_EXPORT(KeTlsSetValue)

void KeEnterCriticalRegion_entry() { XThread::GetCurrentThread()->EnterCriticalRegion(); }
QEL_EXPORT(KeEnterCriticalRegion)

void KeLeaveCriticalRegion_entry() { XThread::GetCurrentThread()->LeaveCriticalRegion(); }
QEL_EXPORT(KeLeaveCriticalRegion)

void KeInitializeApc_entry(MappedPtr<system::XAPC> apc, u32 thread, u32 kernel_routine,
                           u32 rundown_routine, u32 normal_routine, u32 processor_mode,
                           u32 normal_context) {
  system::plKeInitializeApc(apc.host_address(), thread, kernel_routine, rundown_routine,
                            normal_routine, processor_mode, normal_context);
}
QEL_EXPORT(KeInitializeApc)

u32 KeInsertQueueApc_entry(MappedPtr<system::XAPC> apc, u32 argument1, u32 argument2,
                           u32 priority_increment) {
  // Once queued, the APC may run and its record be freed at any time.
  const auto thread = ObjectOf<XThread>(FromGuest<void>(apc->thread));
  // Returns 0 both for a record without a thread and for an APC that was not accepted by the
  // queue. In neither case is the thread's APC lock touched.
  if (!thread || !system::plKeInsertQueueApc(apc.host_address(), argument1, argument2,
                                             priority_increment, current_ppc_context())) {
    return 0;
  }
  // Works through the reference taken above and not through `apc`, whose memory may already be
  // gone.
  thread->LockApc();
  thread->UnlockApc(true);
  return 1;
}
QEL_EXPORT(KeInsertQueueApc)

// For records that need a routine which does nothing.
void KiApcNormalRoutineNop_entry() {}
QEL_EXPORT(KiApcNormalRoutineNop)

X_STATUS NtQueueApcThread_entry(u32 handle, u32 routine, u32 context, u32 argument1,
                                u32 argument2) {
  const auto thread = LookupObject<XThread>(handle);
  if (!thread) return status::kInvalidHandle;
  return thread->EnqueueApc(routine, context, argument1, argument2);
}
QEL_EXPORT(NtQueueApcThread)

}  // namespace qel::kernel::xboxkrnl
