#pragma once

#include "codegen/instructions/opcode_table.h"
#include "oracle/guest_state.h"

namespace qel::oracle {

// Executes a vector instruction that only this console has, and that no emulator implements, by a
// plain model in the guest's byte order. Returns false for an instruction without a model.
bool AnswerByModel(const codegen::Opcode& opcode, u32 word, GuestState& state);

}  // namespace qel::oracle
