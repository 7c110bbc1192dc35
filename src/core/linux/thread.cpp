#include <fmt/format.h>
#include <pthread.h>
#include <qel/logging.h>
#include <qel/thread/exit_hook.h>
#include <qel/thread/thread.h>
#include <sched.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fstream>
#include <memory>
#include <utility>

#include "core/linux/futex.h"
#include "core/linux/stack.h"
#include "core/thread/dispatcher.h"
#include "core/thread/wait_objects.h"

namespace qel::thread {

constinit thread_local detail::HostCodeState detail::host_code;

namespace {

// Null before the thread first uses this layer, and after it has ended.
constinit thread_local ThreadObject* current_thread = nullptr;

constinit std::atomic<void (*)()> exit_hook = nullptr;

// Both ask a thread to look whether it is to stop. The second also breaks off what the thread waits
// for in the operating system, since a thread that is to end needs no result.
//
// Real-time signals would queue up while a thread is suspended and resumed in quick succession, and
// the system refuses them once its queue is full. Debuggers pass these two on without stopping.
constexpr int kSuspendSignal = SIGURG;
constexpr int kExitSignal = SIGIO;

// Acknowledges the requests to stop.
void AnswerStopRequests(ThreadObject& thread) {
  const u32 requests = thread.stop_requests;
  u32 answers = thread.stop_answers;
  // A signal that comes in here may answer more.
  while (static_cast<i32>(requests - answers) > 0 &&
         !thread.stop_answers.compare_exchange_weak(answers, requests)) {
  }
  FutexWake(&thread.stop_answers);
}

void OnStopSignal(int) {
  ThreadObject* thread = current_thread;
  if (!thread) return;
  const int saved_errno = errno;
  if (HostCodeDepth() == 0) {
    detail::HonorStopRequestsInGuestCode();
  } else {
    detail::host_code.stop_pending.store(true, std::memory_order_relaxed);
    AnswerStopRequests(*thread);
  }
  errno = saved_errno;
}

// The last function of a thread, after its thread-local objects are destroyed.
void EndThread(void* argument) {
  auto& thread = *static_cast<ThreadObject*>(argument);
  thread.own_handle.reset();
  current_thread = nullptr;
  std::list<QueuedCallback> dropped;
  DispatcherLock lock;
  thread.ended = true;
  dropped.swap(thread.callbacks);
  for (MutantObject* mutant : std::exchange(thread.mutants, {})) mutant->Abandon(lock);
  AnswerStopRequests(thread);
  thread.ServeWaiters(lock);
  thread.Release();
}

// The key's destructor runs at the end of every thread that has a value, also of those that others
// started.
pthread_key_t EndKey() {
  static const pthread_key_t key = [] {
    struct sigaction action = {};
    action.sa_handler = OnStopSignal;
    sigaction(kExitSignal, &action, nullptr);
    action.sa_flags = SA_RESTART;
    sigaction(kSuspendSignal, &action, nullptr);
    pthread_key_t new_key;
    pthread_key_create(&new_key, EndThread);
    return new_key;
  }();
  return key;
}

// Ties the calling thread to its object. Gives the signal mask from before.
sigset_t Attach(ThreadObject& thread) {
  pthread_setspecific(EndKey(), &thread);
  current_thread = &thread;
  thread.system_id = current_thread_system_id();
  FutexWake(&thread.system_id);
  sigset_t stop_signals;
  sigemptyset(&stop_signals);
  sigaddset(&stop_signals, kSuspendSignal);
  sigaddset(&stop_signals, kExitSignal);
  sigset_t previous;
  pthread_sigmask(SIG_UNBLOCK, &stop_signals, &previous);
  return previous;
}

struct Start {
  ThreadObject& thread;
  std::function<void()> routine;
};

void RunStartRoutine(void* argument) {
  detail::HonorStopRequests();  // the thread may have been created suspended
  static_cast<Start*>(argument)->routine();
}

// Thread::Exit returns to this function. AddressSanitizer drops its fake stack on the way, so this
// function must not have a frame there.
[[clang::no_sanitize("address")]] void* ThreadMain(void* argument) {
  std::unique_ptr<Start> start(static_cast<Start*>(argument));
  const sigset_t signal_mask = Attach(start->thread);
  CallWithExit(start->thread.exit, RunStartRoutine, start.get());
  // The exit may have started in a signal handler.
  pthread_sigmask(SIG_SETMASK, &signal_mask, nullptr);
  // Not in EndThread: by then the system may have cleared the other thread-specific keys.
  if (const auto hook = exit_hook.load()) hook();
  DispatcherLock lock;
  start->thread.ending = true;
  start->thread.exit_requested = false;
  return nullptr;
}

class ThreadHandle final : public Handle<Thread, ThreadObject> {
 public:
  using Handle::Handle;

  u32 system_id() const override {
    while (object_.system_id == 0) FutexWait(object_.system_id, 0);
    return object_.system_id;
  }

  void set_name(std::string name) override {
    // Cut after 15 bytes by the system.
    std::ofstream(fmt::format("/proc/self/task/{}/comm", system_id())) << name;
    Thread::set_name(std::move(name));
  }

  int priority() override { return object_.priority; }
  void set_priority(int priority) override { object_.priority = priority; }

  u64 affinity_mask() override {
    cpu_set_t processors;
    u64 mask = 0;
    if (sched_getaffinity(system_id(), sizeof(processors), &processors) == 0) {
      std::memcpy(&mask, &processors, sizeof(mask));
    }
    return mask;
  }
  void set_affinity_mask(u64 mask) override {
    cpu_set_t processors = {};
    std::memcpy(&processors, &mask, sizeof(mask));
    sched_setaffinity(system_id(), sizeof(processors), &processors);
  }

  void QueueUserCallback(std::function<void()> callback) override {
    auto shared = std::make_shared<const std::function<void()>>(std::move(callback));
    DispatcherLock lock;
    if (object_.ended) return;
    object_.callbacks.push_back({std::move(shared), nullptr});
    lock.Wake(object_);
  }

  bool Resume(u32* previous_suspend_count) override {
    DispatcherLock lock;
    const u32 count = object_.suspend_count;
    if (previous_suspend_count) *previous_suspend_count = object_.ended ? 0 : count;
    if (object_.ended) return false;
    if (count > 0) --object_.suspend_count;
    if (count == 1) lock.Wake(object_);
    return true;
  }

  bool Suspend(u32* previous_suspend_count) override {
    if (previous_suspend_count) *previous_suspend_count = 0;
    const bool is_self = &object_ == current_thread;
    DispatcherLock lock;
    if (object_.ended) return false;
    const u32 count = object_.suspend_count++;
    if (previous_suspend_count) *previous_suspend_count = count;
    const u32 request = is_self ? 0 : RequestStop(lock, kSuspendSignal);
    lock.Unlock();
    if (is_self) {
      detail::HonorStopRequests();
    } else {
      AwaitAnswer(request);
    }
    return true;
  }

  void Terminate(int exit_code) override {
    if (&object_ == current_thread) Exit(exit_code);
    // Repeated, because the thread may have entered a system call just after the signal.
    constexpr std::chrono::milliseconds kPatience(50);
    do {
      DispatcherLock lock;
      if (object_.ended) return;
      if (!object_.ending) object_.exit_requested = true;
      RequestStop(lock, kExitSignal);
    } while (Wait(this, false, kPatience) == WaitResult::kTimeout);
  }

 private:
  // Makes the thread check whether it has to stop, whatever it is doing. Returns the request's
  // number, for awaiting the acknowledgement.
  u32 RequestStop(DispatcherLock& lock, int signal) {
    const u32 request = ++object_.stop_requests;
    lock.Wake(object_);
    // A thread that has not started yet looks when it does. One that has cannot end while we hold
    // the lock.
    if (object_.system_id != 0) tgkill(getpid(), object_.system_id, signal);
    return request;
  }

  void AwaitAnswer(u32 request) {
    while (true) {
      const u32 answers = object_.stop_answers;
      if (static_cast<i32>(answers - request) >= 0) return;
      FutexWait(object_.stop_answers, answers);
    }
  }
};

std::unique_ptr<ThreadHandle> NewHandle(ThreadObject& thread) {
  DispatcherLock lock;
  thread.Retain();
  return std::make_unique<ThreadHandle>(&thread);
}

}  // namespace

void SetExitHook(void (*hook)()) { exit_hook = hook; }

ThreadObject& CurrentThread() {
  if (!current_thread) Attach(*new ThreadObject);
  return *current_thread;
}

void detail::HonorStopRequests() {
  ThreadObject& thread = *current_thread;
  host_code.stop_pending.store(false, std::memory_order_relaxed);
  while (true) {
    const u32 wakeups = thread.wakeups;
    AnswerStopRequests(thread);
    if (thread.exit_requested) Thread::Exit(0);
    if (thread.suspend_count == 0) return;
    FutexWait(thread.wakeups, wakeups);
  }
}

void detail::HonorStopRequestsInGuestCode() {
  ThreadObject& thread = *current_thread;
  if (host_code.spin_locks == 0 || thread.exit_requested) return HonorStopRequests();
  host_code.stop_pending.store(true, std::memory_order_relaxed);
  AnswerStopRequests(thread);
}

std::unique_ptr<Thread> Thread::Create(CreationParameters parameters,
                                       std::function<void()> start_routine) {
  constexpr u64 kMinimumStackSize = 1024 * 1024;
  auto* thread = new ThreadObject;
  thread->suspend_count = parameters.create_suspended ? 1 : 0;
  std::unique_ptr<Thread> handle = NewHandle(*thread);
  auto start = std::make_unique<Start>(*thread, std::move(start_routine));

  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
  pthread_attr_setstacksize(&attributes, std::max(parameters.stack_size, kMinimumStackSize));
  pthread_t id;
  const int error = pthread_create(&id, &attributes, ThreadMain, start.get());
  pthread_attr_destroy(&attributes);
  if (error != 0) {
    QEL_LOG_ERROR(log::core, "The system refuses a thread: {}", std::strerror(error));
    DispatcherLock lock;
    thread->Release();
    return nullptr;
  }
  start.release();
  return handle;
}

Thread* Thread::GetCurrentThread() {
  ThreadObject& thread = CurrentThread();
  if (!thread.own_handle) thread.own_handle = NewHandle(thread);
  return thread.own_handle.get();
}

void Thread::Exit(int exit_code) {
  // No request to stop may arrive in between.
  detail::SetHostCodeDepth(1);
  ThreadObject& thread = CurrentThread();
  if (thread.exit.pointer) ExitTo(thread.exit);
  // A thread that this layer did not start: its first function is unknown, so the system has to
  // unwind it.
  pthread_exit(nullptr);
}

}  // namespace qel::thread
