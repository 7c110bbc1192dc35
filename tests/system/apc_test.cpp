/*
 * Tests asynchronous procedure calls to guest threads: their order, their cost in memory, who owns
 * their records, and how timers use them. Guest routines registered with AddFunction note their
 * arguments in the shared list calls, while OnThread runs the body of a test on a kernel thread
 * and waits for it. Calls are queued on that thread or another and run when it delivers them.
 */
#include <qel/status.h>
#include <qel/system/apc.h>
#include <qel/system/guest_records.h>
#include <qel/system/thread_state.h>
#include <qel/system/xtimer.h>

#include <array>
#include <atomic>
#include <vector>

#include "heap_operations.h"
#include "system/thread_fixture.h"

namespace {

using namespace qel;
using namespace qel::system;

// Global because a guest routine is a plain function and cannot capture. The fixture empties it
// for each test.
std::vector<std::array<u32, 3>> calls;

void NoteCall(PPCContext& ctx, u8*) { calls.push_back({ctx.r3.u32, ctx.r4.u32, ctx.r5.u32}); }

struct Fixture : test::ThreadFixture {
  Fixture() { calls.clear(); }

  // Runs `work` on a thread of the kernel.
  void OnThread(std::function<void(XThread& thread)> work) {
    const auto thread = make_object<XHostThread>(kernel, 0, 0, [&] {
      work(*XThread::GetCurrentThread());
      return 0;
    });
    REQUIRE(thread->Create() == 0);
    Join(thread);
    thread->ReleaseHandle();
  }

  // Counts in the heap that holds the kernel's globals, so a call whose memory was not given back
  // shows as a missing page.
  u32 FreePages() {
    return memory.LookupHeap(kernel->GetKernelGuestGlobals())->unreserved_page_count();
  }

  const u32 routine = AddFunction(NoteCall);
};

TEST_CASE_METHOD(Fixture, "calls are delivered in order, outside of critical regions") {
  OnThread([&](XThread& thread) {
    const u32 free_pages = FreePages();
    thread.EnterCriticalRegion();
    thread.EnqueueApc(routine, 1, 2, 3);
    thread.EnqueueApc(routine, 4, 5, 6);
    thread.DeliverAPCs();
    CHECK(calls.empty());
    thread.LeaveCriticalRegion();
    thread.DeliverAPCs();
    CHECK(calls == std::vector<std::array<u32, 3>>{{1, 2, 3}, {4, 5, 6}});
    CHECK(FreePages() == free_pages);
  });
}

TEST_CASE_METHOD(Fixture, "calls to a thread that never blocks leave one wake-up behind") {
  OnThread([&](XThread& thread) {
    const auto call = [&] { thread.EnqueueApc(routine, 1, 2, 3); };
    const auto count_blocks = [] {
      const test::HeapOperations operations = test::CountHeapOperations();
      return operations.allocations - operations.deallocations;
    };
    call();
    thread.DeliverAPCs();
    // Taken after the first call, so the wake-up that it left is part of the count. Five more
    // calls must add nothing to it.
    const u64 blocks = count_blocks();
    for (int i = 0; i < 5; ++i) {
      call();
      thread.DeliverAPCs();
      calls.clear();
    }
    CHECK(count_blocks() == blocks);
    // It ends a wait, and so does the next call's.
    constexpr i64 kMinute = -600'000'000;
    CHECK(thread.Delay(0, true, kMinute) == status::kUserApc);
    call();
    CHECK(thread.Delay(0, true, kMinute) == status::kUserApc);
  });
}

TEST_CASE_METHOD(Fixture, "a record that the title made stays the title's") {
  // May change what the normal routine gets, and whether it is called at all.
  const u32 cancels = AddFunction(
      [](PPCContext& ctx, u8* base) { *memory::GuestPtr<be_u32*>(base, ctx.r4.u32) = 0; });
  const u32 changes = AddFunction(
      [](PPCContext& ctx, u8* base) { *memory::GuestPtr<be_u32*>(base, ctx.r5.u32) = 100; });
  // Called with the record's address in r3 if the thread ends before the call is delivered.
  const u32 rundown = AddFunction(NoteCall);
  // The records are in the first page of a larger allocation.
  const u32 allocation = memory.SystemHeapAlloc(0x8000);
  auto* const records = memory.TranslateVirtual<XAPC*>(allocation);
  const auto queue = [&](XAPC& record, XThread& thread, u32 kernel_routine) {
    plKeInitializeApc(&record, thread.guest_object(), kernel_routine, rundown, routine, 1, 7);
    PPCContext* context = runtime::current_ppc_context();
    CHECK(plKeInsertQueueApc(&record, 8, 9, 0, context) == 1);
    // The record is still queued, so it is refused.
    CHECK(plKeInsertQueueApc(&record, 8, 9, 0, context) == 0);
  };

  OnThread([&](XThread& thread) {
    queue(records[0], thread, cancels);
    queue(records[1], thread, changes);
    thread.DeliverAPCs();
    // The first record was cancelled. The second has its argument 7 replaced by 100, while 8 and 9
    // come from the insertion.
    CHECK(calls == std::vector<std::array<u32, 3>>{{100, 8, 9}});
    calls.clear();
    queue(records[2], thread, changes);
  });
  // The thread ended without having come to the last one.
  REQUIRE(calls.size() == 1);
  CHECK(calls[0][0] == allocation + 2 * sizeof(XAPC));

  // The first record begins where the allocation does, so freeing it by its address would have
  // released all 0x8000 bytes.
  u32 size = 0;
  CHECK(memory.LookupHeap(allocation)->QuerySize(allocation, &size));
  CHECK(size == 0x8000);
}

TEST_CASE_METHOD(Fixture, "a record may be queued again at once, and its thread's level stays") {
  constexpr u32 kCalls = 5000;
  // A delivery that mixed two calls would get different numbers.
  static std::atomic<u32> mixed;
  mixed = 0;
  const u32 compare = AddFunction([](PPCContext& ctx, u8*) { mixed += ctx.r4.u32 != ctx.r5.u32; });
  const u32 keep = AddFunction([](PPCContext&, u8*) {});
  auto* const record = memory.TranslateVirtual<XAPC*>(memory.SystemHeapAlloc(sizeof(XAPC)));
  std::atomic<bool> is_done = false;
  u32 raised = 0;
  const auto target = make_object<XHostThread>(kernel, 0, 0, [&] {
    const auto* processor =
        memory.TranslateVirtual<volatile X_KPCR*>(XThread::GetCurrentThread()->pcr_address());
    while (!is_done) {
      // Sampled on the target itself, between deliveries. The other thread locks and unlocks this
      // thread's queue, which must not show in the level here.
      raised += processor->current_irql != 0;
      XThread::GetCurrentThread()->DeliverAPCs();
    }
    return 0;
  });
  REQUIRE(target->Create() == 0);
  plKeInitializeApc(record, target->guest_object(), keep, 0, compare, 1, 0);
  OnThread([&](XThread&) {
    // Counts accepted insertions: while the record is queued the call returns 0 and the same i is
    // tried again. Both arguments are i, so a routine that sees two different ones got a mixture.
    for (u32 i = 0; i < kCalls;) {
      i += plKeInsertQueueApc(record, i, i, 0, runtime::current_ppc_context());
      target->LockApc();
      target->UnlockApc(true);
    }
    is_done = true;
  });
  // raised is a plain integer, so it may be read only once the target has ended.
  Join(target);
  CHECK(mixed == 0);
  CHECK(raised == 0);
}

TEST_CASE_METHOD(Fixture, "a timer that is cancelled, closed or set again does not call any more") {
  static std::vector<object_ref<XTimer>> timers;
  static u32 next_routine;
  next_routine = routine;
  // The first timer's call stops the next three, whose calls are already due: one is cancelled,
  // one closed and one set to an hour later. Only 0 and 4 may arrive.
  const u32 stop_others = AddFunction([](PPCContext& ctx, u8* base) {
    NoteCall(ctx, base);
    constexpr i64 kHour = -36'000'000'000;
    timers[1]->Cancel();
    timers[2]->ReleaseHandle();
    timers[2].reset();
    timers[3]->SetTimer(kHour, 0, next_routine, 30);
  });
  OnThread([&](XThread& thread) {
    // All are due at once.
    for (const u32 i : {0u, 1u, 2u, 3u, 4u}) {
      timers.push_back(make_object<XTimer>(kernel));
      timers[i]->Initialize(false);
      CHECK(timers[i]->SetTimer(0, 0, i == 0 ? stop_others : routine, i) == 0);
    }
    CHECK(thread.Delay(0, true, -600'000'000) == status::kUserApc);
    CHECK(thread.DeliverAPCs());
    REQUIRE(calls.size() == 2);
    CHECK(calls[0][0] == 0);
    CHECK(calls[1][0] == 4);
    // A call that is all that was queued, and was cancelled, does not end a wait.
    CHECK(timers[1]->SetTimer(0, 0, routine, 1) == 0);
    CHECK(thread.Delay(0, true, -600'000'000) == status::kUserApc);
    // The wait has ended, but the call is not yet delivered, so cancelling now must leave nothing
    // to deliver.
    timers[1]->Cancel();
    CHECK(!thread.DeliverAPCs());
    // The list is static and would otherwise hold the timers beyond the life of the fixture.
    timers.clear();
  });
}

}  // namespace
