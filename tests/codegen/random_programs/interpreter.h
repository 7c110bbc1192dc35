#pragma once

#include <qel/ppc.h>

#include "random_program.h"

namespace qel::codegen {

// Executes the program's words one after the other, until its first function returns.
void Interpret(const RandomProgram& program, PPCContext& context, u8* memory);

}  // namespace qel::codegen
