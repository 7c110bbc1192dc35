/*
 * Compiles small scenes from text and compares the outcome: a correct scene with the listing of
 * its packets, and faulty ones with the error they throw. The listing decodes the compiled steps
 * again, so the first test exercises both directions.
 */
#include <catch2/catch_test_macros.hpp>
#include <catch2/matchers/catch_matchers_string.hpp>

#include "gpureplay/listing.h"

namespace qel::gpureplay {
namespace {

TEST_CASE("a scene's packets are listed with their register writes") {
  // Setting one field keeps the others: 4X is 2 at bit 16, so 0x00000040 becomes 0x00020040. Two
  // values after a register name go to consecutive registers in one packet. The last header
  // announces two payload words but one follows, hence truncated.
  const auto steps = SceneCompiler().CompileText(R"(
    set RB_SURFACE_INFO surface_pitch=64
    set RB_SURFACE_INFO msaa_samples=4X  # keeps the pitch
    set RB_ALPHA_REF 2 0x3F000000
    packet SetBinMaskLo 3 predicated=1
    draw TriangleList 3
    words 0 0xC0011000 0)");
  CHECK(ListPackets(steps) == R"(00002000 PM4_TYPE0
    RB_SURFACE_INFO = 00000040
00002000 PM4_TYPE0
    RB_SURFACE_INFO = 00020040
0001210E PM4_TYPE0
    RB_ALPHA_REF = 2
    PA_CL_VPORT_XSCALE = 0.5
C0006001 PM4_SET_BIN_MASK_LO (predicated)
    bin mask = 00000003
C0003600 PM4_DRAW_INDX_2
    00030084
00000000 (empty)
C0011000 (truncated)
)");
}

TEST_CASE("a mistake in a scene is reported with its line") {
  const std::pair<const char*, const char*> cases[] = {
      {"\npaint", "scene:2: unknown command 'paint'"},
      {"set RB_SURFACE 1", "'RB_SURFACE' is neither a 32-bit number nor a known name"},
      {"set RB_SURFACE_INFO pitch=1", "there is no field 'pitch' here"},
      {"set RB_SURFACE_INFO msaa_samples=4", "4 does not fit the 2 bits of msaa_samples"},
      {"draw TriangleList 3 4", "unexpected '4'"},
      {"draw TriangleList", "expected a vertex count"},
      {"texture tf32 0 8x8", "expected tf0 to tf31, not 'tf32'"},
      {"memory 0x1FFFFFFE 1", "past the 512 MiB"},
      {"pixel_shader\n  paint", "in this shader"},
      {"include missing.scene", "missing.scene: cannot read this scene"},
  };
  for (const auto& [text, message] : cases) {
    CHECK_THROWS_WITH(SceneCompiler().CompileText(text),
                      Catch::Matchers::ContainsSubstring(message));
  }
}

}  // namespace
}  // namespace qel::gpureplay
