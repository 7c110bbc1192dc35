#pragma once

#include <qel/system/guest_records.h>
#include <qel/system/xobject.h>
#include <qel/types.h>

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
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
// Life: `Create` builds all this and starts the host thread; the thread ends itself with `Exit`, or
// somebody ends it with `Terminate`. Until the host thread has left its stack it holds a reference
// and a count of the first handle, so nothing that it uses is freed before.
class XThread : public XObject {
 public:
  static constexpr Type kObjectType = Type::kThread;
  static constexpr u32 kMinimumStackSize = 0x4000;

  enum CreationFlag : u32 {
    kCreateSuspended = 0x01,
    kHighPriority = 0x20,
    kNormalPriority = 0x40,
    // The highest byte has one bit for each processor that the thread may start on.
  };

  struct CreationParams {
    u32 stack_size = 0;
    u32 xapi_thread_startup = 0;  // 0: the thread begins at its start address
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

  // The calling thread's own object; null on threads that are none of the kernel's.
  static XThread* GetCurrentThread();
  static bool IsInThread() { return GetCurrentThread() != nullptr; }
  static bool IsInThread(const XThread* thread) { return GetCurrentThread() == thread; }
  // These want a current thread.
  static u32 GetCurrentThreadHandle();
  static u32 GetCurrentThreadId();
  static u32 GetLastError();
  static void SetLastError(u32 error);
  // Ends the calling guest thread when the kernel is ending the title.
  static void CheckTitleTermination();

  [[nodiscard]] X_STATUS Create();
  // Ends the calling thread, whose object this is.
  [[noreturn]] void Exit(int exit_code);
  // Ends the thread and returns once it has left its stack. The caller holds no lock.
  X_STATUS Terminate(int exit_code);

  const CreationParams& creation_params() const { return creation_params_; }
  u32 thread_id() const { return thread_id_; }
  bool is_guest_thread() const { return !is_host_object(); }
  bool main_thread() const { return main_thread_; }
  bool is_running() const { return running_.load(std::memory_order_acquire); }
  u32 exit_status() const { return record()->exit_status; }
  runtime::ThreadState* thread_state() const { return thread_state_.get(); }
  thread::Thread* thread() const { return thread_.get(); }
  // What the host thread became when it was converted to a fiber; touched by the thread alone.
  thread::Fiber* main_fiber() const { return main_fiber_; }
  void set_main_fiber(thread::Fiber* fiber) { main_fiber_ = fiber; }
  u32 pcr_address() const { return pcr_address_; }
  u32 stack_base() const { return stack_base_; }
  u32 stack_limit() const { return stack_limit_; }

  std::string name() const;
  void set_name(std::string_view name);
  u32 last_error() const { return record()->last_error; }
  void set_last_error(u32 error) { record()->last_error = error; }

  // What the thread's waits keep alive. A wait may end the thread without unwinding, and then these
  // references are released here. Touched by the thread alone.
  std::vector<object_ref<XObject>>& wait_references() { return wait_references_; }

  // Keeps the mutant for as long as the thread.
  void AcquireMutantOnStartup(object_ref<XMutant> mutant);

  // Asynchronous procedure calls: guest routines that run on this thread when it next starts, or
  // waits alertably.
  void EnqueueApc(u32 normal_routine, u32 normal_context, u32 argument1, u32 argument2);
  void LockApc();
  void UnlockApc(bool queue_user_apc);
  // Only on this thread.
  void DeliverAPCs();
  // While a thread is in critical regions no calls are delivered to it.
  void EnterCriticalRegion();
  void LeaveCriticalRegion();

  // Thread-local slots. False when the slot lies outside the thread's storage.
  bool GetTLSValue(u32 slot, u32* value_out) const;
  bool SetTLSValue(u32 slot, u32 value);

  // The guest's choices are kept in its records. The host hears of them only when the configuration
  // says so.
  void SetPriority(i32 priority);
  i32 priority() const { return priority_; }  // as the guest set it
  i32 QueryPriority() const;
  void SetAffinity(u32 affinity);
  void SetActiveCpu(u8 cpu);
  u8 active_cpu() const;
  u32 suspend_count() const { return record()->suspend_count; }
  X_STATUS Suspend(u32* previous_count = nullptr);
  X_STATUS Resume(u32* previous_count = nullptr);
  // For the calling thread. The interval counts 100 ns; negative ones are relative.
  X_STATUS Delay(u32 processor_mode, u32 alertable, i64 interval);

  bool Save(stream::ByteStream* stream) override;
  static object_ref<XThread> Restore(KernelState* kernel_state, stream::ByteStream* stream);
  thread::WaitHandle* GetWaitHandle() override;

 protected:
  // What the host thread does; for a guest thread: run the guest function.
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
  // The first one counts.
  void SetExitStatus(int exit_code);

  class ApcLock;

  u32 TakeFirstApc(u32 processor_mode);
  void Deliver(u32 apc_address);
  // Takes no more calls and empties the queues. Guest code may want to hear of its own records.
  void RundownAPCs(bool run_routines);
  void WakeForApc();

  CreationParams creation_params_;
  std::vector<object_ref<XMutant>> startup_mutants_;
  std::vector<object_ref<XObject>> wait_references_;
  u32 thread_id_ = 0;
  u32 scratch_address_ = 0;
  u32 tls_static_address_ = 0;   // what the compiler placed in thread-local variables
  u32 tls_dynamic_address_ = 0;  // the slots, right behind it
  u32 tls_total_size_ = 0;
  u32 pcr_address_ = 0;
  // The stack grows from base to limit, between two pages that nothing may touch.
  u32 stack_alloc_base_ = 0;
  u32 stack_alloc_size_ = 0;
  u32 stack_base_ = 0;
  u32 stack_limit_ = 0;
  bool main_thread_ = false;
  std::atomic<bool> running_{false};
  std::atomic<bool> has_exit_status_{false};
  std::unique_ptr<runtime::ThreadState> thread_state_;
  i32 priority_ = 0;
  u32 apc_irql_ = 0;  // from before LockApc
  std::unique_ptr<thread::Thread> thread_;
  thread::Fiber* main_fiber_ = nullptr;

  mutable std::mutex name_mutex_;
  std::string name_;  // guarded by name_mutex_
};

// A worker of the host that the kernel treats as one of its threads: it can own mutants, set events
// and queue calls.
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
