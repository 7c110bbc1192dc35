#pragma once

#include <qel/types.h>

#include "codegen/instructions/instruction_id.h"

namespace qel::codegen {

// Named as the architecture's manuals name them.
enum class InstructionForm : u8 { kUnknown, I, B, D, DS, X, XL, XFX, XO, M };

enum class InstructionCategory : u8 {
  kInteger,
  kBranch,
  kLoadStore,
  kRegisterMove,
  kSynchronisation,
  kTrap,
  kFloat,
  kVector,
};

struct OpcodeInfo {
  InstructionForm form = InstructionForm::kUnknown;
  InstructionCategory category = InstructionCategory::kInteger;
};

// The analysis's id of an instruction word, or kNone for an unknown one. Registers and immediates
// are ignored: `blr` is kBclr and `li` is kAddi.
InstructionId DecodeInstructionId(u32 word);

OpcodeInfo GetOpcodeInfo(InstructionId id);

}  // namespace qel::codegen
