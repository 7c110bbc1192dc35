/*
 * Runs the function dispatcher on real guest memory. The function table comes first: it ties a
 * module's code range to an array of host function pointers behind the image. Functions are then
 * set directly or by a registration callback, found by their guest address, and taken away when
 * the module is unregistered. Thunks are extra addresses behind the code, through which one module
 * reaches functions of another. The cases also cover overlapping images, failed registrations and
 * the messages for unknown jump targets.
 */
#include <fmt/format.h>
#include <qel/memory/byte_order.h>
#include <qel/ppc.h>
#include <qel/system/export_resolver.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/xmemory.h>

#include <atomic>
#include <catch2/catch_test_macros.hpp>
#include <future>
#include <stdexcept>
#include <thread>

#include "captured_log.h"

namespace {

using qel::runtime::FunctionDispatcher;
using qel::runtime::IModuleRegistrar;

// Both bodies are empty, because the cases compare just the functions' addresses.
void First(PPCContext&, u8*) {}
void Second(PPCContext&, u8*) {}

struct Fixture {
  Fixture() { REQUIRE(ready); }

  // As generated code reads it for a module with this code base and table.
  PPCFunc* Slot(u32 table, u32 code_base, u32 address) {
    // Guest instructions take 4 bytes and host pointers 8, so the distance from the code's base is
    // doubled: 0x10 bytes into the code is 0x20 bytes into the table.
    return *memory.TranslateVirtual<PPCFunc**>(table + (address - code_base) * 2);
  }

  qel::memory::Memory memory;
  // Members are initialized in the order of their declaration, so the memory is set up before the
  // dispatcher gets its address. The constructor's body then stops the case if that failed.
  const bool ready = memory.Initialize();
  qel::runtime::ExportResolver exports;
  FunctionDispatcher dispatcher{&memory, &exports};
};

constexpr u32 kCode = 0x82000000;
constexpr u32 kCodeSize = 0x100000;
constexpr u32 kImageSize = 0x180000;
constexpr u32 kTable = kCode + kImageSize;
// Two bytes of table for each byte of code and of thunk space: 2 * (0x100000 + 0x10000).
constexpr u32 kTableSize = 0x220000;

struct WithExecutable : Fixture {
  WithExecutable() {
    REQUIRE(dispatcher.InitializeFunctionTable(kCode, kCodeSize, kCode, kImageSize, true));
  }
};

TEST_CASE_METHOD(WithExecutable, "generated code finds functions in the table behind the image") {
  CHECK(Slot(kTable, kCode, kCode + 0x10) == nullptr);
  CHECK(dispatcher.SetFunction(kCode + 0x10, First));
  // The same slot by plain numbers, 0x82180000 + 0x10 * 2, so that an error in Slot() cannot hide
  // one in the table.
  CHECK(*memory.TranslateVirtual<PPCFunc**>(0x82180020) == First);
  CHECK(dispatcher.GetFunction(kCode + 0x10) == First);
  CHECK(dispatcher.GetFunction(kCode + 0x14) == nullptr);
  // The first address behind the code still belongs to the module, since its thunks lie there.
  CHECK(dispatcher.FindCallerModuleBase(kCode + kCodeSize) == kCode);
  CHECK(dispatcher.FindCallerModuleBase(kCode - 4) == 0);

  const u32 reserve_end = kCode + kCodeSize + FunctionDispatcher::kThunkReserveSize;
  // The last address that has a slot is 4 bytes before the end of the thunk space. The table
  // itself starts further up, at 0x82180000, and is no place for a function.
  CHECK(dispatcher.SetFunction(reserve_end - 4, First));
  CHECK_FALSE(dispatcher.SetFunction(kTable, First));
  CHECK(dispatcher.GetFunction(kTable) == nullptr);
}

TEST_CASE_METHOD(Fixture, "a function inside the image but outside its code is found by asking") {
  // The code covers 0x82010000 to 0x8201FFFF, but the image starts at 0x82000000. So 0x82000400 is
  // in the image and has no slot in the table.
  REQUIRE(dispatcher.InitializeFunctionTable(kCode + 0x10000, 0x10000, kCode, 0x80000, true));
  dispatcher.RegisterModule("game", kCode + 0x10000, [](IModuleRegistrar* registrar) {
    CHECK(registrar->SetFunction(kCode + 0x400, First));
  });
  CHECK(qel::runtime::ResolveIndirectFunction(kCode + 0x400) == First);
  dispatcher.UnregisterModule("game");
  CHECK(qel::runtime::ResolveIndirectFunction(kCode + 0x400) == qel::runtime::InvalidFunctionTrap);
}

void Jump(PPCContext& ctx, u8*) {
  // Takes the target from r3 and overwrites r3 with the result, so a caller must set r3 before
  // each call.
  ctx.r3.u64 = qel::runtime::ResolveIndirectFunction(ctx.r3.u32) != nullptr;
}

TEST_CASE_METHOD(WithExecutable, "a function is found while another module is being loaded") {
  constexpr u32 kLibrary = 0x84000000;
  REQUIRE(dispatcher.SetFunction(kCode + 8, First));
  REQUIRE(dispatcher.InitializeFunctionTable(kLibrary, 0x1000, kLibrary, 0x10000, false));
  // The dispatcher is locked meanwhile.
  dispatcher.RegisterModule("library", kLibrary, [](IModuleRegistrar* registrar) {
    const auto resolve = [] { return qel::runtime::ResolveIndirectFunction(kCode + 8); };
    // The callback waits for the other thread. If the lookup there needed the dispatcher's lock,
    // neither thread could go on.
    CHECK(std::async(std::launch::async, resolve).get() == First);
    registrar->SetFunction(kLibrary, Second);
  });
  CHECK(qel::runtime::ResolveIndirectFunction(kLibrary) == Second);
  dispatcher.UnregisterModule("library");
  CHECK(qel::runtime::ResolveIndirectFunction(kLibrary) == qel::runtime::InvalidFunctionTrap);
}

TEST_CASE_METHOD(Fixture, "a jump to a label without code names the function and the labels") {
  const u32 code = kCode + 0x10000;
  auto& heap = *memory.LookupHeap(kCode);
  // The image's pages must really be there, because the message about a bad jump lists labels that
  // are read from guest memory.
  REQUIRE(
      heap.AllocFixed(kCode, 0x20000, 0,
                      qel::memory::kMemoryAllocationReserve | qel::memory::kMemoryAllocationCommit,
                      qel::memory::kMemoryProtectRead | qel::memory::kMemoryProtectWrite));
  REQUIRE(dispatcher.InitializeFunctionTable(code, 0x1000, kCode, 0x20000, true));
  dispatcher.SetFunction(code, Jump);
  dispatcher.SetFunction(code + 0x100, Second);
  // The labels lie in the image before the code, in the guest's byte order. Both point between the
  // function at 0x82010000 and the next one at 0x82010100.
  auto* const table = memory.TranslateVirtual<qel::be_u32*>(kCode + 0x40);
  table[0] = code + 0x20;
  table[1] = code + 0x10;
  PPCContext context = {};
  const qel::test::CapturedLog log;
  const auto jump = [&](u32 target) {
    context.r3.u64 = target;
    dispatcher.GetFunction(code)(context, memory.virtual_membase());
  };
  // This target is in the table of labels, so the message can list them.
  jump(code + 0x10);
  // 0x82010110 lies behind the start of the second function, so it is no label of the caller and
  // the message lists none.
  jump(code + 0x110);
  // With the page of the labels unreadable, the same jump as the first must still give a message,
  // now without the list.
  REQUIRE(heap.Protect(kCode, heap.page_size(), 0));
  jump(code + 0x10);
  // No module has this address, so the advice is to add one.
  jump(0x84000000);
  REQUIRE(log.Messages().size() == 4);
  CHECK(log.Messages()[3].ends_with("add it with 'qelvane init module'"));
  CHECK(
      log.Messages()[0].starts_with("No function is known at 0x82010010, which guest function "
                                    "0x82010000 called"));
  CHECK(log.Messages()[0].ends_with(", with labels = [0x82010020, 0x82010010]"));
  CHECK(log.Messages()[1].ends_with("if it is a case of a switch"));
  CHECK(log.Messages()[2].ends_with("if it is a case of a switch"));
}

TEST_CASE_METHOD(Fixture, "modules keep apart") {
  const auto add = [&](u32 code, u32 image, u32 image_size, bool entrypoint) {
    return dispatcher.InitializeFunctionTable(code, kCodeSize, image, image_size, entrypoint);
  };
  REQUIRE(add(kCode, kCode, kImageSize, true));
  // The first address behind the executable's table: 0x82180000 + 0x220000 = 0x823A0000.
  const u32 next = kTable + kTableSize;
  CHECK_FALSE(add(next, next, kImageSize, true));             // a second executable
  CHECK_FALSE(add(next, next - 0x10000, kImageSize, false));  // an image over the first one's table
  CHECK_FALSE(add(kCode, next, kImageSize, false));           // code over the first one's
  // An image that has no functions here, but lies where the table would.
  REQUIRE(memory.ReserveForImage(next + kImageSize, 0x10000));
  CHECK_FALSE(add(next, next, kImageSize, false));
  memory.LookupHeap(next)->Release(next + kImageSize);
  CHECK(add(next, next, kImageSize, false));
  // Tables that the heap of images cannot hold.
  CHECK_FALSE(add(0x30000000, 0x30000000, kImageSize, false));
  // This table would run from 0x8FF80000 to 0x901A0000 and so cross 0x90000000.
  CHECK_FALSE(add(0x8FE00000, 0x8FE00000, kImageSize, false));
}

TEST_CASE_METHOD(Fixture, "an image above 0x90000000 takes the address below, too") {
  const auto add = [&](u32 image, u32 image_size) {
    return dispatcher.InitializeFunctionTable(image, 0x1000, image, image_size, false);
  };
  REQUIRE(add(0x92000000, 0x3000));
  REQUIRE(dispatcher.SetFunction(0x92000010, First));
  CHECK(Slot(0x92003000, 0x92000000, 0x92000010) == First);
  // 0x82000000 shows the same memory.
  CHECK_FALSE(add(0x82000000, 0x10000));
  // The image itself ends at 0x81FF0000, but its table of 0x22000 bytes would reach 0x82012000,
  // into memory that the first module holds under its other address.
  CHECK_FALSE(add(0x81FE0000, 0x10000));
  CHECK(add(0x82100000, 0x10000));
  // Holds in the other direction as well: 0x82100000 was taken just before.
  CHECK_FALSE(add(0x92100000, 0x1000));
  // Unregistering gives back the image's range, and for that the module must have been registered.
  dispatcher.RegisterModule("game", 0x92000000, [](IModuleRegistrar*) {});
  dispatcher.UnregisterModule("game");
  // In the table's last page of 64 KB, behind its end.
  REQUIRE(memory.ReserveForImage(0x9203F000, 0x1000));
  CHECK_FALSE(add(0x82000000, 0x10000));
  memory.LookupHeap(0x9203F000)->Release(0x9203F000);
  CHECK(add(0x82000000, 0x10000));

  // The table would be at 0x90000000.
  CHECK_FALSE(add(0x8FFF0000, 0x10000));
  // The refused image before it must not have kept anything at this address.
  CHECK(add(0x90000000, 0x1000));
}

TEST_CASE_METHOD(Fixture, "one of two threads gets the memory that both want for an image") {
  for (int i = 0; i < 500; ++i) {
    // Threads that slept until now would start one after the other.
    std::atomic<int> ready = 0;
    const auto reserve = [&](u32 address) {
      // Both threads count themselves in and spin until the other has arrived, so that the two
      // reservations start as close together as possible.
      for (++ready; ready < 2;) std::this_thread::yield();
      return memory.ReserveForImage(address, 0x10000);
    };
    std::future<bool> other = std::async(std::launch::async, reserve, 0x94000000);
    const bool is_low = reserve(0x84000000);
    // The results must differ: two successes would give the same memory away twice, and two
    // failures would give it to nobody.
    REQUIRE(other.get() != is_low);
    const u32 address = is_low ? 0x84000000 : 0x94000000;
    // The winner's range is released, so that the next round starts with free memory again.
    memory.LookupHeap(address)->Release(address);
  }
}

TEST_CASE_METHOD(Fixture, "thunks need a module") {
  CHECK(dispatcher.AllocateThunk(First, 0) == 0);
  CHECK(dispatcher.AllocateThunk(First, kCode) == 0);
}

TEST_CASE_METHOD(WithExecutable, "a module has 16384 thunks behind its code") {
  for (u32 i = 0; i < 16384; ++i) {
    // A module base of 0 means the executable here, so both forms draw from the same row of
    // thunks, 4 bytes apart.
    REQUIRE(dispatcher.AllocateThunk(First, i % 2 ? kCode : 0) == kCode + kCodeSize + i * 4);
  }
  // The space of 16384 * 4 = 0x10000 bytes is used up, which is reported as 0.
  CHECK(dispatcher.AllocateThunk(First, 0) == 0);
  CHECK(Slot(kTable, kCode, kCode + kCodeSize + 16383 * 4) == First);
}

TEST_CASE_METHOD(WithExecutable, "a thunk follows a library's function when that is loaded again") {
  constexpr u32 kLibrary = 0x84000000;
  u32 thunk = 0;
  // The first round creates the thunk. The second loads the library with another function at the
  // same address and must find the old thunk leading there.
  for (PPCFunc* const function : {First, Second}) {
    REQUIRE(dispatcher.InitializeFunctionTable(kLibrary, 0x1000, kLibrary, 0x10000, false));
    dispatcher.RegisterModule("library", kLibrary, [&](IModuleRegistrar* registrar) {
      registrar->SetFunction(kLibrary + 4, function);
    });
    // Checked before GetThunkOf() is called in this round: registering the library must be enough
    // to fill the slot, since generated code reads the table directly.
    if (thunk) CHECK(Slot(kTable, kCode, thunk) == function);
    // An address without a function gets no thunk. The next check shows that none was used up, as
    // the thunk is still the first one.
    CHECK(dispatcher.GetThunkOf(kLibrary, kCode) == 0);
    thunk = dispatcher.GetThunkOf(kLibrary + 4, kCode);
    CHECK(thunk == kCode + kCodeSize);
    CHECK(dispatcher.GetFunction(thunk) == function);
    dispatcher.UnregisterModule("library");
    // The thunk keeps its address while the library is gone, but has no function.
    CHECK(dispatcher.GetFunction(thunk) == nullptr);
  }
}

// Each target makes a host function of its own, and no guest function is at any of these targets,
// so a call logs a message.
template <u32 kTarget>
void JumpTo(PPCContext& ctx, u8*) {
  // Not as its last call, which would replace its frame.
  ctx.r3.u64 = qel::runtime::ResolveIndirectFunction(kTarget) != nullptr;
}

TEST_CASE_METHOD(WithExecutable, "messages name a library's function, not the thunk to it") {
  constexpr u32 kLibrary = 0x84000000;
  PPCFunc* const functions[] = {JumpTo<0>, JumpTo<4>, JumpTo<8>, JumpTo<12>};
  REQUIRE(dispatcher.InitializeFunctionTable(kLibrary, 0x1000, kLibrary, 0x10000, false));
  PPCContext context = {};
  u32 address = kLibrary;
  for (PPCFunc* const function : functions) {
    REQUIRE(dispatcher.SetFunction(address, function));
    const u32 thunk = dispatcher.GetThunkOf(address, kCode);
    // A new log for each round, so its first message belongs to this call.
    const qel::test::CapturedLog log;
    // The host function now has two guest addresses, its own and the thunk's. The message must
    // choose the one in the library.
    dispatcher.GetFunction(thunk)(context, memory.virtual_membase());
    CHECK(log.Messages().at(0).contains(fmt::format("guest function 0x{:08X} called", address)));
    address += 4;
  }
}

TEST_CASE_METHOD(WithExecutable, "a module's functions and thunks go with it") {
  const auto register_first = [](IModuleRegistrar* registrar) {
    registrar->SetFunction(kCode, First);
    registrar->SetFunction(kCode + 4, First);
  };
  dispatcher.RegisterModule("game", kCode, register_first);
  CHECK(dispatcher.AllocateThunk(Second, kCode) == 0x82100000);
  CHECK(dispatcher.AllocateThunk(Second, kCode) == 0x82100004);

  const auto thunks = dispatcher.UnregisterModule("game");
  // The range runs from the first thunk to behind the last: two thunks of 4 bytes end at
  // 0x82100008.
  CHECK(thunks == std::pair<u32, u32>(0x82100000, 0x82100008));
  CHECK(dispatcher.GetFunction(kCode) == nullptr);
  CHECK(dispatcher.GetFunction(0x82100000) == nullptr);
  CHECK_FALSE(dispatcher.UnregisterModule("game"));
  // Its place is free again, for an executable too.
  CHECK(dispatcher.InitializeFunctionTable(kCode, kCodeSize, kCode, kImageSize, true));
  // The table lies where the old one did, so a stale pointer would show here.
  CHECK(Slot(kTable, kCode, kCode) == nullptr);
}

TEST_CASE_METHOD(WithExecutable, "a module registered again has its new functions only") {
  dispatcher.RegisterModule("game", kCode, [](IModuleRegistrar* registrar) {
    CHECK(registrar->SetFunction(kCode, First));
    CHECK(registrar->SetFunction(kCode + 4, First));
  });
  // Registered over the old one without unregistering it. What the new callback does not set must
  // vanish from the table, too.
  dispatcher.RegisterModule("game", kCode, [](IModuleRegistrar* registrar) {
    CHECK(registrar->SetFunction(kCode, Second));
  });
  CHECK(Slot(kTable, kCode, kCode) == Second);
  CHECK(Slot(kTable, kCode, kCode + 4) == nullptr);
  CHECK(dispatcher.GetFunction(kCode + 4) == nullptr);
}

TEST_CASE_METHOD(WithExecutable, "a module whose registration fails leaves no functions behind") {
  CHECK_THROWS_AS(dispatcher.RegisterModule("game", kCode,
                                            [](IModuleRegistrar* registrar) {
                                              registrar->SetFunction(kCode, First);
                                              // Thrown after a function was set, so there is
                                              // something to take back. The exception itself must
                                              // reach the caller.
                                              throw std::runtime_error("cannot go on");
                                            }),
                  std::runtime_error);
  CHECK(dispatcher.GetFunction(kCode) == nullptr);
  // The name and the place can be used again after the failure.
  dispatcher.RegisterModule("game", kCode, [](IModuleRegistrar*) {});
  CHECK(dispatcher.UnregisterModule("game"));
}

}  // namespace
