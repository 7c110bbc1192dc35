#pragma once

#include <qel/types.h>

#include <optional>
#include <string_view>
#include <vector>

#include "codegen/instructions/instruction_decoder.h"
#include "codegen/instructions/instruction_id.h"

namespace qel::codegen {

// One word of guest code as the analysis sees it.
struct DecodedInstruction {
  u32 address = 0;
  u32 word = 0;  // As a number: its most significant byte comes first in guest memory.
  // The decoder's id, or that of the common simplified form: kNop, kLi, kLis, kMr, kMflr, kMtlr,
  // kMfctr, kMtctr.
  InstructionId id = InstructionId::kNone;
  // That of the encoding, also when the id is a simplified one.
  InstructionForm form = InstructionForm::kUnknown;
  std::optional<u32> branch_target;  // The target of a direct branch.

  // The disassembly, or "unknown" for a word that is no instruction.
  std::string_view mnemonic() const;

  bool isBranch() const { return id >= InstructionId::kB && id <= InstructionId::kBcctrl; }
  // A branch that sets the link register: a call.
  bool InBranchIdSet() const;
  // The plain return, `blr`.
  bool isReturn() const;
  // Every B-form branch counts as conditional, also one that is encoded to be always taken.
  bool isConditionalBranch() const;
  // A branch that is always taken and sets no link register.
  bool isUnconditionalJump() const;
  // Whether execution never passes this word, so that data may follow: `trap`, zeros or ones.
  bool endsCode() const;
  // Whether a function that ends here goes on into the next one. A call at the very end does not
  // return.
  bool runsOn() const;
  // Whether the instruction sets the general-purpose register. A call may set all that a function
  // need not preserve.
  bool sets(u32 number) const;
};

DecodedInstruction DecodeInstruction(u32 address, u32 word);

// Which general-purpose registers an instruction uses, and what else it does.
struct InstructionSummary {
  std::vector<u8> reads;
  std::vector<u8> writes;
  bool is_load = false;
  bool is_store = false;
  bool reads_lr = false;
  bool writes_lr = false;
  bool reads_ctr = false;
  bool writes_ctr = false;
  bool writes_cr = false;
  bool is_branch = false;
  bool is_call = false;
  bool is_return = false;
};

InstructionSummary SummarizeInstruction(const DecodedInstruction& insn);

}  // namespace qel::codegen
