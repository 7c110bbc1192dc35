/*
 * Runs each XThread on a host thread, from building what the guest sees of it to taking that down
 * again. Create allocates the guest object, stack, thread-local storage and control region, and
 * then makes a suspended host thread. That thread enters through HostThread::Run and goes on to
 * Run, which binds the thread's state, and Execute, which calls the guest function and leaves
 * through Exit. HostThread keeps the XThread alive meanwhile, and its destructor cleans up however
 * the thread ended. The thread-local current_thread links running code to its XThread.
 */
#include <qel/chrono/clock.h>
#include <qel/logging.h>
#include <qel/perf/counter.h>
#include <qel/status.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/heap.h>
#include <qel/system/kernel_state.h>
#include <qel/system/spin_lock.h>
#include <qel/system/thread_state.h>
#include <qel/system/xmemory.h>
#include <qel/system/xmutant.h>
#include <qel/system/xthread.h>
#include <qel/thread/fiber.h>
#include <qel/thread/host_code.h>
#include <qel/thread/mutex.h>
#include <qel/thread/thread.h>

#include <algorithm>
#include <cstring>

#include "system/threads/deferred_calls.h"
#include "system/threads/guest_list.h"

namespace qel::system {
namespace {

constexpr u8 kThreadObject = 6;

constexpr u32 kScratchSize = 64;
// Recompiled functions call each other on the host's stack, and their frames are larger than the
// guest's.
constexpr u64 kHostStackSize = 16 * 1024 * 1024;

// The access model spares a call for each use.
[[gnu::tls_model("initial-exec")]] constinit thread_local XThread* current_thread = nullptr;

u32 NextThreadId() {
  static std::atomic<u32> last_id{0};
  return ++last_id;
}

}  // namespace

// What a host thread holds of its XThread, from before it starts until it has left its stack,
// whichever way it ended.
class XThread::HostThread {
 public:
  // The handle is retained along with the object, so that the thread is not unregistered through
  // OnHandlesClosed while it can still run.
  explicit HostThread(XThread* thread) : thread_(retain_object(thread)) {
    thread_->RetainHandle();
    thread_->kernel_state()->OnThreadExecute(thread);
  }
  ~HostThread() {
    thread_->CleanUpAfterRun();
    // Whoever takes the kernel down looks under this lock whether threads are left. When there is
    // none, nothing of one may be left either.
    const auto lock = thread::global_critical_region::Acquire();
    thread_->kernel_state()->OnThreadExit(thread_.get());
    thread_->ReleaseHandle();
    // Members are destroyed after the body, when the lock is already released, so the reference
    // has to be dropped by hand here.
    thread_.reset();
  }
  HostThread(const HostThread&) = delete;
  HostThread& operator=(const HostThread&) = delete;

  // The closure that calls this holds a reference of its own. A thread that is ended before it
  // gets here never fills last_to_go, and is cleaned up when that closure is destroyed.
  static void Run(const std::shared_ptr<HostThread>& self) {
    // Thread-local objects are destroyed in reverse order of construction. Later ones may refer to
    // kernel objects, so this must be the first.
    thread_local std::shared_ptr<HostThread> last_to_go;
    last_to_go = self;
    self->thread_->Run();
  }

 private:
  object_ref<XThread> thread_;
};

XThread::XThread(KernelState* kernel_state) : XObject(kernel_state, kObjectType) {
  dispatcher_type_ = kThreadObject;
}

XThread::XThread(KernelState* kernel_state, u32 stack_size, u32 xapi_thread_startup,
                 u32 start_address, u32 start_context, u32 creation_flags, bool guest_thread,
                 bool main_thread, u32 guest_process)
    : XThread(kernel_state) {
  // A smaller stack than the minimum is raised to it, so Create sees the corrected size and not
  // the one requested.
  creation_params_ = {std::max(stack_size, kMinimumStackSize),
                      xapi_thread_startup,
                      start_address,
                      start_context,
                      creation_flags,
                      guest_process};
  thread_id_ = NextThreadId();
  main_thread_ = main_thread;
  set_host_object(!guest_thread);
  kernel_state->RegisterThread(this);
}

XThread::~XThread() {
  // Only a restored thread is still in its process's list.
  if (thread_state_ && record()) LeaveProcess();
  // An address is 0 when Create was not called or failed before that allocation, so this also
  // tidies up after a partial Create.
  for (const u32 address : {scratch_address_, tls_static_address_, pcr_address_}) {
    if (address) memory()->SystemHeapFree(address);
  }
  FreeStack();
}

void XThread::OnHandlesClosed() { kernel_state()->UnregisterThread(this); }

XThread* XThread::GetCurrentThread() { return current_thread; }

// This and the next three functions read through current_thread without a check. They may be
// called only between Run and CleanUpAfterRun, on a thread that belongs to an XThread.
u32 XThread::GetCurrentThreadHandle() { return current_thread->handle(); }

u32 XThread::GetCurrentThreadId() { return current_thread->record()->thread_id; }

u32 XThread::GetLastError() { return current_thread->last_error(); }

void XThread::SetLastError(u32 error) { current_thread->set_last_error(error); }

std::string XThread::name() const {
  const std::lock_guard lock(name_mutex_);
  return name_;
}

void XThread::set_name(std::string_view name) {
  const std::lock_guard lock(name_mutex_);
  // The handle tells apart threads of the same name: "Audio" with handle 0xF8000010 becomes "Audio
  // (F8000010)". If there is no host thread yet, Run applies the stored name later.
  name_ = fmt::format("{} ({:08X})", name, handle());
  if (thread_) thread_->set_name(name_);
}

void XThread::AcquireMutantOnStartup(object_ref<XMutant> mutant) {
  startup_mutants_.push_back(std::move(mutant));
}

thread::WaitHandle* XThread::GetWaitHandle() { return thread_.get(); }

// Each step uses what the earlier ones made, and the host thread comes last because it may run as
// soon as it is resumed. A failure just returns, since the destructor frees whatever was
// allocated.
X_STATUS XThread::Create() {
  if (!CreateNative<X_KTHREAD>()) {
    QEL_LOG_WARN(log::sys, "Unable to allocate thread object");
    return status::kNoMemory;
  }
  if (!AllocateStack(creation_params_.stack_size)) return status::kNoMemory;
  scratch_address_ = memory()->SystemHeapAlloc(kScratchSize);
  if (!AllocateThreadLocalStorage()) {
    QEL_LOG_WARN(log::sys, "Unable to allocate thread local storage block");
    return status::kNoMemory;
  }
  pcr_address_ = memory()->SystemHeapAlloc(sizeof(X_KPCR));
  if (!scratch_address_ || !pcr_address_) {
    QEL_LOG_WARN(log::sys, "Unable to allocate thread state block");
    return status::kNoMemory;
  }
  // The stack pointer starts below the top by the size of the first frame, which AllocateStack has
  // cleared.
  thread_state_ = std::make_unique<runtime::ThreadState>(thread_id_, stack_base_ - kFirstFrameSize,
                                                         pcr_address_, memory());
  QEL_LOG_NOISY_DEBUG(log::sys, "XThread{:08X} ({:X}) Stack: {:08X}-{:08X}", handle(), thread_id_,
                      stack_limit_, stack_base_);
  InitializeControlRegion();
  InitializeGuestObject();

  // It is created suspended because its name, priority and processor are set through thread_,
  // which is not assigned until Create returns. The closure owns the HostThread, so destroying it
  // without running it still takes the thread out of its process and the kernel's lists.
  thread_ = thread::Thread::Create(
      {.stack_size = kHostStackSize, .create_suspended = true},
      [host = std::make_shared<HostThread>(this)] { HostThread::Run(host); });
  if (!thread_) {
    QEL_LOG_ERROR(log::sys, "CreateThread failed");
    return status::kNoMemory;
  }
  if (name().empty()) set_name(fmt::format("XThread{:04X}", thread_->system_id()));
  const u32 flags = creation_params_.creation_flags;
  if (flags & (kHighPriority | kNormalPriority)) {
    thread_->set_priority(flags & kHighPriority ? 1 : 0);
  }
  // The top byte of the flags is the processor mask: 0x04000000 gives 4, which SetAffinity turns
  // into processor 2.
  SetAffinity(flags >> 24);
  // This is the host's Resume on purpose. The guest's suspend count is 0 for such a thread, and
  // XThread::Resume would return at that without starting anything.
  if (!(flags & kCreateSuspended)) thread_->Resume();
  return status::kSuccess;
}

// Lays out a closed page, the usable stack and another closed page, from low to high. With pages
// of 0x10000 bytes, a size of 0x10001 is rounded up to 0x20000 usable bytes, 0x40000 in total.
// stack_limit_ is the lowest usable address and stack_base_ the one just past the highest. A size
// of 0 still gets one page.
bool XThread::AllocateStack(u32 size) {
  using namespace qel::memory;
  BaseHeap* heap = memory()->LookupHeap(kStackHeapAddress);
  const u32 page = heap->page_size();
  // The sum is made in 64 bits, so a size near 4 GiB does not wrap to a small one but fails the
  // range check below.
  const u64 usable = std::max((u64{size} + page - 1) / page * page, u64{page});
  const u64 total = usable + 2 * page;
  u32 address;
  if (total > kStackHeapEnd - kStackHeapAddress ||
      !heap->AllocRange(kStackHeapAddress, kStackHeapEnd, static_cast<u32>(total), page,
                        kMemoryAllocationReserve | kMemoryAllocationCommit,
                        kMemoryProtectRead | kMemoryProtectWrite, false, &address)) {
    return false;
  }
  stack_alloc_base_ = address;
  stack_alloc_size_ = static_cast<u32>(total);
  stack_limit_ = address + page;
  stack_base_ = stack_limit_ + static_cast<u32>(usable);
  // A stack that was never cleared shows in a debugger how much of it was used.
  memory()->Fill(stack_alloc_base_, stack_alloc_size_, 0xBE);
  memory()->Zero(stack_base_ - kFirstFrameSize, kFirstFrameSize);
  // The outer pages lose all access, so that running off either end faults instead of damaging a
  // neighbour. The fill above covers them too, so it has to come first.
  heap->Protect(stack_alloc_base_, page, 0);
  heap->Protect(stack_base_, page, 0);
  return true;
}

void XThread::FreeStack() {
  // Both CleanUpAfterRun and the destructor come here, and a base of 0 tells the second one that
  // the work is done.
  if (!stack_alloc_base_) return;
  memory()->LookupHeap(kStackHeapAddress)->Release(stack_alloc_base_);
  stack_alloc_base_ = stack_alloc_size_ = stack_base_ = stack_limit_ = 0;
}

void XThread::InitializeControlRegion() {
  auto* pcr = memory()->TranslateVirtual<X_KPCR*>(pcr_address_);
  // The processor block is not an allocation of its own. It begins at current_thread inside the
  // control region, and the thread object gets the same address.
  const u32 processor_block = pcr_address_ + u32{offsetof(X_KPCR, current_thread)};
  pcr->tls_static_address = tls_static_address_;
  pcr->self = pcr_address_;
  pcr->host_context = reinterpret_cast<u64>(thread_state_->context());
  pcr->stack_base = stack_base_;
  pcr->stack_limit = stack_limit_;
  pcr->current_thread = guest_object();
  pcr->processor_block = processor_block;
}

// Fills in the thread object and enters the thread in its process. The stack, the thread-local
// storage, the control region and thread_state_ must exist by now, as their addresses go into the
// record and the spin lock needs a context.
void XThread::InitializeGuestObject() {
  const u32 address = guest_object();
  const u32 processor_block = pcr_address_ + u32{offsetof(X_KPCR, current_thread)};
  X_KTHREAD* thread = record();
  const auto initialize_list = [&](const X_LIST_ENTRY& head) {
    GuestList(memory(), memory()->HostToGuestVirtual(&head)).Initialize();
  };

  thread->header.type = kThreadObject;
  initialize_list(thread->mutants);
  // The thread's own timer and wait block, each linked to the other.
  thread->timer_wait_list = {address + 0x20, address + 0x20};
  thread->timer_thread = address;
  thread->timer_wait_next = address + 0x18;
  std::memcpy(thread->unknown_54, "\x01\x00\x02\x01", 4);
  thread->stack_base = stack_base_;
  thread->stack_limit = stack_limit_;
  thread->stack_kernel = stack_base_ - 0xF0;
  thread->tls_address = tls_dynamic_address_;
  for (const X_LIST_ENTRY& queue : thread->apc_queues) initialize_list(queue);
  thread->may_queue_apcs = 1;
  std::memcpy(thread->unknown_9C, "\xFD\xFF\xD7\xFF", 4);
  // A thread created suspended starts with its count up, to match the host thread that Create
  // leaves suspended. With 0 here, Resume would find nothing to undo.
  thread->suspend_count = creation_params_.creation_flags & kCreateSuspended;
  thread->processor_block[0] = processor_block;
  thread->processor_block[1] = processor_block;
  thread->stack_allocation_base = stack_base_;
  thread->create_time = chrono::Clock::QueryGuestSystemTime();
  initialize_list(thread->timers);
  thread->thread_id = thread_id_;
  thread->start_address = creation_params_.start_address;
  initialize_list(thread->unknown_154);
  thread->creation_flags = creation_params_.creation_flags;
  thread->unknown_17C = 1;

  // Without a process of its own choice the thread belongs to the title's.
  const u32 process_address = creation_params_.guest_process ? creation_params_.guest_process
                                                             : kernel_state()->GetTitleProcess();
  thread->process = process_address;
  auto* process = memory()->TranslateVirtual<X_KPROCESS*>(process_address);
  thread->process_type = thread->process_type_copy = process->process_type;
  PPCContext* context = thread_state_->context();
  const u32 irql = plKeKfAcquireSpinLock(context, &process->thread_list_lock);
  // The list links the process_threads fields inside the thread objects, not the objects
  // themselves, so LeaveProcess must remove the same offset.
  GuestList(memory(), process_address + u32{offsetof(X_KPROCESS, thread_list)})
      .PushBack(address + u32{offsetof(X_KTHREAD, process_threads)});
  ++process->thread_count;
  plKeKfReleaseSpinLock(context, &process->thread_list_lock, irql);
}

void XThread::LeaveProcess() {
  X_KTHREAD* thread = record();
  // A null link means that the thread is in no list, and thread_count must not be lowered for it.
  if (!thread->process_threads.flink) return;
  auto* process = memory()->TranslateVirtual<X_KPROCESS*>(thread->process);
  PPCContext* context = thread_state_->context();
  const u32 irql = plKeKfAcquireSpinLock(context, &process->thread_list_lock);
  GuestList(memory(), thread->process + u32{offsetof(X_KPROCESS, thread_list)})
      .Remove(guest_object() + u32{offsetof(X_KTHREAD, process_threads)});
  --process->thread_count;
  plKeKfReleaseSpinLock(context, &process->thread_list_lock, irql);
}

// Binds the host thread to this object before anything can run that asks for the current thread,
// its state or its context.
void XThread::Run() {
  runtime::ThreadState::Bind(thread_state_.get());
  thread::set_current_thread_id(handle());
  thread::set_current_thread_name(name());
  perf::IncrementCounter(perf::CounterId::kActiveThreads);
  current_thread = this;
  // Whatever runs on this thread may call guest code, not only a guest thread's function. The host
  // thread inherits its creator's rounding.
  PPCFPSCRRegister& fpscr = thread_state_->context()->fpscr;
  fpscr.InitHost();
  fpscr.restoreGuestBits(0);
  // Comes after all the binding, because CleanUpAfterRun undoes the binding only if it finds this
  // set.
  running_.store(true, std::memory_order_release);
  Execute();
}

// Runs once from the HostThread destructor, for a thread that returned, exited, was terminated or
// never began. The XThread can outlive this for as long as something refers to it, so the stack is
// freed here and not left to the destructor.
void XThread::CleanUpAfterRun() {
  // A thread that was ended before it began has nothing bound.
  if (running_.exchange(false)) {
    // The fiber on which the thread ended may have been freed, and its register context with it.
    thread_state_->set_context(nullptr);
    runtime::ThreadState::Bind(nullptr);
    current_thread = nullptr;
    perf::IncrementCounter(perf::CounterId::kActiveThreads, -1);
    if (main_fiber_) {
      kernel_state()->ForgetHostFiber(main_fiber_);
      // The member is cleared before the fiber is destroyed, so it does not point to a dead one at
      // any time.
      std::exchange(main_fiber_, nullptr)->Destroy();
    }
  }
  wait_references_.clear();
  AbandonDeferredCalls(thread_state_->context());
  // Exit has done this already, with true, on its way out. A thread that was terminated or
  // returned from a failed Execute gets here without that.
  RundownAPCs(false);
  LeaveProcess();
  FreeStack();
}

// Calls the guest's entry point. With a startup routine, that routine is the target and gets the
// start address in r3 and the context in r4. Otherwise the start address itself is called, with
// the context in r3.
void XThread::Execute() {
  QEL_LOG_NOISY_DEBUG(log::sys, "Execute thid {} (handle={:08X}, '{}', native={:08X})", thread_id_,
                      handle(), name(), thread::current_thread_system_id());
  // Calls queued before the thread began are delivered ahead of its own function.
  DeliverAPCs();

  const CreationParams& params = creation_params_;
  const u32 target = params.xapi_thread_startup ? params.xapi_thread_startup : params.start_address;
  runtime::FunctionDispatcher* const dispatcher = kernel_state()->function_dispatcher();
  PPCFunc* function = dispatcher->GetFunction(target);
  if (!function) {
    QEL_LOG_ERROR(log::sys, "XThread::Execute - No function registered at {:08X}. {}", target,
                  dispatcher->AdviseOnMissingFunction(target));
    SetExitStatus(static_cast<int>(status::kEntryPointNotFound));
    // Returning is enough to end the host thread. The exit status is already set, so whoever waits
    // for the thread sees the error.
    return;
  }
  PPCContext& context = *thread_state_->context();
  if (params.xapi_thread_startup) {
    context.r3.u64 = params.start_address;
    context.r4.u64 = params.start_context;
  } else {
    context.r3.u64 = params.start_context;
  }
  // An APC may have done it already.
  if (!main_fiber_) main_fiber_ = thread::Fiber::ConvertCurrentThread();
  QEL_LOG_NOISY_DEBUG(log::sys, "XThread::Execute - Calling function at {:08X}", target);
  {
    // The inner braces end this scope before Exit, which does not return to Execute.
    const thread::GuestCodeScope guest_code;
    function(context, memory()->virtual_membase());
  }
  // Behind a startup routine, r3 is not taken as the thread's result and the exit code is 0. A
  // function called directly returns its code in r3.
  Exit(params.xapi_thread_startup ? 0 : context.r3.s32);
}

// The first status stays: after Terminate(5), an Exit(0) changes nothing. The status is stored
// before the object is signalled, so that a waiter does not read it too early.
void XThread::SetExitStatus(int exit_code) {
  if (has_exit_status_.exchange(true) || !record()) return;
  record()->exit_status = static_cast<u32>(exit_code);
  record()->header.signal_state = 1;
}

// Ends the calling host thread, so it must be called on the thread that this object stands for.
// Terminate is the way to end another one.
void XThread::Exit(int exit_code) {
  record()->terminated = 1;
  RundownAPCs(true);
  SetExitStatus(exit_code);
  thread::Thread::Exit(exit_code);
}

X_STATUS XThread::Terminate(int exit_code) {
  // The status goes first, because the next line does not return when a thread terminates itself.
  SetExitStatus(exit_code);
  if (IsInThread(this)) thread::Thread::Exit(exit_code);
  if (thread_) thread_->Terminate(exit_code);
  return status::kSuccess;
}

// Lets a guest thread end itself at a point of its own choosing once the title is being
// terminated. Host threads, and threads without an XThread, carry on.
void XThread::CheckTitleTermination() {
  XThread* thread = current_thread;
  if (thread && thread->is_guest_thread() && thread->kernel_state()->is_terminating_title()) {
    thread->Exit(0);
  }
}

// Passes no guest addresses to the base class, because its Execute replaces the one that would
// call them.
XHostThread::XHostThread(KernelState* kernel_state, u32 stack_size, u32 creation_flags,
                         std::function<int()> body)
    : XThread(kernel_state, stack_size, 0, 0, 0, creation_flags, false), body_(std::move(body)) {}

void XHostThread::Execute() {
  QEL_LOG_DEBUG(log::sys, "XThread::Execute thid {} (handle={:08X}, '{}', native={:08X}, <host>)",
                thread_id(), handle(), name(), thread::current_thread_system_id());
  // The body's result becomes the exit code, and Exit does the same rundown and signalling as for
  // a guest thread.
  Exit(body_());
}

}  // namespace qel::system
