#pragma once

#include <qel/graphics/xenos.h>

#include <expected>
#include <string>
#include <string_view>
#include <vector>

namespace qel::ucode_tool {

// Assembles text in the format of the disassembly (see README.md) into dwords in host byte order.
// An error names the line and says what is wrong with it.
std::expected<std::vector<u32>, std::string> Assemble(std::string_view text,
                                                      graphics::xenos::ShaderType stage);

}  // namespace qel::ucode_tool
