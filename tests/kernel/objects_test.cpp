/*
 * Checks what guest handles lead to once they have been closed. The first test closes four, lets
 * the runtime make objects of its own and sees that the old handles stay invalid until the title
 * opens something new. The second races a thread that keeps using a handle against one that keeps
 * closing and remaking it, for five kinds of object. New handles arrive in one guest word that the
 * fixture owns.
 */
#include <qel/system/guest_records.h>
#include <qel/system/user_module.h>

#include <array>
#include <atomic>

#include "kernel/export_fixture.h"

namespace {

using namespace qel;
using system::XHostThread;

struct Fixture : test::ExportFixture {
  const MappedPtr<be_u32> handle = New<be_u32>();
};

TEST_CASE_METHOD(Fixture, "a closed handle never leads to what the runtime makes for itself") {
  OnThread([&] {
    std::array<u32, 4> closed;
    for (u32& event : closed) {
      REQUIRE(Call("NtCreateEvent", handle, 0, 1, 0) == 0);
      event = *handle;
    }
    // Four free handles now wait for reuse, so whatever the runtime makes next could be given one
    // of them.
    for (const u32 event : closed) Call("NtClose", event);
    const auto record = NewArray<be_u32>(4);
    Call("KeInitializeEvent", record, 1, 0);
    CHECK(Call("KeResetEvent", record) == 0);
    const auto module = system::make_object<system::UserModule>(kernel);
    kernel->CompleteOverlappedDeferred([] { return 0u; },
                                       New<system::XAM_OVERLAPPED>().guest_address());
    const auto now = New<be_u64>();
    for (const u32 event : closed) {
      CHECK(Call("NtSetEvent", event, 0) == status::kInvalidHandle);
      CHECK(Call("NtWaitForSingleObjectEx", event, 1, 0, now) == status::kInvalidHandle);
      CHECK(Call("NtClose", event) == status::kInvalidHandle);
    }
    CHECK(Call("KeResetEvent", record) == 0);

    // What the title opens itself gets the handles that it closed, the last one first.
    CHECK(Call("ObOpenObjectByPointer", record, handle) == 0);
    CHECK(*handle == closed[3]);
    CHECK(Call("NtSetEvent", *handle, 0) == 0);
    // The 1 is the state before the reset: NtSetEvent through the new handle has signalled the
    // title's own record.
    CHECK(Call("KeResetEvent", record) == 1);
    CHECK(Call("NtCreateEvent", handle, 0, 1, 0) == 0);
    CHECK(*handle == closed[2]);
  });
}

TEST_CASE_METHOD(Fixture,
                 "a thread that goes on using a closed handle finds only finished objects") {
  const auto find = [](const char* name) { return ppc::FindPPCFuncByName(name); };
  const struct {
    PPCFunc* create;
    std::array<u32, 3> create_arguments;
    PPCFunc* use;
    u32 use_argument;
  } kinds[] = {
      {find("__imp__NtCreateEvent"), {0, 1, 0}, find("__imp__NtSetEvent"), 0},
      {find("__imp__NtCreateSemaphore"), {0, 0, 1000}, find("__imp__NtReleaseSemaphore"), 1},
      {find("__imp__NtCreateMutant"), {0, 0, 0}, find("__imp__NtReleaseMutant"), 0},
      {find("__imp__NtCreateTimer"), {0, 1, 0}, find("__imp__NtCancelTimer"), 0},
      {find("__imp__NtCreateIoCompletion"), {0, 0, 0}, find("__imp__NtSetIoCompletion"), 0},
  };
  PPCFunc* const close = find("__imp__NtClose");
  for (const auto& kind : kinds) {
    std::atomic<u32> closed = 0;
    std::atomic<bool> done = false;
    // The loop reads the handle afresh each time, so it may hit an object that is alive, closed or
    // just replaced.
    const auto user = system::make_object<XHostThread>(kernel, 0, 0, [&] {
      while (!done) Call(kind.use, closed.load(), kind.use_argument, 0, 0, 0);
      return 0;
    });
    REQUIRE(user->Create() == 0);
    OnThread([&] {
      const auto [first, second, third] = kind.create_arguments;
      for (int i = 0; i < 20'000; ++i) {
        Call(kind.create, handle, first, second, third);
        closed = *handle;
        Call(close, *handle);
      }
    });
    // The flag must be set before the wait, or the user thread would never leave its loop.
    done = true;
    user->Wait();
  }
}

}  // namespace
