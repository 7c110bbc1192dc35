/*
 * Calls guest functions from host code and looks at what the call leaves behind. The dispatcher
 * binds a thread state, puts the arguments into registers and onto the guest's stack, runs the
 * function and returns r3. Afterwards the stack pointer, the link register and the earlier binding
 * must be back. Traps and interrupts run on a thread's state too, but hide more of what they
 * touch.
 */
#include <qel/memory/byte_order.h>
#include <qel/ppc/export.h>
#include <qel/system/export_resolver.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/thread_state.h>
#include <qel/system/xmemory.h>
#include <qel/thread/host_code.h>
#include <qel/thread/thread.h>

#include <catch2/catch_test_macros.hpp>
#include <catch2/matchers/catch_matchers_string.hpp>

#include "death.h"

namespace {

using qel::endian_store;
using qel::runtime::FunctionDispatcher;
using qel::runtime::ThreadState;

constexpr u32 kCode = 0x82000000;
constexpr u32 kStack = 0x20800;
constexpr u32 kPcr = 0x20000;

struct Fixture {
  Fixture() {
    REQUIRE(ready);
    // One block holds both areas: the thread's data from 0x20000 up, and the stack from 0x20800
    // down.
    REQUIRE(memory.LookupHeap(kPcr)->AllocFixed(
        kPcr, 0x1000, 0x1000,
        qel::memory::kMemoryAllocationReserve | qel::memory::kMemoryAllocationCommit,
        qel::memory::kMemoryProtectRead | qel::memory::kMemoryProtectWrite));
    REQUIRE(dispatcher.InitializeFunctionTable(kCode, 0x10000, kCode, 0x10000, true));
  }

  u32 Word(u32 address) {
    return qel::memory::load_and_swap<u32>(memory.TranslateVirtual(address));
  }

  qel::memory::Memory memory;
  const bool ready = memory.Initialize();
  qel::runtime::ExportResolver exports;
  FunctionDispatcher dispatcher{&memory, &exports};
  ThreadState state{7, kStack, kPcr, &memory};
};

// The weights differ, so arguments that change places change the sum. The last parameter has 32
// bits and drops the upper half of its register: 0x300000004 counts as 4.
u64 Sum_entry(u64 a, u64 b, u64 c, u64 d, u64 e, u64 f, u64 g, u64 h, u64 i, u32 j) {
  return a + 2 * b + 3 * c + 4 * d + 5 * e + 6 * f + 7 * g + 8 * h + 9 * i + 10 * u64{j};
}
QEL_EXPORT(Sum)

TEST_CASE_METHOD(Fixture,
                 "a guest function gets all its arguments, in registers and on the stack") {
  REQUIRE(dispatcher.SetFunction(kCode, __imp__Sum));
  state.context()->lr = 0x1234;
  const u64 args[] = {1, 0, 0, 0, 0, 0, 0, 1, 0x100000002, 0x300000004};
  CHECK(dispatcher.Execute(&state, kCode, args, std::size(args)) ==
        1 + 8 + 9 * 0x100000002 + 10 * 4);
  // Eight arguments go in registers, the others on the stack. The new frame starts at kStack -
  // 176, and the ninth argument is 80 bytes above that. Its low word comes second in big-endian
  // order, at kStack - 176 + 84 = kStack - 0x5C.
  CHECK(Word(kStack - 0x5C) == 2);
  CHECK(Word(kStack - 0x54) == 4);
  // The frame continues the chain.
  CHECK(Word(kStack - 176) == kStack);
  // The return address is saved 8 bytes below the caller's stack pointer.
  CHECK(Word(kStack - 8) == 0x1234);
  CHECK(state.context()->r1.u64 == kStack);
  CHECK(state.context()->lr == 0x1234);
}

TEST_CASE_METHOD(Fixture, "calling an address without a function says so and changes no binding") {
  // Bound beforehand, so that a failed call that clears or replaces the binding would be noticed.
  ThreadState::Bind(&state);
  CHECK(dispatcher.Execute(&state, kCode, nullptr, 0) == 0xDEADBABE);
  CHECK(dispatcher.ExecuteInterrupt(&state, kCode, nullptr, 0) == 0xDEADBABE);
  CHECK(ThreadState::Get() == &state);
}

// What the guest functions below work with.
Fixture* fixture;
// Guest functions are plain function pointers, so the lambdas cannot capture anything and reach
// their case through these two.
ThreadState* inner_state;

TEST_CASE_METHOD(Fixture, "each nested call runs on its own state") {
  fixture = this;
  ThreadState inner(8, kStack, kPcr, &memory);
  inner_state = &inner;
  dispatcher.SetFunction(kCode, [](PPCContext& ctx, u8*) {
    CHECK(ThreadState::GetThreadID() == 7);
    // The inner call binds state 8 and returns its id. Then the outer context must be the current
    // one again, or the rest of this function would work on the wrong registers.
    ctx.r3.u64 = fixture->dispatcher.Execute(inner_state, kCode + 4, nullptr, 0);
    CHECK(qel::runtime::current_ppc_context() == &ctx);
  });
  dispatcher.SetFunction(kCode + 4,
                         [](PPCContext& ctx, u8*) { ctx.r3.u64 = ThreadState::GetThreadID(); });
  CHECK(dispatcher.Execute(&state, kCode, nullptr, 0) == 8);
  CHECK(ThreadState::Get() == nullptr);
}

TEST_CASE_METHOD(Fixture, "a trap leaves the interrupted registers and rounding as they were") {
  PPCContext& ctx = *state.context();
  // Kept for the end of the case, because the control word belongs to the host thread, which goes
  // on to run other cases.
  const u32 host_word = ctx.fpscr.getcsr();
  ctx.fpscr.InitHost();
  ctx.fpscr.storeFromGuest(1);
  ctx.v100.u32[2] = 5;
  ctx.cr0.set_raw(4);
  ctx.r3.u64 = 3;
  dispatcher.SetFunction(kCode, [](PPCContext& trap_ctx, u8*) {
    trap_ctx.v100.u32[2] = 6;
    trap_ctx.cr0.set_raw(2);
    trap_ctx.r1.u64 = 0;
    // Adds to the trap's argument, 10, not to the interrupted 3: the call returns 11 and r3 is
    // still 3 afterwards.
    trap_ctx.r3.u64 += 1;
    trap_ctx.fpscr.storeFromGuest(2);
    trap_ctx.fpscr.enableFlushMode();
  });
  const u64 argument = 10;
  CHECK(dispatcher.ExecuteTrap(&state, kCode, &argument, 1) == 11);
  CHECK(ctx.v100.u32[2] == 5);
  CHECK(ctx.cr0.raw() == 4);
  CHECK(ctx.r1.u64 == kStack);
  CHECK(ctx.r3.u64 == 3);
  CHECK(ctx.fpscr.loadFromHost() == 1);
  // The flush mode that the trap switched on must be off again.
  CHECK((ctx.fpscr.csr & 0x8040) == 0);
  ctx.fpscr.setcsr(host_word);
}

TEST_CASE_METHOD(Fixture, "an interrupt takes five arguments and hides the thread's own data") {
  auto* thread_data = memory.TranslateVirtual<endian_store<u32>*>(kPcr);
  *thread_data = 0x20100;
  dispatcher.SetFunction(kCode, [](PPCContext& ctx, u8* base) {
    // The arguments start at r3, so r7 holds the fifth, 5, and r8 would hold the sixth. That one
    // is not passed, and the thread's word reads as 0, which leaves 5 * 100 = 500.
    ctx.r3.u64 = ctx.r7.u64 * 100 + ctx.r8.u64 * 10 + *qel::memory::GuestPtr<u32*>(base, kPcr);
  });
  const u64 args[] = {1, 2, 3, 4, 5, 6};
  CHECK(dispatcher.ExecuteInterrupt(&state, kCode, args, std::size(args)) == 500);
  CHECK(*thread_data == 0x20100);
}

u32 Read_entry(qel::MappedPtr<volatile u32> word) { return *word; }
QEL_EXPORT(Read)

TEST_CASE_METHOD(Fixture,
                 "a wild guest pointer ends the program and names the function that used it") {
  dispatcher.SetFunction(kCode, __imp__Read);
  // Nothing was allocated at this address. The read happens in host code, yet the message must
  // name the guest function.
  const u64 wild = 0x30000000;
  const auto death = qel::test::RunToDeath([&] { dispatcher.Execute(&state, kCode, &wild, 1); });
  CHECK(death.signal == SIGABRT);
  CHECK_THAT(death.errors,
             Catch::Matchers::ContainsSubstring("0x30000000 by guest function 0x82000000"));
}

u32 Depth_entry() { return qel::thread::HostCodeDepth(); }
QEL_EXPORT(Depth)

TEST_CASE_METHOD(Fixture, "a thread may be stopped in guest code, but not while it holds a lock") {
  // The depth is 0 in guest code, where a thread may be stopped, and 1 in an exported host
  // function. An interrupt counts as host code even while it runs a guest function.
  dispatcher.SetFunction(kCode,
                         [](PPCContext& ctx, u8*) { ctx.r3.u64 = qel::thread::HostCodeDepth(); });
  dispatcher.SetFunction(kCode + 4, __imp__Depth);
  CHECK(dispatcher.Execute(&state, kCode, nullptr, 0) == 0);
  CHECK(dispatcher.Execute(&state, kCode + 4, nullptr, 0) == 1);
  CHECK(dispatcher.ExecuteInterrupt(&state, kCode, nullptr, 0) == 1);
  CHECK(qel::thread::HostCodeDepth() == 1);
}

TEST_CASE("a state without a guest thread is named after the host's") {
  CHECK(ThreadState::GetThreadID() == 0xFFFFFFFF);
  {
    ThreadState state(0xFFFFFFFF, 0x70010000, 0x40000100, nullptr);
    // Without a guest id the host thread's id is used, with the top bit set to mark it.
    CHECK(state.thread_id() == (qel::thread::current_thread_system_id() | 0x80000000));
    CHECK(state.context()->r1.u64 == 0x70010000);
    CHECK(state.context()->r13.u64 == 0x40000100);
    CHECK(state.context()->msr == 0x0200A000);
    // Not unbound here: the destructor must do it, or the thread would keep a pointer to a dead
    // state.
    ThreadState::Bind(&state);
  }
  CHECK(ThreadState::Get() == nullptr);
}

}  // namespace
