#pragma once

#include <qel/types.h>

#include <array>
#include <cstddef>
#include <span>

#include "codegen/instructions/instruction_id.h"

namespace qel::codegen {

// The operands of assembler syntax, named as the architecture's manuals name their fields.
// clang-format off
enum class Operand : u8 {
  kNoOperand,

  // General-purpose registers. RT is also used for RS. In RA0 register 0 means the value 0.
  RT, RA, RA0, RB,
  // Floating-point registers.
  FRT, FRA, FRB, FRC,
  // Vector registers 0 to 31, and in the VMX128 forms 0 to 127.
  VT, VA, VB, VC, VD128, VA128, VB128, VC128,

  // Condition-register fields. BF0 and BFA0 are left out of the text when they name field 0.
  BF, BF0, BFA, BFA0,
  // Condition-register bits.
  BI, BT, BA, BB,

  // Displacements, written before their base register: 8(r1).
  D, DS,
  // Signed immediates.
  SI, SIMM,
  // Unsigned immediates and the other fields that are plain numbers.
  UI, UIMM, SH, SH6, MB, MB6, ME, SHB, PERM, X, Y, Z, NB, TO, BO, FXM, FLM, U, SPR, SR, STRM, LEV,
  FPB,
  // Numbers that are left out of the text when they are 0.
  TH, L, BH,

  // Branch targets, relative to the branch and absolute.
  LI, BD, LIA, BDA,

  // Fields that have to repeat another one for the row to match: RB the same as RT, and so on.
  // They are no part of the text, and their value is 0.
  RB_RT,
};
// clang-format on

inline constexpr std::size_t kMaxOperands = 5;

// One row of the instruction set. A word is this instruction when (word & mask) == value and the
// fields that have to be equal are.
struct Opcode {
  u32 mask;
  u32 value;
  const char* name;  // With a trailing dot for a record form.
  InstructionId id;
  std::array<Operand, kMaxOperands> operands;
};

// The first row that matches the word, or null.
const Opcode* FindOpcode(u32 word);

// All rows, for checks of the table itself.
std::span<const Opcode> AllOpcodes();

}  // namespace qel::codegen
