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
// Life: constructed and registered; `Create` builds the rest and starts the host thread; the thread
// ends itself with `Exit`, or somebody ends it with `Terminate`. While it runs it holds a count on
// its own handle. What a running thread uses is freed only after its host thread has left its
// stack.
class XThread : public XObject {
 public:
  static constexpr Type kObjectType = Type::kThread;

  struct CreationParams {
    u32 stack_size = 0;
    u32 xapi_thread_startup = 0;
    u32 start_address = 0;
    u32 start_context = 0;
    u32 creation_flags =
        0;  // bit 0: suspended; bits 5 and 6: host priority; bits 24 to 31: processors
    u32 guest_process = 0;
  };

  // An empty thread, for restoring a saved one.
  explicit XThread(KernelState* kernel_state);
  XThread(KernelState* kernel_state, u32 stack_size, u32 xapi_thread_startup, u32 start_address,
          u32 start_context, u32 creation_flags, bool guest_thread, bool main_thread = false,
          u32 guest_process = 0);
  ~XThread() override;

  static XThread* GetCurrentThread();
  static bool IsInThread();
  static bool IsInThread(const XThread* thread);
  static u32 GetCurrentThreadHandle();
  static u32 GetCurrentThreadId();
  static u32 GetLastError();
  static void SetLastError(u32 error);
  // Ends the calling guest thread when the kernel is ending the title.
  static void CheckTitleTermination();

  X_STATUS Create();
  // Only on the calling thread; does not return.
  [[noreturn]] void Exit(int exit_code);
  X_STATUS Terminate(int exit_code);

  const CreationParams& creation_params() const { return creation_params_; }
  u32 thread_id() const { return thread_id_; }
  bool is_guest_thread() const { return guest_thread_; }
  bool main_thread() const { return main_thread_; }
  bool is_running() const { return running_.load(std::memory_order_acquire); }
  runtime::ThreadState* thread_state() const { return thread_state_.get(); }
  thread::Thread* thread() const { return thread_.get(); }
  thread::Fiber* main_fiber() const { return main_fiber_; }
  void set_main_fiber(thread::Fiber* fiber) { main_fiber_ = fiber; }
  u32 pcr_address() const { return pcr_address_; }
  u32 stack_base() const { return stack_base_; }
  u32 stack_limit() const { return stack_limit_; }

  std::string name() const;
  void set_name(std::string_view name);
  u32 last_error();
  void set_last_error(u32 error);

  void AcquireMutantOnStartup(object_ref<XMutant> mutant);

  // Asynchronous procedure calls.
  void EnqueueApc(u32 normal_routine, u32 normal_context, u32 arg1, u32 arg2);
  void LockApc();
  void UnlockApc(bool queue_user_apc);
  void DeliverAPCs();
  void EnterCriticalRegion();
  void LeaveCriticalRegion();

  // Thread-local slots. False when the slot lies outside the thread's storage.
  bool GetTLSValue(u32 slot, u32* value_out);
  bool SetTLSValue(u32 slot, u32 value);

  // Scheduling.
  void SetPriority(i32 priority);
  i32 QueryPriority();
  void SetAffinity(u32 affinity);
  void SetActiveCpu(u8 cpu);
  u8 active_cpu() const;
  u32 suspend_count() const;
  X_STATUS Suspend(u32* previous_count = nullptr);
  X_STATUS Resume(u32* previous_count = nullptr);
  X_STATUS Delay(u32 processor_mode, u32 alertable, i64 interval);

  bool Save(stream::ByteStream* stream) override;
  static object_ref<XThread> Restore(KernelState* kernel_state, stream::ByteStream* stream);
  thread::WaitHandle* GetWaitHandle() override;

 protected:
  // What the host thread does; for a guest thread: run the guest function.
  virtual void Execute();

 private:
  void RunHostThread();
  bool AllocateStack(u32 size);
  void FreeStack();
  bool AllocateThreadLocalStorage();
  void InitializeControlRegion();
  void InitializeGuestObject();
  void LeaveProcess();
  void RundownAPCs();
  void WakeForApc();

  CreationParams creation_params_;
  std::vector<object_ref<XMutant>> startup_mutants_;
  u32 thread_id_ = 0;
  u32 scratch_address_ = 0;
  u32 tls_static_address_ = 0;
  u32 tls_dynamic_address_ = 0;
  u32 tls_total_size_ = 0;
  u32 pcr_address_ = 0;
  u32 stack_alloc_base_ = 0;
  u32 stack_alloc_size_ = 0;
  u32 stack_base_ = 0;
  u32 stack_limit_ = 0;
  bool guest_thread_ = false;
  bool main_thread_ = false;
  std::atomic<bool> running_{false};
  std::unique_ptr<runtime::ThreadState> thread_state_;
  i32 priority_ = 0;
  u32 apc_irql_ = 0;
  std::unique_ptr<thread::Thread> thread_;
  thread::Fiber* main_fiber_ = nullptr;

  mutable std::mutex name_mutex_;
  std::string name_;  // guarded by name_mutex_
};

// A worker of the host that the kernel treats as one of its threads: it can own mutants, set events
// and queue APCs.
class XHostThread : public XThread {
 public:
  XHostThread(KernelState* kernel_state, u32 stack_size, u32 creation_flags,
              std::function<int()> body);

 protected:
  void Execute() override;

 private:
  std::function<int()> body_;
};

}  // namespace qel::system
