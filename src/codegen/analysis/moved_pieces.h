#pragma once

namespace qel::codegen {

struct CodegenContext;

// The compiler moves rarely executed pieces of a function away from it, and the exception directory
// lists many of them like functions. Marks the pieces among what functions jump to or run on into,
// so that they share the registers of whoever does. All functions must be discovered.
void shareRegistersWithPieces(CodegenContext& context);

}  // namespace qel::codegen
