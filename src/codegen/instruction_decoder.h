#pragma once

#include <qel/types.h>

#include <string_view>

#include "codegen/instruction_id.h"

namespace qel::codegen {

enum class InstructionForm : u8 { kNone, kI, kB, kD, kDs, kX, kXl, kXfx, kXo, kM };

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
  InstructionId id;
  InstructionForm form;
  InstructionCategory category;
  std::string_view mnemonic;
};

// The id of an instruction word, kNone for a word that the analysis does not know. It reads only
// what chooses the instruction, never registers or immediates: `blr` is kBclr and `li` is kAddi.
InstructionId DecodeInstructionId(u32 word);

// Of ids that the analysis does not know: {kNone, kNone, kInteger, "unknown"}.
const OpcodeInfo& GetOpcodeInfo(InstructionId id);

}  // namespace qel::codegen
