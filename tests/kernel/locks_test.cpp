/*
 * Tests the kernel's locks, lock-free lists and deferred calls with real threads that compete for
 * them. Guest structures are shared between the threads, and plain host counters inside the locked
 * regions show whether exclusion held. Deferred calls and interrupts enter through host callbacks
 * that are registered at kCode and the addresses after it; these capture nothing, so they share
 * state with their case through static variables that are reset at its start. Several cases check
 * that nothing waits for ever, and a failure there shows as a hang and not as a failed check.
 */
#include <qel/system/guest_records.h>
#include <qel/system/spin_lock.h>
#include <qel/system/thread_state.h>
#include <qel/thread/mutex.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "kernel/export_fixture.h"

namespace {

using namespace qel;
using namespace qel::system;

struct Fixture : test::ExportFixture {
  // Runs the work on several threads of the kernel at once.
  void OnThreads(int count, const std::function<void()>& work) {
    // Keeps a reference to each thread until it has been waited for.
    std::vector<object_ref<XHostThread>> threads;
    for (int i = 0; i < count; ++i) {
      threads.push_back(make_object<XHostThread>(kernel, 0, 0, [&] {
        work();
        return 0;
      }));
      REQUIRE(threads.back()->Create() == 0);
    }
    // Returning after the last thread has ended is what lets `work` capture locals by reference,
    // and lets the caller read plain counters afterwards.
    for (const auto& thread : threads) thread->Wait(0, 0, 0, nullptr);
  }
};

TEST_CASE_METHOD(Fixture, "a critical section lets one thread in, as often as it likes") {
  const auto section = New<X_RTL_CRITICAL_SECTION>();
  // Deliberately not atomic: the section alone protects it, so a second thread inside would lose
  // increments.
  u64 count = 0;
  OnThread([&] { CHECK(Call("RtlInitializeCriticalSectionAndSpinCount", section, 300) == 0); });
  // The spin count is not kept as given: 300 is stored as 2.
  CHECK(section->event.absolute == 2);
  OnThreads(4, [&] {
    for (int i = 0; i < 5000; ++i) {
      Call("RtlEnterCriticalSection", section);
      Call("RtlEnterCriticalSection", section);
      ++count;
      Call("RtlLeaveCriticalSection", section);
      // Still inside the outer entry. If the first leave gave up the section altogether, this
      // increment would be unprotected. Four threads with 5000 rounds of two increments give
      // 40000.
      ++count;
      Call("RtlLeaveCriticalSection", section);
    }
  });
  CHECK(count == 40000);
  // The count of a free section is -1, so each entry has been matched by a leave.
  CHECK(section->lock_count == 0xFFFFFFFF);
  OnThread([&] {
    CHECK(Call("RtlTryEnterCriticalSection", section) == 1);
    CHECK(Call("RtlTryEnterCriticalSection", section) == 1);
    // A second thread tries while the first still holds the section twice, and must be turned away
    // at once instead of waiting.
    OnThread([&] { CHECK(Call("RtlTryEnterCriticalSection", section) == 0); });
  });
}

TEST_CASE_METHOD(Fixture, "a critical section is free until the thread that waits for it wakes") {
  const auto section = New<X_RTL_CRITICAL_SECTION>();
  bool has_entered = false;
  const auto waiter = make_object<XHostThread>(kernel, 0, 0, [&] {
    Call("RtlEnterCriticalSection", section);
    has_entered = true;
    Call("RtlLeaveCriticalSection", section);
    return 0;
  });
  OnThread([&] {
    Call("RtlInitializeCriticalSection", section);
    Call("RtlEnterCriticalSection", section);
    CHECK(waiter->Create() == 0);
    while (!waiter->is_awaiting_lock()) std::this_thread::yield();
    // Suspending the waiter keeps it from taking the section once it is left, so the section must
    // count as free while its waiter cannot run.
    waiter->Suspend();
    Call("RtlLeaveCriticalSection", section);
    // The memory of a section that was left may be another's already.
    CHECK(section->event.signal_state == 0);
    // After a long hold, the waiting thread has precedence. Finding a function by its name takes
    // long with sanitizers.
    PPCFunc* const enter = ppc::FindPPCFuncByName("__imp__RtlEnterCriticalSection");
    PPCFunc* const leave = ppc::FindPPCFuncByName("__imp__RtlLeaveCriticalSection");
    bool is_free = false;
    // While the waiter has precedence, a try may fail although nobody holds the section. Up to
    // 1000 rounds of enter and leave are allowed for that to pass, with the waiter suspended all
    // along.
    for (int i = 0; i < 1000 && !is_free; ++i) {
      Call(enter, section);
      Call(leave, section);
      is_free = Call("RtlTryEnterCriticalSection", section) != 0;
    }
    CHECK(is_free);
    // Undoes the successful try. Without this the resumed waiter could not enter and the wait
    // below would not end.
    if (is_free) Call("RtlLeaveCriticalSection", section);
    CHECK(!has_entered);
    waiter->Resume();
  });
  waiter->Wait();
  CHECK(has_entered);
  CHECK(section->lock_count == 0xFFFFFFFF);
  CHECK(section->event.signal_state == 0);
}

TEST_CASE_METHOD(Fixture, "a read-write lock keeps writers from everybody else") {
  const auto lock = New<std::array<be_u32, 14>>();
  OnThread([&] { Call("ExInitializeReadWriteLock", lock); });
  // Atomic because several readers change it at once. `writers` can be a plain integer, since it
  // is changed under the exclusive lock alone.
  std::atomic<int> readers = 0;
  int writers = 0;
  std::atomic<int> faults = 0;
  std::atomic<int> next = 0;
  OnThreads(6, [&] {
    // Each thread draws a number once and keeps its role: of 0 to 5, the numbers 0 and 3 write and
    // the other four read.
    const bool writes = next++ % 3 == 0;
    for (int i = 0; i < 2000; ++i) {
      Call(writes ? "ExAcquireReadWriteLockExclusive" : "ExAcquireReadWriteLockShared", lock);
      if (writes) {
        // Counts a fault if another writer is inside, which makes the incremented value differ
        // from 1, or if any reader is.
        faults += ++writers != 1 || readers != 0;
        --writers;
      } else {
        ++readers;
        faults += writers != 0;
        --readers;
      }
      // One release serves both modes, so the lock itself has to know how it was taken.
      Call("ExReleaseReadWriteLock", lock);
    }
  });
  CHECK(faults == 0);
  // Like the critical section, the lock is back at -1 when nobody holds it.
  CHECK((*lock)[0] == 0xFFFFFFFF);
}

TEST_CASE_METHOD(Fixture, "threads push and pop a list's entries without losing one") {
  // The list head takes eight aligned bytes: the address of the first entry, the number of entries
  // and a sequence number.
  struct alignas(8) List {
    be_u32 first;
    be_u16 depth;
    be_u16 sequence;
  };
  const auto list = New<List>();
  constexpr u32 kEntries = 64;
  const auto entries = NewArray<u64>(kEntries);
  OnThread([&] {
    for (u32 i = 0; i < kEntries; ++i) Call("InterlockedPushEntrySList", list, entries + 8 * i);
  });
  OnThreads(4, [&] {
    for (int i = 0; i < 5000; ++i) {
      // The pop cannot come back empty: four threads hold at most one entry each, so at least 60
      // of the 64 are on the list.
      const u64 entry = Call("InterlockedPopEntrySList", list);
      Call("InterlockedPushEntrySList", list, entry);
    }
  });
  CHECK(list->depth == kEntries);
  u32 length = 0;
  // Follows the chain itself, because `depth` could be right while a link is broken. The first
  // word of an entry is the guest address of the next, and zero ends the list.
  for (u32 entry = list->first; entry; entry = *memory.TranslateVirtual<be_u32*>(entry)) ++length;
  CHECK(length == kEntries);
  OnThread([&] {
    // Flushing returns the old first entry and leaves the list empty, so the pop that follows
    // gives 0.
    CHECK(Call("InterlockedFlushSList", list) != 0);
    CHECK(Call("InterlockedPopEntrySList", list) == 0);
  });
}

TEST_CASE_METHOD(Fixture, "deferred calls wait until the interrupt level is low") {
  // Static because the callback cannot capture. It therefore outlives the case and has to be
  // cleared first.
  static std::vector<u32> calls;
  calls.clear();
  REQUIRE(dispatcher.SetFunction(kCode, [](PPCContext& ctx, u8*) {
    // r4 is the context given to KeInitializeDpc, and r5 and r6 are the two arguments of
    // KeInsertQueueDpc.
    calls.insert(calls.end(), {ctx.r4.u32, ctx.r5.u32, ctx.r6.u32});
  }));
  OnThread([&] {
    const auto dpc = NewArray<be_u32>(7);
    const auto other = NewArray<be_u32>(7);
    const auto lock = New<be_u32>();
    Call("KeInitializeDpc", dpc, kCode, 1);
    Call("KeInitializeDpc", other, kCode, 4);
    // At the low level the call has already run when the insertion returns, hence 1, 2, 3 at once.
    CHECK(Call("KeInsertQueueDpc", dpc, 2, 3) == 1);
    CHECK(calls == std::vector<u32>{1, 2, 3});

    // Taking the lock raises the level and returns the old one, 0. From here until the release,
    // insertions just queue.
    CHECK(Call("KfAcquireSpinLock", lock) == 0);
    CHECK(Call("KeTryToAcquireSpinLockAtRaisedIrql", lock) == 0);
    CHECK(Call("KeInsertQueueDpc", dpc, 2, 3) == 1);
    // A call that is already queued is refused, so it cannot run twice for two insertions.
    CHECK(Call("KeInsertQueueDpc", dpc, 2, 3) == 0);
    CHECK(Call("KeInsertQueueDpc", other, 5, 6) == 1);
    // Removed before the level falls, so the release below must run `other` alone.
    CHECK(Call("KeRemoveQueueDpc", dpc) == 1);
    CHECK(Call("KeRemoveQueueDpc", dpc) == 0);
    // Another thread's level does not matter.
    OnThread([&] { Call("KfLowerIrql", 0); });
    CHECK(calls.size() == 3);
    // Passing the old level 0 lowers the level with the release, and that runs what is queued: 4,
    // 5, 6 is added.
    Call("KfReleaseSpinLock", lock, 0);
    CHECK(calls == std::vector<u32>{1, 2, 3, 4, 5, 6});
    CHECK(Call("KeRaiseIrqlToDpcLevel") == 0);
    // Raising returns the level before it, which is 2 after KeRaiseIrqlToDpcLevel.
    CHECK(Call("KfRaiseIrql", 2) == 2);
    Call("KfLowerIrql", 0);
  });
}

TEST_CASE_METHOD(Fixture, "what a thread deferred that ended at a raised level is not lost") {
  static std::vector<u32> calls;
  calls.clear();
  REQUIRE(dispatcher.SetFunction(kCode, [](PPCContext& ctx, u8*) { calls.push_back(ctx.r4.u32); }));
  const auto dpc = NewArray<be_u32>(7);
  OnThread([&] {
    Call("KeInitializeDpc", dpc, kCode, 1);
    // The thread ends without lowering its level, so its call is still pending when it is gone.
    Call("KeRaiseIrqlToDpcLevel");
    CHECK(Call("KeInsertQueueDpc", dpc, 0, 0) == 1);
  });
  OnThread([&] {
    const auto other = NewArray<be_u32>(7);
    Call("KeInitializeDpc", other, kCode, 2);
    Call("KeInsertQueueDpc", other, 0, 0);
  });
  // The second thread runs its own call, 2, and then the one left behind, 1.
  CHECK(calls == std::vector<u32>{2, 1});
}

TEST_CASE_METHOD(Fixture, "what the interrupts of two devices defer never overlaps") {
  constexpr int kInterrupts = 20'000;
  static std::atomic<int> running, overlaps, calls;
  running = overlaps = calls = 0;
  // The insertion export is itself the interrupt handler: its first argument, the deferred call's
  // address, arrives as the interrupt's argument.
  REQUIRE(dispatcher.SetFunction(kCode, ppc::FindPPCFuncByName("__imp__KeInsertQueueDpc")));
  REQUIRE(dispatcher.SetFunction(kCode + 4, [](PPCContext&, u8*) {
    // The old value is not zero when another deferred call is inside. The yield below keeps this
    // one inside longer, so that an overlap is more likely to show.
    overlaps += running++ != 0;
    std::this_thread::yield();
    ++calls;
    --running;
  }));
  OnThreads(2, [&] {
    // Each thread has a deferred call of its own. Reaching 2 * 20000 calls means that none was
    // still queued, and so refused, when its thread's next interrupt came.
    const auto dpc = NewArray<be_u32>(7);
    Call("KeInitializeDpc", dpc, kCode + 4, 0);
    const u64 argument = dpc.guest_address();
    for (int i = 0; i < kInterrupts; ++i) {
      dispatcher.ExecuteInterrupt(runtime::ThreadState::Get(), kCode, &argument, 1);
    }
  });
  CHECK(overlaps == 0);
  CHECK(calls == 2 * kInterrupts);
}

// A graphics driver's callback: it holds a spin lock while it defers a call that takes the lock
// too.
TEST_CASE_METHOD(Fixture, "what an interrupt defers runs when it has ended, without its locks") {
  static u8* memory_base;
  static u32 dpc;
  static std::atomic<int> lowered;
  static std::vector<std::string> steps;
  // Calls an export on the context of the running callback. It overwrites r3 with the argument,
  // and the result comes back there too, so the callbacks copy the lock's address before they use
  // it.
  static constexpr auto kCallExport = [](PPCContext& ctx, const char* name, u32 argument) {
    ctx.r3.u64 = argument;
    ppc::FindPPCFuncByName(name)(ctx, memory_base);
  };
  std::atomic<bool> is_over = false;
  steps.clear();
  lowered = 0;
  memory_base = memory.virtual_membase();
  dpc = NewArray<be_u32>(7).guest_address();
  const auto lock = New<X_KSPINLOCK>();

  REQUIRE(dispatcher.SetFunction(kCode, [](PPCContext& ctx, u8*) {
    const u32 lock = ctx.r3.u32;
    kCallExport(ctx, "__imp__KeAcquireSpinLockAtRaisedIrql", lock);
    kCallExport(ctx, "__imp__KeInsertQueueDpc", dpc);
    // A thread that runs its own calls meanwhile leaves this one alone.
    const int before = lowered;
    while (lowered < before + 2) std::this_thread::yield();
    steps.push_back("interrupt");
    kCallExport(ctx, "__imp__KeReleaseSpinLockFromRaisedIrql", lock);
  }));
  REQUIRE(dispatcher.SetFunction(kCode + 4, [](PPCContext& ctx, u8*) {
    const u32 lock = ctx.r4.u32;
    // Would spin for ever if the deferred call ran before the interrupt had released this lock.
    kCallExport(ctx, "__imp__KeAcquireSpinLockAtRaisedIrql", lock);
    steps.push_back("call");
    // Another thread must be able to take the global critical region meanwhile. If the deferred
    // call ran with the region held, the join would never return.
    std::thread([] { const auto region = thread::global_critical_region::Acquire(); }).join();
    kCallExport(ctx, "__imp__KfRaiseIrql", 2);
    // The level before was 2 already, so the deferred call itself runs at the raised level.
    CHECK(ctx.r3.u32 == 2);
    kCallExport(ctx, "__imp__KeReleaseSpinLockFromRaisedIrql", lock);
  }));
  const auto device = make_object<XHostThread>(kernel, 0, 0, [&] {
    Call("KeInitializeDpc", dpc, kCode + 4, lock);
    const u64 argument = lock.guest_address();
    dispatcher.ExecuteInterrupt(runtime::ThreadState::Get(), kCode, &argument, 1);
    // Added after ExecuteInterrupt returns, so the expected order proves that the deferred call
    // ran before that.
    steps.push_back("end");
    is_over = true;
    return 0;
  });
  OnThread([&] {
    CHECK(device->Create() == 0);
    // Lowers the level of this thread over and over and counts the finished passes, for which the
    // interrupt waits.
    for (; !is_over; ++lowered) Call("KfLowerIrql", 0);
  });
  device->Wait();
  CHECK(steps == std::vector<std::string>{"interrupt", "call", "end"});
}

TEST_CASE_METHOD(Fixture, "threads that hold or await a spin lock can be terminated") {
  static Fixture* fixture;
  static std::atomic<int> arrived, acquired;
  fixture = this;
  arrived = acquired = 0;
  REQUIRE(dispatcher.SetFunction(kCode, [](PPCContext& ctx, u8*) {
    PPCFunc* acquire;
    {
      // Covers just the lookup by name. The scope is closed before the lock is acquired, because
      // the thread has to be terminable while it spins.
      const thread::HostCodeScope host_code;
      acquire = ppc::FindPPCFuncByName("__imp__KfAcquireSpinLock");
    }
    ++arrived;
    // The context is passed on untouched: r3 still holds the lock's address, the start argument of
    // the thread.
    acquire(ctx, fixture->memory.virtual_membase());
    // Counts the threads that got the lock. They then loop without releasing it until they are
    // terminated.
    ++acquired;
    while (true) std::atomic_signal_fence(std::memory_order_seq_cst);
  }));
  const u32 lock = New<be_u32>().guest_address();
  const auto start = [&] {
    auto thread = make_object<XThread>(kernel, 0, 0, kCode, lock, 0, true);
    REQUIRE(thread->Create() == 0);
    return thread;
  };
  const auto holder = start();
  while (acquired < 1) std::this_thread::yield();
  const auto waiter = start();
  while (arrived < 2) std::this_thread::yield();
  waiter->Terminate(0);  // Returns once the thread has ended.
  // The waiter ended without ever getting the lock, so the holder is still the one that was
  // counted.
  CHECK(acquired == 1);

  // A title that ends itself terminates the holder. An interrupt that then waited for the lock for
  // ever would keep the global critical region, and the remaining threads could not end.
  constexpr u32 kQuit = kCode + 4;
  REQUIRE(dispatcher.SetFunction(kQuit, [](PPCContext&, u8*) {
    const thread::HostCodeScope host_code;
    fixture->kernel->TerminateTitle();
  }));
  const auto quitter = make_object<XThread>(kernel, 0, 0, kQuit, 0, 0, true);
  REQUIRE(quitter->Create() == 0);
  // The holder never returns by itself, so this wait ends because the title was terminated.
  holder->Wait();
  quitter->Wait();
  // A context made by hand, with nothing but the address of a processor control region in r13,
  // stands for the interrupt.
  PPCContext interrupt{};
  interrupt.r13.u64 = quitter->pcr_address();
  auto* const abandoned = memory.TranslateVirtual<system::X_KSPINLOCK*>(lock);
  // The dead holder still owns the lock. Without this, the acquisitions below would succeed at
  // once and show nothing.
  REQUIRE(abandoned->owner != 0);
  system::plKeKfAcquireSpinLock(&interrupt, abandoned, false);
  // The same for what an interrupt has deferred: guest code, but on a thread that must end itself.
  constexpr u32 kDeferred = kCode + 8;
  REQUIRE(dispatcher.SetFunction(kDeferred, ppc::FindPPCFuncByName("__imp__KfAcquireSpinLock")));
  OnThread([&] {
    const u64 argument = lock;
    // No check follows: the case passes if the thread ends and OnThread returns, although the lock
    // is never released.
    dispatcher.Execute(runtime::ThreadState::Get(), kDeferred, &argument, 1);
  });
}

TEST_CASE_METHOD(Fixture, "an interrupt that awaits a spin lock lets its holder into the kernel") {
  static std::atomic<bool> interrupted;
  const auto lock = New<X_KSPINLOCK>();
  interrupted = false;
  REQUIRE(dispatcher.SetFunction(kCode, [](PPCContext& ctx, u8* base) {
    interrupted = true;
    ppc::FindPPCFuncByName("__imp__KfAcquireSpinLock")(ctx, base);
  }));
  const auto device = make_object<XHostThread>(kernel, 0, 0, [&] {
    const u64 argument = lock.guest_address();
    dispatcher.ExecuteInterrupt(runtime::ThreadState::Get(), kCode, &argument, 1);
    return 0;
  });
  OnThread([&] {
    const u32 level = Call("KfAcquireSpinLock", lock);
    CHECK(device->Create() == 0);
    while (!interrupted) std::this_thread::yield();
    // As for a handle, a write to a watched page or an atomic operation with interrupts disabled.
    thread::global_critical_region::AcquireDirect();
    Call("KfReleaseSpinLock", lock, level);
  });
  device->Wait();
  // The interrupt never releases the lock, so its thread remains the owner, which shows that it
  // got the lock in the end.
  CHECK(lock->owner == device->pcr_address());
}

}  // namespace
