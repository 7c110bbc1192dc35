/*
 * Checks timers that are waited for, timers that call back, and the queue that runs callbacks on a
 * timer thread. A waitable timer hands its callback to the thread that set it, which runs it in an
 * alertable wait; queued callbacks run on the timer thread itself. Several tests first block that
 * thread with a callback that waits, so that they can fill the queue undisturbed, and then let it
 * go.
 */
#include <qel/thread/thread.h>
#include <qel/thread/timer_queue.h>
#include <qel/thread/wait.h>

#include <catch2/catch_test_macros.hpp>
#include <vector>

namespace qel::thread {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

constexpr milliseconds kEndless(-1);
constexpr milliseconds kTestOnly(0);

TEST_CASE("a timer is signalled at its time, however that is given") {
  const auto timer = Timer::CreateSynchronizationTimer();
  constexpr milliseconds kDelay(10);
  using Set = std::function<bool()>;
  // The repeating setting must stay last, because the wait after the loop relies on its second
  // tick.
  const Set settings[] = {
      [&] { return timer->SetOnceAfter(kDelay); },
      [&] { return timer->SetOnceAt(steady_clock::now() + kDelay); },
      [&] { return timer->SetOnceAt(chrono::HostNtClock::now() + kDelay); },
      [&] { return timer->SetRepeatingAfter(kDelay, kDelay); },
  };
  for (const Set& set : settings) {
    const auto start = steady_clock::now();
    REQUIRE(set());
    CHECK(Wait(timer.get(), false, kEndless) == WaitResult::kSuccess);
    // The start is taken before the timer is set. One millisecond is allowed for rounding and for
    // differences between the clocks.
    CHECK(steady_clock::now() - start >= kDelay - milliseconds(1));
  }
  CHECK(Wait(timer.get(), false, kEndless) == WaitResult::kSuccess);
  CHECK(timer->Cancel());
  // A tick may have come just before Cancel and still be pending. It is taken here, so that the
  // next wait would see only a new one.
  Wait(timer.get(), false, kTestOnly);
  CHECK(Wait(timer.get(), false, 2 * kDelay) == WaitResult::kTimeout);

  const auto manual = Timer::CreateManualResetTimer();
  // A time in the past makes the timer due at once, before the call returns, and a manual-reset
  // timer stays signalled for both waits.
  REQUIRE(manual->SetOnceAfter(milliseconds(-5)));
  CHECK(Wait(manual.get(), false, kTestOnly) == WaitResult::kSuccess);
  CHECK(Wait(manual.get(), false, kTestOnly) == WaitResult::kSuccess);

  // The period is too long to be expressed in 64-bit nanoseconds. It must not wrap around into a
  // time in the past, which would make the timer tick again.
  REQUIRE(timer->SetRepeatingAfter(milliseconds(0), milliseconds::max()));
  CHECK(Wait(timer.get(), false, kTestOnly) == WaitResult::kSuccess);
  CHECK(Wait(timer.get(), false, kDelay) == WaitResult::kTimeout);
}

TEST_CASE("a timer's callback runs on the thread that set it, until the timer changes") {
  int calls = 0;
  const auto callback = [&calls, id = current_thread_system_id()] {
    CHECK(current_thread_system_id() == id);
    ++calls;
  };
  auto timer = Timer::CreateManualResetTimer();
  REQUIRE(timer->SetOnceAfter(milliseconds(0), callback));
  // The timer is due, but its callback waits until this thread enters an alertable wait.
  CHECK(calls == 0);
  CHECK(AlertableSleep(milliseconds(0)) == SleepResult::kAlerted);
  CHECK(calls == 1);

  // Each change withdraws a callback that is due but has not run yet. The reset must be the last,
  // since it leaves no timer for another round.
  const std::function<void()> changes[] = {
      [&] { timer->Cancel(); },
      [&] { timer->SetOnceAfter(milliseconds(0)); },
      [&] { timer.reset(); },
  };
  for (const auto& change : changes) {
    REQUIRE(timer->SetOnceAfter(milliseconds(0), callback));
    change();
    CHECK(AlertableSleep(milliseconds(0)) == SleepResult::kSuccess);
  }
  CHECK(calls == 1);
}

// Holds up the timer thread until it is destroyed.
class Blockade {
 public:
  // Returns only when the timer thread is inside the callback, so nothing queued afterwards can
  // run before the destructor. The events exist by then, as member initializers run before this
  // body.
  Blockade() {
    item_ = QueueTimerOnce(
        [this](void*) {
          begun_->Set();
          Wait(end_.get(), false, kEndless);
        },
        nullptr, steady_clock::now());
    Wait(begun_.get(), false, kEndless);
  }
  ~Blockade() {
    end_->Set();
    // Disarm waits for a callback that is still running, so the events are not destroyed while it
    // uses them. If the item has already gone, there is nothing to wait for.
    if (const auto item = item_.lock()) item->Disarm();
  }

 private:
  std::unique_ptr<Event> begun_ = Event::CreateAutoResetEvent(false);
  std::unique_ptr<Event> end_ = Event::CreateAutoResetEvent(false);
  std::weak_ptr<TimerQueueWaitItem> item_;
};

TEST_CASE("queued callbacks run in the order of their times") {
  std::vector<int> order;
  const auto done = Event::CreateAutoResetEvent(false);
  {
    Blockade blockade;
    const auto now = steady_clock::now();
    for (const int delay : {3, 1, 2}) {
      QueueTimerOnce([&order, delay](void*) { order.push_back(delay); }, nullptr,
                     now + milliseconds(delay));
    }
    // This has the latest time, so its signal means that the three others have run. Only then may
    // the vector be read, which the timer thread fills without a lock.
    QueueTimerOnce([](void* done) { static_cast<Event*>(done)->Set(); }, done.get(),
                   now + milliseconds(4));
  }
  REQUIRE(Wait(done.get(), false, kEndless) == WaitResult::kSuccess);
  CHECK(order == std::vector{1, 2, 3});
}

TEST_CASE("the timer queue delivers more than it has room for") {
  constexpr int kItems = 2000;
  std::atomic<int> calls = 0;
  std::vector<std::unique_ptr<Thread>> producers;
  {
    Blockade blockade;
    for (int i = 0; i < 4; ++i) {
      producers.push_back(Thread::Create({}, [&] {
        // Four threads queue 500 items each while none can be taken out. A producer that finds the
        // queue full has to wait, and no item may be lost, or the loop at the end would not
        // finish.
        for (int item = 0; item < kItems / 4; ++item) {
          QueueTimerOnce([&](void*) { ++calls; }, nullptr, steady_clock::now());
        }
      }));
    }
    Sleep(milliseconds(5));
    CHECK(calls == 0);
  }
  while (calls < kItems) MaybeYield();
}

TEST_CASE("a disarmed callback has ended and never runs again") {
  std::atomic<int> calls = 0;
  std::weak_ptr<TimerQueueWaitItem> item;
  {
    // The callback reads item, so it must not run before the assignment below is done.
    Blockade blockade;
    item = QueueTimerRecurring(
        [&](void*) {
          const auto self = item.lock();
          // Disarming from inside the callback must not wait for that callback to end, and a
          // second time does nothing. The item expires only after self is released, when the call
          // has been counted.
          self->Disarm();
          self->Disarm();
          ++calls;
        },
        nullptr, steady_clock::now(), milliseconds(1));
  }
  while (!item.expired()) MaybeYield();
  CHECK(calls == 1);

  std::atomic<bool> inside = false;
  item = QueueTimerRecurring(
      [&](void*) {
        inside = true;
        Sleep(milliseconds(2));
        inside = false;
        ++calls;
      },
      nullptr, steady_clock::now(), milliseconds(1));
  while (!inside) MaybeYield();
  // Called from another thread, this returns only after the running callback has ended, hence the
  // flag is false although it was true just before.
  item.lock()->Disarm();
  CHECK_FALSE(inside);
  const int calls_before = calls;
  Sleep(milliseconds(5));
  CHECK(calls == calls_before);
}

TEST_CASE("a repeating timer keeps its rhythm") {
  std::atomic<int> calls = 0;
  const auto start = steady_clock::now();
  const auto timer = HighResolutionTimer::CreateRepeating(milliseconds(1), [&] { ++calls; });
  while (calls < 50) MaybeYield();
  // Fifty ticks of 1 ms take about 50 ms, so ticks in quick succession fail here, while late ones
  // do not.
  CHECK(steady_clock::now() - start >= milliseconds(49));
}

}  // namespace
}  // namespace qel::thread
