#pragma once

#include <vector>

#include "dxbc/spirv_translator.h"
#include "dxbc/test_shader.h"

namespace qel::test {

struct SampleShader {
  TestShader shader;
  graphics::dxbc::SpirvOptions options;
};

// One shader for each translated stage. Together they use every kind of operand, declaration,
// resource access and flow statement. They compute nothing meaningful.
std::vector<SampleShader> SampleShaders();

}  // namespace qel::test
