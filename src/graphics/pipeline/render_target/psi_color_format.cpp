/*
 * Pairs a clamp range chosen by format with a 64-bit mask of the sample bits to preserve, built
 * from the component widths and the write mask.
 */
#include "graphics/pipeline/render_target/psi_color_format.h"

#include <limits>

#include "graphics/pipeline/render_target/edram.h"

namespace qel::graphics {
namespace {

PSIColorFormatInfo GetClampRange(xenos::ColorRenderTargetFormat format) {
  const auto symmetric = [](float limit) -> PSIColorFormatInfo {
    return {-limit, -limit, limit, limit};
  };
  using enum xenos::ColorRenderTargetFormat;
  switch (format) {
    case k_16_16:
    case k_16_16_16_16:
      return symmetric(32);
    case k_16_16_FLOAT:
    case k_16_16_16_16_FLOAT:
      return symmetric(65504);
    case k_32_FLOAT:
    case k_32_32_FLOAT:
      return symmetric(std::numeric_limits<float>::quiet_NaN());
    default:
      return {.rgb_high = edram::Is7e3(format) ? 31.875f : 1, .alpha_high = 1};
  }
}

}  // namespace

PSIColorFormatInfo GetPSIColorFormatInfo(xenos::ColorRenderTargetFormat format, u32 write_mask) {
  u64 kept = 0;
  u64 written = 0;
  u32 shift = 0;
  for (const u32 bits : edram::ComponentBits(format)) {
    // Widths run from bit 0 up. With widths 8, 8, 8, 8 and a mask of 0b0111, `written` is
    // 0x00FFFFFF and `kept` is 0xFF000000.
    if (bits == 0) break;
    (write_mask & 1 ? written : kept) |= ((u64{1} << bits) - 1) << shift;
    write_mask >>= 1;
    shift += bits;
  }
  // A format under 64 bits never reaches the upper word, so without this keeps_everything() would
  // be false although nothing is written.
  if (written == 0) kept = ~u64{0};

  PSIColorFormatInfo info = GetClampRange(format);
  info.keep_low = static_cast<u32>(kept);
  info.keep_high = static_cast<u32>(kept >> 32);
  return info;
}

}  // namespace qel::graphics
