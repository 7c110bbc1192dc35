#pragma once

#include <qel/types.h>

#include <array>
#include <cstddef>
#include <span>

#include "codegen/instruction_id.h"

namespace qel::codegen {

// The operands of assembler syntax, named as the architecture's manuals name the fields.
enum class Operand : u8 {
  kNone,

  // General-purpose registers. RA0 is an address operand, in which register 0 means the value 0.
  RT,  // Also RS.
  RA,
  RA0,
  RB,
  // Floating-point registers.
  FRT,  // Also FRS.
  FRA,
  FRB,
  FRC,
  // Vector registers 0 to 31, and 0 to 127 in the VMX128 forms.
  VT,  // Also VS.
  VA,
  VB,
  VC,
  VD128,
  VA128,
  VB128,
  VC128,

  // Condition-register fields and bits. CR0 may be left out of the text when it names field 0.
  BF,
  BFA,
  CR0,   // The field that a compare writes.
  CRB0,  // The field that a branch tests.
  BI,
  BT,
  BA,
  BB,
  BO,

  // Immediates.
  D,   // Displacement of a load or store, written before its base register: 8(r1).
  DS,  // The same, a multiple of 4.
  SI,
  UI,
  SIMM,
  UIMM,
  SHB,
  SHB128,
  PERM,
  D3D_TYPE,
  D3D_MASK,
  D3D_SHIFT,
  SH,
  MB,
  ME,
  SH6,
  MB6,
  TO,
  L,
  NB,
  FXM,
  FLM,
  U,
  SPR,
  TBR,
  SR,
  TH,
  STRM,
  LEV,

  // Branch targets.
  LI,   // Of b and its kin.
  BD,   // Of conditional branches.
  LIA,  // The same as absolute addresses.
  BDA,
};

inline constexpr std::size_t kMaxOperands = 5;

// One row of the instruction set. A word is this instruction when (word & mask) == value.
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
