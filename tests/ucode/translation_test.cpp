/*
 * Translates a small pixel shader into a DXBC container, looks for the expected lines in its
 * description, and then damages the container to see it refused.
 */
#include "ucode/translation.h"

#include <catch2/matchers/catch_matchers_string.hpp>

#include "ucode/assembled.h"

namespace qel::ucode_tool {
namespace {

using graphics::DxbcShader;
using graphics::xenos::ShaderType;

TEST_CASE("a container is described only while its checksum is right") {
  // The shader has one source for each binding expected below: tf3 for the texture, c9 for the
  // constant buffer and oC1 for SV_Target 1.
  const auto shader = test::Analyzed<DxbcShader>(
      "exece\n tfetch2D r1, r0.xy, tf3\n max oC1, r1, c9", ShaderType::kPixel);
  std::vector<u8> container = Translate(*shader).translated_binary();
  const std::string text = DescribeContainer(container);
  for (const char* line :
       {"  SHEX: ", "  SV_Target 1: register 1.xyzw\n", "  pl_texture3_2d_s: t2, space 0\n",
        "  pl_float_cbuffer: b1, space 0\n"}) {
    CHECK_THAT(text, Catch::Matchers::ContainsSubstring(line));
  }

  // A single flipped bit in the very last byte must be noticed, so the checksum has to reach to
  // the end.
  container.back() ^= 1;
  CHECK_THROWS(DescribeContainer(container));
}

}  // namespace
}  // namespace qel::ucode_tool
