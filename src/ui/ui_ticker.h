#pragma once

#include <qel/types.h>

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

namespace qel::ui {

// Paces the UI thread's painting: a thread counts the monitor's vblanks, and the UI thread consumes
// one tick per paint. The thread sleeps while no ticks are needed.
class UITicker {
 public:
  UITicker();
  ~UITicker();

  // `wait_for_vblank` may be empty. It is dropped the first time it returns false.
  void SetSource(std::function<bool()> wait_for_vblank);
  void SetNeeded(bool needed);
  // Makes the current Wait, or else the next one, return at once. Any thread.
  void Force();
  // Returns at once if ticks are not needed or there is no source.
  void Wait();

 private:
  void CountVblanks();
  bool IsWaitable() const { return needed_ && !shutdown_ && wait_for_vblank_; }

  std::mutex mutex_;  // guards the fields up to thread_
  std::condition_variable became_waitable_;
  std::condition_variable ticked_;
  std::function<bool()> wait_for_vblank_;
  u64 source_generation_ = 0;
  u64 tick_count_ = 1;
  u64 last_consumed_tick_ = 0;
  bool needed_ = false;
  bool forced_ = false;
  bool shutdown_ = false;

  std::thread thread_;
};

}  // namespace qel::ui
