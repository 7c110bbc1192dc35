/*
 * Tests threads, waits, queued calls and the objects they use, both by handle and as records in
 * the title's memory. Most tests run on one guest thread, and the shared routine records its
 * arguments in a list, so a test can tell whether a queued call ran as well as how the wait ended.
 * Many steps build on the state that the previous one left in an object, so their order matters.
 */
#include <qel/system/guest_records.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <span>
#include <vector>

#include "death.h"
#include "kernel/export_fixture.h"

namespace {

using namespace qel;
using namespace qel::system;
using test::ExportFixture;

// A pseudo-handle for the calling thread, which needs no closing.
constexpr u32 kCurrentThread = 0xFFFFFFFE;
// Time-outs count units of 100 ns: 0 only polls, a negative value is relative to now, so -10'000
// is 1 ms, and a null pointer waits without end.
constexpr u64 kNow = 0;

struct Fixture : ExportFixture {
  Fixture() {
    // The list is static and outlives the fixture, so calls from an earlier test have to go first.
    calls.clear();
    // A guest routine that leaves its arguments behind.
    REQUIRE(dispatcher.SetFunction(kRoutine, [](PPCContext& ctx, u8*) {
      calls.push_back({ctx.r3.u32, ctx.r4.u32, ctx.r5.u32});
      // A thread that runs this routine ends with 7 as its exit status.
      ctx.r3.u64 = 7;
    }));
  }

  // The time-out is always passed by pointer, so this helper cannot wait without end. Tests that
  // need that call the export with a null pointer themselves.
  X_STATUS Wait(u32 handle, i64 timeout, bool alertable = false) {
    return X_STATUS(
        Call("NtWaitForSingleObjectEx", handle, 1, alertable, New<be_u64>(u64(timeout))));
  }

  static constexpr u32 kRoutine = kCode;
  // Static because the guest routine is a lambda without captures and has no way to reach the
  // fixture.
  static inline std::vector<std::array<u32, 3>> calls;
  const MappedPtr<be_u32> handle = New<be_u32>();
  const MappedPtr<be_u32> previous = New<be_u32>();
};

TEST_CASE_METHOD(Fixture, "a thread begins suspended, runs its routine and leaves its result") {
  OnThread([&] {
    const auto id = New<be_u32>();
    // The last argument, 1, creates the thread suspended. Until it is resumed the wait below times
    // out and the routine has not run.
    REQUIRE(Call("ExCreateThread", handle, 0, id, 0, kRoutine, 42, 1) == 0);
    CHECK(Wait(*handle, kNow) == status::kTimeout);
    CHECK(calls.empty());
    const auto record = New<be_u32>();
    // The lookup takes a reference to the thread's record, which keeps it readable after the
    // thread has ended. ObDereferenceObject gives it back below.
    CHECK(Call("ObLookupThreadByThreadId", *id, record) == 0);
    CHECK(Call("KeSetBasePriorityThread", *record, 5) == 0);
    CHECK(Call("KeQueryBasePriorityThread", *record) == 5);
    CHECK(Call("NtResumeThread", *handle, previous) == 0);
    // NtResumeThread reports the suspend count from before the call.
    CHECK(*previous == 1);
    CHECK(Call("NtWaitForSingleObjectEx", *handle, 1, 0, 0) == 0);
    REQUIRE(calls.size() == 1);
    CHECK(calls[0][0] == 42);
    CHECK(memory.TranslateVirtual<X_KTHREAD*>(*record)->exit_status == 7);
    Call("ObDereferenceObject", *record);
    CHECK(Call("NtClose", *handle) == 0);
    CHECK(Call("NtResumeThread", *handle, previous) == status::kInvalidHandle);
  });
}

TEST_CASE_METHOD(Fixture, "a routine can end its thread") {
  // The second routine sits one guest instruction further on, so that it does not replace the
  // fixture's.
  REQUIRE(dispatcher.SetFunction(kCode + 4, [](PPCContext& ctx, u8* base) {
    ctx.r3.u64 = 99;
    ppc::FindPPCFuncByName("__imp__ExTerminateThread")(ctx, base);
  }));
  OnThread([&] {
    // With 0 as the last argument the thread runs at once and needs no resume.
    REQUIRE(Call("ExCreateThread", handle, 0x8000, 0, 0, kCode + 4, 0, 0) == 0);
    CHECK(Call("NtWaitForSingleObjectEx", *handle, 1, 0, 0) == 0);
    CHECK(kernel->object_table()->LookupObject<XThread>(*handle)->exit_status() == 99);
  });
}

TEST_CASE_METHOD(Fixture, "a thread-local slot begins with 0 in every thread") {
  // A set bit is a free slot, counted from the top bit as slot 0. In 0x30000000 the first set bit
  // is number 2, which is the slot that KeTlsAlloc must return.
  memory.TranslateVirtual<X_KPROCESS*>(kernel->GetTitleProcess())->free_tls_slots[0] = 0x30000000;
  OnThread([&] {
    const u32 slot = u32(Call("KeTlsAlloc"));
    CHECK(slot == 2);
    CHECK(Call("KeTlsSetValue", slot, 5) == 1);
    CHECK(Call("KeTlsGetValue", slot) == 5);
    CHECK(Call("KeTlsSetValue", 100000, 5) == 0);
    CHECK(Call("KeTlsFree", slot) == 1);
    CHECK(Call("KeTlsAlloc") == slot);
    // The slot is the same one as before, but the 5 stored in it must be gone.
    CHECK(Call("KeTlsGetValue", slot) == 0);
  });
}

TEST_CASE_METHOD(Fixture, "waits end as their objects, time-outs and queued calls say") {
  OnThread([&] {
    REQUIRE(Call("NtCreateEvent", handle, 0, 1, 0) == 0);
    const u32 event = *handle;
    // The rows depend on each other. A call queued in the third row stays pending because that
    // wait is not alertable, and the fourth row, which queues nothing, runs it. In the fifth the
    // signal decides the status although the call runs too. The last shows that neither is left
    // over.
    const struct {
      bool signalled;
      bool queued_call;
      bool alertable;
      X_STATUS status;
      std::size_t calls;
    } cases[] = {
        {false, false, false, status::kTimeout, 0},
        {true, false, false, 0, 0},
        {false, true, false, status::kTimeout, 0},
        {false, false, true, status::kUserApc, 1},
        {true, true, true, 0, 1},
        {false, false, true, status::kTimeout, 0},
    };
    for (const auto& test : cases) {
      CAPTURE(&test - cases);
      calls.clear();
      if (test.signalled) Call("NtSetEvent", event, 0);
      if (test.queued_call) Call("NtQueueApcThread", kCurrentThread, kRoutine, 1, 2, 3);
      CHECK(Wait(event, -10'000, test.alertable) == test.status);
      CHECK(calls.size() == test.calls);
    }
    // A delay follows the same rule: a pending call ends the first one early, and the second runs
    // its full millisecond and returns 0.
    CHECK(Call("NtQueueApcThread", kCurrentThread, kRoutine, 1, 2, 3) == 0);
    CHECK(Call("KeDelayExecutionThread", 1, 1, New<be_u64>(u64(-10'000))) == status::kUserApc);
    CHECK(calls.back() == std::array<u32, 3>{1, 2, 3});
    CHECK(Call("KeDelayExecutionThread", 1, 1, New<be_u64>(u64(-10'000))) == 0);
    CHECK(Wait(0, kNow) == status::kInvalidHandle);
  });
}

TEST_CASE_METHOD(Fixture, "a wait that continues after a stale wake-up signals only once") {
  OnThread([&] {
    REQUIRE(Call("NtCreateEvent", handle, 0, 1, 1) == 0);
    const u32 event = *handle;
    REQUIRE(Call("NtCreateSemaphore", handle, 0, 0, 5) == 0);
    Call("NtQueueApcThread", kCurrentThread, kRoutine, 1, 2, 3);
    // The event is signalled and a call is pending, so this wait succeeds at once while the call's
    // wake-up may remain for the next wait.
    REQUIRE(Wait(event, kNow, true) == 0);
    // The semaphore is signalled and the event, whose signal was used up above, is waited for
    // until the time-out. Going round the wait again must not signal the semaphore a second time.
    CHECK(Call("NtSignalAndWaitForSingleObjectEx", *handle, event, 1, 1,
               New<be_u64>(u64(-10'000))) == status::kTimeout);
    Call("NtReleaseSemaphore", *handle, 1, previous);
    // The count before this release shows how often the combined call signalled: once.
    CHECK(*previous == 1);
  });
}

TEST_CASE_METHOD(Fixture, "a queued call ends a wait even if it waits alertably itself") {
  // Static because the routine below has no captures. It holds the guest address of a 1 ms
  // time-out.
  static u32 soon;
  soon = New<be_u64>(u64(-10'000)).guest_address();
  constexpr u32 kWaitingRoutine = kCode + 4;
  REQUIRE(dispatcher.SetFunction(kWaitingRoutine, [](PPCContext& ctx, u8* base) {
    // The routine makes an alertable delay of its own, inside the wait that it is supposed to end.
    ctx.r3.u64 = ctx.r4.u64 = 1;
    ctx.r5.u64 = soon;
    ppc::FindPPCFuncByName("__imp__KeDelayExecutionThread")(ctx, base);
  }));
  OnThread([&] {
    REQUIRE(Call("NtCreateEvent", handle, 0, 1, 0) == 0);
    // One minute, long enough that a wait ending with kUserApc was clearly ended by the call. If
    // the inner delay swallowed the wake-up, the outer wait would run to its time-out.
    constexpr i64 kMinute = -600'000'000;
    Call("NtQueueApcThread", kCurrentThread, kWaitingRoutine, 0, 0, 0);
    CHECK(Wait(*handle, kMinute, true) == status::kUserApc);
    Call("NtQueueApcThread", kCurrentThread, kWaitingRoutine, 0, 0, 0);
    CHECK(Call("KeDelayExecutionThread", 1, 1, New<be_u64>(u64(kMinute))) == status::kUserApc);
  });
}

TEST_CASE_METHOD(Fixture, "an APC that cannot be queued is reported") {
  OnThread([&] {
    // Uses up the system heap. Blocks start at 256 MB, each size is taken until it fails, and then
    // it is halved down to 4 KB. Reserving without committing takes up addresses and not memory.
    for (u32 size = 0x10000000; size >= 0x1000; size /= 2) {
      u32 address;
      while (memory.LookupHeap(0)->AllocSystemHeap(size, 0, memory::kMemoryAllocationReserve, 0,
                                                   false, &address)) {
      }
    }
    CHECK(X_STATUS(Call("NtQueueApcThread", kCurrentThread, kRoutine, 1, 2, 3)) ==
          status::kNoMemory);
  });
}

TEST_CASE_METHOD(Fixture, "a DPC has a process type of its own") {
  OnThread([&] {
    const u64 title = Call("KeGetCurrentProcessType");
    // The process type set from here on belongs to the DPC, and ending the scope brings back the
    // one that the title had.
    const auto scope = kernel->BeginDPCImpersonation();
    Call("KeSetCurrentProcessType", 2);
    CHECK(Call("KeGetCurrentProcessType") == 2);
    kernel->EndDPCImpersonation(scope);
    CHECK(Call("KeGetCurrentProcessType") == title);
  });
}

TEST_CASE_METHOD(Fixture, "a null pointer for an export ends the program with the caller") {
  OnThread([&] {
    // The link register holds the address that the guest call returns to, so the report can name
    // the caller. It is set on the guest thread, where the current context belongs to the call.
    runtime::current_ppc_context()->lr = 0x82001234;
    const test::Death death = test::RunToDeath([&] { Call("NtCreateEvent", 0, 0, 0, 0); });
#if !__has_feature(undefined_behavior_sanitizer)  // which reports the access before it faults
    CHECK(death.errors.contains("link register 0x82001234"));
#endif
    // With the sanitizer the text differs, so the test just asks for some report.
    CHECK(!death.errors.empty());
  });
}

TEST_CASE_METHOD(Fixture, "a call that the title queues itself ends another thread's wait") {
  OnThread([&] {
    REQUIRE(Call("NtCreateEvent", handle, 0, 1, 0) == 0);
    const u32 never = *handle;
    std::atomic<u32> record = 0;
    std::atomic<u64> result = 0;
    const auto waiter = make_object<XHostThread>(kernel, 0, 0, [&] {
      // The waiter publishes its record before it starts to wait, so the call may be queued a
      // little early. A pending call ends the next alertable wait just as well.
      record = XThread::GetCurrentThread()->guest_object();
      result = Call("NtWaitForSingleObjectEx", never, 1, 1, 0);
      return 0;
    });
    REQUIRE(waiter->Create() == 0);
    while (record == 0) Call("NtYieldExecution");
    const auto apc = New<XAPC>();
    // The kernel routine runs ahead of the normal one and could change its arguments. This one
    // does nothing, so 11, 12 and 13 must arrive as given.
    REQUIRE(dispatcher.SetFunction(kCode + 4, [](PPCContext&, u8*) {}));
    Call("KeInitializeApc", apc, record.load(), kCode + 4, 0, kRoutine, 1, 11);
    CHECK(Call("KeInsertQueueApc", apc, 12, 13, 0) == 1);
    // The waiter has to finish before its result and the list of calls are read.
    waiter->Wait(0, 0, 0, nullptr);
    CHECK(result == status::kUserApc);
    CHECK(calls == std::vector<std::array<u32, 3>>{{11, 12, 13}});
  });
}

TEST_CASE_METHOD(Fixture, "waits for several objects name the one that ended them") {
  OnThread([&] {
    // There is room for three handles, but just two are filled in, and the unused entry makes the
    // wait for three fail below.
    const auto handles = NewArray<be_u32>(3);
    for (u32 i = 0; i < 2; ++i) {
      // Adding to a guest pointer counts bytes, hence the 4, while indexing through the host
      // address counts elements.
      REQUIRE(Call("NtCreateEvent", handles + 4 * i, 0, 1, 0) == 0);
    }
    const auto now = New<be_u64>();
    const auto wait = [&](u32 count, u32 any) {
      // With any set to 1 one signalled object is enough, and with 0 all of them must be
      // signalled.
      return Call("NtWaitForMultipleObjectsEx", count, handles, any, 1, 0, now);
    };
    CHECK(wait(2, 1) == status::kTimeout);
    Call("NtSetEvent", handles.host_address()[1], 0);
    // A failed wait for all must leave the signalled event alone. The next wait still finds it and
    // returns its index, 1.
    CHECK(wait(2, 0) == status::kTimeout);
    CHECK(wait(2, 1) == 1);
    CHECK(wait(3, 1) == status::kInvalidParameter);
    CHECK(wait(0, 1) == status::kInvalidParameter);
    // 64 objects are the most that one wait takes.
    CHECK(wait(65, 1) == status::kInvalidParameter);
    // The event is signalled before the wait begins, so waiting for the same event succeeds at
    // once.
    CHECK(Call("NtSignalAndWaitForSingleObjectEx", handles.host_address()[0],
               handles.host_address()[0], 1, 0, now) == 0);
  });
}

TEST_CASE_METHOD(Fixture, "objects of one name are one object") {
  OnThread([&] {
    constexpr u32 kOpenExisting = 0x80;
    const auto attributes = Name("Local\\Signal", kOpenExisting);
    REQUIRE(Call("NtCreateEvent", handle, attributes, 0, 0) == 0);
    const u32 first = *handle;
    // With the flag set, an existing name gives a handle to the same object and a status that says
    // so. Signalling through this handle satisfies a wait through the first.
    CHECK(Call("NtCreateEvent", handle, attributes, 0, 0) == status::kObjectNameExists);
    Call("NtSetEvent", *handle, 0);
    CHECK(Wait(first, kNow) == 0);
    CHECK(Call("NtCreateMutant", handle, attributes, 0) == status::kObjectTypeMismatch);
    attributes->attributes = 0;
    // Without the flag the same name is an error.
    CHECK(Call("NtCreateEvent", handle, attributes, 0, 0) == status::kObjectNameCollision);
    Call("NtClose", first);
    Call("NtClose", first);
    Call("NtClose", *handle);
    // Once the handles are closed the name is free again, even for another kind of object.
    CHECK(Call("NtCreateMutant", handle, attributes, 0) == 0);
  });
}

TEST_CASE_METHOD(Fixture, "each kind of object is created, used and queried by its handle") {
  OnThread([&] {
    const auto information = NewArray<be_u32>(2);
    const auto shows = [&](u32 first, u32 second) {
      return information.host_address()[0] == first && information.host_address()[1] == second;
    };
    REQUIRE(Call("NtCreateEvent", handle, 0, 0, 1) == 0);
    CHECK(Call("NtClearEvent", *handle) == 0);
    CHECK(Call("NtSetEvent", *handle, previous) == 0);
    CHECK(*previous == 0);
    // The query fills two words: type and state for an event, count and limit for a semaphore.
    CHECK(Call("NtQueryEvent", *handle, information) == 0);
    CHECK(shows(0, 1));
    // A valid handle of the wrong kind is reported as an invalid handle.
    CHECK(Call("NtReleaseMutant", *handle, 0) == status::kInvalidHandle);

    // The initial count, 3, is above the limit of 2.
    CHECK(Call("NtCreateSemaphore", handle, 0, 3, 2) == status::kInvalidParameter);
    REQUIRE(Call("NtCreateSemaphore", handle, 0, 1, 3) == 0);
    CHECK(Call("NtReleaseSemaphore", *handle, 2, previous) == 0);
    CHECK(*previous == 1);
    // The count is already 1 + 2 = 3, the limit. The failed release must not change it, as the
    // query shows.
    CHECK(Call("NtReleaseSemaphore", *handle, 1, previous) == status::kSemaphoreLimitExceeded);
    CHECK(Call("NtQuerySemaphore", *handle, information) == 0);
    CHECK(shows(3, 3));

    // The mutant is created as owned by the caller, so one release is allowed and the second is
    // not.
    REQUIRE(Call("NtCreateMutant", handle, 0, 1) == 0);
    CHECK(Call("NtReleaseMutant", *handle, 0) == 0);
    CHECK(Call("NtReleaseMutant", *handle, 0) == status::kMutantNotOwned);

    const auto never = New<be_u32>();
    REQUIRE(Call("NtCreateEvent", never, 0, 0, 0) == 0);
    REQUIRE(Call("NtCreateTimer", handle, 0, 1) == 0);
    const auto soon = New<be_u64>(u64(-10'000));
    CHECK(Call("NtSetTimerEx", *handle, soon, kRoutine, 1, 21, 0, 0, 0) == 0);
    // This event is not signalled by anyone, so the wait can end only through the call that the
    // timer queues after 1 ms.
    CHECK(Call("NtWaitForSingleObjectEx", *never, 1, 1, 0) == status::kUserApc);
    REQUIRE(calls.size() == 1);
    CHECK(calls[0][0] == 21);
    CHECK(Wait(*handle, kNow) == 0);
    // The timer was created with type 1 and resets itself: the first wait uses up its signal.
    CHECK(Wait(*handle, kNow) == status::kTimeout);

    REQUIRE(Call("NtCreateIoCompletion", handle, 0, 0, 0) == 0);
    CHECK(Call("NtSetIoCompletion", *handle, 1, 2, 3, 4) == 0);
    // The packet comes back in pieces: the key 1 through the first pointer, and 3 and 4 in the two
    // words. The null pointer leaves out the 2.
    CHECK(Call("NtRemoveIoCompletion", *handle, previous, 0, information, 0) == 0);
    CHECK(*previous == 1);
    CHECK(shows(3, 4));
  });
}

TEST_CASE_METHOD(Fixture, "the title's own records are objects too") {
  OnThread([&] {
    const auto now = New<be_u64>();
    // One record serves in turn as event, semaphore, mutant and timer; the KeInitialize calls turn
    // it into the next kind.
    const auto record = NewArray<be_u32>(16);
    const auto wait = [&] { return Call("KeWaitForSingleObject", record, 0, 1, 0, now); };
    Call("KeInitializeEvent", record, 1, 1);
    CHECK(wait() == 0);
    CHECK(wait() == status::kTimeout);
    CHECK(Call("KeSetEvent", record, 0, 0) == 0);
    CHECK(Call("KeResetEvent", record) == 1);

    Call("KeInitializeSemaphore", record, 1, 2);
    // Release returns the count before it, 1. The count is then 2, so two waits succeed and the
    // third times out.
    CHECK(Call("KeReleaseSemaphore", record, 0, 1, 0) == 1);
    CHECK(wait() == 0);
    CHECK(wait() == 0);
    CHECK(wait() == status::kTimeout);

    Call("KeInitializeMutant", record, 1);
    CHECK(wait() == 0);
    // The state is 1 when free and goes down with each acquisition: 0 after creation as owned, -1
    // after the wait. Release returns the state before it, so two releases give -1 and 0.
    CHECK(i32(Call("KeReleaseMutant", record, 0, 0, 0)) == -1);
    CHECK(Call("KeReleaseMutant", record, 0, 0, 0) == 0);

    Call("KeInitializeTimerEx", record, 0);
    CHECK(Call("KeSetTimerEx", record, -10'000, 0, 0) == 0);
    CHECK(Call("KeWaitForSingleObject", record, 0, 1, 0, 0) == 0);
    CHECK(Call("KeCancelTimer", record) == 0);
    // 1000 seconds, so the timer is surely still running for the next lines. Setting or cancelling
    // a running timer returns 1, and a stopped one 0.
    CHECK(Call("KeSetTimerEx", record, -10'000'000'000, 0, 0) == 0);
    CHECK(Call("KeSetTimerEx", record, -10'000'000'000, 0, 0) == 1);
    CHECK(Call("KeCancelTimer", record) == 1);
    CHECK(Call("KeCancelTimer", record) == 0);
  });
}

TEST_CASE_METHOD(Fixture, "a reference keeps an object behind a closed handle") {
  OnThread([&] {
    const auto object = New<be_u32>();
    // Object types are named by guest address: the event type by its field in the kernel globals,
    // the thread type by their start.
    const u32 event_type =
        kernel->GetKernelGuestGlobals() + u32(offsetof(X_KERNEL_GLOBALS, event_type));
    REQUIRE(Call("NtCreateEvent", handle, 0, 0, 0) == 0);
    const u32 thread_type = kernel->GetKernelGuestGlobals();
    CHECK(Call("ObReferenceObjectByHandle", *handle, thread_type, object) ==
          status::kObjectTypeMismatch);
    CHECK(Call("ObReferenceObjectByHandle", *handle, event_type, object) == 0);
    // The reference taken above now keeps the event alive, and the event can still be set by
    // address and opened again.
    CHECK(Call("NtClose", *handle) == 0);
    CHECK(Call("KeSetEvent", *object, 0, 0) == 0);
    const auto opened = New<be_u32>();
    CHECK(Call("ObOpenObjectByPointer", *object, opened) == 0);
    // The new handle has to exist before this reference is given up, or nothing would hold the
    // event.
    Call("ObDereferenceObject", *object);
    CHECK(Wait(*opened, kNow) == 0);
    // Option 1 closes the source handle, so the event lives on under the new one. It does not
    // reset itself, which is why the last wait still succeeds.
    CHECK(Call("NtDuplicateObject", *opened, handle, 1) == 0);
    CHECK(Wait(*opened, kNow) == status::kInvalidHandle);
    CHECK(Wait(*handle, kNow) == 0);
  });
}

TEST_CASE_METHOD(Fixture, "what stands for a session is no object") {
  const auto record = NewArray<be_u32>(8);  // looks like an event, as all zeros do
  OnThread([&] {
    // The added byte makes the address odd, and that tells a session from an object. Counting
    // references must leave the memory alone, as the check for zeros confirms.
    Call("ObReferenceObject", record + 1);
    Call("ObDereferenceObject", record + 1);
    CHECK(Call("ObOpenObjectByPointer", record + 1, handle) == status::kInvalidParameter);
  });
  CHECK(
      std::ranges::all_of(std::span(record.host_address(), 8), [](u32 word) { return word == 0; }));
}

}  // namespace
