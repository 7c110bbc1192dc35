/*
 * Calls exports as guest code does, through the __imp__ functions that the QEL_EXPORT macros
 * define, with a context and a small guest memory. The functions behind them write what they
 * received to one string, which the tests compare, along with r3 for the result. Stubs and the
 * lookup of exports by name are covered too.
 */
#include <qel/logging.h>
#include <qel/ppc/export.h>

#include <catch2/catch_test_macros.hpp>
#include <limits>
#include <string>
#include <vector>

namespace {

using qel::endian_store;
using qel::MappedPtr;

enum class Colour : u16 { kRed = 2 };

// What the latest call received.
std::string received;

u32 Mixed_entry(u32 a, u16 b, double c, Colour d, i32 e) {
  received = fmt::format("{} {} {} {} {}", a, b, c, static_cast<int>(d), e);
  return 0xFFFFFFFF;
}
QEL_EXPORT(Mixed)

int Stack_entry(i32, u32, u32, u32, u32, u32, u32, u64 eighth, u64 ninth, u32 tenth,
                MappedPtr<endian_store<u32>> eleventh) {
  received = fmt::format("{:x} {:x} {:x} {:x}", eighth, ninth, tenth, u32{*eleventh});
  return -1;
}
QEL_EXPORT(Stack)

void Pointers_entry(MappedPtr<endian_store<u16>> number, const char* text,
                    MappedPtr<const char> name, MappedPtr<void> null) {
  *number += 1;
  received = fmt::format("{:x} {} {} {} {}", number.guest_address(), text, name.value(),
                         null.guest_address(), null.host_address() == nullptr);
  // The host address is null here, so this has to do nothing.
  null.Zero(4);
}
QEL_EXPORT(Pointers)

void Floats_entry(double a, u32, double b, double, double, double, double, double, double, double,
                  double, double, double, double thirteenth, double fourteenth) {
  received = fmt::format("{} {} {} {}", a, b, thirteenth, fourteenth);
}
QEL_EXPORT(Floats)

QEL_EXPORT_STUB(Stub)
QEL_EXPORT_STUB_RESULT(StubWithResult, 0x82DA0104)

// A guest address space of one page.
struct Guest {
  alignas(16) u8 memory[0x1000] = {};
  PPCContext ctx{};
};

TEST_CASE("an export's arguments come from the registers of their kind") {
  Guest guest;
  guest.ctx.r3.u64 = 0x0000000100000002;  // the upper half is none of a narrow argument's business
  // Cut to 16 bits this is 0x2345, or 9029.
  guest.ctx.r4.u64 = 0x12345;
  guest.ctx.f1.f64 = 0.5;
  // The double before it came from f1 and used up no general register, so the fourth argument is
  // in r5.
  guest.ctx.r5.u64 = 2;
  guest.ctx.r6.u64 = 0xFFFFFFFF;
  __imp__Mixed(guest.ctx, guest.memory);
  CHECK(received == "2 9029 0.5 2 -1");
  CHECK(guest.ctx.r3.u64 == 0xFFFFFFFF);

  guest.ctx.f2.f64 = 2;
  guest.ctx.f13.f64 = 13;
  __imp__Floats(guest.ctx, guest.memory);
  // The thirteenth double is in f13, the last register set here, and the fourteenth reads as 0.
  CHECK(received == "0.5 2 13 0");
}

TEST_CASE("an export's further arguments come from the guest's stack") {
  Guest guest;
  guest.ctx.r1.u64 = 0x100;
  // The eighth argument is the last in a register. The ninth starts at r1 + 0x50, and each further
  // one has 8 bytes.
  guest.ctx.r10.u64 = 0x123456789ABCDEF0;
  const auto put = [&](u32 address, u32 value) {
    qel::memory::store_and_swap<u32>(guest.memory + address, value);
  };
  put(0x150, 0x11111111);
  put(0x154, 0x22222222);
  put(0x158, 0xDEADDEAD);  // the upper word is undefined
  put(0x15C, 0x33333333);
  // The low word of the eleventh argument's slot, a pointer to the value at 0x200.
  put(0x164, 0x200);
  put(0x200, 0x44444444);
  __imp__Stack(guest.ctx, guest.memory);
  CHECK(received == "123456789abcdef0 1111111122222222 33333333 44444444");
  // A signed result is extended with its sign, whereas the u32 of Mixed left the upper half zero.
  CHECK(guest.ctx.r3.s64 == -1);
}

TEST_CASE("guest pointers arrive as host pointers, and 0 as null") {
  Guest guest;
  std::memcpy(guest.memory + 0x20, "text", 5);
  std::memcpy(guest.memory + 0x30, "name", 5);
  // The big-endian number at 0x10 is thus 0x00FF. Adding 1 makes it 0x0100, which carries into the
  // byte at 0x10.
  guest.memory[0x11] = 0xFF;
  guest.ctx.r3.u64 = 0x10;
  guest.ctx.r4.u64 = 0x20;
  guest.ctx.r5.u64 = 0x30;
  __imp__Pointers(guest.ctx, guest.memory);
  CHECK(received == "10 text name 0 true");
  CHECK(guest.memory[0x10] == 1);
  CHECK(guest.memory[0x11] == 0);
  // An export that returns nothing leaves r3 as it was.
  CHECK(guest.ctx.r3.u64 == 0x10);
  // The windows on physical memory are part of the contiguous address space.
  u8* const base = guest.memory;
  // The address is just computed, not accessed, since it lies far outside the page.
  CHECK(qel::memory::GuestPtr<u8*>(base, 0xE0000010) == base + 0xE0000010);
}

TEST_CASE("a stub answers only when it was told what") {
  Guest guest;
  guest.ctx.r3.u64 = 42;
  __imp__Stub(guest.ctx, guest.memory);
  CHECK(guest.ctx.r3.u64 == 42);
  __imp__StubWithResult(guest.ctx, guest.memory);
  CHECK(guest.ctx.r3.u64 == 0x82DA0104);
}

void Another(PPCContext&, u8*) {}

TEST_CASE("exports are found by name, the first of a name before others") {
  CHECK(qel::ppc::FindPPCFuncByName("__imp__Stub") == __imp__Stub);
  // Registers a second function under a name already taken, and the lookup must still give the
  // first.
  const qel::ppc::detail::PPCFuncRegistrar second("__imp__Stub", Another);
  CHECK(qel::ppc::FindPPCFuncByName("__imp__Stub") == __imp__Stub);
  // Case counts in these names.
  CHECK(qel::ppc::FindPPCFuncByName("__imp__stub") == nullptr);
}

}  // namespace
