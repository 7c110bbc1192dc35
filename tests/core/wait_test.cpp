/*
 * Checks what waiting does to events, semaphores, mutants and threads, alone and in groups. A wait
 * that succeeds also takes what it waited for, so the tests often wait a second time with a
 * timeout of zero to see what is left. Where several threads take part, SignalAndWait reports that
 * a thread is ready and makes it wait in one step, and the main thread acts only after it has
 * received that report. Callbacks queued to a thread run in its alertable waits.
 */
#include <qel/thread/thread.h>
#include <qel/thread/wait.h>

#include <atomic>
#include <catch2/catch_test_macros.hpp>
#include <vector>

namespace qel::thread {
namespace {

using std::chrono::milliseconds;

constexpr milliseconds kTestOnly(0);
constexpr milliseconds kEndless(-1);

using AnyResult = std::pair<WaitResult, std::size_t>;

// This is not a mere query: success resets an auto-reset event, lowers a semaphore by one or takes
// a mutant.
bool IsSignalled(WaitHandle& handle) {
  return Wait(&handle, false, kTestOnly) == WaitResult::kSuccess;
}

// Runs the body in a thread that has ended when this returns.
void RunThread(std::function<void()> body) {
  const auto thread = Thread::Create({}, std::move(body));
  // A thread that takes a mutant in the body and returns thereby abandons it, which some tests
  // rely on.
  REQUIRE(Wait(thread.get(), false, kEndless) == WaitResult::kSuccess);
}

TEST_CASE("each kind of object lets through whom it should") {
  const auto manual = Event::CreateManualResetEvent(true);
  CHECK(IsSignalled(*manual));
  CHECK(IsSignalled(*manual));
  manual->Reset();
  CHECK_FALSE(IsSignalled(*manual));

  const auto automatic = Event::CreateAutoResetEvent(true);
  CHECK(IsSignalled(*automatic));
  CHECK_FALSE(IsSignalled(*automatic));
  // Nobody waits, so the pulse is lost instead of being kept for the next wait, as it would be
  // after Set.
  automatic->Pulse();
  CHECK_FALSE(IsSignalled(*automatic));

  const auto semaphore = Semaphore::Create(1, 3);
  int previous = -1;
  // Releasing 3 would raise the count from 1 to 4, above the limit of 3. A refused call changes
  // neither the count nor previous.
  CHECK_FALSE(semaphore->Release(3, &previous));
  CHECK_FALSE(semaphore->Release(0, &previous));
  CHECK(previous == -1);
  CHECK(semaphore->Release(2, &previous));
  CHECK(previous == 1);
  for (int i = 0; i < 3; ++i) CHECK(IsSignalled(*semaphore));
  CHECK_FALSE(IsSignalled(*semaphore));
  CHECK(Semaphore::Create(2, 1) == nullptr);
}

TEST_CASE("a mutant belongs to one thread, as often as that took it") {
  const auto mutant = Mutant::Create(true);
  // The creator owns the mutant already, so this makes it owned twice and two releases are needed.
  // After the first one, other threads are still kept out; a third one fails.
  CHECK(IsSignalled(*mutant));
  RunThread([&] {
    CHECK_FALSE(IsSignalled(*mutant));
    CHECK_FALSE(mutant->Release());
  });
  CHECK(mutant->Release());
  RunThread([&] { CHECK_FALSE(IsSignalled(*mutant)); });
  CHECK(mutant->Release());
  CHECK_FALSE(mutant->Release());
  RunThread([&] { CHECK(IsSignalled(*mutant)); });

  // That thread has ended as its owner.
  CHECK(Wait(mutant.get(), false, kTestOnly) == WaitResult::kAbandoned);
  // The abandonment is reported once, to the wait that took the mutant over. From then on this
  // thread owns it and may take it again.
  CHECK(Wait(mutant.get(), false, kTestOnly) == WaitResult::kSuccess);
}

TEST_CASE("a wait for several objects takes the first that is signalled, or all, or none") {
  const auto event = Event::CreateAutoResetEvent(false);
  const auto semaphore = Semaphore::Create(1, 1);
  const auto mutant = Mutant::Create(false);
  WaitHandle* const handles[] = {event.get(), semaphore.get(), mutant.get()};

  // The event is not signalled, so the wait for all times out. It must not have taken the
  // semaphore or the mutant on the way: the next two waits find them at 1 and 2.
  CHECK(WaitAll(handles, 3, false, milliseconds(1)) == WaitResult::kTimeout);
  CHECK(WaitAny(handles, 3, false, kTestOnly) == AnyResult(WaitResult::kSuccess, 1));
  CHECK(WaitAny(handles, 3, false, kTestOnly) == AnyResult(WaitResult::kSuccess, 2));
  CHECK(mutant->Release());
  // The thread ends while it owns the mutant, which prepares the abandoned case below.
  RunThread([&] { CHECK(IsSignalled(*mutant)); });

  event->Set();
  semaphore->Release(1, nullptr);
  // Now all three can be taken at once. The result names the abandoned mutant by its index, 2, and
  // the wait below shows that the event and the semaphore were used up too.
  CHECK(WaitMultiple(handles, 3, true, false, kTestOnly) == AnyResult(WaitResult::kAbandoned, 2));
  CHECK(WaitAny(handles, 2, false, kTestOnly) == AnyResult(WaitResult::kTimeout, 0));

  const std::vector<WaitHandle*> many(65, event.get());
  // A wait fails outright, without a timeout, for 65 handles, for the same handle twice in a wait
  // for all, and for no handle.
  CHECK(WaitAny(many.data(), 65, false, kTestOnly).first == WaitResult::kFailed);
  CHECK(WaitAll(many.data(), 2, false, kTestOnly) == WaitResult::kFailed);
  CHECK(WaitAny(many.data(), 0, false, kTestOnly).first == WaitResult::kFailed);
}

TEST_CASE("a signal reaches the threads that wait, and only as many as it should") {
  const auto ready = Semaphore::Create(0, 3);
  const auto gate = Event::CreateManualResetEvent(false);
  const auto turnstile = Event::CreateAutoResetEvent(false);
  std::atomic<int> through = 0;
  std::vector<std::unique_ptr<Thread>> threads;
  for (int i = 0; i < 3; ++i) {
    threads.push_back(Thread::Create({}, [&] {
      SignalAndWait(ready.get(), gate.get(), false, kEndless);
      SignalAndWait(ready.get(), turnstile.get(), false, kEndless);
      ++through;
    }));
  }
  WaitHandle* const handles[] = {threads[0].get(), threads[1].get(), threads[2].get()};
  for (int i = 0; i < 3; ++i) REQUIRE(Wait(ready.get(), false, kEndless) == WaitResult::kSuccess);
  // A pulse reaches only threads that are already waiting. It would be lost if ready could be seen
  // before the wait on the gate had begun. All three pass, and the gate is closed again
  // afterwards.
  gate->Pulse();
  CHECK_FALSE(IsSignalled(*gate));
  for (int i = 0; i < 3; ++i) REQUIRE(Wait(ready.get(), false, kEndless) == WaitResult::kSuccess);
  // An auto-reset event lets one of the three through. The wait for all then has to time out, with
  // only one thread counted.
  turnstile->Set();
  REQUIRE(WaitAny(handles, 3, false, kEndless).first == WaitResult::kSuccess);
  CHECK(WaitAll(handles, 3, false, milliseconds(5)) == WaitResult::kTimeout);
  CHECK(through == 1);
  // Each pulse has to release one of the two threads left. If both went to the same thread, the
  // last wait would never end.
  turnstile->Pulse();
  turnstile->Pulse();
  CHECK(WaitAll(handles, 3, false, kEndless) == WaitResult::kSuccess);
}

TEST_CASE("an alertable wait runs every callback of its thread, unless an object is signalled") {
  const auto event = Event::CreateAutoResetEvent(true);
  std::vector<int> order;
  Thread* self = Thread::GetCurrentThread();
  self->QueueUserCallback([&] {
    order.push_back(1);
    self->QueueUserCallback([&] { order.push_back(3); });
  });
  self->QueueUserCallback([&] { order.push_back(2); });

  // The signalled event takes precedence, so the callbacks stay queued. The next wait is not
  // alertable and leaves them alone as well.
  CHECK(Wait(event.get(), true, kEndless) == WaitResult::kSuccess);
  CHECK(Wait(event.get(), false, kTestOnly) == WaitResult::kTimeout);
  CHECK(order.empty());
  CHECK(Wait(event.get(), true, kEndless) == WaitResult::kUserCallback);
  // The callback queued by the first one runs in the same wait, after those that were queued
  // before it. None is left for the sleep below.
  CHECK(order == std::vector{1, 2, 3});
  CHECK(AlertableSleep(milliseconds(1)) == SleepResult::kSuccess);

  // The same for a thread that blocks already.
  const auto ready = Event::CreateAutoResetEvent(false);
  const auto sleeper = Thread::Create({}, [&] {
    CHECK(SignalAndWait(ready.get(), event.get(), true, kEndless) == WaitResult::kUserCallback);
  });
  REQUIRE(Wait(ready.get(), false, kEndless) == WaitResult::kSuccess);
  // The sleeper is blocked by now, and the callback has to wake it. It changes the vector on that
  // thread, so the main thread reads it only after the sleeper has ended.
  sleeper->QueueUserCallback([&] { order.clear(); });
  CHECK(Wait(sleeper.get(), false, kEndless) == WaitResult::kSuccess);
  CHECK(order.empty());
}

TEST_CASE("an object may be destroyed while a thread waits for it") {
  auto event = Event::CreateAutoResetEvent(false);
  const auto ready = Event::CreateAutoResetEvent(false);
  const auto waiter = Thread::Create({}, [&] {
    CHECK(SignalAndWait(ready.get(), event.get(), false, milliseconds(20)) == WaitResult::kTimeout);
  });
  REQUIRE(Wait(ready.get(), false, kEndless) == WaitResult::kSuccess);
  // The report has come, so the waiter has fetched the pointer and its wait has begun. That wait
  // must not touch the destroyed event and ends by its own timeout after 20 ms.
  event.reset();
  CHECK(Wait(waiter.get(), false, kEndless) == WaitResult::kSuccess);
}

}  // namespace
}  // namespace qel::thread
