#pragma once

#include <qel/types.h>

#include <unordered_set>

namespace qel::codegen {

struct CodegenContext;

// Gives the C-runtime routines that the configuration replaces the names of their replacements, and
// takes back configured names that would keep the generated code from compiling. Returns the
// addresses of the replaced ones.
std::unordered_set<u32> SettleFunctionNames(CodegenContext& context);

}  // namespace qel::codegen
