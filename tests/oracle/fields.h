#pragma once

#include <array>

#include "codegen/instructions/opcode_table.h"

namespace qel::oracle {

// Where an instruction word holds a register or a number: bits from the least significant one of
// the value. Written down again rather than taken from the disassembler, which is judged as well.
struct Field {
  struct Piece {
    u8 low;
    u8 count;
  };
  std::array<Piece, 3> pieces;

  constexpr u32 Read(u32 word) const {
    u32 value = 0;
    int width = 0;
    for (const Piece& piece : pieces) {
      value |= (word >> piece.low & ((1u << piece.count) - 1)) << width;
      width += piece.count;
    }
    return value;
  }

  constexpr u32 Write(u32 value) const {
    u32 word = 0;
    for (const Piece& piece : pieces) {
      word |= (value & ((1u << piece.count) - 1)) << piece.low;
      value >>= piece.count;
    }
    return word;
  }
};

constexpr Field FieldOf(codegen::Operand operand) {
  using enum codegen::Operand;
  switch (operand) {
    case RT:
    case FRT:
    case VT:
      return {{{{21, 5}}}};
    case RA:
    case RA0:
    case FRA:
    case VA:
    case UIMM:
    case SIMM:
      return {{{{16, 5}}}};
    case RB:
    case FRB:
    case VB:
      return {{{{11, 5}}}};
    case FRC:
    case VC:
      return {{{{6, 5}}}};
    case VD128:
      return {{{{21, 5}, {2, 2}}}};
    case VA128:
      return {{{{16, 5}, {5, 1}, {10, 1}}}};
    case VB128:
      return {{{{11, 5}, {0, 2}}}};
    case VC128:
      return {{{{6, 3}}}};
    case SHB:
      return {{{{6, 4}}}};
    case PERM:
      return {{{{16, 5}, {6, 3}}}};
    case X:
      return {{{{18, 3}}}};
    case Y:
      return {{{{16, 2}}}};
    case Z:
      return {{{{6, 2}}}};
    default:
      return {};
  }
}

// The kinds of register that an operand may name.
enum class RegisterKind { kNone, kGeneral, kFloat, kVector };

constexpr RegisterKind RegisterKindOf(codegen::Operand operand) {
  using enum codegen::Operand;
  switch (operand) {
    case RT:
    case RA:
    case RA0:
    case RB:
      return RegisterKind::kGeneral;
    case FRT:
    case FRA:
    case FRB:
    case FRC:
      return RegisterKind::kFloat;
    case VT:
    case VA:
    case VB:
    case VC:
    case VD128:
    case VA128:
    case VB128:
    case VC128:
      return RegisterKind::kVector;
    default:
      return RegisterKind::kNone;
  }
}

}  // namespace qel::oracle
