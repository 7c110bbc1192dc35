/*
 * Turns a guest word into operand values and assembler text. DisassembleInstruction finds the
 * word's row with FindOpcode, then uses each of the row's operands as an index into kFields, lets
 * Value collect the bits and AppendText spell the result. What is known about operands thus sits
 * in one constant table, which has to stay in step with the Operand enumeration; a compile-time
 * check enforces that. No state is kept between calls.
 */
#include "codegen/instructions/disassembler.h"

#include <fmt/format.h>

#include <iterator>
#include <string_view>

namespace qel::codegen {
namespace {

using enum Operand;

// Decides two things at once: whether Value sign-extends the bits, and how AppendText spells them.
enum class Kind : u8 {
  kRegister,        // r3
  kAddressBase,     // r3, or 0 for register 0
  kFloat,           // f3
  kVector,          // v3
  kConditionField,  // cr3
  kConditionBit,    // 4*cr3+eq
  kNumber,
  kSigned,
  kDisplacement,  // 8, with the next operand as its base in parentheses
  kTarget,        // Relative to the branch.
  kAbsoluteTarget,
  kRepeated,  // Neither value nor text.
};

// A piece left at its default has count 0, hence an empty mask, and adds nothing to the value.
struct Piece {
  u8 low;  // Counted from the least significant bit of the word.
  u8 count;
};

// The position of an operand in the word: up to three pieces, the least significant first. The
// value is shifted left by `shift`.
struct Field {
  // Read just by the static_assert below; the lookup goes by position in the table.
  Operand operand;
  Kind kind;
  std::array<Piece, 3> pieces{};
  // DS stores 14 bits and shifts by 2, so a stored 2 means a displacement of 8.
  u8 shift = 0;
  bool omit_zero = false;
};

// In the order of Operand.
// clang-format off
constexpr Field kFields[] = {
    {kNoOperand, Kind::kRepeated},
    {RT,     Kind::kRegister,       {{{21, 5}}}},
    {RA,     Kind::kRegister,       {{{16, 5}}}},
    {RA0,    Kind::kAddressBase,    {{{16, 5}}}},
    {RB,     Kind::kRegister,       {{{11, 5}}}},
    {FRT,    Kind::kFloat,          {{{21, 5}}}},
    {FRA,    Kind::kFloat,          {{{16, 5}}}},
    {FRB,    Kind::kFloat,          {{{11, 5}}}},
    {FRC,    Kind::kFloat,          {{{6, 5}}}},
    {VT,     Kind::kVector,         {{{21, 5}}}},
    {VA,     Kind::kVector,         {{{16, 5}}}},
    {VB,     Kind::kVector,         {{{11, 5}}}},
    {VC,     Kind::kVector,         {{{6, 5}}}},
    {VD128,  Kind::kVector,         {{{21, 5}, {2, 2}}}},
    {VA128,  Kind::kVector,         {{{16, 5}, {5, 1}, {10, 1}}}},
    {VB128,  Kind::kVector,         {{{11, 5}, {0, 2}}}},
    {VC128,  Kind::kVector,         {{{6, 3}}}},
    {BF,     Kind::kConditionField, {{{23, 3}}}},
    {BF0,    Kind::kConditionField, {{{23, 3}}}, 0, true},
    {BFA,    Kind::kConditionField, {{{18, 3}}}},
    {BFA0,   Kind::kConditionField, {{{18, 3}}}, 0, true},
    {BI,     Kind::kConditionBit,   {{{16, 5}}}},
    {BT,     Kind::kConditionBit,   {{{21, 5}}}},
    {BA,     Kind::kConditionBit,   {{{16, 5}}}},
    {BB,     Kind::kConditionBit,   {{{11, 5}}}},
    {D,      Kind::kDisplacement,   {{{0, 16}}}},
    {DS,     Kind::kDisplacement,   {{{2, 14}}}, 2},
    {SI,     Kind::kSigned,         {{{0, 16}}}},
    {SIMM,   Kind::kSigned,         {{{16, 5}}}},
    {UI,     Kind::kNumber,         {{{0, 16}}}},
    {UIMM,   Kind::kNumber,         {{{16, 5}}}},
    {SH,     Kind::kNumber,         {{{11, 5}}}},
    {SH6,    Kind::kNumber,         {{{11, 5}, {1, 1}}}},
    {MB,     Kind::kNumber,         {{{6, 5}}}},
    {MB6,    Kind::kNumber,         {{{6, 5}, {5, 1}}}},
    {ME,     Kind::kNumber,         {{{1, 5}}}},
    {SHB,    Kind::kNumber,         {{{6, 4}}}},
    {PERM,   Kind::kNumber,         {{{16, 5}, {6, 3}}}},
    {X,      Kind::kNumber,         {{{18, 3}}}},
    {Y,      Kind::kNumber,         {{{16, 2}}}},
    {Z,      Kind::kNumber,         {{{6, 2}}}},
    {NB,     Kind::kNumber,         {{{11, 5}}}},
    {TO,     Kind::kNumber,         {{{21, 5}}}},
    {BO,     Kind::kNumber,         {{{21, 5}}}},
    {FXM,    Kind::kNumber,         {{{12, 8}}}},
    {FLM,    Kind::kNumber,         {{{17, 8}}}},
    {U,      Kind::kNumber,         {{{12, 4}}}},
    {SPR,    Kind::kNumber,         {{{16, 5}, {11, 5}}}},
    {SR,     Kind::kNumber,         {{{16, 4}}}},
    {STRM,   Kind::kNumber,         {{{21, 2}}}},
    {LEV,    Kind::kNumber,         {{{5, 7}}}},
    {FPB,    Kind::kNumber,         {{{21, 5}}}},
    {TH,     Kind::kNumber,         {{{21, 5}}}, 0, true},
    {L,      Kind::kNumber,         {{{16, 1}}}, 0, true},
    {BH,     Kind::kNumber,         {{{11, 2}}}, 0, true},
    {LI,     Kind::kTarget,         {{{2, 24}}}, 2},
    {BD,     Kind::kTarget,         {{{2, 14}}}, 2},
    {LIA,    Kind::kAbsoluteTarget, {{{2, 24}}}, 2},
    {BDA,    Kind::kAbsoluteTarget, {{{2, 14}}}, 2},
    {RB_RT,  Kind::kRepeated},
};
// clang-format on

static_assert([] {
  // The loop finds a row out of place; the check after it finds rows missing at the end, which the
  // loop alone would accept.
  for (u32 i = 0; i < std::size(kFields); ++i) {
    if (kFields[i].operand != static_cast<Operand>(i)) return false;
  }
  return kFields[std::size(kFields) - 1].operand == RB_RT;
}());

u32 Value(const Field& field, u32 word, u32 address) {
  u32 value = 0;
  int width = field.shift;
  for (const Piece& piece : field.pieces) {
    // Each piece lands above those before it. For VA128, word bits 16 to 20 become value bits 0 to
    // 4, word bit 5 becomes bit 5 and word bit 10 becomes bit 6, which gives registers up to 127.
    value |= (word >> piece.low & ((1u << piece.count) - 1)) << width;
    width += piece.count;
  }
  switch (field.kind) {
    case Kind::kSigned:
    case Kind::kDisplacement:
    case Kind::kTarget:
    case Kind::kAbsoluteTarget:
      // Moves the field's top bit to bit 31 and back with an arithmetic shift, which copies the
      // sign. A BD field of all ones has width 16 and value 0xFFFC, and becomes 0xFFFFFFFC, or -4.
      // The width must not be 0 for these kinds, since a shift by 32 is undefined.
      value = static_cast<u32>(static_cast<i32>(value << (32 - width)) >> (32 - width));
      // The unsigned sum wraps, so backward branches work: 0x1000 plus 0xFFFFFFFC is 0xFFC.
      return field.kind == Kind::kTarget ? address + value : value;
    default:
      return value;
  }
}

void AppendText(Kind kind, u32 value, std::string& text) {
  static constexpr std::string_view kConditions[] = {"lt", "gt", "eq", "so"};
  auto out = std::back_inserter(text);
  switch (kind) {
    case Kind::kAddressBase:
      if (value == 0) {
        text += '0';
        break;
      }
      [[fallthrough]];
    case Kind::kRegister:
      fmt::format_to(out, "r{}", value);
      break;
    case Kind::kFloat:
      fmt::format_to(out, "f{}", value);
      break;
    case Kind::kVector:
      fmt::format_to(out, "v{}", value);
      break;
    case Kind::kConditionField:
      fmt::format_to(out, "cr{}", value);
      break;
    case Kind::kConditionBit:
      // Four bits make one field: bit 14 is 4*cr3+eq, while bit 2, in field 0, is plain eq.
      if (value >= 4) fmt::format_to(out, "4*cr{}+", value / 4);
      text += kConditions[value % 4];
      break;
    case Kind::kNumber:
      fmt::format_to(out, "{}", value);
      break;
    case Kind::kSigned:
    case Kind::kDisplacement:
      fmt::format_to(out, "{}", static_cast<i32>(value));
      break;
    case Kind::kTarget:
    case Kind::kAbsoluteTarget:
      fmt::format_to(out, "0x{:x}", value);
      break;
    case Kind::kRepeated:
      break;
  }
}

}  // namespace

Instruction DisassembleInstruction(u32 address, u32 word) {
  Instruction insn;
  insn.opcode = FindOpcode(word);
  insn.word = word;
  if (!insn.opcode) {
    insn.text = fmt::format(".long 0x{:x}", word);
    return insn;
  }
  // Set by a displacement so that the next operand becomes its base: RT, D and RA0 with the values
  // 3, 8 and 1 append "r3", ",8" and "(r1)".
  bool in_parentheses = false;
  for (std::size_t i = 0; i < kMaxOperands; ++i) {
    const Field& field = kFields[static_cast<u8>(insn.opcode->operands[i])];
    // Skips unused slots as well as repeated fields; their entry in operands stays 0.
    if (field.kind == Kind::kRepeated) continue;
    const u32 value = insn.operands[i] = Value(field, word, address);
    // Leaves before the separator is written, so an omitted operand leaves no stray comma.
    if (field.omit_zero && value == 0) continue;

    if (!insn.text.empty()) insn.text += in_parentheses ? '(' : ',';
    AppendText(field.kind, value, insn.text);
    if (in_parentheses) insn.text += ')';
    in_parentheses = field.kind == Kind::kDisplacement;
  }
  return insn;
}

}  // namespace qel::codegen
