#pragma once

#include <qel/types.h>

#include "codegen/instructions/decoded_instruction.h"

// The fields of an instruction's word. Which of them it has depends on its form.
namespace qel::codegen {

inline u32 Rt(const DecodedInstruction& insn) { return insn.word >> 21 & 31; }
inline u32 Ra(const DecodedInstruction& insn) { return insn.word >> 16 & 31; }
inline u32 Rb(const DecodedInstruction& insn) { return insn.word >> 11 & 31; }
inline u32 Immediate(const DecodedInstruction& insn) { return insn.word & 0xFFFF; }
inline u32 SignedImmediate(const DecodedInstruction& insn) {
  return static_cast<u32>(static_cast<i16>(Immediate(insn)));
}

}  // namespace qel::codegen
