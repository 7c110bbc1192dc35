/*
 * Runs the guest's fiber routines on threads made for the purpose and checks what a switch must
 * carry over: stack, registers, rounding mode and the thread's records. Run starts a thread for
 * the work and gives its exit status; CreateFiber registers a host function as guest code and
 * makes a fiber that starts there. These functions capture nothing, so they share fiber addresses
 * and findings with their test through globals. Each test converts its thread with
 * ConvertThreadToFiber before the first switch.
 */
#include <qel/system/guest_records.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "kernel/crt/crt_fixture.h"

namespace {

using namespace qel;
using namespace qel::system;

enum Error : u32 { kNotEnoughMemory = 8, kAlreadyFiber = 1280, kAlreadyThread = 1281 };

constexpr u32 kStackHeap = 0x70000000;

// What the routines of the fibers below share with their test.
std::string trace;
u32 fibers[3];

X_KTHREAD& Record() { return *XThread::GetCurrentThread()->guest_record<X_KTHREAD>(); }

// For guest code, which has the registers at hand.
u64 GuestCall(const char* name, PPCContext& ctx, u8* base, u32 argument = 0) {
  // Argument and result both travel in r3, so the caller's old value there is lost.
  ctx.r3.u64 = argument;
  test::CrtFixture::Find(name)(ctx, base);
  return ctx.r3.u64;
}

struct Fixture : test::CrtFixture {
  u32 CreateFiber(PPCFunc* routine, u32 parameter = 0, u32 stack_size = 0) {
    // Gives each routine a guest address of its own, 4 bytes after the last: the third gets kCode
    // + 8.
    const u32 address = kCode + 4 * routines++;
    REQUIRE(dispatcher.SetFunction(address, routine));
    return u32(Crt("CreateFiber", stack_size, address, parameter));
  }

  // Gives what the thread ended with.
  u32 Run(const std::function<void()>& work) {
    // The thread refers to work, so Run must wait for its end before it returns. The status is 0
    // if work came to its end, and 1 if a fiber deleted itself on the way.
    const auto thread = make_object<XHostThread>(kernel, 0, 0, [&] {
      work();
      return 0;
    });
    REQUIRE(thread->Create() == 0);
    thread->Wait(0, 0, 0, nullptr);
    thread->ReleaseHandle();
    return thread->exit_status();
  }

  u32 routines = 0;
};

TEST_CASE_METHOD(Fixture, "a thread becomes a fiber and a thread again") {
  Run([&] {
    CHECK(Crt("ConvertFiberToThread") == 0);
    CHECK(XThread::GetLastError() == kAlreadyThread);
    // The second round shows that converting back leaves nothing behind that would refuse a new
    // conversion.
    for (int round = 0; round < 2; ++round) {
      const u32 fiber = u32(Crt("ConvertThreadToFiber", 0x1234));
      REQUIRE(fiber != 0);
      CHECK(*memory.TranslateVirtual<be_u32*>(fiber) == 0x1234);
      CHECK(Record().fiber == fiber);
      CHECK(Crt("ConvertThreadToFiber", 0) == 0);
      CHECK(XThread::GetLastError() == kAlreadyFiber);
      CHECK(Crt("ConvertFiberToThread") == 1);
      CHECK(Record().fiber == 0);
    }
  });
}

TEST_CASE_METHOD(Fixture, "a fiber starts on a stack of the size that was asked for") {
  Run([&] {
    Crt("ConvertThreadToFiber", 0);
    const u32 used_pages = memory.LookupHeap(kStackHeap)->reserved_page_count();
    // A size of 0 gives 64 KB. Others are rounded up to whole pages of 0x1000, so 0x12345 becomes
    // 0x13000, but 1 becomes 0x4000, the least that a stack gets here.
    const struct {
      u32 wanted;
      u32 size;
    } kCases[] = {{0, 0x10000}, {1, 0x4000}, {0x12345, 0x13000}, {0x100000, 0x100000}};
    for (const auto& [wanted, size] : kCases) {
      CAPTURE(wanted);
      const u32 stack_base = Record().stack_base;
      const u32 fiber = CreateFiber(
          [](PPCContext& ctx, u8*) {
            CHECK(ctx.r3.u64 == 42);
            CHECK(ctx.r1.u64 == Record().stack_base - 80);
            CHECK(ctx.r13.u32 == XThread::GetCurrentThread()->pcr_address());
            fibers[1] = Record().stack_base - Record().stack_limit;
          },
          42, wanted);
      // When the routine returns, the thread goes on in the fiber that switched to it, which is
      // why the checks below are reached.
      Crt("SwitchToFiber", fiber);
      CHECK(fibers[1] == size);
      CHECK(Record().stack_base == stack_base);
      Crt("DeleteFiber", fiber);
    }
    // Rounded up to whole pages this size is 0x100000000, which 32 bits would hold as 0, so the
    // call must fail instead of making a tiny stack.
    CHECK(Crt("CreateFiber", 0xFFFFF001, kCode, 0) == 0);
    CHECK(XThread::GetLastError() == kNotEnoughMemory);
    CHECK(memory.LookupHeap(kStackHeap)->reserved_page_count() == used_pages);
  });
}

TEST_CASE_METHOD(Fixture, "an address that is no fiber's is left alone") {
  Run([&] {
    Crt("ConvertThreadToFiber", 0);
    const u32 record = memory.SystemHeapAlloc(64);
    Crt("SwitchToFiber", record);
    Crt("DeleteFiber", record);
    u32 size;
    // The block can still be queried, so DeleteFiber did not free memory that belongs to someone
    // else.
    CHECK(memory.LookupHeap(record)->QuerySize(record, &size));
  });
}

// What a called function must preserve.
void FillRegisters(PPCContext& ctx, u8 value) {
  // Each group is filled from its first member onwards, so r14 to r31, and likewise the others,
  // must lie side by side in PPCContext.
  std::fill_n(&ctx.r14, 18, PPCRegister{.u64 = value});
  std::fill_n(&ctx.f14, 18, PPCRegister{.u64 = value});
  std::memset(&ctx.v14, value, 18 * sizeof(ctx.v14));
  std::memset(&ctx.v64, value, 64 * sizeof(ctx.v64));
  for (auto* const field : {&ctx.cr2, &ctx.cr3, &ctx.cr4}) field->set_raw(value);
}

bool HasRegisters(const PPCContext& ctx, u8 value) {
  // The copy differs from ctx only where a preserved register lacks the value, so comparing the
  // whole contexts tests just those registers.
  PPCContext expected = ctx;
  FillRegisters(expected, value);
  return std::memcmp(&expected, &ctx, sizeof(ctx)) == 0;
}

TEST_CASE_METHOD(Fixture, "fibers run in turn, each with its own registers and rounding") {
  Run([&] {
    trace.clear();
    PPCFunc* const routine = [](PPCContext& ctx, u8* base) {
      const u8 self = ctx.r3.u8;
      CHECK(HasRegisters(ctx, 0));
      CHECK((PPCFPSCRRegister::getcsr() & PPCFPSCRRegister::kGuestMask) == 0);
      // The loop has no end: each fiber stays suspended inside SwitchToFiber until the test
      // deletes it.
      while (true) {
        trace += static_cast<char>('0' + self);
        FillRegisters(ctx, self);
        ctx.fpscr.storeFromGuest(self);
        // Fiber 1 hands over to 2, and 2 to the test's own fiber 0, so each of the three rounds
        // adds "12" to the trace.
        GuestCall("SwitchToFiber", ctx, base, fibers[(self + 1) % 3]);
        CHECK(HasRegisters(ctx, self));
        CHECK((ctx.fpscr.loadFromHost() & 3) == self);
      }
    };
    fibers[0] = u32(Crt("ConvertThreadToFiber", 0));
    fibers[1] = CreateFiber(routine, 1);
    fibers[2] = CreateFiber(routine, 2);
    PPCContext& ctx = *runtime::current_ppc_context();
    FillRegisters(ctx, 7);
    ctx.fpscr.storeFromGuest(3);
    for (int round = 0; round < 3; ++round) {
      Crt("SwitchToFiber", fibers[1]);
      CHECK(HasRegisters(ctx, 7));
      CHECK((ctx.fpscr.loadFromHost() & 3) == 3);
    }
    CHECK(trace == "121212");
    Crt("DeleteFiber", fibers[1]);
    Crt("DeleteFiber", fibers[2]);
  });
}

// A guest function whose frames take room on both stacks.
void Descend(PPCContext& ctx, u8* base) {
  // Being volatile, the array stays on the host stack in each call, and its first byte, read again
  // after the deeper call, shows that the stack survived the switch.
  volatile char frame[500];
  frame[0] = 1;
  if (ctx.r3.u32 == 0) {
    GuestCall("SwitchToFiber", ctx, base, fibers[0]);
    // Counting starts here, at the deepest call; each caller adds the 1 from its frame, which
    // makes 10,000 at the top.
    ctx.r3.u64 = 0;
    return;
  }
  // 10,000 calls take 960,000 bytes of guest stack, which fits into the 1 MB that the test asks
  // for.
  ctx.r1.u64 -= 96;
  --ctx.r3.u32;
  Descend(ctx, base);
  ctx.r3.u32 += frame[0];
  ctx.r1.u64 += 96;
}

TEST_CASE_METHOD(Fixture, "a fiber goes on in another thread, however deep in its calls") {
  trace.clear();
  u32 fiber;
  Run([&] {
    fibers[0] = u32(Crt("ConvertThreadToFiber", 0));
    fiber = CreateFiber(
        [](PPCContext& ctx, u8* base) {
          Descend(ctx, base);
          const XThread& thread = *XThread::GetCurrentThread();
          const auto* const pcr =
              thread.memory()->TranslateVirtual<const X_KPCR*>(thread.pcr_address());
          CHECK(ctx.r3.u32 == 10'000);
          CHECK(ctx.r13.u32 == thread.pcr_address());
          CHECK(pcr->host_context == reinterpret_cast<u64>(&ctx));
          CHECK(runtime::current_ppc_context() == &ctx);
          trace += "returned";
        },
        10'000, 1 << 20);
    Crt("SwitchToFiber", fiber);
  });
  // The first thread has ended while the fiber was still suspended at its deepest call. Nothing
  // has returned yet.
  CHECK(trace.empty());
  Run([&] {
    // The second thread resumes the same fiber, so r13, the host context and the current context
    // must now be this thread's and not those of the first.
    Crt("ConvertThreadToFiber", 0);
    Crt("SwitchToFiber", fiber);
    CHECK(trace == "returned");
    Crt("DeleteFiber", fiber);
  });
}

TEST_CASE_METHOD(Fixture, "a fiber that deletes itself ends its thread") {
  const u32 used_pages = memory.LookupHeap(kStackHeap)->reserved_page_count();
  // Tried with the thread's own fiber, then with a created one that is running on the stack to be
  // freed. Either way the pages must all be back afterwards.
  CHECK(Run([&] { Crt("DeleteFiber", Crt("ConvertThreadToFiber", 0)); }) == 1);
  CHECK(Run([&] {
          Crt("ConvertThreadToFiber", 0);
          Crt("SwitchToFiber", CreateFiber([](PPCContext& ctx, u8* base) {
                GuestCall("DeleteFiber", ctx, base, Record().fiber);
              }));
        }) == 1);
  CHECK(memory.LookupHeap(kStackHeap)->reserved_page_count() == used_pages);
}

TEST_CASE_METHOD(Fixture, "a created fiber can take over its thread") {
  const u32 used_pages = memory.LookupHeap(kStackHeap)->reserved_page_count();
  Run([&] {
    fibers[0] = u32(Crt("ConvertThreadToFiber", 0));
    fibers[1] = CreateFiber([](PPCContext& ctx, u8* base) {
      CHECK(GuestCall("ConvertFiberToThread", ctx, base) == 1);
      CHECK(Record().fiber == 0);
      // Once more a fiber, on the stack that it always had.
      fibers[2] = u32(GuestCall("ConvertThreadToFiber", ctx, base));
      GuestCall("SwitchToFiber", ctx, base, fibers[0]);
      CHECK(Record().fiber == fibers[2]);
    });
    Crt("SwitchToFiber", fibers[1]);
    CHECK(Record().fiber == fibers[0]);
    Crt("SwitchToFiber", fibers[2]);
    CHECK(Record().fiber == fibers[0]);
  });
  // DeleteFiber is not called in this test, so the end of the thread must have given back the
  // created stack.
  CHECK(memory.LookupHeap(kStackHeap)->reserved_page_count() == used_pages);
}

}  // namespace
