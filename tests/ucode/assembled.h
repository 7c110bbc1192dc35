/*
 * Turns shader assembly text into microcode, and microcode into an analyzed shader that tests can
 * inspect. The overload of Analyzed that takes text passes it through Assembled and gives the
 * words to the other overload.
 */
#pragma once

#include <catch2/catch_test_macros.hpp>
#include <memory>

#include "graphics/pipeline/shader/shader.h"
#include "ucode/assembler.h"

namespace qel::test {

inline std::vector<u32> Assembled(std::string_view text, graphics::xenos::ShaderType stage =
                                                             graphics::xenos::ShaderType::kVertex) {
  auto microcode = ucode_tool::Assemble(text, stage);
  // FAIL throws out of the test case, so the dereference below is reached only with a value. The
  // source is printed too, because errors refer to it by line number.
  if (!microcode) FAIL(microcode.error() << "\nin\n" << text);
  return std::move(*microcode);
}

template <typename ShaderClass = graphics::Shader>
std::unique_ptr<ShaderClass> Analyzed(
    const std::vector<u32>& microcode,
    graphics::xenos::ShaderType stage = graphics::xenos::ShaderType::kVertex) {
  auto shader = std::make_unique<ShaderClass>(stage, 0, microcode.data(), microcode.size(), false);
  string::StringBuffer text;
  shader->AnalyzeUcode(text);
  return shader;
}

template <typename ShaderClass = graphics::Shader>
std::unique_ptr<ShaderClass> Analyzed(
    std::string_view text,
    graphics::xenos::ShaderType stage = graphics::xenos::ShaderType::kVertex) {
  return Analyzed<ShaderClass>(Assembled(text, stage), stage);
}

}  // namespace qel::test
