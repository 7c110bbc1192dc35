#include <qel/thread/wait.h>

#include <algorithm>
#include <set>
#include <thread>
#include <utility>

#include "core/linux/futex.h"
#include "core/linux/thread_services.h"
#include "core/thread/dispatcher.h"
#include "core/thread/wait_objects.h"

namespace qel::thread {
namespace {

using SteadyClock = std::chrono::steady_clock;
using SharedCallback = std::shared_ptr<const Timer::Callback>;

class TimerObject;

// All timers that are set, and the thread that signals them when they are due. Guarded by the
// dispatcher lock, and never destroyed, since the thread runs until the process ends.
class TimerService {
 public:
  using Entry = std::pair<SteadyClock::time_point, TimerObject*>;

  static TimerService& Get() {
    static TimerService& service = *new TimerService;
    return service;
  }

  void Insert(DispatcherLock& lock, Entry entry) {
    const auto position = entries_.insert(entry).first;
    if (position != entries_.begin()) return;
    ++changes_;
    FutexWake(&changes_);
  }
  void Erase(Entry entry) { entries_.erase(entry); }

 private:
  TimerService() {
    std::thread([this] { Run(); }).detach();
  }
  void Run();

  std::set<Entry> entries_;
  // Moves when the first entry does; the thread sleeps on it.
  std::atomic<u32> changes_{0};
};

class TimerObject final : public EventObject {
 public:
  explicit TimerObject(bool manual_reset) : EventObject(manual_reset, false) {}

  // What the timer was set to call. The caller destroys it after giving up the lock, which a
  // callback's destructor must not find taken.
  struct Callbacks {
    SharedCallback callback;
    std::list<QueuedCallback> queued;
  };

  Callbacks RemoveCallbacks() {
    Callbacks removed{std::move(callback_), {}};
    if (!thread_) return removed;
    for (auto next = thread_->callbacks.begin(); next != thread_->callbacks.end();) {
      const auto callback = next++;
      if (callback->timer == this) {
        removed.queued.splice(removed.queued.end(), thread_->callbacks, callback);
      }
    }
    return removed;
  }

  // Both require the callbacks to be removed first.
  void Disarm() {
    if (!thread_) return;
    TimerService::Get().Erase({due_, this});
    std::exchange(thread_, nullptr)->Release();
  }
  void Arm(DispatcherLock& lock, ThreadObject& thread, SteadyClock::time_point due,
           std::chrono::milliseconds period, SharedCallback callback) {
    Disarm();
    Reset();
    due_ = due;
    period_ = period;
    callback_ = std::move(callback);
    thread_ = &thread;
    thread_->Retain();
    const auto now = SteadyClock::now();
    if (due <= now) {
      Expire(lock, now);
    } else {
      TimerService::Get().Insert(lock, {due_, this});
    }
  }

  // At the due time, when the service holds no entry for the timer.
  void Expire(DispatcherLock& lock, SteadyClock::time_point now) {
    if (callback_ && !thread_->ended && !IsQueued()) {
      thread_->callbacks.push_back({callback_, this});
      lock.Wake(*thread_);
    }
    if (period_.count() > 0) {
      // Periods that were missed are left out; the rhythm stays.
      due_ += period_ * ((now - due_) / period_ + 1);
      TimerService::Get().Insert(lock, {due_, this});
    }
    EventObject::Set(lock);
  }

  bool Signal(DispatcherLock& lock, ThreadObject& thread) override { return false; }

 private:
  ~TimerObject() override { Disarm(); }

  bool IsQueued() const {
    return std::ranges::any_of(
        thread_->callbacks, [this](const QueuedCallback& queued) { return queued.timer == this; });
  }

  // The thread that set the timer, and on which the callback runs; null before and after.
  ThreadObject* thread_ = nullptr;
  SteadyClock::time_point due_;
  std::chrono::milliseconds period_{0};  // 0: once
  SharedCallback callback_;
};

void TimerService::Run() {
  set_current_thread_name("Timers");
  UsePreciseSleeps();
  DispatcherLock lock;
  while (true) {
    const auto now = SteadyClock::now();
    while (!entries_.empty() && entries_.begin()->first <= now) {
      TimerObject* timer = entries_.extract(entries_.begin()).value().second;
      timer->Expire(lock, now);
    }
    const u32 changes = changes_;
    const auto next = entries_.empty() ? SteadyClock::time_point::max() : entries_.begin()->first;
    lock.Unlock();
    FutexWait(changes_, changes, next);
    lock.Lock();
  }
}

// As good as never. Much longer times leave the steady clock's range.
constexpr std::chrono::milliseconds kCentury = std::chrono::years(100);

// The steady clock's time after a while of any length.
SteadyClock::time_point After(Timer::RelativeTime time) {
  return SteadyClock::now() + std::clamp<Timer::RelativeTime>(time, -kCentury, kCentury);
}

class TimerHandle final : public Handle<Timer, TimerObject> {
 public:
  using Handle::Handle;
  // Threads that wait for the timer still see it expire, but nobody is called.
  ~TimerHandle() override {
    TimerObject::Callbacks removed;
    DispatcherLock lock;
    removed = object_.RemoveCallbacks();
  }

  bool SetOnceAfter(RelativeTime due, Callback callback) override {
    return Set(After(due), {}, std::move(callback));
  }
  bool SetOnceAt(SteadyPoint due, Callback callback) override {
    return Set(due, {}, std::move(callback));
  }
  bool SetOnceAt(SystemPoint due, Callback callback) override {
    return Set(After(due - chrono::HostNtClock::now()), {}, std::move(callback));
  }
  bool SetRepeatingAfter(RelativeTime due, std::chrono::milliseconds period,
                         Callback callback) override {
    return Set(After(due), period, std::move(callback));
  }
  bool SetRepeatingAt(SteadyPoint due, std::chrono::milliseconds period,
                      Callback callback) override {
    return Set(due, period, std::move(callback));
  }
  bool SetRepeatingAt(SystemPoint due, std::chrono::milliseconds period,
                      Callback callback) override {
    return Set(After(due - chrono::HostNtClock::now()), period, std::move(callback));
  }

  bool Cancel() override {
    TimerObject::Callbacks removed;
    DispatcherLock lock;
    removed = object_.RemoveCallbacks();
    object_.Disarm();
    return true;
  }

 private:
  bool Set(SteadyPoint due, std::chrono::milliseconds period, Callback callback) {
    if (period.count() < 0) return false;
    SharedCallback shared;
    if (callback) shared = std::make_shared<const Callback>(std::move(callback));
    ThreadObject& thread = CurrentThread();
    TimerObject::Callbacks removed;
    DispatcherLock lock;
    removed = object_.RemoveCallbacks();
    object_.Arm(lock, thread, due, std::min(period, kCentury), std::move(shared));
    return true;
  }
};

}  // namespace

std::unique_ptr<Timer> Timer::CreateManualResetTimer() {
  return std::make_unique<TimerHandle>(new TimerObject(true));
}

std::unique_ptr<Timer> Timer::CreateSynchronizationTimer() {
  return std::make_unique<TimerHandle>(new TimerObject(false));
}

}  // namespace qel::thread
