/*
 * Switches between fibers and checks what travels with them and what stays with the thread. A
 * fiber keeps its stack and its place in the code, while the rounding mode and the thread's
 * identity are those of whoever runs it. A thread is converted into a fiber before it switches,
 * which gives the others something to return to. The bodies run in fresh threads, so no conversion
 * carries over to the next test.
 */
#include <immintrin.h>
#include <qel/thread/fiber.h>
#include <qel/thread/thread.h>

#include <catch2/catch_test_macros.hpp>
#include <string>

namespace qel::thread {
namespace {

constexpr std::chrono::milliseconds kEndless(-1);

// Waits until the body has ended, so callers can capture their locals by reference.
void RunThread(std::function<void()> body) {
  const auto thread = Thread::Create({}, std::move(body));
  REQUIRE(Wait(thread.get(), false, kEndless) == WaitResult::kSuccess);
}

struct Writer {
  Fiber* next = nullptr;
  std::string* text = nullptr;
  char letter = 0;

  // Writes its letter for ever, in turns with the next fiber.
  static void Run(void* argument) {
    auto& writer = *static_cast<Writer*>(argument);
    // turn lives in the fiber's own frame; the 1, 2, 4 in the text show that it survives the
    // switches.
    for (double turn = 1;; turn *= 2) {
      *writer.text += writer.letter + std::to_string(static_cast<int>(turn));
      Fiber::SwitchTo(writer.next);
    }
  }
};

TEST_CASE("fibers take turns, each on its own stack") {
  RunThread([] {
    std::string text;
    Fiber* thread_fiber = Fiber::ConvertCurrentThread();
    REQUIRE(thread_fiber);
    CHECK(thread_fiber->is_thread_fiber);
    CHECK(Fiber::ConvertCurrentThread() == nullptr);

    Writer a{nullptr, &text, 'a'}, b{thread_fiber, &text, 'b'};
    Fiber* first = Fiber::Create(0, Writer::Run, &a);
    // Closes the round from the thread to a, to b and back. It has to happen before the first
    // switch, as a reads next when its turn ends.
    Fiber* second = a.next = Fiber::Create(0, Writer::Run, &b);
    for (int i = 0; i < 3; ++i) Fiber::SwitchTo(first);
    CHECK(text == "a1b1a2b2a4b4");
    first->Destroy();
    second->Destroy();
    thread_fiber->Destroy();
    // Destroying the thread's fiber undoes the conversion, so this call succeeds where the
    // repeated one above got null.
    thread_fiber = Fiber::ConvertCurrentThread();
    CHECK(thread_fiber);
    thread_fiber->Destroy();
  });
}

TEST_CASE("a switch leaves the rounding mode to the caller") {
  RunThread([] {
    const u32 before = _mm_getcsr();
    Fiber* home = Fiber::ConvertCurrentThread();
    const auto change_rounding = [](void* home) {
      _MM_SET_ROUNDING_MODE(_MM_ROUND_TOWARD_ZERO);
      Fiber::SwitchTo(static_cast<Fiber*>(home));
    };
    Fiber* fiber = Fiber::Create(0, change_rounding, home);
    Fiber::SwitchTo(fiber);
    CHECK(_MM_GET_ROUNDING_MODE() == _MM_ROUND_TOWARD_ZERO);
    // The switch brought the fiber's rounding mode along, so the thread has to restore its own.
    _mm_setcsr(before);
    fiber->Destroy();
    home->Destroy();
  });
}

TEST_CASE("a fiber goes on in another thread") {
  struct Traveller {
    Fiber* home;
    u32 seen_threads[2];
  } traveller;
  const auto travel = [](void* argument) {
    auto& traveller = *static_cast<Traveller*>(argument);
    for (u32& seen : traveller.seen_threads) {
      // Looked up anew in each round, because the loop goes on in a different thread after the
      // switch.
      seen = Thread::GetCurrentThread()->system_id();
      Fiber::SwitchTo(traveller.home);
    }
  };
  Fiber* fiber = Fiber::Create(0, travel, &traveller);
  for (const u32& seen : traveller.seen_threads) {
    RunThread([&] {
      // Replaced before the switch, so that the fiber returns to the thread that runs it now and
      // not to the one that has ended.
      traveller.home = Fiber::ConvertCurrentThread();
      Fiber::SwitchTo(fiber);
      CHECK(seen == current_thread_system_id());
      traveller.home->Destroy();
    });
  }
  fiber->Destroy();
}

TEST_CASE("a thread that destroys the fiber it runs on keeps the stack until it ends") {
  bool went_on = false;
  Fiber* home = nullptr;
  RunThread([&] {
    struct Start {
      Fiber* self;
      bool& went_on;
    } start{nullptr, went_on};
    home = Fiber::ConvertCurrentThread();
    start.self = Fiber::Create(
        0,
        [](void* argument) {
          auto& start = *static_cast<Start*>(argument);
          // The function goes on running on this very stack, so it cannot be freed yet. The thread
          // counts as unconverted from here on and can convert again.
          start.self->Destroy();
          Fiber* plain = Fiber::ConvertCurrentThread();
          start.went_on = plain != nullptr;
          plain->Destroy();
        },
        &start);
    Fiber::SwitchTo(start.self);
  });
  CHECK(went_on);
  // Control did not return to home, so it is destroyed from outside once the thread has ended.
  home->Destroy();
}

}  // namespace
}  // namespace qel::thread
