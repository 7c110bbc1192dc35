#pragma once

#include <qel/thread/atomic.h>
#include <qel/thread/wait.h>
#include <qel/types.h>

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

namespace qel::thread {

u32 logical_processor_count();

// The operating system's number for the calling thread.
u32 current_thread_system_id();
// The id set with set_current_thread_id, else the operating system's.
u32 current_thread_id();
void set_current_thread_id(u32 id);
void set_current_thread_name(std::string_view name);

// Allows the process to run on every processor, regardless of its inherited affinity.
void EnableAffinityConfiguration();

// Gives up the rest of the time slice, with a full memory fence.
void MaybeYield();
void SyncMemory();

enum class SleepResult { kSuccess, kAlerted };

// Sleeps whole milliseconds. Anything shorter only yields.
void Sleep(std::chrono::microseconds duration);
// The same, but ends with kAlerted once callbacks queued for the thread have run.
SleepResult AlertableSleep(std::chrono::microseconds duration);
// Sleeps with the resolution of the host's timers. For host threads only: a thread is neither
// suspended nor terminated in here.
void SleepUntil(std::chrono::steady_clock::time_point time);

// Thread-local slots with the initial value 0. A handle of 0xFFFFFFFF is invalid.
u32 AllocateTlsHandle();
bool FreeTlsHandle(u32 handle);
u64 GetTlsValue(u32 handle);
bool SetTlsValue(u32 handle, u64 value);

// A host thread, signalled once it has ended. Destroying the object neither stops the thread nor
// waits for it.
class Thread : public WaitHandle {
 public:
  struct CreationParameters {
    // At least 1 MiB is allocated.
    u64 stack_size = 4 * 1024 * 1024;
    bool create_suspended = false;
    i32 initial_priority = 0;
  };

  // Null, with a line in the log, when the system refuses another thread.
  static std::unique_ptr<Thread> Create(CreationParameters parameters,
                                        std::function<void()> start_routine);

  // The calling thread's own object, the same for as long as the thread runs.
  static Thread* GetCurrentThread();

  // Ends the calling thread without running the destructors of the frames below. Thread-local
  // objects are destroyed, and mutants that it owns are abandoned. The exit code is ignored, and
  // only documents the reason.
  [[noreturn]] static void Exit(int exit_code);

  virtual u32 system_id() const = 0;
  const std::string& name() const { return name_; }
  virtual void set_name(std::string name) { name_ = std::move(name); }

  // Only stored; it does not affect the operating system's scheduler.
  virtual int priority() = 0;
  virtual void set_priority(int priority) = 0;
  // One bit for each of the first 64 processors.
  virtual u64 affinity_mask() = 0;
  virtual void set_affinity_mask(u64 mask) = 0;

  // Runs the callback on this thread in its next alertable wait or sleep.
  virtual void QueueUserCallback(std::function<void()> callback) = 0;

  // A thread runs while its suspend count is 0. See qel/thread/host_code.h for where it can stop.
  // Both return the previous count, and false when the thread has ended.
  virtual bool Resume(u32* previous_suspend_count = nullptr) = 0;
  virtual bool Suspend(u32* previous_suspend_count = nullptr) = 0;

  // Ends the thread as Exit would, and returns once it has left its stack. The caller holds no
  // lock.
  virtual void Terminate(int exit_code) = 0;

 private:
  std::string name_;
};

}  // namespace qel::thread
