#pragma once

#include <qel/chrono/clock.h>
#include <qel/types.h>

#include <chrono>
#include <cstddef>
#include <functional>
#include <memory>
#include <utility>

// Objects to wait for, and the waits. Any thread may use any object at any time. An object that is
// destroyed during a wait stays what it was for the threads that wait for it.
//
// Time-outs are the low 32 bits of the count of milliseconds: 0 only tests, 0xFFFFFFFF (that is, -1
// or milliseconds::max()) waits without end.
//
// An alertable wait that would have to block runs instead all callbacks that are queued for its
// thread, by Thread::QueueUserCallback or by timers, and ends with kUserCallback.
//
// Suspended and terminated threads stop inside a wait, so hold no lock when you call one, unless
// the time-out is 0.
namespace qel::thread {

enum class WaitResult {
  kSuccess,
  kUserCallback,
  kTimeout,
  kAbandoned,  // as kSuccess, but a mutant's last owner ended without releasing it
  kFailed,
};

class WaitHandle {
 public:
  virtual ~WaitHandle() = default;
  // The identity of the underlying object. Two handles of one thread return the same value.
  virtual void* native_handle() const = 0;
  // As the guest's kernel counts: above 0 when a wait would succeed. Events and timers 1, a
  // semaphore its count, a mutant 1 less the times that it is owned, a thread 1 once it has ended.
  virtual i32 signal_state() const = 0;
};

class Event : public WaitHandle {
 public:
  // Stays set until it is reset.
  static std::unique_ptr<Event> CreateManualResetEvent(bool initial_state);
  // Lets one waiting thread through for each time it is set.
  static std::unique_ptr<Event> CreateAutoResetEvent(bool initial_state);

  // Both return whether the event was set before.
  virtual bool Set() = 0;
  virtual bool Reset() = 0;
  // Releases the threads that are waiting (all, or one for an auto-reset event) and leaves the
  // event reset.
  virtual bool Pulse() = 0;
};

class Semaphore : public WaitHandle {
 public:
  // Null when the counts make no sense.
  static std::unique_ptr<Semaphore> Create(int initial_count, int maximum_count);

  // False, and nothing changed, when the count would pass its maximum.
  virtual bool Release(int release_count, int* previous_count) = 0;
};

// A recursive lock that a thread owns and that can be waited for together with other objects.
class Mutant : public WaitHandle {
 public:
  static std::unique_ptr<Mutant> Create(bool initial_owner);

  // False when the calling thread does not own it.
  virtual bool Release() = 0;
};

// Becomes signalled at its due time, then again after each period. The callback runs on the thread
// that set the timer, in one of its alertable waits. Setting a timer replaces what was set before;
// after that, and after Cancel, the earlier callback does not begin any more.
class Timer : public WaitHandle {
 public:
  using Callback = std::function<void()>;
  // 100 ns units.
  using RelativeTime = chrono::HundredNanoseconds;
  using SteadyPoint = std::chrono::steady_clock::time_point;
  using SystemPoint = chrono::HostNtClock::time_point;

  // Stays signalled until it is set again.
  static std::unique_ptr<Timer> CreateManualResetTimer();
  // Lets one waiting thread through each time.
  static std::unique_ptr<Timer> CreateSynchronizationTimer();

  virtual bool SetOnceAfter(RelativeTime due, Callback callback = {}) = 0;
  virtual bool SetOnceAt(SteadyPoint due, Callback callback = {}) = 0;
  virtual bool SetOnceAt(SystemPoint due, Callback callback = {}) = 0;
  virtual bool SetRepeatingAfter(RelativeTime due, std::chrono::milliseconds period,
                                 Callback callback = {}) = 0;
  virtual bool SetRepeatingAt(SteadyPoint due, std::chrono::milliseconds period,
                              Callback callback = {}) = 0;
  virtual bool SetRepeatingAt(SystemPoint due, std::chrono::milliseconds period,
                              Callback callback = {}) = 0;
  virtual bool Cancel() = 0;
};

// While one exists, the threads that the calling thread wakes sleep on. Not nested, and not during
// a wait.
class WakeUpDelay {
 public:
  WakeUpDelay();
  ~WakeUpDelay();
  WakeUpDelay(const WakeUpDelay&) = delete;
  WakeUpDelay& operator=(const WakeUpDelay&) = delete;
};

WaitResult Wait(WaitHandle* handle, bool is_alertable, std::chrono::milliseconds timeout);

// Sets an event, or releases a semaphore or mutant once, and waits for the other object, with
// nothing in between that another thread could see. kFailed when the first cannot be signalled.
WaitResult SignalAndWait(WaitHandle* to_signal, WaitHandle* to_wait, bool is_alertable,
                         std::chrono::milliseconds timeout);

// Waits for one of the objects, or for all at once: then either every object is taken or none. The
// second value is the lowest index that ended the wait. At most 64 objects, and for all of them no
// object twice; otherwise kFailed.
std::pair<WaitResult, std::size_t> WaitMultiple(WaitHandle* const* handles, std::size_t count,
                                                bool wait_all, bool is_alertable,
                                                std::chrono::milliseconds timeout);

inline std::pair<WaitResult, std::size_t> WaitAny(WaitHandle* const* handles, std::size_t count,
                                                  bool is_alertable,
                                                  std::chrono::milliseconds timeout) {
  return WaitMultiple(handles, count, false, is_alertable, timeout);
}
inline WaitResult WaitAll(WaitHandle* const* handles, std::size_t count, bool is_alertable,
                          std::chrono::milliseconds timeout) {
  return WaitMultiple(handles, count, true, is_alertable, timeout).first;
}

}  // namespace qel::thread
