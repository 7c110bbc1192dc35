/*
 * Checks that guest device registers act like big-endian memory, whether reached by direct load
 * and store calls or by a host instruction that faults. Device maps a 64 KiB window whose
 * callbacks serve two words and record what was asked of them. Tests use that window first
 * directly, then with single instructions, then with a table of instructions run both on ordinary
 * memory and on the registers so that the outcomes can be compared. The last test needs no device
 * and checks the instruction decoder on raw bytes.
 */
#include <qel/memory/byte_order.h>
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
    // The callbacks get the full guest address and, as context, this object, which therefore must
    // not move. Dividing by 4 modulo 2 folds the window onto two words: offsets 0, 8 and 0x10
    // reach words[0], while 4, 12 and 0xFFFC reach words[1].
    REQUIRE(memory.AddVirtualMappedRange(
        kRegisters, 0xFFFF0000, 0xFFFF, this,
        [](void*, void* device, u32 address) {
          static_cast<Device*>(device)->last_read = address;
          return static_cast<Device*>(device)->words[address / 4 % 2];
        },
        [](void*, void* device, u32 address, u32 value) {
          static_cast<Device*>(device)->writes.emplace_back(address, value);
          static_cast<Device*>(device)->words[address / 4 % 2] = value;
        }));
  }

  qel::memory::Memory memory;
  u8* registers = nullptr;
  u32 words[2] = {0x11223344, 0x11223344};
  u32 last_read = 0;
  std::vector<std::pair<u32, u32>> writes;
};

TEST_CASE_METHOD(Device, "generated code asks the device that owns the address") {
  MMIOHandler* const handler = MMIOHandler::global_handler();
  u32 value = 0;
  // Values pass here in the device's own order, without the byte swap that a faulting host
  // instruction needs. 0xFFFC is the last word of the window.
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
  // The upper half starts as ones because a 32-bit load must clear it, as the processor does when
  // it writes a 32-bit register.
  u64 value = ~u64{0};
  asm volatile("movl 0x10(%1), %k0" : "+r"(value) : "r"(registers));
  // Guest memory is big-endian, so the device's 0x11223344 reaches a little-endian load with its
  // bytes reversed.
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

  // Plain stores are swapped on their way to the device: 0x44332211 from a register or an
  // immediate arrives as 0x11223344.
  asm volatile("movl %1, 8(%0)" ::"r"(registers), "r"(0x44332211) : "memory");
  asm volatile("movl $0x44332211, 12(%0)" ::"r"(registers) : "memory");
  CHECK(writes == std::vector<std::pair<u32, u32>>{{kRegisters, 0x11223344},
                                                   {kRegisters + 8, 0x11223344},
                                                   {kRegisters + 12, 0x11223344}});
}

struct Registers {
  u64 rax;
  u64 rdx;
  u64 flags;

  bool operator==(const Registers&) const = default;
};

constexpr u64 kCarry = 0x001;
constexpr u64 kParity = 0x004;
constexpr u64 kAdjust = 0x010;
constexpr u64 kZero = 0x040;
// The four flags above with sign (0x080) and overflow (0x800).
constexpr u64 kAllFlags = 0x8D5;

struct Instruction {
  const char* text;
  // Flags outside this mask may be undefined after the instruction, so they are cleared before the
  // outcomes are compared.
  u64 defined_flags;
  // Loads RAX, RDX and the flags from registers, runs the text with RCX pointing at memory, and
  // stores the outcome back. The stack pointer first moves down by 128 bytes because pushing the
  // flags would otherwise overwrite the red zone, where a leaf function may keep locals.
  void (*execute)(const void* memory, Registers& registers);
};

// The memory is at RCX.
#define INSTRUCTION(text, defined_flags)                                            \
  Instruction {                                                                     \
    text, defined_flags, [](const void* memory, Registers& registers) {             \
      asm volatile(                                                                 \
          "leaq -128(%%rsp), %%rsp\n\t"                                             \
          "pushq %[flags]\n\t"                                                      \
          "popfq\n\t" text                                                          \
          "\n\t"                                                                    \
          "pushfq\n\t"                                                              \
          "popq %[flags]\n\t"                                                       \
          "leaq 128(%%rsp), %%rsp"                                                  \
          : "+a"(registers.rax), "+d"(registers.rdx), [flags] "+r"(registers.flags) \
          : "c"(memory)                                                             \
          : "memory", "cc", "xmm1", "xmm9");                                        \
    }                                                                               \
  }
// The l form touches 4 bytes at RCX and the q form 8, which span both device words.
#define BOTH_WIDTHS(name, l_operands, q_operands, defined_flags) \
  INSTRUCTION(name "l " l_operands, defined_flags), INSTRUCTION(name "q " q_operands, defined_flags)
// Covers a load, a store and two immediates. -77 fits in a sign-extended byte where the
// instruction has such a form, while 0x8001234 needs four bytes. Its negative 64-bit use shows
// whether the sign reaches the upper half.
#define ARITHMETIC(name, defined_flags)                                     \
  BOTH_WIDTHS(name, "(%%rcx), %%eax", "(%%rcx), %%rax", defined_flags),     \
      BOTH_WIDTHS(name, "%%eax, (%%rcx)", "%%rax, (%%rcx)", defined_flags), \
      BOTH_WIDTHS(name, "$-77, (%%rcx)", "$-77, (%%rcx)", defined_flags),   \
      BOTH_WIDTHS(name, "$0x8001234, (%%rcx)", "$-0x8001234, (%%rcx)", defined_flags)

// The processor's own outcome on ordinary memory is the expectation for the run on the registers.
// Instructions that leave the flags alone, such as mov and not, are listed with kAllFlags so that
// a disturbed flag is noticed.
TEST_CASE_METHOD(Device, "an instruction does to a device register what it does to memory") {
  const Instruction instructions[] = {
      ARITHMETIC("add", kAllFlags),
      ARITHMETIC("or", kAllFlags & ~kAdjust),
      ARITHMETIC("adc", kAllFlags),
      ARITHMETIC("sbb", kAllFlags),
      ARITHMETIC("and", kAllFlags & ~kAdjust),
      ARITHMETIC("sub", kAllFlags),
      ARITHMETIC("xor", kAllFlags & ~kAdjust),
      ARITHMETIC("cmp", kAllFlags),
      ARITHMETIC("mov", kAllFlags),
      BOTH_WIDTHS("movbe", "(%%rcx), %%eax", "(%%rcx), %%rax", kAllFlags),
      BOTH_WIDTHS("movbe", "%%eax, (%%rcx)", "%%rax, (%%rcx)", kAllFlags),
      BOTH_WIDTHS("test", "%%eax, (%%rcx)", "%%rax, (%%rcx)", kAllFlags & ~kAdjust),
      BOTH_WIDTHS("test", "$0x8001234, (%%rcx)", "$-0x8001234, (%%rcx)", kAllFlags & ~kAdjust),
      BOTH_WIDTHS("not", "(%%rcx)", "(%%rcx)", kAllFlags),
      BOTH_WIDTHS("bt", "$27, (%%rcx)", "$59, (%%rcx)", kCarry | kZero),
      BOTH_WIDTHS("andn", "(%%rcx), %%edx, %%eax", "(%%rcx), %%rdx, %%rax",
                  kAllFlags & ~kAdjust & ~kParity),
      INSTRUCTION("movd (%%rcx), %%xmm9\n\tmovq %%xmm9, %%rax", kAllFlags),
      INSTRUCTION("vmovd (%%rcx), %%xmm9\n\tmovq %%xmm9, %%rax", kAllFlags),
      INSTRUCTION("movss (%%rcx), %%xmm9\n\tmovq %%xmm9, %%rax", kAllFlags),
      INSTRUCTION("movq %%rax, %%xmm9\n\tpinsrd $1, (%%rcx), %%xmm9\n\tmovq %%xmm9, %%rax",
                  kAllFlags),
      INSTRUCTION("movq %%rdx, %%xmm9\n\tvpinsrd $1, (%%rcx), %%xmm9, %%xmm1\n\t"
                  "movq %%xmm1, %%rax",
                  kAllFlags),
      INSTRUCTION("movq %%rax, %%xmm9\n\tmovd %%xmm9, (%%rcx)", kAllFlags),
      INSTRUCTION("movq %%rax, %%xmm9\n\tvpextrd $1, %%xmm9, (%%rcx)", kAllFlags),
  };
  constexpr u64 kValues[] = {0,      1, 0x7FFFFFFF80000000, 0x8000000000000000, 0xFEDCBA9876543210,
                             ~u64{0}};
  for (const Instruction& instruction : instructions) {
    for (const u64 in_register : kValues) {
      for (const u64 in_memory : kValues) {
        // Both extremes are tried because adc and sbb consume the incoming carry, and instructions
        // that keep the flags must hand back either setting.
        for (const u64 flags : {u64{0}, kAllFlags}) {
          CAPTURE(instruction.text, in_register, in_memory, flags);
          const Registers before = {in_register, ~in_register << 3, flags};

          Registers expected = before;
          // Big-endian, so its first four bytes are the high half. For 0xFEDCBA9876543210 the
          // device gets 0xFEDCBA98 in words[0] and 0x76543210 in words[1], and a 32-bit
          // instruction meets the same bytes in both runs.
          qel::be_u64 memory_after = in_memory;
          instruction.execute(&memory_after, expected);

          Registers result = before;
          words[0] = in_memory >> 32;
          words[1] = static_cast<u32>(in_memory);
          instruction.execute(registers, result);

          expected.flags &= instruction.defined_flags;
          result.flags &= instruction.defined_flags;
          CHECK(result == expected);
          CHECK((u64{words[0]} << 32 | words[1]) == memory_after);
        }
      }
    }
  }
}

TEST_CASE_METHOD(Device, "an access to a device that cannot be carried out ends the program") {
  // The one-byte store is what cannot be carried out, and volatile keeps the compiler from
  // dropping it. The message names the guest address, not the host pointer that faulted.
  const qel::test::Death death =
      qel::test::RunToDeath([this] { *static_cast<volatile u8*>(registers) = 1; });
  CHECK(death.signal == SIGABRT);
  CHECK(death.errors.contains("Invalid write to guest address 0x7FEA0000"));
}

TEST_CASE("loads and stores are decoded") {
  struct Case {
    std::vector<u8> code;
    // A length of 0 marks code that must be refused. In this table operand_register differs from
    // value_register only for ANDN, whose first source is a register of its own: C4 42 38 F2 09
    // writes R9 and reads R8. With an immediate, value_register is merely the ModRM reg field,
    // such as the 4 that selects AND after opcode 83. A one-byte immediate is sign-extended, so FE
    // becomes ~1u.
    DecodedLoadStore expected;
  };
  using enum DecodedLoadStore::Operation;
  const Case cases[] = {
      {{0x8B, 0x41, 0x10}, {.length = 3, .is_load = true}},
      {{0x44, 0x89, 0x40, 0x08}, {.length = 4, .value_register = 8, .operand_register = 8}},
      {{0x8B, 0x94, 0x8B, 0, 1, 0, 0},
       {.length = 7, .is_load = true, .value_register = 2, .operand_register = 2}},
      {{0x42, 0x8B, 0x44, 0x25, 0x10}, {.length = 5, .is_load = true}},
      {{0x0F, 0x38, 0xF0, 0x07}, {.length = 4, .is_load = true, .byte_swap = true}},
      {{0x0F, 0x38, 0xF1, 0x3E},
       {.length = 4, .byte_swap = true, .value_register = 7, .operand_register = 7}},
      {{0xC7, 0x00, 0x78, 0x56, 0x34, 0x12},
       {.length = 6, .is_constant = true, .constant = 0x12345678}},
      {{0x41, 0x83, 0x64, 0x24, 0x10, 0xFE},
       {.length = 6,
        .operation = kAnd,
        .value_register = 4,
        .operand_register = 4,
        .is_constant = true,
        .constant = ~1u}},
      {{0xF7, 0x84, 0x8B, 0, 1, 0, 0, 0x78, 0x56, 0x34, 0x12},
       {.length = 11, .operation = kTest, .is_constant = true, .constant = 0x12345678}},
      {{0xC4, 0x42, 0x38, 0xF2, 0x09},
       {.length = 5,
        .operation = kAndNot,
        .is_load = true,
        .value_register = 9,
        .operand_register = 8}},
      // Other widths, addresses without a base register, other instructions: NEG, BTS, IMUL, SHLX.
      {{0x66, 0x89, 0x01}, {}},
      {{0x66, 0x48, 0x0F, 0x6E, 0x01}, {}},
      {{0x08, 0x01}, {}},
      {{0x8B, 0x05, 0, 0, 0, 0}, {}},
      {{0x8B, 0x04, 0x25, 0, 0, 0, 0}, {}},
      {{0x0F, 0x38, 0xF3, 0x07}, {}},
      {{0xF7, 0x18}, {}},
      {{0x0F, 0xBA, 0x28, 5}, {}},
      {{0x0F, 0xAF, 0x01}, {}},
      {{0xC4, 0xE2, 0x71, 0xF7, 0x00}, {}},
  };
  for (const Case& c : cases) {
    CAPTURE(c.code);
    DecodedLoadStore decoded;
    REQUIRE(MMIOHandler::TryDecodeLoadStore(c.code.data(), decoded) == (c.expected.length != 0));
    if (c.expected.length) CHECK(decoded == c.expected);
  }
}

}  // namespace
