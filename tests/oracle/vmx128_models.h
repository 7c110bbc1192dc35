#pragma once

#include "codegen/opcode_table.h"
#include "oracle/guest_state.h"

namespace qel::oracle {

// Executes a vector instruction that only this console has, told plainly in the guest's byte order,
// since no emulator can be asked about it. Returns false for an instruction that has no model.
bool AnswerByModel(const codegen::Opcode& opcode, u32 word, GuestState& state);

}  // namespace qel::oracle
