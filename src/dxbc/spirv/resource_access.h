#pragma once

#include "dxbc/instruction_reader.h"
#include "dxbc/spirv/registers.h"

namespace qel::graphics::dxbc::spirv {

// Translates a load, store, atomic or sample. False for any other opcode.
//
// Addresses are not checked: the device's robust access makes a read outside a view return 0 and
// drops a write.
bool TranslateResourceAccess(InstructionReader& instruction, Registers& registers, Stage stage);

}  // namespace qel::graphics::dxbc::spirv
