/*
 * Times the thread library's primitives from the calling thread: clock reads, the host code scope,
 * events, fibers and thread start. The event made for the one-thread test is later the request
 * that wakes the echo thread.
 */
#include <qel/chrono/clock.h>
#include <qel/thread/fiber.h>
#include <qel/thread/host_code.h>
#include <qel/thread/thread.h>

#include "bench.h"

namespace qel::bench {

using namespace qel::thread;

void threads() {
  constexpr std::chrono::milliseconds kEndless(-1);
  const double host_clock = Measure([] { return std::chrono::steady_clock::now(); });
  const double guest_clock = Measure(chrono::Clock::QueryGuestTickCount);
  Print("guest clock read", guest_clock, "the host's", host_clock);
  Print("entering and leaving host code", Measure([] { HostCodeScope scope; }));

  const auto event = Event::CreateAutoResetEvent(false);
  Print("event set and waited for", Measure([&] {
          event->Set();
          Wait(event.get(), false, kEndless);
        }));

  const auto answer = Event::CreateAutoResetEvent(false);
  const auto echo = Thread::Create({}, [&] {
    while (true) SignalAndWait(answer.get(), event.get(), false, kEndless);
  });
  // The echo thread signals once on starting, before any request. Taking that answer here keeps
  // each later request paired with its own answer.
  Wait(answer.get(), false, kEndless);
  Print("event to another thread and back",
        Measure([&] { SignalAndWait(event.get(), answer.get(), false, kEndless); }));
  // Its loop has no exit.
  echo->Terminate(0);

  Fiber* home = Fiber::ConvertCurrentThread();
  Fiber* fiber = Fiber::Create(
      0,
      [](void* home) {
        while (true) Fiber::SwitchTo(static_cast<Fiber*>(home));
      },
      home);
  // One pass is two switches, since the fiber's loop goes straight back to home.
  Print("fiber switched to and back", Measure([&] { Fiber::SwitchTo(fiber); }));
  fiber->Destroy();
  home->Destroy();

  Print("thread started and ended", Measure([&] {
          const auto thread = Thread::Create({.stack_size = 16 * 1024 * 1024}, [] {});
          Wait(thread.get(), false, kEndless);
        }));
}

}  // namespace qel::bench
