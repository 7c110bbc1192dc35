#include <qel/memory/byte_order.h>
#include <qel/system/mmio_handler.h>

#include <bit>
#include <cstring>
#include <iterator>
#include <limits>
#include <utility>

// The host instructions that can access a device register: moves, and what a compiler merges with a
// load. Guest code byte-swaps each loaded word, so it can only merge an operation that gives the
// same result before the swap. ADD is such a one in place of OR; the rest of the arithmetic group
// comes with the encoding. Words that undergo the same operations may also be collected in a
// vector.

namespace qel::runtime {
namespace {

using Instruction = MMIOHandler::DecodedLoadStore;
using enum Instruction::Operation;

struct RexPrefix {
  u8 base : 1;
  u8 index : 1;
  u8 reg : 1;
  u8 is_64_bit : 1;
  u8 marker : 4;
};

// The short form has only the last byte, with `not_reg` in place of `is_64_bit`.
struct VexPrefix {
  u8 opcode_map : 5;
  u8 not_base : 1;
  u8 not_index : 1;
  u8 not_reg : 1;
  u8 legacy_prefix : 2;
  u8 is_256_bit : 1;
  u8 not_operand : 4;
  u8 is_64_bit : 1;
};

struct ModRm {
  u8 rm : 3;
  u8 reg : 3;
  u8 mod : 2;
};

constexpr u32 kVex = 0xC4;
constexpr u32 kShortVex = 0xC5;

// The prefixes that are a part of the opcode, as VEX numbers them.
constexpr u32 kLegacyPrefixes[] = {0, 0x66, 0xF3, 0xF2};
constexpr u32 kOpcodeMaps[] = {0, 0x0F, 0x0F38, 0x0F3A};

// Reads an instruction piece by piece, so that no bytes after its end are accessed.
class InstructionReader {
 public:
  explicit InstructionReader(const u8* begin) : begin_(begin), next_(begin) {}

  template <typename T>
  T Next() {
    T value;
    std::memcpy(&value, next_, sizeof(value));
    next_ += sizeof(value);
    return value;
  }
  std::size_t length() const { return next_ - begin_; }

 private:
  const u8* const begin_;
  const u8* next_;
};

VexPrefix ReadVex(InstructionReader& reader, bool is_short) {
  if (!is_short) return reader.Next<VexPrefix>();
  auto vex = std::bit_cast<VexPrefix>(static_cast<u16>(reader.Next<u8>() << 8));
  vex.opcode_map = 1;
  vex.not_reg = vex.is_64_bit;
  vex.is_64_bit = 0;
  return vex;
}

// Returns the bytes of the opcode as one number, with a legacy prefix in the highest byte. What the
// other prefixes say goes into `out`.
u32 ReadOpcode(InstructionReader& reader, Instruction& out) {
  u32 opcode = reader.Next<u8>();
  if (opcode == kVex || opcode == kShortVex) {
    const VexPrefix vex = ReadVex(reader, opcode == kShortVex);
    if (vex.is_256_bit || vex.opcode_map >= std::size(kOpcodeMaps)) return kVex;
    out.is_64_bit = vex.is_64_bit;
    out.value_register = vex.not_reg ? 0 : 8;
    out.operand_register = ~vex.not_operand & 15;
    return kLegacyPrefixes[vex.legacy_prefix] << 24 | kOpcodeMaps[vex.opcode_map] << 8 |
           reader.Next<u8>();
  }
  u32 prefix = 0;
  if (opcode == 0x66 || opcode == 0xF3) prefix = std::exchange(opcode, reader.Next<u8>());
  if (opcode >> 4 == 4) {
    const auto rex = std::bit_cast<RexPrefix>(static_cast<u8>(opcode));
    out.is_64_bit = rex.is_64_bit;
    out.value_register = rex.reg ? 8 : 0;
    opcode = reader.Next<u8>();
  }
  if (opcode == 0x0F) opcode = opcode << 8 | reader.Next<u8>();
  if (opcode == 0x0F38 || opcode == 0x0F3A) opcode = opcode << 8 | reader.Next<u8>();
  return prefix << 24 | opcode;
}

// Some instructions have a part of their opcode where others name a register.
bool DecodeOperation(u32 opcode, u8 extension, Instruction& out) {
  switch (opcode) {
    case 0x89:  // MOV
      return true;
    case 0x8B:  // MOV
      out.is_load = true;
      return true;
    case 0xC7:  // MOV
      out.is_constant = true;
      return true;
    case 0x0F38F0:  // MOVBE
    case 0x0F38F1:
      out.is_load = opcode == 0x0F38F0;
      out.byte_swap = true;
      return true;
    case 0x81:  // ADD to CMP
    case 0x83:
      out.operation = Instruction::Operation(extension);
      out.is_constant = true;
      return true;
    case 0x85:  // TEST
      out.operation = kTest;
      return true;
    case 0xF7:  // TEST, NOT
      out.operation = extension == 0 ? kTest : kNot;
      out.is_constant = extension == 0;
      return extension == 0 || extension == 2;
    case 0x0FBA:  // BT
      out.operation = kBitTest;
      out.is_constant = true;
      return extension == 4;
    case 0x0F38F2:  // ANDN
      out.operation = kAndNot;
      out.is_load = true;
      return true;
    case 0x66000F6E:  // MOVD
    case 0x66000F7E:
    case 0xF3000F10:  // MOVSS
      out.is_load = opcode != 0x66000F7E;
      out.is_vector = true;
      return !out.is_64_bit;
    case 0x660F3A22:  // PINSRD
    case 0x660F3A16:  // PEXTRD
      out.is_load = opcode == 0x660F3A22;
      out.is_vector = true;
      out.is_constant = true;
      return !out.is_64_bit;
  }
  // ADD to CMP between a register and memory, in either direction.
  out.operation = Instruction::Operation(opcode >> 3);
  out.is_load = opcode & 2;
  return opcode < 0x40 && (opcode & 5) == 1;
}

// The processor's flags.
constexpr u32 kCarry = 1 << 0;
constexpr u32 kParity = 1 << 2;
constexpr u32 kAdjust = 1 << 4;
constexpr u32 kZero = 1 << 6;
constexpr u32 kSign = 1 << 7;
constexpr u32 kOverflow = 1 << 11;

// `carries` has a bit for every digit of the result that carried over or borrowed.
template <typename Word>
u32 Flags(Word result, Word carries) {
  constexpr int kTop = std::numeric_limits<Word>::digits - 1;
  const bool carry = carries >> kTop;
  const bool carry_into_top = carries >> (kTop - 1) & 1;
  return (carry ? kCarry : 0) | (std::popcount(static_cast<u8>(result)) % 2 ? 0 : kParity) |
         (carries & 8 ? kAdjust : 0) | (result == 0 ? kZero : 0) | (result >> kTop ? kSign : 0) |
         (carry != carry_into_top ? kOverflow : 0);
}

template <typename Word>
Word Execute(const Instruction& instruction, Word target, Word source, u32& eflags) {
  const Word carry = eflags & kCarry;
  Word result = 0;
  Word carries = 0;
  switch (instruction.operation) {
    case kMove:
      return instruction.byte_swap ? byte_swap(source) : source;
    case kNot:
      return ~target;
    case kBitTest:
      eflags = (eflags & ~kCarry) | (target >> source % std::numeric_limits<Word>::digits & 1);
      return 0;
    case kAdd:
    case kAddWithCarry:
      result = target + source + (instruction.operation == kAdd ? 0 : carry);
      carries = (target & source) | ((target | source) & ~result);
      break;
    case kSubtract:
    case kCompare:
    case kSubtractWithBorrow:
      result = target - source - (instruction.operation == kSubtractWithBorrow ? carry : 0);
      carries = (~target & source) | ((~target | source) & result);
      break;
    case kOr:
      result = target | source;
      break;
    case kXor:
      result = target ^ source;
      break;
    case kAnd:
    case kTest:
      result = target & source;
      break;
    case kAndNot:
      result = ~target & source;
      break;
  }
  constexpr u32 kAll = kCarry | kParity | kAdjust | kZero | kSign | kOverflow;
  eflags = (eflags & ~kAll) | Flags(result, carries);
  return result;
}

}  // namespace

bool MMIOHandler::DecodedLoadStore::ReadsMemory() const { return operation != kMove || is_load; }

bool MMIOHandler::DecodedLoadStore::HasResult() const {
  return operation != kCompare && operation != kTest && operation != kBitTest;
}

u64 MMIOHandler::DecodedLoadStore::Execute(u64 target, u64 source, u32& eflags) const {
  return is_64_bit ? runtime::Execute<u64>(*this, target, source, eflags)
                   : runtime::Execute<u32>(*this, target, source, eflags);
}

bool MMIOHandler::TryDecodeLoadStore(const u8* instruction, DecodedLoadStore& out) {
  out = {};
  InstructionReader reader(instruction);
  const u32 opcode = ReadOpcode(reader, out);
  const auto mod_rm = reader.Next<ModRm>();
  if (!DecodeOperation(opcode, mod_rm.reg, out)) return false;
  out.value_register += mod_rm.reg;
  const bool has_vex = *instruction == kVex || *instruction == kShortVex;
  if (!has_vex || !out.is_load) out.operand_register = out.value_register;

  const u8 base = mod_rm.rm == 4 ? reader.Next<u8>() & 7 : mod_rm.rm;
  // Guest memory is always reached through a base register.
  const bool has_base = base != 5 || mod_rm.mod != 0;
  if (!has_base) return false;
  if (mod_rm.mod == 1) reader.Next<u8>();
  if (mod_rm.mod == 2) reader.Next<u32>();
  if (out.is_constant) {
    const bool is_short = opcode == 0x83 || opcode == 0x0FBA || out.is_vector;
    out.constant = is_short ? reader.Next<i8>() : reader.Next<i32>();
  }
  out.length = reader.length();
  return true;
}

}  // namespace qel::runtime
