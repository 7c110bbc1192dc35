#pragma once

#include <span>
#include <string>
#include <string_view>

#include "codegen/instructions/opcode_table.h"
#include "oracle/guest_state.h"

namespace qel::oracle {

// What an instruction has changed: " r3=0000000000000001 cr=80000000".
std::string DescribeChanges(const GuestState& before, const GuestState& after);
// Brings such changes into a state. Throws for a text that is none.
void ApplyChanges(std::string_view changes, GuestState& state);

// The registers in which generated code differs from a guest processor where it should not, in the
// form "r3=... instead of ...". Empty when it does what it should.
std::string FindDifferences(const codegen::Opcode& opcode, const GuestState& expected,
                            const GuestState& actual);

}  // namespace qel::oracle
