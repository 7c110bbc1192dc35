/*
 * A thread counts vblanks, and the painter waits for a count that it has not consumed. Both sides
 * share their state under one mutex, but the thread gives it up for the vblank wait itself. It
 * sleeps until ticks are needed and a source is set.
 */
#include "ui/ui_ticker.h"

#include <qel/thread/thread.h>

#include <algorithm>
#include <utility>

namespace qel::ui {

UITicker::UITicker() : thread_([this] { CountVblanks(); }) {}

UITicker::~UITicker() {
  {
    const std::lock_guard lock(mutex_);
    shutdown_ = true;
  }
  became_waitable_.notify_one();
  thread_.join();
}

void UITicker::SetSource(std::function<bool()> wait_for_vblank) {
  const std::lock_guard lock(mutex_);
  wait_for_vblank_ = std::move(wait_for_vblank);
  ++source_generation_;
  if (IsWaitable()) became_waitable_.notify_one();
}

void UITicker::SetNeeded(bool needed) {
  const std::lock_guard lock(mutex_);
  needed_ = needed;
  if (IsWaitable()) became_waitable_.notify_one();
}

void UITicker::Force() {
  const std::lock_guard lock(mutex_);
  forced_ = true;
  ticked_.notify_one();
}

void UITicker::Wait() {
  std::unique_lock lock(mutex_);
  if (!needed_) return;
  // Consuming no more than the next tick leaves a later one for the next paint.
  const u64 next_tick = tick_count_ + 1;
  ticked_.wait(lock, [&] { return forced_ || !IsWaitable() || last_consumed_tick_ < tick_count_; });
  // If the count goes from 5 to 7 during the wait, 6 is consumed and the next Wait returns at
  // once. A forced return consumes nothing.
  if (!std::exchange(forced_, false)) last_consumed_tick_ = std::min(tick_count_, next_tick);
}

void UITicker::CountVblanks() {
  thread::set_current_thread_name("UI Tick");
  std::unique_lock lock(mutex_);
  while (true) {
    became_waitable_.wait(lock, [this] { return shutdown_ || IsWaitable(); });
    if (shutdown_) return;
    // The copy stays valid if SetSource replaces the function during the unlocked wait.
    const std::function<bool()> wait_for_vblank = wait_for_vblank_;
    const u64 generation = source_generation_;
    lock.unlock();
    const bool succeeded = wait_for_vblank();
    lock.lock();
    if (succeeded) {
      ++tick_count_;
    } else if (generation == source_generation_) {
      // An old source's failure must not drop its replacement.
      wait_for_vblank_ = nullptr;
    }
    ticked_.notify_one();
  }
}

}  // namespace qel::ui
