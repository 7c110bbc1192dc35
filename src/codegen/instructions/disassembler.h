#pragma once

#include <qel/types.h>

#include <array>
#include <string>

#include "codegen/instructions/opcode_table.h"

namespace qel::codegen {

// One instruction as its emitter reads it.
struct Instruction {
  const Opcode* opcode = nullptr;  // Null for a word that is no instruction.
  u32 word = 0;
  // One value for each entry of opcode->operands, in that order: register numbers, immediates
  // (signed ones sign-extended), condition-register fields and bits, and branch targets as absolute
  // addresses.
  std::array<u32, kMaxOperands> operands{};
  std::string text;  // "r3,8(r1)"; ".long 0x..." for a word that is no instruction.
};

Instruction DisassembleInstruction(u32 address, u32 word);

}  // namespace qel::codegen
