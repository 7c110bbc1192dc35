/*
 * Runs the macros and helpers of the module's header against a guest memory: loads and stores,
 * indirect calls, setjmp and longjmp, the global lock and traps. Each test case derives from
 * GeneratedCode, which maps the image and a device range, binds a thread state and supplies ctx
 * and base. Code that is expected to end the program goes through RunToDeath, and the test then
 * inspects what it printed.
 */
#include <fmt/format.h>
#include <qel/system/export_resolver.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/thread_state.h>
#include <qel/system/xmemory.h>
#include <qel/thread/fiber.h>

#include <catch2/catch_test_macros.hpp>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "captured_log.h"
#include "death.h"
#include "module_pch.h"

// What generated code is made of, used as it uses it: with `ctx` and `base` in scope.

namespace {

constexpr u32 kDevice = 0x7FEA0000;

struct GeneratedCode {
  GeneratedCode() {
    using namespace qel::memory;
    REQUIRE(memory.Initialize());
    base = memory.virtual_membase();
    REQUIRE(memory.LookupHeap(QEL_IMAGE_BASE)
                ->AllocFixed(QEL_IMAGE_BASE, QEL_IMAGE_SIZE, 0,
                             kMemoryAllocationReserve | kMemoryAllocationCommit,
                             kMemoryProtectRead | kMemoryProtectWrite));
    // Covers the 64 KiB from kDevice. A read answers with its own address, so the value tells
    // which address was asked for; a write is noted in device_writes.
    REQUIRE(memory.AddVirtualMappedRange(
        kDevice, 0xFFFF0000, 0xFFFF, this, [](void*, void*, u32 address) { return address; },
        [](void*, void* self, u32 address, u32 value) {
          static_cast<GeneratedCode*>(self)->device_writes.emplace_back(address, value);
        }));
    qel::runtime::ThreadState::Bind(&thread);
  }
  // This runs before the members are destroyed, so the thread state is unbound while it still
  // exists.
  ~GeneratedCode() { qel::runtime::ThreadState::Bind(nullptr); }

  qel::memory::Memory memory;
  qel::runtime::ThreadState thread{1, 0, 0x1000, &memory};
  std::vector<std::pair<u32, u32>> device_writes;
  PPCContext ctx{};
  u8* base;
};

// The start of the image, which the fixture has made readable and writable.
constexpr u32 kData = 0x82000000;

TEST_CASE_METHOD(GeneratedCode, "guest memory is big-endian, device registers are numbers") {
  QEL_STORE_U64(kData, 0x1122334455667788);
  CHECK(QEL_LOAD_U8(kData) == 0x11);
  CHECK(QEL_LOAD_U16(kData + 2) == 0x3344);
  CHECK(QEL_LOAD_U32(kData + 4) == 0x55667788);
  QEL_MM_STORE_U16(kData, 0xAABB);
  CHECK(QEL_MM_LOAD_U64(kData) == 0xAABB334455667788);

  // The callbacks take 32 bits at a time, so a 64-bit access becomes two, with the upper half at
  // the lower address.
  QEL_MM_STORE_U16(kDevice + 2, 0xAABB);
  QEL_MM_STORE_U64(kDevice + 8, 0x1122334455667788);
  CHECK(device_writes == std::vector<std::pair<u32, u32>>{{kDevice + 2, 0xAABB},
                                                          {kDevice + 8, 0x11223344},
                                                          {kDevice + 12, 0x55667788}});
  // Reading 0x7FEA1234 yields that number, of which a byte load keeps the lowest byte, 0x34.
  CHECK(QEL_MM_LOAD_U8(kDevice + 0x1234) == 0x34);
  CHECK(QEL_MM_LOAD_U64(kDevice + 8) == 0x7FEA00087FEA000C);
}

// As generated code accesses memory through a pointer. The compiler merges each load with what
// follows it.
[[gnu::noinline]] bool IsZero(u8* base, u32 address) { return QEL_LOAD_U32(address) == 0; }
[[gnu::noinline]] bool IsOdd(u8* base, u32 address) { return QEL_LOAD_U32(address) & 1; }
[[gnu::noinline]] void Invert(u8* base, u32 address) {
  QEL_STORE_U32(address, ~QEL_LOAD_U32(address));
}
[[gnu::noinline]] void SetBits(u8* base, u32 address, u32 bits) {
  QEL_STORE_U32(address, QEL_LOAD_U32(address) | bits);
}
// For kDevice + 0x80 the load gives 0x7FEA0080, which reversed is 0x8000EA7F. Its top bit is set,
// so the cast to i32 makes the result negative.
[[gnu::noinline]] i64 LoadReversed(u8* base, u32 address) {
  return static_cast<i32>(ppc_reversed_word_(__builtin_bswap32(QEL_LOAD_U32(address))));
}

// With these instructions, the compiler likes to load both words into one vector.
[[gnu::noinline, gnu::target("arch=x86-64-v3")]] void LoadPair(PPCContext& __restrict ctx,
                                                               u8* base) {
  ctx.r7.u64 = QEL_LOAD_U32(ctx.r3.u32);
  ctx.r8.u64 = QEL_LOAD_U32(ctx.r3.u32 + 4);
  // r5 and r6 need the words as loaded, so they are computed before r7 and r8 are overwritten.
  ctx.r5.s64 = ctx.r7.s64 + 4;
  ctx.r7.s64 = ctx.r7.s64 + 328;
  ctx.r6.s64 = ctx.r8.s64 + 4;
  ctx.r8.s64 = ctx.r8.s64 + 328;
}

TEST_CASE_METHOD(GeneratedCode, "device registers are accessed whatever the compiler merges") {
  CHECK_FALSE(IsZero(base, kDevice));
  CHECK(IsOdd(base, kDevice + 1));
  Invert(base, kDevice);
  SetBits(base, kDevice + 4, 3);
  CHECK(device_writes ==
        std::vector<std::pair<u32, u32>>{{kDevice, ~kDevice}, {kDevice + 4, kDevice + 7}});
  CHECK(LoadReversed(base, kDevice + 0x80) == static_cast<i32>(0x8000EA7F));
  // LoadPair is compiled for x86-64-v3, and a processor without AVX2 could not run it.
  if (__builtin_cpu_supports("avx2")) {
    ctx.r3.u64 = kDevice;
    LoadPair(ctx, base);
    CHECK(ctx.r5.u64 == kDevice + 4);
    CHECK(ctx.r6.u64 == kDevice + 8);
  }
}

void ReturnAddress(PPCContext& ctx, u8*) { ctx.r3.u64 = 1; }
// Its call is the last thing that it does, so it is not on the host's stack when that arrives.
[[gnu::noinline]] void JumpAstray(PPCContext& ctx, u8* base) {
  QEL_CALL_INDIRECT_FUNC(QEL_CODE_BASE + 5);
}
void CallJump(PPCContext& ctx, u8* base) {
  JumpAstray(ctx, base);
  // Work after the call keeps it from being a tail call, so CallJump still has a frame on the
  // host's stack when JumpAstray fails.
  ctx.r3.u64 = 1;
}

TEST_CASE_METHOD(GeneratedCode, "indirect calls read the module's own table, then ask") {
  qel::runtime::ExportResolver exports;
  qel::runtime::FunctionDispatcher dispatcher(&memory, &exports);
  REQUIRE(dispatcher.InitializeFunctionTable(QEL_CODE_BASE, QEL_CODE_SIZE, QEL_IMAGE_BASE,
                                             QEL_IMAGE_SIZE, true));
  REQUIRE(dispatcher.SetFunction(QEL_CODE_BASE + 4, ReturnAddress));
  QEL_CALL_INDIRECT_FUNC(QEL_CODE_BASE + 4);
  CHECK(ctx.r3.u64 == 1);
  // A target in the module's own code range leaves this field alone; the call to kOther below sets
  // it.
  CHECK(ctx.last_indirect_target == 0);

  // Another module, whose table follows its own image.
  constexpr u32 kOther = 0x84000000;
  REQUIRE(dispatcher.InitializeFunctionTable(kOther, 0x1000, kOther, 0x10000, false));
  REQUIRE(dispatcher.SetFunction(kOther, ReturnAddress));
  ctx.r3.u64 = 0;
  QEL_CALL_INDIRECT_FUNC(kOther);
  CHECK(ctx.r3.u64 == 1);
  CHECK(ctx.last_indirect_target == kOther);

  // A misaligned address would read parts of two slots.
  REQUIRE(dispatcher.SetFunction(QEL_CODE_BASE + 8, JumpAstray));
  REQUIRE(dispatcher.SetFunction(QEL_CODE_BASE + 12, CallJump));
  const auto death = qel::test::RunToDeath([&] { CallJump(ctx, base); });
  // The report has to name JumpAstray, registered at + 8, although of the two only CallJump, at +
  // 12, is still on the stack.
  CHECK(death.errors.contains(fmt::format("guest function 0x{:08X} called", QEL_CODE_BASE + 8)));
  CHECK(death.errors.contains("Call to invalid or unregistered function"));
}

TEST_CASE_METHOD(GeneratedCode, "a longjmp leaves the SEH scopes that it passes") {
  const auto death = qel::test::RunToDeath([&] {
    const qel::thread::GuestCodeScope guest_code;
    PPCContext env{};
    // The inner scope is left by the jump, not by its end. setjmp then returns 1 and the store to
    // 0x100 faults, which must reach the outer handler.
    SEH_TRY {
      if (ppc_setjmp(0x1000) != 0) QEL_STORE_U32(0x100, 1);
      SEH_TRY { ppc_longjmp(0x1000, 1); }
      SEH_CATCH_ALL { std::fputs("inner ", stderr); }
      SEH_END
    }
    SEH_CATCH_ALL { std::fputs("outer", stderr); }
    SEH_END
  });
  // The line break before it matters: had the inner handler run too, the line would read "inner
  // outer".
  CHECK(death.errors.ends_with("\nouter"));
}

TEST_CASE_METHOD(GeneratedCode, "a guest longjmp returns to the setjmp of its buffer") {
  // ppc_setjmp is not passed this context but finds it by the name env, and a jump restores its
  // registers.
  PPCContext env{};
  env.r30.u64 = 1;
  env.fpscr.InitHost();
  volatile int first = ppc_setjmp(0x1000);
  if (first == 0) {
    env.r30.u64 = 2;
    env.fpscr.enableFlushMode();
    // The buffer at 0x2000 is the more recent one, so a jump that ignored the address would come
    // back here with 7 and reach FAIL.
    if (ppc_setjmp(0x2000) == 0) ppc_longjmp(0x1000, 7);
    FAIL("the other buffer's setjmp returned");
  }
  CHECK(first == 7);
  CHECK(env.r30.u64 == 1);
  env.fpscr.disableFlushMode();
  // The restored fpscr dates from before enableFlushMode. The host's register is read directly,
  // because it could still hold the flush bits that the restored copy knows nothing of.
  CHECK((PPCFPSCRRegister::getcsr() & PPCFPSCRRegister::kFlushMask) == 0);
}

TEST_CASE_METHOD(GeneratedCode, "a longjmp without a setjmp says so") {
  const auto death = qel::test::RunToDeath([] { ppc_longjmp(0x4000, 1); });
  CHECK(death.signal == SIGABRT);
  CHECK(death.errors.contains("has not called setjmp with the buffer at 0x00004000"));
}

TEST_CASE_METHOD(GeneratedCode, "a fiber jumps on another thread than it called setjmp on") {
  using qel::thread::Fiber;
  struct Job {
    Fiber* back;
    int result;
    u64 r13;
  } job;
  Fiber* const fiber = Fiber::Create(
      0,
      [](void* argument) {
        Job& job = *static_cast<Job*>(argument);
        PPCContext env{};
        env.r13.u64 = 0x1000;
        job.result = ppc_setjmp(0x3000);
        if (job.result == 0) {
          // Hands control back with the fiber's stack intact, so env and the setjmp are still
          // valid when a later switch resumes here and jumps.
          Fiber::SwitchTo(job.back);
          ppc_longjmp(0x3000, 7);
        }
        job.r13 = env.r13.u64;
        Fiber::SwitchTo(job.back);
      },
      &job);
  // Only a fiber can be switched from, so the calling thread becomes one for the time of the
  // switch. back is set anew because each call is on a different thread.
  const auto resume = [&] {
    job.back = Fiber::ConvertCurrentThread();
    Fiber::SwitchTo(fiber);
    job.back->Destroy();
  };
  resume();
  CHECK(job.result == 0);
  std::thread([&] {
    // After the jump r13 must be this thread's 0x2000, not the 0x1000 that setjmp saved on the
    // first thread.
    qel::runtime::ThreadState other(2, 0, 0x2000, &memory);
    qel::runtime::ThreadState::Bind(&other);
    resume();
    qel::runtime::ThreadState::Bind(nullptr);
  }).join();
  CHECK((job.result == 7 && job.r13 == 0x2000));
  fiber->Destroy();
}

TEST_CASE_METHOD(GeneratedCode, "disabled interrupts are a lock that the guest sees") {
  CHECK(QEL_CHECK_GLOBAL_LOCK() == 0x8000);
  QEL_ENTER_GLOBAL_LOCK();
  // The lock nests: after two enters and one leave it is still held and reads 0, and the second
  // leave brings back 0x8000.
  QEL_ENTER_GLOBAL_LOCK();
  QEL_LEAVE_GLOBAL_LOCK();
  CHECK(QEL_CHECK_GLOBAL_LOCK() == 0);
  QEL_LEAVE_GLOBAL_LOCK();
  CHECK(QEL_CHECK_GLOBAL_LOCK() == 0x8000);
}

TEST_CASE_METHOD(GeneratedCode, "traps are logged, and the program goes on") {
  const qel::test::CapturedLog log;
  QEL_STORE_U16(kData, 0x4869);
  ctx.r3.u64 = kData;
  ctx.r4.u64 = 2;
  for (u16 type : {20, 0, 25, 7}) ppc_trap(ctx, base, type);
  const std::vector<std::string> messages = log.Messages();
  // The types ran in the order 20, 0, 25, 7. The messages of 0 and 7 are neighbours, so type 25
  // logs nothing.
  CHECK(messages.back() == "Unknown trap type 7");
  CHECK(messages[messages.size() - 2] == "tw/td trap hit (type 0)");
}

TEST_CASE_METHOD(GeneratedCode, "an instruction that is not implemented is named in the log") {
  const qel::test::CapturedLog log;
  CHECK_THROWS_AS(QEL_UNIMPLEMENTED(0x82010010, "addo"), std::runtime_error);
  CHECK(log.Messages() ==
        std::vector<std::string>{"Unimplemented PPC instruction: addo at 0x82010010"});
}

}  // namespace
