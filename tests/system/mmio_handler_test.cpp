#include <qel/system/mmio_handler.h>
#include <qel/system/xmemory.h>

#include <catch2/catch_test_macros.hpp>
#include <utility>
#include <vector>

#include "death.h"

namespace {

using qel::runtime::MMIOHandler;
using DecodedLoadStore = MMIOHandler::DecodedLoadStore;

constexpr u32 kRegisters = 0x7FEA0000;

struct Device {
  Device() {
    REQUIRE(memory.Initialize());
    registers = memory.TranslateVirtual(kRegisters);
    REQUIRE(memory.AddVirtualMappedRange(
        kRegisters, 0xFFFF0000, 0xFFFF, this,
        [](void*, void* device, u32 address) {
          static_cast<Device*>(device)->last_read = address;
          return u32{0x11223344};
        },
        [](void*, void* device, u32 address, u32 value) {
          static_cast<Device*>(device)->writes.emplace_back(address, value);
        }));
  }

  qel::memory::Memory memory;
  u8* registers = nullptr;
  u32 last_read = 0;
  std::vector<std::pair<u32, u32>> writes;
};

TEST_CASE_METHOD(Device, "generated code asks the device that owns the address") {
  MMIOHandler* const handler = MMIOHandler::global_handler();
  u32 value = 0;
  CHECK(handler->CheckLoad(kRegisters + 0xFFFC, &value));
  CHECK(value == 0x11223344);
  CHECK(last_read == kRegisters + 0xFFFC);
  CHECK(handler->CheckStore(kRegisters + 4, 5));
  CHECK(writes == std::vector<std::pair<u32, u32>>{{kRegisters + 4, 5}});

  CHECK_FALSE(handler->CheckLoad(kRegisters + 0x10000, &value));
  CHECK_FALSE(handler->CheckStore(kRegisters - 4, 5));
  CHECK(memory.LookupVirtualMappedRange(kRegisters)->callback_context == this);
}

TEST_CASE_METHOD(Device, "host code reaches the device through a fault") {
  u64 value = ~u64{0};
  asm volatile("movl 0x10(%1), %k0" : "+r"(value) : "r"(registers));
  CHECK(value == 0x44332211);
  CHECK(last_read == kRegisters + 0x10);

  // movbe (%rcx), %r8d and movbe %r8d, (%rcx), which swap the bytes themselves.
  asm volatile(
      ".byte 0x44, 0x0F, 0x38, 0xF0, 0x01\n\t"
      "movq %%r8, %0\n\t"
      ".byte 0x44, 0x0F, 0x38, 0xF1, 0x01"
      : "=r"(value)
      : "c"(registers)
      : "r8", "memory");
  CHECK(value == 0x11223344);

  asm volatile("movl %1, 8(%0)" ::"r"(registers), "r"(0x44332211) : "memory");
  asm volatile("movl $0x44332211, 12(%0)" ::"r"(registers) : "memory");
  CHECK(writes == std::vector<std::pair<u32, u32>>{{kRegisters, 0x11223344},
                                                   {kRegisters + 8, 0x11223344},
                                                   {kRegisters + 12, 0x11223344}});
}

TEST_CASE_METHOD(Device, "an access to a device that is no 32-bit move ends the program") {
  const qel::test::Death death =
      qel::test::RunToDeath([this] { *static_cast<volatile u8*>(registers) = 1; });
  CHECK(death.signal == SIGABRT);
  CHECK(death.errors.contains("Invalid write to guest address 0x7FEA0000"));
}

TEST_CASE("loads and stores are decoded") {
  struct Case {
    std::vector<u8> code;
    DecodedLoadStore expected;
  };
  const Case cases[] = {
      {{0x8B, 0x41, 0x10}, {.length = 3, .is_load = true}},
      {{0x44, 0x89, 0x40, 0x08}, {.length = 4, .value_register = 8}},
      {{0x8B, 0x94, 0x8B, 0, 1, 0, 0}, {.length = 7, .is_load = true, .value_register = 2}},
      {{0x42, 0x8B, 0x44, 0x25, 0x10}, {.length = 5, .is_load = true}},
      {{0x0F, 0x38, 0xF0, 0x07}, {.length = 4, .is_load = true, .byte_swap = true}},
      {{0x0F, 0x38, 0xF1, 0x3E}, {.length = 4, .byte_swap = true, .value_register = 7}},
      {{0xC7, 0x00, 0x78, 0x56, 0x34, 0x12},
       {.length = 6, .is_constant = true, .constant = 0x12345678}},
      // Another width, an address without a base register, an unknown instruction.
      {{0x66, 0x89, 0x01}, {}},
      {{0x8B, 0x05, 0, 0, 0, 0}, {}},
      {{0x8B, 0x04, 0x25, 0, 0, 0, 0}, {}},
      {{0x0F, 0x38, 0xF2, 0x07}, {}},
  };
  for (const Case& c : cases) {
    CAPTURE(c.code);
    DecodedLoadStore decoded;
    REQUIRE(MMIOHandler::TryDecodeLoadStore(c.code.data(), decoded) == (c.expected.length != 0));
    if (c.expected.length) CHECK(decoded == c.expected);
  }
}

}  // namespace
