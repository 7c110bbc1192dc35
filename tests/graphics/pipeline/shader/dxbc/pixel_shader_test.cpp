// The prologue and epilogue of pixel shaders, with host render targets.

#include <qel/graphics/float_formats.h>

#include <cmath>

#include "graphics/flags.h"
#include "graphics/pipeline/shader/dxbc/draw_fixture.h"

namespace qel::graphics {
namespace {

using test::DrawFixture;
using test::Float4;

constexpr std::string_view kConstantColor = "exece\n max oC0, c0, c0";

// Clears the three-bit field before setting it, since a test changes the function between draws of
// one fixture. A function above 7 would spill into the neighboring flags.
void SetAlphaFunction(SystemConstants& system, u32 function) {
  system.flags &= ~(7u << kSystemFlagAlphaFunctionShift);
  system.flags |= function << kSystemFlagAlphaFunctionShift;
}

bool IsDrawn(const Float4& color) { return color[0] != DrawFixture::kBackground; }

TEST_CASE("The generated parameter has the guest position, the face and the line flag") {
  DrawFixture draw("exece\n max oC0, r1, r1",
                   {.scale = 2, .width = 4, .height = 4, .modification = {1, 0, 1, 1}});
  draw.Draw();
  // Host pixel (3, 2) of a target 4 wide, which at scale 2 is guest position (1.5, 1).
  CHECK(draw.colors[4 * 2 + 3] == Float4{1.5f, 1, 0, 0});

  draw.is_back_face = true;
  draw.Draw();
  CHECK(draw.colors[4 * 2 + 3][0] == -1.5f);

  // Flips both flags while the back face stays set: x is positive again, because its sign shows
  // the face of polygons only.
  draw.system.flags ^= SystemFlagPrimitivePolygonal | SystemFlagPrimitiveLine;
  draw.Draw();
  CHECK(draw.colors[4 * 2 + 3][0] == 1.5f);
  // Minus zero equals zero, so only the sign bit can show the line flag.
  CHECK(std::signbit(draw.colors[4 * 2 + 3][2]));
}

TEST_CASE("Indexed registers receive the interpolators and the generated parameter") {
  DrawFixture draw("exece\n max oC0.xy, r[0+aL], r[0+aL]\n max oC0.zw, r[2+aL].xxxy, r[2+aL].xxxy",
                   {.modification = {.interpolator_mask = 1,
                                     .param_gen_enable = 1,
                                     .param_gen_interpolator = 2,
                                     .dynamic_register_count = 3}});
  draw.Draw();
  CHECK(draw.colors[1] == Float4{0.75f, 0.25f, 1, 0});
}

TEST_CASE("A kill compares all four components") {
  DrawFixture draw("exece\n kill_gt r1.x, r0, c0\n max oC0, r0, r0");
  // Only y can exceed its limit: 0.25 in pixel 1 does not, 0.75 in pixel 2 does. The instruction's
  // write mask of x must not narrow the comparison.
  draw.constants[0] = {9, 0.5f, 9, 9};
  draw.Draw();
  CHECK(draw.colors[1] == Float4{0.75f, 0.25f, 0, 1});
  CHECK(!IsDrawn(draw.colors[2]));
}

TEST_CASE("The alpha test passes what its function says") {
  for (const bool fuzzy : {false, true}) {
    // The flag is reset before the first draw, so the fuzzy results depend on its value while the
    // fixture is constructed.
    FLAGS_use_fuzzy_alpha_epsilon_storage_() = fuzzy;
    DrawFixture draw(kConstantColor);
    FLAGS_use_fuzzy_alpha_epsilon_storage_() = false;
    draw.system.alpha_test_reference = 0.5f;

    // Bit f is set when function f passes.
    const std::pair<float, u32> cases[] = {{0.25f, 0b10101010},
                                           {0.75f, 0b11110000},
                                           {0.5f, fuzzy ? 0b11011110 : 0b11001100},
                                           {0.5005f, fuzzy ? 0b11011110 : 0b11110000},
                                           {NAN, 0b10100000}};
    for (const auto [alpha, expected] : cases) {
      u32 passed = 0;
      for (u32 function = 0; function < 8; ++function) {
        draw.constants[0] = {0, 0, 0, alpha};
        SetAlphaFunction(draw.system, function);
        draw.Draw();
        passed |= IsDrawn(draw.colors[0]) << function;
      }
      CAPTURE(fuzzy, alpha);
      CHECK(passed == expected);
    }
  }
}

TEST_CASE("Alpha to mask dithers by the pixel's place in its quad") {
  DrawFixture draw(kConstantColor);
  draw.constants[0] = {0, 0, 0, 0.3f};
  draw.system.alpha_to_mask = 0x100 | 3 << 4 | 2 << 2;  // thresholds 0.25 at (1, 0), 0.5 at (0, 1)
  draw.Draw();
  for (u32 pixel = 0; pixel < 4; ++pixel) CHECK(IsDrawn(draw.colors[pixel]) == (pixel == 1));
}

TEST_CASE("Colors and alpha get their exponent bias, then gamma or the guest's range") {
  DrawFixture draw(kConstantColor, {.shader_gamma = true});
  draw.constants[0] = {0, 0.125f, 2, 0.125f};
  // The biases are factors, not exponents: 0.125 * 2 is 0.25, and for alpha 0.125 * 16 is 2.
  draw.system.color_exp_bias[0] = 2;
  draw.system.alpha_exp_bias[0] = 16;
  draw.Draw();
  CHECK(draw.colors[0] == Float4{0, 0.25f, 4, 2});

  draw.system.flags |= SystemFlagConvertColor0ToGamma | SystemFlagClampColor0;
  draw.system.edram_rt_clamp[0] = {0, 0, 1, 1};
  draw.Draw();
  // Green 0.25 encodes to about 127 / 255. Blue 4 and alpha 2 lie above the range and end at 1, so
  // the clamp must follow the bias.
  CHECK(std::lround(draw.colors[0][1] * 255) == 127);
  CHECK(std::lround(draw.colors[0][2] * 255) == 255);
  CHECK(draw.colors[0][3] == 1);
}

TEST_CASE("Depth reaches the output, halved and converted for float24") {
  using enum DepthStencilMode;
  for (const DepthStencilMode mode : {kNoModifiers, kFloat24Truncating, kFloat24Rounding}) {
    const DrawFixture::Options options = {.modification = {.depth_stencil_mode = mode}};
    DrawFixture written("exece\n max oDepth.x, c0, c0", options);
    DrawFixture interpolated("exece", options);
    // 0x1.00000Ep-1 has more mantissa bits than the format's 20: truncated it is 0.5, rounded
    // 0x1.00001p-1. 0x1p-36 is below the smallest step, 2^-34.
    for (const float depth : {1.0f, 0x1.00000Ep-1f, 0x1.234568p-20f, 0x1p-36f}) {
      CAPTURE(mode, depth);
      const float converted =
          xenos::Float20e4To32(xenos::Float32To20e4(depth, mode == kFloat24Rounding));
      const float expected = (mode == kNoModifiers ? depth : converted) / 2;

      written.system.flags |= SystemFlagDepthFloat24;
      written.constants[0][0] = depth;
      written.Draw();
      CHECK(written.depths[0] == expected);

      // The interpolated depth is given already halved, so the same result is expected without the
      // flag that the written one needs.
      interpolated.vertex_depths.fill(depth / 2);
      interpolated.Draw();
      CHECK(interpolated.depths[0] == expected);
    }
  }

  DrawFixture unorm("exece\n max oDepth.x, c0, c0");
  unorm.constants[0][0] = 0.75f;
  unorm.Draw();
  CHECK(unorm.depths[0] == 0.75f);
}

}  // namespace
}  // namespace qel::graphics
