/*
 * Checks the kernel objects that threads wait for: events, mutants, semaphores, timers and
 * threads. The first tests use native objects made by the host; the later ones start from a record
 * in guest memory, for which GetNativeObject finds or makes the object, and the object then keeps
 * the record's signal state up to date. Several tests set threads against each other, with atomics
 * that bring them to the critical moment or with many rounds. Joining the threads comes before the
 * final checks.
 */
#include <qel/system/function_dispatcher.h>
#include <qel/system/guest_records.h>
#include <qel/system/xevent.h>
#include <qel/system/xmutant.h>
#include <qel/system/xsemaphore.h>
#include <qel/system/xthread.h>
#include <qel/system/xtimer.h>
#include <qel/thread/host_code.h>
#include <qel/thread/mutex.h>
#include <qel/thread/thread.h>
#include <qel/thread/wait.h>

#include <array>
#include <atomic>
#include <catch2/catch_test_macros.hpp>
#include <catch2/generators/catch_generators.hpp>
#include <chrono>
#include <functional>
#include <limits>
#include <memory>
#include <mutex>
#include <vector>

#include "system/kernel_fixture.h"

namespace {

using namespace qel;
using namespace qel::system;
using test::KernelFixture;

constexpr X_STATUS kAbandoned = 0x80;
constexpr X_STATUS kUserApc = 0xC0;
constexpr X_STATUS kTimeout = 0x102;
// A timeout of zero makes a wait return at once. It is passed by address because a null pointer
// means to wait without limit.
constexpr u64 kNow = 0;

// Not a mere look: when it succeeds it takes what a wait takes, such as the signal of an automatic
// event, one count of a semaphore or the ownership of a mutant.
X_STATUS Try(XObject& object) { return object.Wait(0, 0, 0, &kNow); }

template <typename T, typename... Args>
object_ref<T> Make(KernelState* kernel, Args... args) {
  auto object = make_object<T>(kernel);
  object->Initialize(args...);
  return object;
}

// The threads are created before the first is joined, so they can run side by side. They have
// ended on return, which lets the work refer to the caller's variables and lets a test leave a
// mutant behind with a dead owner.
void RunOnThreads(int count, const std::function<void()>& work) {
  std::vector<std::unique_ptr<thread::Thread>> threads;
  for (int i = 0; i < count; ++i) threads.push_back(thread::Thread::Create({}, work));
  for (const auto& thread : threads) {
    thread::Wait(thread.get(), false, std::chrono::milliseconds(-1));
  }
}

TEST_CASE_METHOD(KernelFixture, "each kind of object lets through as many waits as it should") {
  const auto automatic = Make<XEvent>(kernel, false, true);
  // Set returns the state before the call. The event was signalled already, and a second signal
  // adds nothing: one wait passes and the next times out.
  CHECK(automatic->Set(0, false) == 1);
  CHECK(Try(*automatic) == 0);
  CHECK(Try(*automatic) == kTimeout);
  CHECK(automatic->Set(0, false) == 0);
  CHECK(automatic->Reset() == 1);
  CHECK(Try(*automatic) == kTimeout);

  const auto manual = Make<XEvent>(kernel, true, false);
  manual->Set(0, false);
  CHECK(Try(*manual) == 0);
  // A pulse reports the earlier state as well, and leaves the event unsignalled although it is a
  // manual one.
  CHECK(manual->Pulse(0, false) == 1);
  CHECK(Try(*manual) == kTimeout);

  const auto semaphore = Make<XSemaphore>(kernel, 1, 2);
  i32 previous = -1;
  // The count is 1 and the limit 2, so releasing two is refused as a whole and the count stays 1.
  // Releasing one then makes it 2, and two waits pass.
  CHECK_FALSE(semaphore->ReleaseSemaphore(2, &previous));
  CHECK(semaphore->ReleaseSemaphore(1, &previous));
  CHECK(previous == 1);
  CHECK(Try(*semaphore) == 0);
  CHECK(Try(*semaphore) == 0);
  CHECK(Try(*semaphore) == kTimeout);

  const auto mutant = Make<XMutant>(kernel, false);
  CHECK(mutant->ReleaseMutant(0, false, false) == 0xC0000046);
  // The thread ends while it owns the mutant. The next wait gets the mutant together with the news
  // that it was abandoned; the one after is an ordinary repeated wait by the owner.
  RunOnThreads(1, [&] { CHECK(Try(*mutant) == 0); });
  CHECK(Try(*mutant) == kAbandoned);
  CHECK(Try(*mutant) == 0);
  RunOnThreads(1, [&] { CHECK(Try(*mutant) == kTimeout); });
  CHECK(mutant->ReleaseMutant(0, false, false) == 0);

  const auto timer = Make<XTimer>(kernel, true);
  // A negative time counts from now, in steps of 100 nanoseconds, so this is the shortest delay.
  // The timer is an automatic one and lets a single wait through.
  CHECK(timer->SetTimer(-1, 0, 0, 0) == 0);
  CHECK(timer->Wait(0, 0, 0, nullptr) == 0);
  CHECK(Try(*timer) == kTimeout);
  // A delay so long that it means never.
  CHECK(timer->SetTimer(std::numeric_limits<i64>::min(), 0, 0, 0) == 0);
  CHECK(Try(*timer) == kTimeout);
}

TEST_CASE_METHOD(KernelFixture, "a wait for several objects tells which, or takes all") {
  const auto first = Make<XEvent>(kernel, false, false);
  const auto second = Make<XEvent>(kernel, false, true);
  const auto mutant = Make<XMutant>(kernel, false);
  // Leaves the mutant abandoned, so that it can be taken and has a status of its own to report.
  RunOnThreads(1, [&] { Try(*mutant); });
  const auto wait = [](std::vector<object_ref<XObject>> objects, u32 wait_type) {
    return XObject::WaitMultiple(objects, wait_type, 0, 0, 0, &kNow);
  };
  // Type 0 waits for all. The first event is not signalled, so nothing may be taken, and the next
  // two waits still find the second event and the mutant.
  CHECK(wait({first, second, mutant}, 0) == kTimeout);
  // Type 1 waits for one and returns the index of the object it took. With the second event used
  // up, the mutant at index 2 comes next, as 0x80 + 2.
  CHECK(wait({first, second, mutant}, 1) == 1);
  CHECK(wait({first, second, mutant}, 1) == kAbandoned + 2);
  first->Set(0, false);
  second->Set(0, false);
  // The mutant already belongs to this thread, which may take it again, so the two events decide.
  // The wait uses up their signals, as the next line shows for the first.
  CHECK(wait({first, second, mutant}, 0) == 0);
  CHECK(Try(*first) == kTimeout);
  // The same object twice cannot be waited for as a whole, and 64 objects are the limit of one
  // wait.
  CHECK(wait({first, first}, 0) == 0xC000000D);
  CHECK(wait(std::vector<object_ref<XObject>>(65, first), 1) == 0xC000000D);
}

TEST_CASE_METHOD(KernelFixture, "signalling and waiting fails when the first object refuses") {
  // A manual event that is signalled lets the second half pass, so the result depends on the first
  // object: a semaphore with room, a full one, a mutant the thread does not own, and a timer,
  // which cannot be signalled this way.
  const auto event = Make<XEvent>(kernel, true, true);
  const auto signal = [&](object_ref<XObject> object) {
    return XObject::SignalAndWait(object, event, 0, 0, 0, &kNow);
  };
  CHECK(signal(Make<XSemaphore>(kernel, 0, 1)) == 0);
  CHECK(signal(Make<XSemaphore>(kernel, 1, 1)) == 0xC0000047);
  CHECK(signal(Make<XMutant>(kernel, false)) == 0xC0000046);
  CHECK(signal(Make<XTimer>(kernel, false)) == 0xC0000024);
}

// Counts the living objects of this type. The counter is atomic because the last reference may be
// dropped on another thread, and it has to outlive the objects.
class CountedEvent final : public XEvent {
 public:
  CountedEvent(KernelState* kernel, std::atomic<int>* count) : XEvent(kernel), count_(*count) {
    ++count_;
    Initialize(false, false);
  }
  ~CountedEvent() override { --count_; }

 private:
  std::atomic<int>& count_;
};

TEST_CASE_METHOD(KernelFixture, "an object outlives its last handle as long as a thread waits") {
  std::atomic<int> count{0};
  auto event = make_object<CountedEvent>(kernel, &count);
  const u32 handle = event->handle();
  std::atomic<bool> waiting{false};
  // The value 1 stays if the wait does not return, which is how the second section knows that the
  // thread was ended inside it.
  std::atomic<X_STATUS> result{1};
  const auto waiter = make_object<XHostThread>(kernel, 0, 0, [&] {
    object_ref<XObject> object = table.LookupObject(handle);
    waiting = true;
    // The reference is moved into the wait, so that from here on the wait itself has to keep the
    // object alive.
    result = XObject::WaitFor(std::move(object), 0, 0, 0, nullptr);
    return 0;
  });
  REQUIRE(waiter->Create() == 0);
  while (!waiting) thread::MaybeYield();
  // The waiter may not be in its wait yet, but it got its reference before it set the flag, so the
  // handle can go.
  CHECK(table.ReleaseHandle(handle) == 0);

  SECTION("until it is signalled") {
    event->Set(0, false);
    event.reset();
    waiter->Wait(0, 0, 0, nullptr);
    CHECK(result == 0);
  }
  SECTION("or the thread is terminated in its wait") {
    event.reset();
    // The test has given up its own reference, so the object lives through the waiting thread
    // alone. Terminating the thread must release that reference too, or the last check would find
    // 1.
    CHECK(count == 1);
    waiter->Terminate(0);
    CHECK(result == 1);
  }
  CHECK(count == 0);
}

TEST_CASE_METHOD(KernelFixture, "a timer calls its routine on the thread that set it") {
  constexpr u32 kCode = 0x82000000;
  // Static because the function given to the dispatcher is a plain pointer, and a lambda that
  // becomes one can capture nothing.
  static std::array<u32, 2> called;
  auto& dispatcher = *kernel->function_dispatcher();
  REQUIRE(dispatcher.InitializeFunctionTable(kCode, 0x10000, kCode, 0x10000, true));
  REQUIRE(dispatcher.SetFunction(kCode, [](PPCContext& ctx, u8*) {
    called = {XThread::GetCurrentThreadHandle(), ctx.r3.u32};
  }));
  const auto timer = Make<XTimer>(kernel, false);
  const auto thread = make_object<XHostThread>(kernel, 0, 0, [&] {
    constexpr u32 kCurrentThread = 0xFFFFFFFE;
    CHECK(table.LookupObject<XThread>(kCurrentThread).get() == XThread::GetCurrentThread());
    // The due time is one millisecond from now, and 77 is the argument that the routine receives
    // in r3.
    CHECK(timer->SetTimer(-10'000, 0, kCode, 77) == 0);
    const auto never = Make<XEvent>(kernel, false, false);
    // The event is not set by anyone. The wait is alertable, by its third argument, and ends when
    // the timer queues its call; the routine then runs in DeliverAPCs, on this thread.
    CHECK(never->Wait(0, 0, 1, nullptr) == kUserApc);
    XThread::GetCurrentThread()->DeliverAPCs();
    return 0;
  });
  REQUIRE(thread->Create() == 0);
  const u32 handle = thread->handle();
  CHECK(XObject::GetNativeObject(kernel, thread->guest_record<void>()) == thread);
  thread->Wait(0, 0, 0, nullptr);
  CHECK(called == std::array<u32, 2>{handle, 77});
}

struct RecordFixture : KernelFixture {
  X_KSEMAPHORE* const record =
      memory.TranslateVirtual<X_KSEMAPHORE*>(memory.SystemHeapAlloc(sizeof(X_KSEMAPHORE)));

  // As guest code does it.
  void Initialize(u8 type, i32 signal_state, u32 limit = 0) {
    // A list head that points to itself is an empty list. The whole record is overwritten,
    // including what the kernel noted in it for an earlier object, so the next lookup makes a new
    // one.
    const u32 list = memory.HostToGuestVirtual(&record->header.wait_list);
    *record = {{type, 0, 4, 0, u32(signal_state), {list, list}}, limit};
  }
};

TEST_CASE_METHOD(RecordFixture, "a record that guest code made has one object until it is remade") {
  Initialize(kSynchronizationEvent, 1);
  const auto event = XObject::GetNativeObject<XEvent>(kernel, record);
  REQUIRE(event);
  CHECK(XObject::GetNativeObject(kernel, record) == event);
  // The lookup checks the kind: the record has an object, but not a mutant.
  CHECK_FALSE(XObject::GetNativeObject<XMutant>(kernel, record));
  CHECK(Try(*event) == 0);
  CHECK(record->header.signal_state == 0);
  event->Set(0, false);
  CHECK(record->header.signal_state == 1);

  Initialize(kSemaphore, 2, 3);
  const auto semaphore = XObject::GetNativeObject<XSemaphore>(kernel, record);
  REQUIRE(semaphore);
  // Finding the record remade takes the handle from the old object, though the test still holds a
  // reference to it.
  CHECK(event->handle() == 0);
  CHECK(Try(*semaphore) == 0);
  CHECK(record->header.signal_state == 1);
  // The wait left a count of 1, so two more reach the limit of 3. The next release is refused and
  // must not change the record.
  CHECK(semaphore->ReleaseSemaphore(2, nullptr));
  CHECK_FALSE(semaphore->ReleaseSemaphore(1, nullptr));
  CHECK(record->header.signal_state == 3);

  Initialize(3, 0);
  CHECK_FALSE(XObject::GetNativeObject(kernel, record));
}

TEST_CASE_METHOD(RecordFixture, "a record tells the truth after many threads used it at once") {
  Initialize(kSynchronizationEvent, 0);
  std::atomic<XEvent*> first{nullptr};
  std::atomic<int> others{0};
  RunOnThreads(4, [&] {
    for (int i = 0; i < 2000; ++i) {
      const auto event = XObject::GetNativeObject<XEvent>(kernel, record);
      XEvent* expected = nullptr;
      // The first thread to get here stores its pointer. For later calls the exchange fails and
      // puts the stored pointer into expected, so a differing object is counted.
      if (!first.compare_exchange_strong(expected, event.get())) others += expected != event.get();
      if (i % 3 == 0) {
        event->Reset();
      } else if (i % 3 == 1) {
        event->Set(0, false);
      } else {
        Try(*event);
      }
    }
  });
  CHECK(others == 0);
  u32 type;
  u32 state;
  // The final state depends on how the threads interleaved, so it is not fixed here; the object
  // and the record merely have to agree on it.
  first.load()->Query(&type, &state);
  CHECK(record->header.signal_state == state);
}

TEST_CASE_METHOD(RecordFixture, "a record's memory may be reused as soon as a wait for it ends") {
  struct Case {
    u8 type;
    void (*signal)(XObject& object);
  };
  // The whole test runs once for each kind of object.
  const auto [type, signal] = GENERATE(values<Case>({
      {kSynchronizationEvent, [](XObject& event) { static_cast<XEvent&>(event).Set(0, false); }},
      {kSemaphore,
       [](XObject& semaphore) {
         static_cast<XSemaphore&>(semaphore).ReleaseSemaphore(1, nullptr);
       }},
      {kNotificationTimer,
       [](XObject& timer) { static_cast<XTimer&>(timer).SetTimer(0, 0, 0, 0); }},
  }));
  constexpr int kRounds = 300;
  constexpr u32 kReused = 0x12345678;
  std::atomic<int> begun{0};
  std::atomic<int> signalled{0};
  const auto signaller = thread::Thread::Create({}, [&] {
    for (int round = 1; round <= kRounds; ++round) {
      while (begun < round) thread::MaybeYield();
      // The record is ready before begun reaches this round, so the lookup is valid. It may
      // coincide with the lookup on the other thread.
      signal(*XObject::GetNativeObject(kernel, record));
      signalled = round;
    }
  });
  int changed = 0;
  for (int round = 1; round <= kRounds; ++round) {
    Initialize(type, 0, 1);
    begun = round;
    const auto object = XObject::GetNativeObject(kernel, record);
    // As soon as this succeeds the signaller may still be inside its call. That is the moment the
    // test is after.
    while (Try(*object) == kTimeout) {
    }
    // Reuses the memory at once. A late write by the signaller would replace this value; the next
    // line waits until its call is over, so that such a write is seen by the comparison.
    record->header.signal_state = kReused;
    while (signalled < round) thread::MaybeYield();
    changed += record->header.signal_state != kReused;
  }
  thread::Wait(signaller.get(), false, std::chrono::milliseconds(-1));
  CHECK(changed == 0);
}

TEST_CASE_METHOD(RecordFixture, "a thread is never suspended while it changes an object") {
  Initialize(kNotificationEvent, 0, 0);
  const auto event = XObject::GetNativeObject<XEvent>(kernel, record);
  std::atomic<bool> ends = false;
  const auto setter = thread::Thread::Create({}, [&] {
    // Marks the thread as one that runs guest code, as a guest thread calling Set would be.
    const thread::GuestCodeScope guest_code;
    while (!ends) event->Set(0, false);
  });
  for (int i = 0; i < 3000; ++i) {
    // If this stopped the setter in the middle of a change, the Set below would wait for a thread
    // that cannot go on, and the test would hang.
    setter->Suspend(nullptr);
    event->Set(0, false);  // would wait for the setter
    setter->Resume(nullptr);
  }
  ends = true;
  thread::Wait(setter.get(), false, std::chrono::milliseconds(-1));
  CHECK(record->header.signal_state == 1);
}

TEST_CASE_METHOD(KernelFixture, "a record in watched memory is written without the kernel's lock") {
  const u32 address =
      memory.SystemHeapAlloc(sizeof(X_DISPATCH_HEADER), 32, memory::kSystemHeapPhysical);
  auto* const record = memory.TranslateVirtual<X_DISPATCH_HEADER*>(address);
  record->type = kSynchronizationEvent;
  const auto event = XObject::GetNativeObject<XEvent>(kernel, record);
  // Watches the memory for writes, so that the write to the record has to go through the access
  // callback. The object was made before, while the memory was not watched.
  memory.EnablePhysicalMemoryAccessCallbacks(memory.GetPhysicalAddress(address), 1, true, false);
  std::unique_lock lock = thread::global_critical_region::Acquire();
  const auto setter = thread::Thread::Create({}, [&] { event->Set(0, false); });
  // This thread holds the global lock, so a setter that needed it would run into the ten seconds.
  // A failed check does not end the test, which lets the lines below release the lock and join the
  // setter.
  CHECK(thread::Wait(setter.get(), false, std::chrono::seconds(10)) ==
        thread::WaitResult::kSuccess);
  lock.unlock();
  thread::Wait(setter.get(), false, std::chrono::milliseconds(-1));
  CHECK(record->signal_state == 1);
}

TEST_CASE_METHOD(KernelFixture, "an object known by its handle gets a record when one is needed") {
  auto event = Make<XEvent>(kernel, false, true);
  CHECK(event->guest_object() == 0);
  const u32 address = event->GetOrCreateGuestObject();
  REQUIRE(address != 0);
  // A second request returns the record made by the first.
  CHECK(event->GetOrCreateGuestObject() == address);
  auto* const record = memory.TranslateVirtual<X_DISPATCH_HEADER*>(address);
  CHECK(record->type == kSynchronizationEvent);
  // The record starts with the state the object has at that time, here signalled.
  CHECK(record->signal_state == 1);
  CHECK(XObject::GetNativeObject(kernel, record) == event);
  // The handle and the reference both keep the object alive. When the two are gone, its record has
  // to be freed as well.
  event->ReleaseHandle();
  event.reset();
  // Starts at 1, so that the zero checked below must come from the heap.
  u32 size = 1;
  memory.LookupHeap(address)->QuerySize(address, &size);
  CHECK(size == 0);
}

}  // namespace
