/*
 * Checks the conversions between render target number formats and ordinary floats in both
 * directions, at segment borders, ties, denormals, out-of-range values and NaN, and the names of
 * unknown formats.
 */
#include <qel/graphics/float_formats.h>

#include <catch2/catch_test_macros.hpp>
#include <cmath>
#include <string_view>

namespace {

using namespace qel::graphics::xenos;

TEST_CASE("gamma codes follow four straight segments") {
  for (u32 code = 0; code < 256; ++code) {
    CAPTURE(code);
    const u32 slope = code < 64 ? 1 : code < 96 ? 2 : code < 192 ? 4 : 8;
    // The offsets make the segments meet: at code 96, slopes 2 and 4 both give 128. The correction
    // below stretches the top to full scale: code 255 gives 1016, plus 7, which is 1023.
    const u32 line = code * slope - (slope == 1 ? 0 : 16 * slope * slope);
    const float linear = PWLGammaToLinear(static_cast<float>(code) / 255);
    CHECK(std::lround(linear * 1023) == line + line * slope / 1024);
    // The way back truncates, so it needs a value just above the step.
    CHECK(std::lround(LinearToPWLGamma(linear + 0x1p-16f) * 255) == code);
  }
  CHECK(PWLGammaToLinear(NAN) == 0);
  CHECK(LinearToPWLGamma(-1) == 0);
  CHECK(LinearToPWLGamma(2) == 1);
}

TEST_CASE("the small floats convert exactly, denormals included") {
  CHECK(Float7e3To32(0x3FF) == 31.875f);
  // Bits above the tenth are ignored, so this is code 1, the smallest denormal: 1/128 * 1/4.
  CHECK(Float7e3To32(0x401) == 1.0f / 512);
  CHECK(Float20e4To32(0xF00000) == 1);
  CHECK(Float20e4To32(0x80000) == 0x1p-15f);
  // The odd step samples the 24-bit codes with varying low bits.
  for (u32 code = 0; code < 1 << 24; code += 4099) {
    if (Float32To20e4(Float20e4To32(code), true) != code) FAIL(code);
  }
}

// Near 1 a step is 2^-20. Half a step and one and a half steps are ties, which round to the even
// code: 0 and 2. The format ends just below 2.
TEST_CASE("a float is truncated or rounded to 20e4, and clamped") {
  const struct {
    float value;
    u32 truncated, rounded;
  } cases[] = {{1 + 0x1p-21f, 0xF00000, 0xF00000},
               {1 + 0x3p-21f, 0xF00001, 0xF00002},
               {2, 0xFFFFFF, 0xFFFFFF},
               {-1, 0, 0},
               {NAN, 0, 0},
               {0x1p-100f, 0, 0}};
  for (const auto& [value, truncated, rounded] : cases) {
    CAPTURE(value);
    CHECK(Float32To20e4(value, false) == truncated);
    CHECK(Float32To20e4(value, true) == rounded);
  }
}

TEST_CASE("a value that is no render target format has a name all the same") {
  // Comparing as string_view compares the text and not the pointers.
  CHECK(GetColorRenderTargetFormatName(ColorRenderTargetFormat{9}) == std::string_view("kUnknown"));
  CHECK(GetDepthRenderTargetFormatName(DepthRenderTargetFormat{2}) == std::string_view("kUnknown"));
}

}  // namespace
