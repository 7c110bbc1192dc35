#pragma once

#include "dxbc/instruction_reader.h"
#include "dxbc/spirv/registers.h"

namespace qel::graphics::dxbc::spirv {

// Translates an instruction that only computes from registers. False for any other opcode.
bool TranslateArithmetic(InstructionReader& instruction, Registers& registers, Stage stage);

}  // namespace qel::graphics::dxbc::spirv
