#include <qel/thread/thread.h>
#include <qel/thread/timer_queue.h>

#include <algorithm>
#include <array>
#include <list>

#include "core/linux/futex.h"
#include "core/linux/thread_services.h"

namespace qel::thread {

using Item = TimerQueueWaitItem;

// Producers pass their items through a lock-free ring: each claims the next number, waits until the
// slot for that number is free, and publishes the number there. Only the dispatch thread removes
// items. It sorts them by due time and sleeps until the first is due or another arrives.
class TimerQueue {
 public:
  TimerQueue() : thread_([this](std::stop_token stop) { Run(stop); }) {}

  // Drops what is not due yet.
  ~TimerQueue() {
    thread_.request_stop();
    WakeDispatchThread();
  }

  std::weak_ptr<Item> QueueTimer(std::shared_ptr<Item> item) {
    const std::weak_ptr<Item> result = item;
    item->due_ = std::max(item->due_, Item::Clock::now() - item->interval_);
    const u64 number = next_number_++;
    for (u64 taken = taken_; number - taken >= kCapacity; taken = taken_) taken_.wait(taken);
    Slot& slot = slots_[number % kCapacity];
    slot.item = std::move(item);
    slot.published = number + 1;
    WakeDispatchThread();
    return result;
  }

  std::thread::id dispatch_thread_id() const { return thread_.get_id(); }

 private:
  static constexpr u64 kCapacity = 512;

  using State = Item::State;
  using Items = std::list<std::shared_ptr<Item>>;

  struct Slot {
    std::shared_ptr<Item> item;
    std::atomic<u64> published{0};  // the number of the last item put here, plus 1
  };

  void WakeDispatchThread() {
    ++changes_;
    FutexWake(&changes_);
  }

  static void SortInto(Items& target, Items& items) {
    constexpr auto by_due = [](const auto& a, const auto& b) { return a->due_ < b->due_; };
    items.sort(by_due);
    target.merge(items, by_due);
  }

  void Run(std::stop_token stop) {
    set_current_thread_name("qel::thread::TimerQueue");
    UsePreciseSleeps();
    for (;;) {
      // Read before anything is looked at, so that whatever changes afterwards ends the sleep.
      const u32 changes = changes_;
      if (stop.stop_requested()) return;
      TakePublished();
      FireDue();
      const auto next = pending_.empty() ? Item::Clock::time_point::max() : pending_.front()->due_;
      if (next > Item::Clock::now()) FutexWait(changes_, changes, next);
    }
  }

  void TakePublished() {
    Items batch;
    u64 number = taken_;
    for (; slots_[number % kCapacity].published == number + 1; ++number) {
      batch.push_front(std::move(slots_[number % kCapacity].item));
    }
    if (batch.empty()) return;
    taken_ = number;
    taken_.notify_all();
    SortInto(pending_, batch);
  }

  void FireDue() {
    Items again;
    while (!pending_.empty() && pending_.front()->due_ <= Item::Clock::now()) {
      Items fired;
      fired.splice(fired.end(), pending_, pending_.begin());
      if (Fire(*fired.front())) again.splice(again.end(), fired);
    }
    SortInto(pending_, again);
  }

  // True when the item is to run again.
  static bool Fire(Item& item) {
    State state = State::kIdle;
    if (!item.state_.compare_exchange_strong(state, State::kInCallback)) return false;
    item.callback_(item.userdata_);
    if (item.interval_.count() != 0) {
      // From the time it was due, not from now, so that the rhythm stays.
      item.due_ += item.interval_;
      state = State::kInCallback;
      if (item.state_.compare_exchange_strong(state, State::kIdle)) return true;
    }
    item.state_ = State::kDisarmed;
    item.state_.notify_all();
    return false;
  }

  std::array<Slot, kCapacity> slots_;
  std::atomic<u64> next_number_{0};
  std::atomic<u64> taken_{0};    // how many items the dispatch thread has taken out
  std::atomic<u32> changes_{0};  // the dispatch thread sleeps on this word
  Items pending_;                // the dispatch thread's, the first due first
  std::jthread thread_;
};

void TimerQueueWaitItem::Disarm() {
  // An item that waits for its time ends at once, one that runs with this call.
  State state = state_;
  while (state < State::kInLastCallback) {
    const State next = state == State::kIdle ? State::kDisarmed : State::kInLastCallback;
    if (state_.compare_exchange_weak(state, next)) break;
  }
  const bool in_callback = std::this_thread::get_id() == parent_->dispatch_thread_id();
  if (!in_callback) state_.wait(State::kInLastCallback);
}

namespace {

// Its thread starts with the first timer.
TimerQueue& SharedQueue() {
  static TimerQueue queue;
  return queue;
}

}  // namespace

std::weak_ptr<Item> QueueTimerOnce(Item::Callback callback, void* userdata,
                                   Item::Clock::time_point due) {
  return QueueTimerRecurring(std::move(callback), userdata, due, std::chrono::nanoseconds(0));
}

std::weak_ptr<Item> QueueTimerRecurring(Item::Callback callback, void* userdata,
                                        Item::Clock::time_point due,
                                        std::chrono::nanoseconds interval) {
  TimerQueue& queue = SharedQueue();
  return queue.QueueTimer(
      std::make_shared<Item>(&queue, std::move(callback), userdata, due, interval));
}

std::unique_ptr<HighResolutionTimer> HighResolutionTimer::CreateRepeating(
    std::chrono::milliseconds period, std::function<void()> callback) {
  auto item = QueueTimerRecurring([callback = std::move(callback)](void*) { callback(); }, nullptr,
                                  TimerQueueWaitItem::Clock::now(), period);
  return std::unique_ptr<HighResolutionTimer>(new HighResolutionTimer(std::move(item)));
}

HighResolutionTimer::~HighResolutionTimer() {
  if (const auto item = item_.lock()) item->Disarm();
}

}  // namespace qel::thread
