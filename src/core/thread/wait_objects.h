/*
 * Holds the state of events and mutants behind the interface that waits use. IsSignalled tells
 * whether a given thread could take the object, Take applies what a successful wait changes, and
 * Signal sets or releases the object. Methods that may free a waiter require the dispatcher lock
 * as an argument.
 */
#pragma once

#include <utility>

#include "core/thread/dispatcher.h"

namespace qel::thread {

// Events, and the signalled state of timers.
class EventObject : public Object {
 public:
  EventObject(bool manual_reset, bool signalled)
      : manual_reset_(manual_reset), signalled_(signalled) {}

  // Both return the previous state.
  bool Set(DispatcherLock& lock) {
    const bool before = std::exchange(signalled_, true);
    ServeWaiters(lock);
    return before;
  }
  // Takes no lock argument, since clearing the state cannot satisfy a waiter.
  bool Reset() { return std::exchange(signalled_, false); }

  bool IsSignalled(const ThreadObject& thread) const override { return signalled_; }
  i32 SignalState() const override { return signalled_; }
  bool Take(ThreadObject& thread) override {
    // A manual-reset event stays signalled for further waits; otherwise one take uses the signal
    // up.
    if (!manual_reset_) signalled_ = false;
    return false;
  }
  bool Signal(DispatcherLock& lock, ThreadObject& thread) override {
    Set(lock);
    return true;
  }

 private:
  const bool manual_reset_;
  bool signalled_;
};

class MutantObject final : public Object {
 public:
  // When the owning thread ends.
  void Abandon(DispatcherLock& lock);

  bool IsSignalled(const ThreadObject& thread) const override {
    // The owner can take it again without blocking on itself.
    return !owner_ || owner_ == &thread;
  }
  // 1 when free, 0 when taken once, -1 when taken twice.
  i32 SignalState() const override { return 1 - static_cast<i32>(count_); }
  bool Take(ThreadObject& thread) override;
  bool Signal(DispatcherLock& lock, ThreadObject& thread) override;

 private:
  ~MutantObject() override;

  ThreadObject* owner_ = nullptr;
  u32 count_ = 0;  // how often the owner has taken it
  bool abandoned_ = false;
};

}  // namespace qel::thread
