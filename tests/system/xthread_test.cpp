/*
 * Checks how guest threads start, run, are suspended and end, using host lambdas that stand in for
 * guest functions. Those lambdas capture nothing from the tests, so they share results and signals
 * through static variables, which a test resets where a former value would matter. Several waits
 * have no time limit: a lost wake-up or a thread stopped at the wrong place shows as a test that
 * hangs. The last test leaves threads running, so that taking down the fixture becomes the thing
 * under test.
 */
#include <fmt/format.h>
#include <qel/logging.h>
#include <qel/system/guest_records.h>
#include <qel/system/spin_lock.h>
#include <qel/system/thread_state.h>
#include <qel/system/xevent.h>
#include <qel/system/xthread.h>
#include <qel/thread/host_code.h>
#include <qel/thread/thread.h>
#include <qel/thread/wait.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "system/thread_fixture.h"

namespace {

using namespace qel;
using namespace qel::system;
using test::ThreadFixture;

constexpr std::chrono::milliseconds kEndless(-1);

std::atomic<u32> turns;

// Does not return, so a thread running it ends only by being terminated or when the runtime is
// taken down.
void Spin(PPCContext&, u8*) {
  while (true) ++turns;
}

// Compares two samples of the shared counter, so it tells whether any thread spins, not which one.
// Only the difference counts; the counter need not be reset and may wrap.
bool IsSpinning() {
  const u32 before = turns;
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  return turns != before;
}

void AwaitSpinning() {
  while (!IsSpinning()) {
  }
}

// What the threads of a process cost.
struct Usage {
  explicit Usage(ThreadFixture& fixture)
      : system_pages(fixture.memory.LookupHeap(fixture.kernel->GetKernelGuestGlobals())
                         ->unreserved_page_count()),
        stack_pages(fixture.memory.LookupHeap(0x70000000)->unreserved_page_count()),
        handles(fixture.table.GetAllObjects().size()),
        threads(fixture.memory.TranslateVirtual<X_KPROCESS*>(fixture.kernel->GetTitleProcess())
                    ->thread_count) {}

  // Compares all the fields, so one check catches a leak of pages, handles or thread records.
  bool operator==(const Usage&) const = default;

  u32 system_pages;
  u32 stack_pages;
  std::size_t handles;
  u32 threads;
};

TEST_CASE_METHOD(ThreadFixture, "a thread finds its stack, its processor and its arguments") {
  static struct {
    u32 r1, r3, r4, back_chain;
    X_KTHREAD record;
    u8 untouched_stack;
  } seen;
  // r13 leads to the processor's record and from there to the thread's, which is copied here
  // because it is to be seen as it was while the thread ran. The byte at the stack limit is the
  // lowest one of the stack, the last that calls would reach.
  const u32 function = AddFunction([](PPCContext& ctx, u8* base) {
    const auto* processor = memory::GuestPtr<X_KPCR*>(base, ctx.r13.u32);
    seen = {ctx.r1.u32,
            ctx.r3.u32,
            ctx.r4.u32,
            *memory::GuestPtr<be_u32*>(base, ctx.r1.u32),
            *memory::GuestPtr<X_KTHREAD*>(base, processor->current_thread),
            base[processor->stack_limit]};
    ctx.r3.u64 = 5;
  });

  // The top byte of the flags is a mask of processors: 0x02 has bit 1 set, so the thread must
  // report processor 1. It starts suspended so that its stack can be examined first.
  const auto thread = Start(function, 42, 0x02000000 | XThread::kCreateSuspended);
  const u32 stack_base = thread->stack_base();
  const u32 stack_limit = thread->stack_limit();
  u32 protect = 1;
  // The page just above the stack allows no access, so running over the upper end faults instead
  // of damaging other memory.
  CHECK(memory.LookupHeap(stack_base)->QueryProtect(stack_base, &protect));
  CHECK(protect == 0);
  thread->Resume();
  Join(thread);
  CHECK(seen.r1 == stack_base - 80);
  CHECK(seen.back_chain == 0);
  CHECK(seen.r3 == 42);
  CHECK(seen.untouched_stack == 0xBE);
  CHECK(seen.record.stack_limit == stack_limit);
  CHECK(seen.record.thread_id == thread->thread_id());
  CHECK(seen.record.process == kernel->GetTitleProcess());
  CHECK(seen.record.active_cpu == 1);
  CHECK(thread->exit_status() == 5);
  CHECK(thread->guest_record<X_KTHREAD>()->header.signal_state == 1);
  CHECK(kernel->GetThreadByID(thread->thread_id()) == thread);

  // With a startup function the thread enters there and receives the start address in r3 and the
  // argument in r4. Its exit status stays 0 although the function leaves 5 in r3.
  auto with_startup = make_object<XThread>(kernel, 0, function, 0x82010ABC, 43, 0, true);
  REQUIRE(with_startup->Create() == 0);
  Join(with_startup);
  CHECK(seen.r3 == 0x82010ABC);
  CHECK(seen.r4 == 43);
  CHECK(with_startup->exit_status() == 0);
}

TEST_CASE_METHOD(ThreadFixture, "guest code begins with the default floating-point mode") {
  static std::vector<u32> modes;
  modes.clear();
  // What generated code does between scalar and vector arithmetic.
  const u32 function = AddFunction([](PPCContext& ctx, u8*) {
    ctx.fpscr.disableFlushMode();
    ctx.fpscr.enableFlushModeUnconditional();
    constexpr u32 kStatusFlags = 0x3F;
    // The low six bits record exceptions that have already occurred and depend on earlier
    // arithmetic, so they are masked out.
    modes.push_back(PPCFPSCRRegister::getcsr() & ~kStatusFlags);
    ctx.fpscr.disableFlushModeUnconditional();
  });
  // A host thread inherits its creator's rounding.
  const u32 own_mode = PPCFPSCRRegister::getcsr();
  // Both threads are created while the creator has unusual rounding; a mode that leaked into guest
  // code would show in the recorded values.
  PPCFPSCRRegister::setcsr(own_mode | PPCFPSCRRegister::kRoundingMask);
  const auto with_apc = Start(function, 0, XThread::kCreateSuspended);
  const auto callback = make_object<XHostThread>(kernel, 0, 0, [&] {
    dispatcher.Execute(XThread::GetCurrentThread()->thread_state(), function, nullptr, 0);
    return 0;
  });
  REQUIRE(callback->Create() == 0);
  PPCFPSCRRegister::setcsr(own_mode);
  // The callback has to finish before the other thread is resumed, as both append to the same
  // vector without a lock.
  Join(callback);
  // Queued while the thread is suspended, so this call runs in addition to the thread's own
  // function. Together with the callback that makes three recorded modes.
  with_apc->EnqueueApc(function, 0, 0, 0);
  with_apc->Resume();
  Join(with_apc);
  constexpr u32 kMaskedExceptions = 0x1F80;
  CHECK(modes == std::vector<u32>(3, kMaskedExceptions | PPCFPSCRRegister::kFlushMask));
}

TEST_CASE_METHOD(ThreadFixture, "the guest's threads take turns on the processors") {
  const u32 returns = AddFunction([](PPCContext&, u8*) {});
  const auto first = Start(returns);
  // The host's own threads, of which some configurations have more, take no turn.
  const auto host_thread = make_object<XHostThread>(kernel, 0, 0, [] { return 0; });
  REQUIRE(host_thread->Create() == 0);
  const auto second = Start(returns);
  for (const object_ref<XThread>& thread : {first, object_ref<XThread>(host_thread), second}) {
    Join(thread);
  }
  // The host thread was created between the two, so a step of two would mean that it had taken a
  // turn. The count wraps: processor 5 is followed by 0.
  CHECK(second->active_cpu() == (first->active_cpu() + 1) % 6);
}

TEST_CASE_METHOD(ThreadFixture, "a thread leaves nothing behind, whichever way it ends") {
  const u32 returns = AddFunction([](PPCContext&, u8*) {});
  const u32 exits = AddFunction([](PPCContext&, u8*) {
    const thread::HostCodeScope host_code;
    XThread::GetCurrentThread()->Exit(3);
  });
  const u32 spins = AddFunction(Spin);
  const u32 queues_a_call = AddFunction([](PPCContext&, u8*) {
    const thread::HostCodeScope host_code;
    // The delay that follows is not alertable, so this call is still queued when the thread is
    // terminated and has to be cleaned up with it.
    XThread::GetCurrentThread()->EnqueueApc(1, 2, 3, 4);
    while (true) XThread::GetCurrentThread()->Delay(0, false, -100'000'000);
  });
  struct {
    u32 function;
    u32 flags;
    bool terminate;
  } const cases[] = {
      {returns, 0, false},
      {exits, 0, false},
      {0x82010FF0, 0, false},  // where no function is
      {spins, 0, true},
      {queues_a_call, 0, true},
      {returns, XThread::kCreateSuspended, true},
  };
  // Taken after the functions have been added, so that their own cost does not count as a leak.
  const Usage before(*this);
  for (int i = 0; i < 60; ++i) {
    const auto& [function, flags, terminate] = cases[i % std::size(cases)];
    const auto thread = Start(function, 0, flags);
    if (terminate) {
      while (!flags && !thread->is_running()) std::this_thread::yield();
      // A suspended thread is terminated before it has run at all; the others only once they are
      // running, so both situations are covered.
      CHECK(thread->Terminate(9) == 0);
      CHECK(thread->exit_status() == 9);
    }
    Join(thread);
    thread->ReleaseHandle();
    // The local reference still holds the object here, yet the thread can no longer be found by
    // its ID.
    CHECK_FALSE(kernel->GetThreadByID(thread->thread_id()));
  }
  CHECK(Usage(*this) == before);
}

TEST_CASE_METHOD(ThreadFixture, "a thread runs while it was resumed as often as suspended") {
  const auto thread = Start(AddFunction(Spin), 0, XThread::kCreateSuspended);
  CHECK(thread->suspend_count() == 1);
  CHECK_FALSE(IsSpinning());
  u32 previous;
  CHECK(thread->Resume(&previous) == 0);
  CHECK(previous == 1);
  AwaitSpinning();
  // One resume too many must not swallow the next suspend.
  CHECK(thread->Resume(&previous) == 0);
  CHECK(previous == 0);
  CHECK(thread->Suspend(&previous) == 0);
  CHECK(previous == 0);
  CHECK_FALSE(IsSpinning());
  // This second suspend raises the count to two, so the first resume leaves the thread stopped and
  // only the next one lets it run.
  CHECK(thread->Suspend() == 0);
  CHECK(thread->Resume() == 0);
  CHECK_FALSE(IsSpinning());
  CHECK(thread->Resume() == 0);
  AwaitSpinning();
}

TEST_CASE_METHOD(ThreadFixture, "a thread that suspends itself is resumed, however soon that is") {
  const auto thread = Start(AddFunction([](PPCContext&, u8*) {
    const thread::HostCodeScope host_code;
    // The test resumes at the same time and without pause. A resume that falls between raising the
    // count and going to sleep must still wake the thread, or both loops run for ever.
    for (int i = 0; i < 50'000; ++i) XThread::GetCurrentThread()->Suspend();
  }));
  while (!thread->is_running()) std::this_thread::yield();
  while (thread->is_running()) thread->Resume();
  Join(thread);
}

TEST_CASE_METHOD(ThreadFixture, "a thread that logs in guest code leaves the log to others") {
  static std::atomic<u32> records;
  const u32 logs = AddFunction([](PPCContext&, u8*) {
    // No HostCodeScope is opened here, so the logger itself has to keep the thread from being
    // stopped while it holds the log.
    while (true) {
      QEL_LOG_INFO(log::krnl, "record {}", ++records);
    }
  });
  for (int i = 0; i < 50; ++i) {
    records = 0;
    const auto thread = Start(logs);
    while (records < 10) std::this_thread::yield();
    thread->Terminate(0);
    // Waits for ever if the thread was stopped inside the log.
    QEL_LOG_INFO(log::krnl, "the thread has ended");
  }
}

TEST_CASE_METHOD(ThreadFixture, "a thread is suspended only once it has released its spin lock") {
  static X_KSPINLOCK* lock;
  static std::atomic<bool> locked, may_wait, ran_on;
  locked = may_wait = ran_on = false;
  static const auto waiting = thread::Event::CreateAutoResetEvent(false);
  static const auto may_release = thread::Event::CreateAutoResetEvent(false);
  lock = memory.TranslateVirtual<X_KSPINLOCK*>(memory.SystemHeapAlloc(sizeof(*lock)));
  const auto thread = Start(AddFunction([](PPCContext& ctx, u8*) {
    const auto acquire = [&] {
      const thread::HostCodeScope host_code;
      return plKeKfAcquireSpinLock(&ctx, lock);
    };
    const auto release = [&](u32 irql) {
      const thread::HostCodeScope host_code;
      plKeKfReleaseSpinLock(&ctx, lock, irql);
    };
    const u32 irql = acquire();
    locked = true;
    // Spins outside any host scope with the lock held, so the suspend request arrives in guest
    // code, where it would otherwise take effect at once.
    while (!may_wait) {
    }
    {
      const thread::HostCodeScope host_code;
      // Proves that the thread still runs after the suspend request, and holds it until the test
      // allows the release.
      thread::SignalAndWait(waiting.get(), may_release.get(), false, kEndless);
    }
    // The postponed suspension takes effect with this release, so the next line must not be
    // reached.
    release(irql);
    ran_on = true;
  }));
  while (!locked) std::this_thread::yield();
  // Has to return while the lock is still held, because the thread is only let go on afterwards.
  REQUIRE(thread->Suspend() == 0);
  may_wait = true;
  thread::Wait(waiting.get(), false, kEndless);
  may_release->Set();
  while (std::atomic_ref(reinterpret_cast<u32&>(lock->owner)) != 0) std::this_thread::yield();
  thread->Terminate(0);
  CHECK_FALSE(ran_on);
}

TEST_CASE_METHOD(ThreadFixture, "a thread's records tell the guest what it asked for") {
  const auto thread = Start(AddFunction(Spin));
  const auto* record = thread->guest_record<X_KTHREAD>();
  // Priorities are clamped to the range from 0 to 31 before they reach the record.
  for (const auto& [priority, recorded] : {std::pair(40, 31), {-20, 0}, {7, 7}}) {
    thread->SetPriority(priority);
    CHECK(record->priority == recorded);
  }
  CHECK(thread->QueryPriority() == 0);
  // 0x24 has bits 2 and 5 set, and the highest one decides.
  thread->SetAffinity(0x24);
  CHECK(thread->active_cpu() == 5);
  thread->SetAffinity(0x100);  // no processor that there is
  const u8 chosen = thread->active_cpu();
  // An empty mask names no processor either, so the next one in turn is taken, just as for the
  // mask before it.
  thread->SetAffinity(0);
  CHECK(thread->active_cpu() == (chosen + 1) % 6);
  thread->set_name("Worker");
  CHECK(thread->name() == fmt::format("Worker ({:08X})", thread->handle()));
}

// Whoever takes the runtime down must find no guest thread any more that uses it.
TEST_CASE_METHOD(ThreadFixture, "the runtime ends while guest threads do all sorts of things") {
  static KernelState* kernel_state;
  static u32 spins, never;
  kernel_state = kernel;
  const auto event = make_object<XEvent>(kernel);
  event->Initialize(true, false);
  never = event->handle();
  spins = AddFunction(Spin);
  const u32 waits = AddFunction([](PPCContext&, u8*) {
    const thread::HostCodeScope host_code;
    while (true) {
      // The event is not set by this test, so the thread is normally inside this wait when the
      // runtime goes down.
      XObject::WaitFor(kernel_state->object_table()->LookupObject(never), 0, 0, 0, nullptr);
      kernel_state->object_table()->LookupObject<XEvent>(never)->Reset();
    }
  });
  const u32 starts_threads = AddFunction([](PPCContext&, u8*) {
    const thread::HostCodeScope host_code;
    while (true) {
      // The reference is dropped at once, so the new thread has to live on without its creator
      // holding it. The delay below is 10 milliseconds, so threads may still be starting during
      // the shutdown.
      std::ignore = make_object<XThread>(kernel_state, 0, 0, spins, 0, 0, true)->Create();
      XThread::GetCurrentThread()->Delay(0, 1, -100'000);
    }
  });
  for (const u32 function : {spins, waits, waits, starts_threads}) Start(function);
  Start(spins, 0, XThread::kCreateSuspended);
  Start(spins)->Suspend();
  // There is nothing to check after this: the test passes if the fixture can be taken down without
  // a crash or a hang.
  AwaitSpinning();
}

}  // namespace
