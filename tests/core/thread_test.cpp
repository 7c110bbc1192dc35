/*
 * Checks threads from their creation to their end: exit, suspension, termination, identity and
 * fences. Suspension depends on what a thread is doing: guest code is stopped where it is, while
 * host code runs on until it leaves or blocks, since it may hold a lock. The tests therefore first
 * wait until the other thread has reached a known place, by a flag, an event or a counter, and
 * then act on it. Things that must not happen are checked after a short sleep.
 */
#include <qel/thread/fence.h>
#include <qel/thread/fiber.h>
#include <qel/thread/host_code.h>
#include <qel/thread/mutex.h>
#include <qel/thread/thread.h>
#include <sys/resource.h>
#include <unistd.h>

#include <catch2/catch_test_macros.hpp>
#include <fstream>

namespace qel::thread {
namespace {

using std::chrono::milliseconds;

// A negative timeout waits without limit, and zero only tests.
constexpr milliseconds kEndless(-1);

bool HasEnded(Thread& thread, milliseconds timeout = milliseconds(0)) {
  return Wait(&thread, false, timeout) == WaitResult::kSuccess;
}

// A thread that counts in guest code until it is terminated.
struct Counter {
  // The count must be declared before the thread, whose body may use it as soon as the thread is
  // created.
  std::atomic<u64> count = 0;
  std::unique_ptr<Thread> thread = Thread::Create({}, [this] {
    GuestCodeScope guest;
    while (true) ++count;
  });

  // The loop has no end of its own, so the thread must be gone before the count it writes to is
  // destroyed.
  ~Counter() { thread->Terminate(0); }

  // Returning also proves that the thread is inside its loop, and so in guest code, where it can
  // be stopped.
  void AwaitProgress() {
    for (const u64 before = count; count == before;) MaybeYield();
  }
  bool StandsStill() {
    const u64 before = count;
    Sleep(milliseconds(5));
    return count == before;
  }
};

// Counts its destructions.
struct Guard {
  int& destroyed;
  ~Guard() { ++destroyed; }
};
thread_local std::unique_ptr<Guard> local;

TEST_CASE("a thread exits without unwinding, whatever it is in the middle of") {
  const auto mutant = Mutant::Create(false);
  int destroyed_frames = 0, destroyed_locals = 0;
  bool caught = false;
  std::function<void()> exit = [&] {
    Guard frame(destroyed_frames);
    try {
      // Neither the guard above nor the handler below may run. Ending a thread by unwinding its
      // stack, as pthread_exit does in glibc, would trigger both.
      Thread::Exit(1);
    } catch (...) {
      caught = true;
      throw;
    }
  };
  Fiber *home = nullptr, *fiber = nullptr;
  const std::function<void()> exit_on_fiber = [&] {
    home = Fiber::ConvertCurrentThread();
    fiber =
        Fiber::Create(0, [](void* exit) { (*static_cast<std::function<void()>*>(exit))(); }, &exit);
    Fiber::SwitchTo(fiber);
  };
  int ended = 0;
  for (const auto& body : {exit, exit_on_fiber}) {
    const auto thread = Thread::Create({}, [&] {
      // Thread-local objects, unlike those on the stack, are destroyed when the thread exits, also
      // if it exits on a fiber.
      local = std::make_unique<Guard>(destroyed_locals);
      Wait(mutant.get(), false, kEndless);
      body();
    });
    REQUIRE(HasEnded(*thread, kEndless));
    CHECK(destroyed_locals == ++ended);
    // The thread ended as the owner of the mutant, so this wait takes it over and reports that. It
    // has to be released again, or the thread of the next round would wait for it forever.
    CHECK(Wait(mutant.get(), false, milliseconds(0)) == WaitResult::kAbandoned);
    CHECK(mutant->Release());
  }
  CHECK(destroyed_frames == 0);
  CHECK_FALSE(caught);
  // The fibers are destroyed only now, when the thread that ran on them has ended.
  fiber->Destroy();
  home->Destroy();
}

TEST_CASE("a thread runs while its suspend count is 0") {
  Counter counter;
  counter.AwaitProgress();
  u32 previous = 9;
  // Both calls report the count from before the change, so two suspensions give 0 and 1, and two
  // resumptions 2 and 1. Only the second one lets the thread run. Resuming a running thread
  // succeeds and changes nothing.
  CHECK(counter.thread->Suspend(&previous));
  CHECK(previous == 0);
  CHECK(counter.StandsStill());
  CHECK(counter.thread->Suspend(&previous));
  CHECK(previous == 1);
  CHECK(counter.thread->Resume(&previous));
  CHECK(previous == 2);
  CHECK(counter.StandsStill());
  CHECK(counter.thread->Resume(&previous));
  CHECK(previous == 1);
  counter.AwaitProgress();
  CHECK(counter.thread->Resume(&previous));
  CHECK(previous == 0);

  // A resumption that follows at once must not overtake its suspension, or the thread would stay
  // stopped and the wait below would never end.
  for (int i = 0; i < 1000; ++i) {
    counter.thread->Suspend();
    counter.thread->Resume();
  }
  counter.AwaitProgress();
}

TEST_CASE("a thread is suspended even if the system queues no more signals") {
  Counter counter;
  counter.AwaitProgress();
  rlimit limit;
  getrlimit(RLIMIT_SIGPENDING, &limit);
  // Only the soft limit drops to 0. The hard limit stays, so that the old value can be restored.
  const rlimit none{0, limit.rlim_max};
  setrlimit(RLIMIT_SIGPENDING, &none);
  CHECK(counter.thread->Suspend());
  setrlimit(RLIMIT_SIGPENDING, &limit);
  CHECK(counter.StandsStill());
}

TEST_CASE("a thread is stopped outside host code only") {
  std::atomic<bool> in_host_code = false, leave = false, back_in_guest_code = false;
  const auto thread = Thread::Create({}, [&] {
    GuestCodeScope guest;
    {
      auto lock = global_critical_region::AcquireDirect();
      in_host_code = true;
      while (!leave) MaybeYield();
    }
    back_in_guest_code = true;
  });
  while (!in_host_code) MaybeYield();
  // This returns although the thread is still in host code and holds the lock. The thread runs on
  // until it has released the lock, so the Acquire below succeeds, and stops before it sets the
  // last flag.
  thread->Suspend();
  leave = true;
  {
    auto lock = global_critical_region::Acquire();
  }
  Sleep(milliseconds(5));
  CHECK_FALSE(back_in_guest_code);
  thread->Resume();
  CHECK(HasEnded(*thread, kEndless));
  CHECK(back_in_guest_code);
  CHECK_FALSE(thread->Suspend());
}

TEST_CASE("a suspended thread takes no signal from the others") {
  const auto ready = Event::CreateAutoResetEvent(false);
  const auto event = Event::CreateAutoResetEvent(false);
  const auto thread =
      Thread::Create({}, [&] { SignalAndWait(ready.get(), event.get(), false, kEndless); });
  REQUIRE(Wait(ready.get(), false, kEndless) == WaitResult::kSuccess);
  thread->Suspend();
  event->Set();
  // The main thread gets this signal, which shows that the suspended waiter did not use it up. The
  // second signal stays until the waiter is resumed.
  CHECK(Wait(event.get(), false, milliseconds(0)) == WaitResult::kSuccess);
  event->Set();
  CHECK_FALSE(HasEnded(*thread, milliseconds(1)));
  thread->Resume();
  CHECK(HasEnded(*thread, kEndless));
}

// It may hold a lock that whoever resumes it needs.
TEST_CASE("a thread that is suspended in host code goes on testing objects") {
  const auto event = Event::CreateAutoResetEvent(false);
  std::atomic<bool> started = false;
  const auto thread = Thread::Create({}, [&] {
    started = true;
    // There is no GuestCodeScope here, so this loop is host code. It ends although nobody resumes
    // the thread.
    while (Wait(event.get(), false, milliseconds(0)) == WaitResult::kTimeout) {
    }
  });
  while (!started) MaybeYield();
  thread->Suspend();
  event->Set();
  CHECK(HasEnded(*thread, kEndless));
}

TEST_CASE("a terminated thread has left its stack, whatever it did") {
  const auto never = Event::CreateManualResetEvent(false);
  int pipe_ends[2];
  REQUIRE(pipe(pipe_ends) == 0);
  std::atomic<bool> started = false, went_on = false;
  // Three ways to be stuck: in a wait, suspended by itself, and in a system call that blocks
  // because nothing is written to the pipe.
  const std::function<void()> bodies[] = {
      [&] { Wait(never.get(), false, kEndless); },
      [&] { Thread::GetCurrentThread()->Suspend(); },
      [&] {
        GuestCodeScope guest;
        HostCodeScope host;
        char byte;
        [[maybe_unused]] const auto result = read(pipe_ends[0], &byte, 1);
      },
  };
  for (const auto& body : bodies) {
    started = false;
    const auto thread = Thread::Create({}, [&] {
      started = true;
      body();
      went_on = true;
    });
    while (!started) MaybeYield();
    thread->Terminate(0);
    // A timeout of 0 is enough because Terminate returns only after the thread has ended. The
    // thread uses variables of this function by reference, so it must not run on.
    CHECK(HasEnded(*thread));
  }
  const auto unborn = Thread::Create({.create_suspended = true}, [&] { went_on = true; });
  unborn->Terminate(0);
  CHECK(HasEnded(*unborn));
  CHECK_FALSE(went_on);
  close(pipe_ends[0]);
  close(pipe_ends[1]);
}

TEST_CASE("a thread knows itself") {
  Thread* inner = nullptr;
  const auto thread = Thread::Create({.create_suspended = true}, [&] {
    inner = Thread::GetCurrentThread();
    CHECK(inner == Thread::GetCurrentThread());
    CHECK(inner->system_id() == current_thread_system_id());
    CHECK(current_thread_id() == current_thread_system_id());
    set_current_thread_id(7);
    CHECK(current_thread_id() == 7);

    const u64 all = inner->affinity_mask();
    // This keeps the lowest set bit: 1100 & -1100 is 0100. It picks a processor that the thread
    // may use already.
    const u64 lowest = all & -all;
    inner->set_affinity_mask(lowest);
    CHECK(inner->affinity_mask() == lowest);

    std::string name;
    std::ifstream("/proc/thread-self/comm") >> name;
    // Linux keeps 15 characters of a thread's name, while name() returns all of it.
    CHECK(name == "A-name-longer-t");
  });
  thread->set_name("A-name-longer-than-the-system's");
  CHECK(thread->name() == "A-name-longer-than-the-system's");
  const u32 id = thread->system_id();
  CHECK(id != current_thread_system_id());
  thread->Resume();
  REQUIRE(HasEnded(*thread, kEndless));
  // A thread sees itself through another object than the one its creator holds. Only the addresses
  // are compared, as the thread has ended.
  CHECK(inner != thread.get());
}

TEST_CASE("a thread that the system refuses is null") {
  CHECK(Thread::Create({.stack_size = u64{1} << 50}, [] {}) == nullptr);
}

TEST_CASE("a fence lets everybody through who waits, or the next one to come") {
  Fence fence;
  fence.Signal();
  // The signal was given before anybody waited and is kept for this wait, which uses it up. The
  // thread below must block again.
  fence.Wait();
  std::atomic<bool> through = false;
  const auto thread = Thread::Create({}, [&] {
    fence.Wait();
    through = true;
  });
  Sleep(milliseconds(5));
  CHECK_FALSE(through);
  fence.Signal();
  CHECK(HasEnded(*thread, kEndless));
}

}  // namespace
}  // namespace qel::thread
