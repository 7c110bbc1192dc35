#pragma once

#include <qel/types.h>

#include <string>

namespace qel::ucode_tool {

// The text of a short vertex shader on which, given any ShaderInputs, the interpreter and
// translated code must agree. README.md lists what it therefore avoids.
std::string GenerateRandomShader(u64 seed);

}  // namespace qel::ucode_tool
