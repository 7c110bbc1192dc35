/*
 * Checks two properties of the color format information used when a pixel shader writes EDRAM
 * itself: the bits to keep for a write mask, and the range to which components are clamped.
 */
#include "graphics/pipeline/render_target/psi_color_format.h"

#include <catch2/catch_test_macros.hpp>
#include <cmath>

namespace qel::graphics {
namespace {

using enum xenos::ColorRenderTargetFormat;

// Mask 0b0101 of an 8-bit format writes red and blue and keeps 0xFF00FF00. If a mask selects only
// components that the format lacks, such as 0b1100 for k_16_16, both words are kept entirely, as
// they are for the unknown format 9.
TEST_CASE("components outside the write mask are kept") {
  const struct {
    xenos::ColorRenderTargetFormat format;
    u32 write_mask;
    u32 keep_low;
    u32 keep_high;
  } cases[] = {
      {k_8_8_8_8, 0b1111, 0, 0},
      {k_8_8_8_8_GAMMA, 0b0101, 0xFF00FF00, 0},
      {k_8_8_8_8, 0b0000, ~0u, ~0u},
      {k_2_10_10_10_FLOAT, 0b0011, 0xFFF00000, 0},
      {k_16_16, 0b1110, 0x0000FFFF, 0},
      {k_16_16, 0b1100, ~0u, ~0u},
      {k_16_16_16_16_FLOAT, 0b0110, 0x0000FFFF, 0xFFFF0000},
      {k_32_FLOAT, 0b1110, ~0u, ~0u},
      {k_32_32_FLOAT, 0b0001, 0, ~0u},
      {static_cast<xenos::ColorRenderTargetFormat>(9), 0b1111, ~0u, ~0u},
  };
  for (const auto& [format, write_mask, keep_low, keep_high] : cases) {
    CAPTURE(format, write_mask);
    const PSIColorFormatInfo info = GetPSIColorFormatInfo(format, write_mask);
    CHECK(info.keep_low == keep_low);
    CHECK(info.keep_high == keep_high);
  }
}

TEST_CASE("7e3 colors have a wider range than their alpha, and 32-bit floats have none") {
  const PSIColorFormatInfo info = GetPSIColorFormatInfo(k_2_10_10_10_FLOAT_AS_16_16_16_16, 0b1111);
  // The largest 7e3 value is (1 + 127 / 128) * 16 = 31.875.
  CHECK(info.rgb_high == 31.875f);
  CHECK(info.alpha_high == 1);
  // NaN as a bound stands for no clamping.
  CHECK(std::isnan(GetPSIColorFormatInfo(k_32_FLOAT, 0b1111).rgb_low));
}

}  // namespace
}  // namespace qel::graphics
