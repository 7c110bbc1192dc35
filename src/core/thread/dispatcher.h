#pragma once

#include <qel/thread/host_code.h>
#include <qel/thread/thread.h>
#include <qel/thread/wait.h>
#include <qel/types.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "core/linux/stack.h"

// The implementation of qel/thread/wait.h. One process-wide lock guards every waitable object and
// every list of waiting threads. That makes it simple to acquire several objects at once, to signal
// one and wait for another atomically, and to pass a signal on to exactly the threads that wait.
//
// The thread that signals an object acquires it on behalf of the first waiter that it satisfies,
// and wakes that waiter. A thread that is suspended in a wait acquires nothing until it is resumed.
namespace qel::thread {

class MutantObject;
class ThreadObject;
struct Waiter;

// Holds the lock. Functions that need it take this object as proof.
class DispatcherLock {
 public:
  DispatcherLock() = default;
  ~DispatcherLock() {
    if (lock_.owns_lock()) Unlock();
  }
  DispatcherLock(const DispatcherLock&) = delete;
  DispatcherLock& operator=(const DispatcherLock&) = delete;

  void Lock() { lock_.lock(); }
  void Unlock();

  // Has the thread look at its state, once the lock is free for it.
  void Wake(ThreadObject& thread);

 private:
  static constinit std::mutex mutex_;

  HostCodeScope host_code_;
  std::unique_lock<std::mutex> lock_{mutex_};
};

// One object in one thread's wait.
struct WaitBlock {
  class Object* object;
  Waiter* waiter;
  WaitBlock* next;
  WaitBlock* previous;
};

// Reference-counted: owned by its handles, the waits that block on it, and anything else that can
// signal it.
class Object {
 public:
  // All of these require the dispatcher lock.
  void Retain() { ++references_; }
  void Release() {
    if (--references_ == 0) delete this;
  }

  virtual bool IsSignalled(const ThreadObject& thread) const = 0;
  // See WaitHandle::signal_state.
  virtual i32 SignalState() const = 0;
  // Takes the signalled object for the thread. True when its last owner abandoned it.
  virtual bool Take(ThreadObject& thread) = 0;
  // What SignalAndWait does to its first object.
  virtual bool Signal(DispatcherLock& lock, ThreadObject& thread) { return false; }

  // Passes the object on to waiting threads, in FIFO order, while it is signalled.
  void ServeWaiters(DispatcherLock& lock);

  void Link(WaitBlock& block);
  void Unlink(WaitBlock& block);

 protected:
  virtual ~Object() = default;

 private:
  u32 references_ = 1;
  WaitBlock* first_ = nullptr;
  WaitBlock* last_ = nullptr;
};

// A callback that waits for its thread's next alertable wait.
struct QueuedCallback {
  std::shared_ptr<const std::function<void()>> function;
  const Object* timer;  // that queued it, or null
};

// A thread, as the waits know it. It holds a reference to itself until it has ended.
class ThreadObject final : public Object {
 public:
  bool IsSignalled(const ThreadObject& thread) const override { return ended; }
  i32 SignalState() const override { return ended; }
  bool Take(ThreadObject& thread) override { return false; }

  // Guarded by the dispatcher lock.
  bool ending = false;  // it runs its last destructors and cannot be stopped any more
  bool ended = false;
  std::list<QueuedCallback> callbacks;
  std::vector<MutantObject*> mutants;  // that it owns

  // Written under the lock, but also read by the thread's signal handler.
  std::atomic<u32> suspend_count{0};
  std::atomic<bool> exit_requested{false};

  // Counts wake-ups. The thread sleeps on this word.
  std::atomic<u32> wakeups{0};
  // Count the requests to look whether it is to stop. Those who made one sleep on the answers.
  std::atomic<u32> stop_requests{0};
  std::atomic<u32> stop_answers{0};

  std::atomic<u32> system_id{0};  // 0 until the thread has started
  std::atomic<int> priority{0};

  // Accessed only by the thread itself.
  std::unique_ptr<Thread> own_handle;
  StackPosition exit;  // where Thread::Exit returns to
};

// The calling thread.
ThreadObject& CurrentThread();

struct WaitOutcome {
  WaitResult result;
  std::size_t index = 0;
};

// Blocks until the objects can be acquired, callbacks have run (when alertable) or the timeout
// expires. Releases the lock that it is passed, because the thread may end here. Without blocks it
// sleeps.
WaitOutcome WaitForObjects(DispatcherLock& lock, ThreadObject& thread, std::span<WaitBlock> blocks,
                           bool wait_all, bool is_alertable, u32 timeout_ms);

// A handle for callers: an interface of qel/thread/wait.h over an object. The constructor takes
// over the object's first reference.
template <typename Interface, typename T>
class Handle : public Interface {
 public:
  explicit Handle(T* object) : object_(*object) {}
  ~Handle() override {
    DispatcherLock lock;
    object_.Release();
  }
  void* native_handle() const override { return static_cast<Object*>(&object_); }
  i32 signal_state() const override {
    DispatcherLock lock;
    return object_.SignalState();
  }

 protected:
  T& object_;
};

}  // namespace qel::thread
