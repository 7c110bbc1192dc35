/*
 * Runs vertex shaders both in the interpreter and as translated code and expects an empty list of
 * differences. Generated shaders give breadth, and a handwritten one aims at the limits of a0. The
 * other two tests make sure that an empty list means something, by producing differences and
 * expecting them to be reported.
 */
#include "ucode/comparison.h"

#include <cmath>
#include <cstring>

#include "graphics/pipeline/shader/dxbc/flags.h"
#include "ucode/assembled.h"
#include "ucode/random_shader.h"

namespace qel::ucode_tool {
namespace {

using Lines = std::vector<std::string>;

TEST_CASE("translated code agrees with the interpreter on generated shaders") {
  Comparison comparison;
  for (u64 seed = 0; seed < 30; ++seed) {
    // Even seeds turn the flag on and odd ones turn it off, so both settings are compared, each
    // with 15 shaders.
    FLAGS_dxbc_switch_storage_() = seed % 2 == 0;
    const std::string text = GenerateRandomShader(seed);
    INFO("seed " << seed << "\n" << text);
    CHECK(comparison.Run(test::Assembled(text), ShaderInputs(seed)) == Lines{});
  }
}

TEST_CASE("both sides clamp a0 at its two limits") {
  // r1 runs from -320 to 316. Both sides read zeros for an index outside the constants.
  ShaderInputs inputs(0);
  const float scale_and_offset[] = {10.1f, -320, 0, 0};
  // A constant is four registers, so this fills c2: x is the scale and y the offset. For r0.x = 63
  // the mad gives 636.3 - 320 = 316.3.
  std::memcpy(&inputs.registers[graphics::reg::kSHADER_CONSTANT_000_X + 4 * 2], scale_and_offset,
              sizeof(scale_and_offset));
  // c[255+a0] is inside the constants for a0 from -255 to 0, and c[0+a0] for a0 from 0 to 255, so
  // the two reads cover the lower and the upper end of the range.
  CHECK(Comparison().Run(test::Assembled(R"(
    exece
      mad r1, r0.x, c2.x, c2.y
      maxa r2, r1, r1
      max o0, c[255+a0], c[255+a0]
      maxasf r2, r1.xx
      max o1, c[0+a0], c[0+a0])"),
                         inputs) == Lines{});
}

TEST_CASE("the comparison notices a call, which only the interpreter runs") {
  const Lines differences = Comparison().Run(
      test::Assembled("call f\n exece\n label f\n exec\n max o3.y, r0.x, r0.x\n ret"),
      ShaderInputs(0));
  // r0.x is 0 for vertex 0, the same as the output that the translated code leaves at 0, so that
  // vertex shows no difference.
  REQUIRE(differences.size() == ShaderInputs::kVertexCount - 1);
  CHECK(differences[0] == "vertex 1 o3.y: interpreted 1 (3F800000), translated 0 (00000000)");
}

TEST_CASE("only the last four interpolators have a tolerance") {
  // For o11 the last bit counts: 1 + 2^-23 is the next float after 1. o12 lets 2^-20 pass, but not
  // 0.001. 1e-7 is near enough to 0 for o14, not for o13. The denormal 2^-128 counts as 0 in o13,
  // but its negative does not, just as -0 differs from 0.
  const struct {
    u32 interpolator;
    float interpreted, translated;
    bool differs;
  } cases[] = {
      {11, 1, 1 + 0x1p-23f, true},  {0, 0.0f, -0.0f, true},      {0, NAN, -NAN, false},
      {12, 1, 1 + 0x1p-20f, false}, {12, 1, 1.001f, true},       {13, 0.0f, -0.0f, true},
      {13, 0, 1e-7f, true},         {14, 0, 1e-7f, false},       {15, 0, NAN, true},
      {15, INFINITY, 1e38f, true},  {15, 1e38f, INFINITY, true}, {13, 0, 0x1p-128f, false},
      {13, 0, -0x1p-128f, true},    {11, 0, 0x1p-128f, true},
  };
  for (const auto& [interpolator, interpreted, translated, differs] : cases) {
    INFO("o" << interpolator << ": " << interpreted << ", " << translated);
    Interpolators left{}, right{};
    left[interpolator][2] = interpreted;
    right[interpolator][2] = translated;
    // The bool becomes 0 or 1, so a differing component must give exactly one line.
    CHECK(FindDifferences({&left, 1}, {&right, 1}).size() == differs);
  }
}

}  // namespace
}  // namespace qel::ucode_tool
