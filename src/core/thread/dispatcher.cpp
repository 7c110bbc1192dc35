#include "core/thread/dispatcher.h"

#include <algorithm>
#include <array>
#include <optional>

#include "core/linux/futex.h"

namespace qel::thread {

using SteadyClock = std::chrono::steady_clock;

namespace {

// What the calling thread has to wake, as the words that the others sleep on.
struct WakeUps {
  std::array<const std::atomic<u32>*, 16> words;
  std::size_t count;
  bool delayed;

  void Run() {
    for (std::size_t i = 0; i < count; ++i) FutexWake(words[i]);
    count = 0;
  }
};
[[gnu::tls_model("initial-exec")]] constinit thread_local WakeUps wake_ups{};

}  // namespace

constinit std::mutex DispatcherLock::mutex_;

void DispatcherLock::Unlock() {
  lock_.unlock();
  // Only now, so that the woken threads do not run into the lock.
  if (!wake_ups.delayed) wake_ups.Run();
}

void DispatcherLock::Wake(ThreadObject& thread) {
  ++thread.wakeups;
  if (wake_ups.count == wake_ups.words.size()) {
    FutexWake(&thread.wakeups);
  } else {
    wake_ups.words[wake_ups.count++] = &thread.wakeups;
  }
}

WakeUpDelay::WakeUpDelay() { wake_ups.delayed = true; }

WakeUpDelay::~WakeUpDelay() {
  wake_ups.delayed = false;
  wake_ups.Run();
}

// One thread's wait, on that thread's stack. Guarded by the dispatcher lock.
struct Waiter {
  ThreadObject& thread;
  const std::span<WaitBlock> blocks;
  const bool wait_all;
  const bool is_alertable;
  const bool is_suspendable;
  const SteadyClock::time_point deadline;
  // Set by the thread that signalled the last object missing, which also took the objects.
  std::optional<WaitOutcome> taken;

  bool IsSuspended() const { return is_suspendable && thread.suspend_count > 0; }
  bool IsStopped() const { return IsSuspended() || thread.exit_requested; }

  std::optional<WaitOutcome> TryTake() { return wait_all ? TryTakeAll() : TryTakeAny(); }

  std::optional<WaitOutcome> TryTakeAny() {
    for (std::size_t i = 0; i < blocks.size(); ++i) {
      if (!blocks[i].object->IsSignalled(thread)) continue;
      const bool abandoned = blocks[i].object->Take(thread);
      return WaitOutcome{abandoned ? WaitResult::kAbandoned : WaitResult::kSuccess, i};
    }
    return std::nullopt;
  }

  std::optional<WaitOutcome> TryTakeAll() {
    for (const WaitBlock& block : blocks) {
      if (!block.object->IsSignalled(thread)) return std::nullopt;
    }
    WaitOutcome outcome{WaitResult::kSuccess};
    for (std::size_t i = 0; i < blocks.size(); ++i) {
      const bool abandoned = blocks[i].object->Take(thread);
      if (abandoned && outcome.result == WaitResult::kSuccess) {
        outcome = {WaitResult::kAbandoned, i};
      }
    }
    return outcome;
  }

  // Why the wait is over, if it is. A signalled object wins over callbacks, and both over the time.
  std::optional<WaitOutcome> Check(SteadyClock::time_point now) {
    if (taken) return taken;
    if (auto outcome = TryTake()) return outcome;
    if (is_alertable && !thread.callbacks.empty()) return WaitOutcome{WaitResult::kUserCallback};
    if (now >= deadline) return WaitOutcome{WaitResult::kTimeout};
    return std::nullopt;
  }

  WaitOutcome Block(DispatcherLock& lock) {
    for (WaitBlock& block : blocks) {
      block.waiter = this;
      block.object->Link(block);
    }
    std::optional<WaitOutcome> outcome;
    // A suspended thread stays, even when its time is over; one that is to end leaves for that.
    while (!outcome && !thread.exit_requested) {
      const u32 seen = thread.wakeups;
      const bool suspended = IsSuspended();
      lock.Unlock();
      FutexWait(thread.wakeups, seen, suspended ? SteadyClock::time_point::max() : deadline);
      lock.Lock();
      if (taken || !IsSuspended()) outcome = Check(SteadyClock::now());
    }
    for (WaitBlock& block : blocks) block.object->Unlink(block);
    return outcome.value_or(WaitOutcome{WaitResult::kFailed});
  }
};

void Object::Link(WaitBlock& block) {
  Retain();
  block.next = nullptr;
  block.previous = last_;
  (last_ ? last_->next : first_) = &block;
  last_ = &block;
}

void Object::Unlink(WaitBlock& block) {
  (block.previous ? block.previous->next : first_) = block.next;
  (block.next ? block.next->previous : last_) = block.previous;
  Release();
}

void Object::ServeWaiters(DispatcherLock& lock) {
  for (WaitBlock* block = first_; block; block = block->next) {
    Waiter& waiter = *block->waiter;
    if (!IsSignalled(waiter.thread)) return;
    if (waiter.taken || waiter.IsStopped()) continue;
    waiter.taken = waiter.TryTake();
    if (waiter.taken) lock.Wake(waiter.thread);
  }
}

namespace {

// Runs what is queued, and what the callbacks queue meanwhile.
void RunCallbacks(DispatcherLock& lock, ThreadObject& thread) {
  lock.Lock();
  while (!thread.callbacks.empty()) {
    std::list<QueuedCallback> next;
    next.splice(next.begin(), thread.callbacks, thread.callbacks.begin());
    lock.Unlock();
    if (const auto& function = *next.front().function) function();
    next.clear();
    lock.Lock();
  }
  lock.Unlock();
}

}  // namespace

WaitOutcome WaitForObjects(DispatcherLock& lock, ThreadObject& thread, std::span<WaitBlock> blocks,
                           bool wait_all, bool is_alertable, u32 timeout_ms) {
  constexpr u32 kEndless = 0xFFFFFFFF;
  const auto now =
      timeout_ms == 0 || timeout_ms == kEndless ? SteadyClock::time_point() : SteadyClock::now();
  const auto deadline = timeout_ms == kEndless ? SteadyClock::time_point::max()
                                               : now + std::chrono::milliseconds(timeout_ms);
  // Whoever is to resume the thread may need a lock that the thread holds: a guest spin lock, or
  // any lock if the thread only tests the objects.
  const bool is_suspendable = timeout_ms != 0 && detail::host_code.spin_locks == 0;
  Waiter waiter{thread, blocks, wait_all, is_alertable, is_suspendable, deadline, {}};
  std::optional<WaitOutcome> outcome;
  if (!waiter.IsSuspended()) outcome = waiter.Check(now);
  const bool blocked = !outcome;
  if (blocked) outcome = waiter.Block(lock);
  lock.Unlock();
  if (blocked && waiter.IsStopped()) detail::HonorStopRequests();
  if (outcome->result == WaitResult::kUserCallback) RunCallbacks(lock, thread);
  return *outcome;
}

}  // namespace qel::thread
