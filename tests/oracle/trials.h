#pragma once

#include <array>
#include <string_view>

#include "codegen/instructions/opcode_table.h"
#include "oracle/guest_state.h"

// The instructions and inputs of the oracle's trials. The same index and seed always produce the
// same trial.
namespace qel::oracle {

// The name without the dot of a record form.
std::string_view BaseName(const codegen::Opcode& opcode);

// Why an instruction is left out, or an empty text.
std::string_view ReasonToSkip(const codegen::Opcode& opcode);

// How many words an instruction is tried as, for the golden results.
int WordCount(const codegen::Opcode& opcode);

// The instruction is last, after those that prepare its operands. Unused words are nops.
using Words = std::array<u32, 2>;
inline constexpr u32 kNop = 0x60000000;

Words MakeWords(const codegen::Opcode& opcode, int index, u64 seed);

GuestState MakeState(const codegen::Opcode& opcode, const Words& words, int index, u64 seed);

}  // namespace qel::oracle
