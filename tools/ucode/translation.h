#pragma once

#include <span>
#include <string>

#include "graphics/pipeline/shader/dxbc/dxbc_shader.h"

namespace qel::ucode_tool {

// Analyzes the shader and translates it with the default modification, for bindful resources and
// host render targets. Throws std::runtime_error with the translator's message when that fails.
const graphics::Shader::Translation& Translate(graphics::DxbcShader& shader);

// Lists a container's chunks, signatures and resource bindings. Throws std::runtime_error when the
// container is malformed or its checksum is wrong.
std::string DescribeContainer(std::span<const u8> container);

}  // namespace qel::ucode_tool
