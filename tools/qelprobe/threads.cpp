/*
 * Checks the wait, thread, timer and fiber primitives in two ways. Without --stress,
 * PrintTranscript() runs short scenes and compares the text that each returns with the expected
 * one. With it, Stress lets 64 threads compete for 24 shared objects for the given number of
 * seconds and counts failed waits and objects held twice. Both ways return 0 when nothing is amiss
 * and 1 otherwise.
 */
#include <fmt/core.h>
#include <qel/thread/fiber.h>
#include <qel/thread/thread.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <random>
#include <ranges>
#include <string>
#include <vector>

#include "command.h"

namespace qel::probe {
namespace {

using namespace qel::thread;
using std::chrono::milliseconds;

constexpr milliseconds kEndless(-1);

// Indexes by the numeric value of the result, so the names must stay in the order of the
// enumeration.
const char* Name(WaitResult result) {
  constexpr const char* kNames[] = {"taken", "callback", "time-out", "abandoned", "failed"};
  return kNames[static_cast<int>(result)];
}

std::string WaitForAny() {
  const auto first = Event::CreateAutoResetEvent(false);
  const auto second = Event::CreateAutoResetEvent(true);
  const auto third = Event::CreateAutoResetEvent(true);
  WaitHandle* const events[] = {first.get(), second.get(), third.get()};
  std::string text;
  // A successful wait resets the event that it took. The first event is never set, so the waits
  // take index 1, then index 2, and the last finds nothing and times out.
  for (int i = 0; i < 3; ++i) {
    const auto [result, index] = WaitAny(events, 3, false, milliseconds(1));
    text += fmt::format(" {} {}", Name(result), index);
  }
  return text;
}

std::string AbandonMutant() {
  const auto mutant = Mutant::Create(false);
  // The thread ends while it owns the mutant, which is what abandons it.
  const auto owner = Thread::Create({}, [&] { Wait(mutant.get(), false, kEndless); });
  Wait(owner.get(), false, kEndless);
  // This wait reports the abandonment but still takes ownership, so the next one is a nested wait
  // by the owner and succeeds at once.
  const WaitResult first = Wait(mutant.get(), false, kEndless);
  return fmt::format(" {} {}", Name(first), Name(Wait(mutant.get(), false, kEndless)));
}

std::string QueueCallback() {
  std::string text;
  const auto never = Event::CreateManualResetEvent(false);
  Thread::GetCurrentThread()->QueueUserCallback([&] { text += " called"; });
  // This wait is not alertable, so the callback stays queued. The alertable one below runs it and
  // ends because of it, although the event is never set.
  text += fmt::format(" {}", Name(Wait(never.get(), false, milliseconds(1))));
  const WaitResult result = Wait(never.get(), true, kEndless);
  return text + fmt::format(" {}", Name(result));
}

std::string SetTimer() {
  std::string text;
  const auto timer = Timer::CreateSynchronizationTimer();
  timer->SetOnceAfter(milliseconds(20), [&] { text += " called"; });
  text += fmt::format(" {}", Name(Wait(timer.get(), false, milliseconds(0))));
  text += fmt::format(" {}", Name(Wait(timer.get(), false, kEndless)));
  // The timer's callback needs an alertable thread. The waits above are not alertable, so "
  // called" comes after " taken".
  AlertableSleep(milliseconds(0));
  return text;
}

std::string CountSuspends() {
  std::string text;
  bool ran = false;
  // Starts with a suspend count of 1. Each call reports the count before its change: 1 and 2 for
  // the suspends, then 3, 2 and 1 for the resumes, the last of which lets the thread run.
  const auto thread = Thread::Create({.create_suspended = true}, [&] { ran = true; });
  u32 count = 0;
  const auto note = [&](bool done) { text += done ? fmt::format(" {}", count) : " failed"; };
  note(thread->Suspend(&count));
  note(thread->Suspend(&count));
  for (int i = 0; i < 3; ++i) note(thread->Resume(&count));
  Wait(thread.get(), false, kEndless);
  return text + (ran ? " ran" : " never ran");
}

std::string SwitchFibers() {
  struct Table {
    std::string text;
    Fiber* players[2];
  } table;
  // A thread of its own, because a fiber that returns would end this one.
  const auto thread = Thread::Create({}, [&] {
    table.players[0] = Fiber::ConvertCurrentThread();
    const auto answer = [](void* argument) {
      auto& table = *static_cast<Table*>(argument);
      // The fiber must not return, so it loops: a switch back to it continues behind its own
      // SwitchTo() and adds the next pong.
      while (true) {
        table.text += " pong";
        Fiber::SwitchTo(table.players[0]);
      }
    };
    table.players[1] = Fiber::Create(0, answer, &table);
    for (int i = 0; i < 2; ++i) {
      table.text += " ping";
      Fiber::SwitchTo(table.players[1]);
    }
    for (Fiber* player : table.players) player->Destroy();
  });
  Wait(thread.get(), false, kEndless);
  return table.text;
}

int PrintTranscript() {
  constexpr struct {
    const char* name;
    std::string (*run)();
    const char* expected;
  } kScenes[] = {
      {"wait for any", WaitForAny, " taken 1 taken 2 time-out 0"},
      {"abandoned mutant", AbandonMutant, " abandoned taken"},
      {"queued callback", QueueCallback, " time-out called callback"},
      {"timer", SetTimer, " time-out taken called"},
      {"suspend counts", CountSuspends, " 1 2 3 2 1 ran"},
      {"fibers", SwitchFibers, " ping pong ping pong"},
  };
  int exit_code = 0;
  for (const auto& [name, run, expected] : kScenes) {
    const std::string text = run();
    fmt::print("{}:{}\n", name, text);
    if (text == expected) continue;
    fmt::print("  expected:{}\n", expected);
    exit_code = 1;
  }
  return exit_code;
}

// Something that one thread at a time may hold.
struct Token {
  std::unique_ptr<WaitHandle> object;
  std::function<void()> give_back;
  std::atomic<int> holders = 0;

  template <typename T, typename GiveBack>
  void Become(std::unique_ptr<T> made, GiveBack give) {
    // The typed pointer is captured before ownership moves and made becomes null. The move leaves
    // the object where it is, so the pointer stays valid as long as the token keeps the object.
    give_back = [object = made.get(), give] { give(*object); };
    object = std::move(made);
  }
};

// Threads acquire and release three tokens at a time. A thread that never acquires them although
// all others release theirs has lost a wake-up; a token with two owners was acquired once too
// often.
class Stress {
 public:
  // Every token starts out free: a set event, a semaphore with its one count available or a mutant
  // without an owner. Each kind gets 8 of the 24.
  Stress() {
    for (std::size_t i = 0; i < tokens_.size(); ++i) {
      if (i % 3 == 0) {
        tokens_[i].Become(Event::CreateAutoResetEvent(true), [](Event& event) { event.Set(); });
      } else if (i % 3 == 1) {
        tokens_[i].Become(Semaphore::Create(1, 1),
                          [](Semaphore& semaphore) { semaphore.Release(1, nullptr); });
      } else {
        tokens_[i].Become(Mutant::Create(false), [](Mutant& mutant) { mutant.Release(); });
      }
    }
  }

  int Run(std::chrono::seconds time) {
    constexpr unsigned kThreads = 64;
    std::vector<std::unique_ptr<Thread>> threads;
    for (unsigned seed = 0; seed < kThreads; ++seed) {
      threads.push_back(Thread::Create({}, [this, seed] { TakeAndGiveBack(seed); }));
    }
    Sleep(time);
    stop_ = true;
    // The threads use this object, so they must end before the counts are read and before it is
    // destroyed. After stop_ is set, one may still spend up to 5 seconds in WaitAll().
    for (const auto& thread : threads) Wait(thread.get(), false, kEndless);
    fmt::print("{} threads took 3 of {} objects at once, {} times in {} s\n", kThreads,
               tokens_.size(), taken_.load(), time.count());
    fmt::print("lost wake-ups: {}\n", Count(lost_));
    fmt::print("double wake-ups: {}\n", Count(doubled_));
    return lost_ == 0 && doubled_ == 0 ? 0 : 1;
  }

 private:
  static std::string Count(u64 count) { return count == 0 ? "none" : std::to_string(count); }

  void TakeAndGiveBack(unsigned seed) {
    constexpr milliseconds kPatience(5000);
    // The generator treats a seed of 0 as 1, so without the addition the first two threads would
    // draw the same tokens.
    std::minstd_rand random(seed + 1);
    while (!stop_) {
      std::array<Token*, 3> hand;
      std::ranges::sample(tokens_ | std::views::transform([](Token& token) { return &token; }),
                          hand.begin(), hand.size(), random);
      std::array<WaitHandle*, 3> objects;
      std::ranges::transform(hand, objects.begin(),
                             [](Token* token) { return token->object.get(); });
      if (WaitAll(objects.data(), objects.size(), false, kPatience) != WaitResult::kSuccess) {
        ++lost_;
        continue;
      }
      // The old count is 0 unless another thread holds the token too; the three tokens in a hand
      // are distinct.
      for (Token* token : hand) doubled_ += token->holders++ != 0;
      ++taken_;
      for (Token* token : hand) {
        // The count must drop before the object is given back. The other way round, the next owner
        // could still find it at 1 and report a double wake-up that never happened.
        --token->holders;
        token->give_back();
      }
    }
  }

  std::array<Token, 24> tokens_;
  std::atomic<bool> stop_ = false;
  std::atomic<u64> taken_ = 0, lost_ = 0, doubled_ = 0;
};

}  // namespace

int threads(const Arguments& arguments) {
  if (!arguments.Has("stress")) return PrintTranscript();
  return Stress().Run(std::chrono::seconds(arguments.Number("stress", 0)));
}

}  // namespace qel::probe
