#pragma once

#include <qel/system/guest_records.h>
#include <qel/system/xobject.h>
#include <qel/types.h>

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace qel::runtime {
class ThreadState;
}
namespace qel::thread {
class Thread;
struct Fiber;
}  // namespace qel::thread

namespace qel::system {

class XMutant;

// A guest thread: its guest records, its stack, its thread-local storage, its registers, and the
// one host thread on which its recompiled code runs.
//
// Lifetime: `Create` allocates all of this and starts the host thread; the thread ends with `Exit`,
// or another ends it with `Terminate`. The host thread retains the object and its first handle
// until it has left its stack, so nothing that it uses is freed early.
class XThread : public XObject {
 public:
  static constexpr Type kObjectType = Type::kThread;
  static constexpr u32 kMinimumStackSize = 0x4000;
  // Where the guest's stacks are, also those of fibers.
  static constexpr u32 kStackHeapAddress = 0x70000000;
  static constexpr u32 kStackHeapEnd = 0x7F000000;
  // A stack begins with an empty frame. Its zeros end the chain of frames, and the first function
  // may save its arguments in it.
  static constexpr u32 kFirstFrameSize = 80;

  enum CreationFlag : u32 {
    kCreateSuspended = 0x01,
    kHighPriority = 0x20,
    kNormalPriority = 0x40,
    // The top byte is the initial affinity mask.
    kOnFirstProcessor = 0x01000000,
  };

  struct CreationParams {
    u32 stack_size = 0;
    u32 xapi_thread_startup = 0;  // 0: the thread starts at `start_address`
    u32 start_address = 0;
    u32 start_context = 0;
    u32 creation_flags = 0;
    u32 guest_process = 0;  // 0: the title
  };

  // An empty thread, for restoring a saved one.
  explicit XThread(KernelState* kernel_state);
  XThread(KernelState* kernel_state, u32 stack_size, u32 xapi_thread_startup, u32 start_address,
          u32 start_context, u32 creation_flags, bool guest_thread, bool main_thread = false,
          u32 guest_process = 0);
  ~XThread() override;

  // Null on a host thread that the kernel did not create.
  static XThread* GetCurrentThread();
  static bool IsInThread() { return GetCurrentThread() != nullptr; }
  static bool IsInThread(const XThread* thread) { return GetCurrentThread() == thread; }
  // These require a current thread.
  static u32 GetCurrentThreadHandle();
  static u32 GetCurrentThreadId();
  static u32 GetLastError();
  static void SetLastError(u32 error);
  // Exits the calling guest thread if the title is being terminated.
  static void CheckTitleTermination();

  [[nodiscard]] X_STATUS Create();
  // Must be called on this thread.
  [[noreturn]] void Exit(int exit_code);
  // Ends the thread and returns once it has left its stack. The caller holds no lock.
  X_STATUS Terminate(int exit_code);

  u32 thread_id() const { return thread_id_; }
  bool is_guest_thread() const { return !is_host_object(); }
  bool main_thread() const { return main_thread_; }
  bool is_running() const { return running_.load(std::memory_order_acquire); }
  u32 exit_status() const { return record()->exit_status; }
  runtime::ThreadState* thread_state() const { return thread_state_.get(); }
  thread::Thread* thread() const { return thread_.get(); }
  // The host thread's own fiber, once it was converted to one. Only this thread uses it.
  thread::Fiber* main_fiber() const { return main_fiber_; }
  void set_main_fiber(thread::Fiber* fiber) { main_fiber_ = fiber; }
  u32 pcr_address() const { return pcr_address_; }
  u32 stack_base() const { return stack_base_; }
  u32 stack_limit() const { return stack_limit_; }

  std::string name() const;
  void set_name(std::string_view name);
  u32 last_error() const { return record()->last_error; }
  void set_last_error(u32 error) { record()->last_error = error; }

  // References held by the current wait. A wait may exit the thread without unwinding, and they are
  // then released from here. Only this thread uses them.
  std::vector<object_ref<XObject>>& wait_references() { return wait_references_; }

  // Whether the thread waits for a lock that lives in guest memory.
  bool is_awaiting_lock() const { return is_awaiting_lock_; }
  void set_awaiting_lock(bool is_awaiting) { is_awaiting_lock_ = is_awaiting; }

  // The thread acquires the mutant when it starts, and holds it until it exits.
  void AcquireMutantOnStartup(object_ref<XMutant> mutant);

  // APCs: guest routines that run on this thread when it starts or next waits alertably.
  X_STATUS EnqueueApc(u32 normal_routine, u32 normal_context, u32 argument1, u32 argument2);
  // The same for a timer's routine, only on this thread. Once `setting` has expired, the routine is
  // not called any more.
  X_STATUS EnqueueTimerApc(u32 normal_routine, u32 normal_context, u32 argument1, u32 argument2,
                           std::weak_ptr<const void> setting);
  void LockApc();
  void UnlockApc(bool queue_user_apc);
  // Only on this thread. Returns whether any APC was delivered.
  bool DeliverAPCs();
  // APCs are not delivered inside a critical region.
  void EnterCriticalRegion();
  void LeaveCriticalRegion();

  // TLS slots. These return false if the slot is out of range.
  bool GetTLSValue(u32 slot, u32* value_out) const;
  bool SetTLSValue(u32 slot, u32 value);
  // Replaces the slots and thread-local variables by those of the current executable, for a thread
  // that is older. It must not be running guest code.
  void RenewThreadLocalStorage();

  // Priority and affinity are stored in the guest's records, and applied to the host thread only if
  // the configuration asks for it.
  void SetPriority(i32 priority);
  i32 priority() const { return priority_; }  // as the guest set it
  i32 QueryPriority() const;
  void SetAffinity(u32 affinity);
  void SetActiveCpu(u8 cpu);
  u8 active_cpu() const;
  u32 suspend_count() const { return record()->suspend_count; }
  X_STATUS Suspend(u32* previous_count = nullptr);
  X_STATUS Resume(u32* previous_count = nullptr);
  // Sleeps the calling thread. The interval is in units of 100 ns; a negative one is relative.
  X_STATUS Delay(u32 processor_mode, u32 alertable, i64 interval);

  bool Save(stream::ByteStream* stream) override;
  static object_ref<XThread> Restore(KernelState* kernel_state, stream::ByteStream* stream);
  thread::WaitHandle* GetWaitHandle() override;

 protected:
  // The host thread's body. For a guest thread, it runs the guest function.
  virtual void Execute();
  void OnHandlesClosed() override;

 private:
  class HostThread;

  X_KTHREAD* record() const { return guest_record<X_KTHREAD>(); }

  [[nodiscard]] bool AllocateStack(u32 size);
  void FreeStack();
  [[nodiscard]] bool AllocateThreadLocalStorage();
  void InitializeGuestObject();
  void InitializeControlRegion();
  void LeaveProcess();

  void Run();
  // On the host thread, after it has left its stack.
  void CleanUpAfterRun();
  // Only the first call has an effect.
  void SetExitStatus(int exit_code);

  struct TakenApc;

  X_STATUS QueueApc(u32 normal_routine, u32 normal_context, u32 argument1, u32 argument2,
                    u32* address_out);
  std::optional<TakenApc> TakeFirstApc(u32 processor_mode);
  // Whether the APC is the call of a timer that was cancelled, closed or set again since.
  bool IsCancelled(const TakenApc& apc);
  void Deliver(const TakenApc& apc);
  // Disables APC queuing and empties the queues, optionally calling each APC's rundown routine.
  void RundownAPCs(bool run_routines);
  void WakeForApc();

  CreationParams creation_params_;
  std::vector<object_ref<XMutant>> startup_mutants_;
  std::vector<object_ref<XObject>> wait_references_;
  u32 thread_id_ = 0;
  u32 scratch_address_ = 0;
  u32 tls_static_address_ = 0;   // the image's thread-local variables
  u32 tls_dynamic_address_ = 0;  // the TLS slots, which follow them
  u32 tls_total_size_ = 0;
  u32 pcr_address_ = 0;
  // The stack grows from base down to limit, between two guard pages.
  u32 stack_alloc_base_ = 0;
  u32 stack_alloc_size_ = 0;
  u32 stack_base_ = 0;
  u32 stack_limit_ = 0;
  bool main_thread_ = false;
  std::atomic<bool> running_{false};
  std::atomic<bool> has_exit_status_{false};
  std::atomic<bool> is_awaiting_lock_{false};
  std::atomic<bool> has_apc_wakeup_{false};  // among the host thread's callbacks
  std::unique_ptr<runtime::ThreadState> thread_state_;
  i32 priority_ = 0;
  // By the guest address of the APC. Only this thread uses them.
  std::unordered_map<u32, std::weak_ptr<const void>> timer_settings_;
  std::unique_ptr<thread::Thread> thread_;
  thread::Fiber* main_fiber_ = nullptr;

  mutable std::mutex name_mutex_;
  std::string name_;  // guarded by name_mutex_
};

// A host worker that is also a kernel thread, so it can own mutants, set events and queue APCs.
class XHostThread : public XThread {
 public:
  XHostThread(KernelState* kernel_state, u32 stack_size, u32 creation_flags,
              std::function<int()> body);

 protected:
  void Execute() override;

 private:
  const std::function<int()> body_;
};

}  // namespace qel::system
