#pragma once

#include "codegen/instructions/instruction_id.h"

namespace qel::codegen {

struct BuilderContext;

// Appends the C++ form of the instruction that `builder` holds; `id` is that of its opcode row. An
// instruction without an emitter leaves code that fails only when it runs. Returns whether the
// instruction was written. Any number of threads may call it, each with a context of its own.
bool DispatchInstruction(InstructionId id, BuilderContext& builder);

}  // namespace qel::codegen
