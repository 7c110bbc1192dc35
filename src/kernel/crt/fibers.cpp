#include <qel/logging.h>
#include <qel/perf/zone.h>
#include <qel/ppc.h>
#include <qel/system/kernel_state.h>
#include <qel/system/thread_state.h>
#include <qel/system/xmemory.h>
#include <qel/system/xthread.h>
#include <qel/thread/fiber.h>

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <string>
#include <vector>

#include "kernel/crt/export.h"

// The guest's fibers. Each has a stack in guest memory, and a host fiber that runs its recompiled
// code. The register context of a created fiber is on its host stack, where the code refers to it,
// so it follows the fiber to any thread.

namespace qel::kernel::crt {
namespace {

using system::FiberInfo;
using system::X_KPCR;
using system::X_KTHREAD;
using system::XThread;

enum Error : u32 { kNotEnoughMemory = 8, kAlreadyFiber = 1280, kAlreadyThread = 1281 };

// The stack bounds in the guest's thread records.
struct StackWords {
  be_u32 allocation_base;
  be_u32 base;
  be_u32 limit;
};

// The record whose address is the guest's handle of a fiber.
struct X_FIBER_CONTEXT {
  be_u32 parameter;  // at an offset that compiled code reads
  StackWords stack;
  u8 unknown_10[0x20];
  be_u64 stack_pointer;  // of a fiber that does not run
  be_u32 start_address;  // from here on only the runtime reads and writes
  u8 unused[0xA14];
};
static_assert(sizeof(X_FIBER_CONTEXT) == 0xA50);
static_assert(offsetof(X_FIBER_CONTEXT, stack_pointer) == 0x30);

memory::Memory& GuestMemory() { return *system::kernel_state()->memory(); }

X_KTHREAD& CurrentThread() { return *XThread::GetCurrentThread()->guest_record<X_KTHREAD>(); }

StackWords CurrentStack() {
  const X_KTHREAD& thread = CurrentThread();
  return {thread.stack_allocation_base, thread.stack_base, thread.stack_limit};
}

// A fiber may return from a call on another thread than it started on. These functions are not
// inlined, so that the compiler cannot reuse the address of a thread-local variable across the
// call.
[[gnu::noinline]] void EnterHostCode() { thread::EnterHostCode(); }
[[gnu::noinline]] void LeaveHostCode() { thread::LeaveHostCode(); }

[[maybe_unused]] const char* ProfilerName(u32 fiber) {
  system::KernelState* const kernel = system::kernel_state();
  const FiberInfo* const info = kernel->LookupFiber(fiber);
  if (!info || info->is_thread_fiber) return nullptr;
  return kernel->GetOrCreateFiberName(info->id, XThread::GetCurrentThread()->name().c_str());
}

// Runs when a fiber starts or resumes: binds its register context to the thread and updates the
// stack bounds in the guest's records. `fiber` is 0 for a thread that is not a fiber.
void Arrive(PPCContext& context, u32 fiber, const StackWords& stack) {
  XThread& thread = *XThread::GetCurrentThread();
  thread.thread_state()->set_context(&context);
  context.fpscr.restoreGuestBits(context.fpscr.csr);
  auto* const pcr = GuestMemory().TranslateVirtual<X_KPCR*>(thread.pcr_address());
  pcr->host_context = reinterpret_cast<u64>(&context);
  pcr->stack_base = stack.base;
  pcr->stack_limit = stack.limit;
  X_KTHREAD& record = CurrentThread();
  record.stack_allocation_base = stack.allocation_base;
  record.stack_base = stack.base;
  record.stack_limit = stack.limit;
  record.fiber = fiber;
  QEL_PROFILE_FIBER(ProfilerName(fiber));
}

void SwitchToHostFiber(thread::Fiber* host_fiber) {
  PPCContext& context = *runtime::current_ppc_context();
  const u32 self = CurrentThread().fiber;
  const StackWords stack = CurrentStack();
  context.fpscr.csr = PPCFPSCRRegister::getcsr();
  if (self) {
    GuestMemory().TranslateVirtual<X_FIBER_CONTEXT*>(self)->stack_pointer = context.r1.u64;
  }
  thread::Fiber::SwitchTo(host_fiber);
  Arrive(context, self, stack);
}

// The first function on a created fiber's host stack.
void RunFiber(void* argument) {
  const auto* const record = static_cast<const X_FIBER_CONTEXT*>(argument);
  const PPCContext& left = *runtime::current_ppc_context();
  PPCContext context{};
  context.msr = left.msr;
  context.r2 = left.r2;
  context.r1.u64 = record->stack_pointer;
  context.r3.u64 = record->parameter;
  const u32 fiber = GuestMemory().HostToGuestVirtual(record);
  Arrive(context, fiber, record->stack);
  PPCFunc* const function = runtime::ResolveIndirectFunction(record->start_address);
  LeaveHostCode();
  function(context, GuestMemory().virtual_membase());
  EnterHostCode();
  SwitchToHostFiber(XThread::GetCurrentThread()->main_fiber());
  QEL_FATAL(
      "FiberEntryPoint: fiber function returned with no main fiber - terminating: fiber {:#010x} "
      "was entered again",
      fiber);
}

// Takes a copy, because the registered record forgets the host fiber.
void ReleaseStacks(FiberInfo fiber) {
  system::kernel_state()->ForgetHostFiber(fiber.host_fiber);
  fiber.host_fiber->Destroy();
  GuestMemory().LookupHeap(fiber.stack_limit)->Release(fiber.stack_limit);
}

// Fibers converted to threads, while the thread still runs on their stacks.
struct LeftFibers {
  ~LeftFibers() { std::ranges::for_each(fibers, ReleaseStacks); }
  std::vector<FiberInfo> fibers;
};
thread_local LeftFibers left_fibers;

// Converts the calling fiber to a thread. There must be a current fiber.
void EndCurrentFiber() {
  system::KernelState* const kernel = system::kernel_state();
  const u32 fiber = CurrentThread().fiber;
  CurrentThread().fiber = 0;
  const FiberInfo* const info = kernel->LookupFiber(fiber);
  if (!info) return;
  if (!info->is_thread_fiber) left_fibers.fibers.push_back(*info);
  kernel->UnregisterFiber(fiber);
  GuestMemory().SystemHeapFree(fiber);
}

u32 NextFiberId() {
  static std::atomic<u32> next_id = 0;
  return next_id++;
}

u32 AllocateStack(u64 size) {
  constexpr u32 kLargePage = 0x10000;
  constexpr u32 kSmallPage = 0x1000;
  u32 address;
  if (size > XThread::kStackHeapEnd - XThread::kStackHeapAddress ||
      !GuestMemory()
           .LookupHeap(XThread::kStackHeapAddress)
           ->AllocRange(XThread::kStackHeapAddress, XThread::kStackHeapEnd, static_cast<u32>(size),
                        size % kLargePage == 0 ? kLargePage : kSmallPage,
                        memory::kMemoryAllocationReserve | memory::kMemoryAllocationCommit,
                        memory::kMemoryProtectRead | memory::kMemoryProtectWrite, false,
                        &address)) {
    return 0;
  }
  return address;
}

u64 GuestStackSize(u32 wanted) {
  constexpr u64 kDefaultSize = 0x10000;
  constexpr u64 kMinimumSize = 0x4000;
  constexpr u64 kPageSize = 0x1000;
  if (wanted == 0) return kDefaultSize;
  return std::max((wanted + kPageSize - 1) / kPageSize * kPageSize, kMinimumSize);
}

u32 ConvertThreadToFiber_entry(u32 parameter) {
  if (CurrentThread().fiber != 0) {
    XThread::SetLastError(kAlreadyFiber);
    return 0;
  }
  const u32 fiber = GuestMemory().SystemHeapAlloc(sizeof(X_FIBER_CONTEXT));
  if (!fiber) {
    XThread::SetLastError(kNotEnoughMemory);
    return 0;
  }
  *GuestMemory().TranslateVirtual<X_FIBER_CONTEXT*>(fiber) = {
      .parameter = parameter,
      .stack = CurrentStack(),
      .stack_pointer = runtime::current_ppc_context()->r1.u64,
  };
  CurrentThread().fiber = fiber;
  if (!thread::Fiber::Current()) {
    XThread::GetCurrentThread()->set_main_fiber(thread::Fiber::ConvertCurrentThread());
  }
  system::kernel_state()->RegisterFiber(
      fiber, {thread::Fiber::Current(), NextFiberId(), fiber, 0, 0, true});
  QEL_LOG_DEBUG(log::krnl, "ConvertThreadToFiber: fiber={:#010x} param={:#010x}", fiber, parameter);
  return fiber;
}

u32 ConvertFiberToThread_entry() {
  if (CurrentThread().fiber == 0) {
    XThread::SetLastError(kAlreadyThread);
    return 0;
  }
  EndCurrentFiber();
  QEL_LOG_DEBUG(log::krnl, "ConvertFiberToThread: success");
  return 1;
}

u32 CreateFiber_entry(u32 stack_size, u32 start_address, u32 parameter) {
  memory::Memory& memory = GuestMemory();
  const u64 size = GuestStackSize(stack_size);
  const u32 stack = AllocateStack(size);
  const u32 fiber = stack ? memory.SystemHeapAlloc(sizeof(X_FIBER_CONTEXT)) : 0;
  auto* const record = memory.TranslateVirtual<X_FIBER_CONTEXT*>(fiber);
  thread::Fiber* const host_fiber = fiber ? thread::Fiber::Create(size, RunFiber, record) : nullptr;
  if (!host_fiber) {
    memory.SystemHeapFree(fiber);
    if (stack) memory.LookupHeap(stack)->Release(stack);
    XThread::SetLastError(kNotEnoughMemory);
    return 0;
  }
  const u32 top = stack + static_cast<u32>(size);
  memory.Zero(top - XThread::kFirstFrameSize, XThread::kFirstFrameSize);
  *record = {
      .parameter = parameter,
      .stack = {top, top, stack},
      .stack_pointer = top - XThread::kFirstFrameSize,
      .start_address = start_address,
  };
  system::kernel_state()->RegisterFiber(fiber,
                                        {host_fiber, NextFiberId(), fiber, top, stack, false});
  QEL_LOG_DEBUG(log::krnl, "CreateFiber: fiber={:#010x} start={:#010x} stack={:#x} param={:#010x}",
                fiber, start_address, size, parameter);
  return fiber;
}

void DeleteFiber_entry(u32 fiber) {
  system::KernelState* const kernel = system::kernel_state();
  if (fiber != 0 && fiber == CurrentThread().fiber) {
    QEL_LOG_DEBUG(log::krnl, "DeleteFiber: self-delete fiber={:#010x}", fiber);
    EndCurrentFiber();
    XThread::GetCurrentThread()->Exit(1);
  }
  const FiberInfo* const info = kernel->LookupFiber(fiber);
  if (!info) {
    QEL_LOG_WARN(log::krnl, "DeleteFiber: no valid fiber for {:#010x}, skipping", fiber);
    return;
  }
  QEL_LOG_DEBUG(log::krnl, "DeleteFiber: fiber={:#010x}", fiber);
  if (!info->is_thread_fiber) ReleaseStacks(*info);
  kernel->UnregisterFiber(fiber);
  GuestMemory().SystemHeapFree(fiber);
}

void SwitchToFiber_entry(u32 fiber) {
  const FiberInfo* const target = system::kernel_state()->LookupFiber(fiber);
  if (!target || !target->host_fiber || !thread::Fiber::Current()) {
    QEL_LOG_WARN(log::krnl, "SwitchToFiber: no valid fiber for {:#010x}, skipping", fiber);
    return;
  }
  SwitchToHostFiber(target->host_fiber);
}

}  // namespace

QELCRT_EXPORT(ConvertThreadToFiber)
QELCRT_EXPORT(ConvertFiberToThread)
QELCRT_EXPORT(CreateFiber)
QELCRT_EXPORT(DeleteFiber)

// A profiler's zone would have to end in the thread in which it began.
QEL_EXTERN(qelcrt_SwitchToFiber) {
  EnterHostCode();
  ppc::HostToGuestFunction<&SwitchToFiber_entry>(ctx, base);
  LeaveHostCode();
}

}  // namespace qel::kernel::crt
