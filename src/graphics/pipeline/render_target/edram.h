#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <array>
#include <bit>

// The geometry of the EDRAM, the 10 MiB that the guest GPU renders into. It is a ring of 2048
// tiles, each of 80 x 16 32-bit samples or 40 x 16 64-bit ones. A render target is only a window
// into that ring, a base tile and a pitch, so any two of them may share bytes. Two samples of a
// pixel are stacked vertically, and four form a 2 x 2 block.
//
// Everything here is in guest units. The draw resolution scale applies only to host resources.
namespace qel::graphics {

namespace edram {

constexpr u32 kTileWords = xenos::kEdramTileWidthSamples * xenos::kEdramTileHeightSamples;

constexpr u32 SampleCount(xenos::MsaaSamples msaa) { return 1u << static_cast<u32>(msaa); }

constexpr u32 TileWidthPixels(xenos::MsaaSamples msaa, bool is_64bpp = false) {
  return xenos::kEdramTileWidthSamples >> (xenos::SampleColumnsLog2(msaa) + is_64bpp);
}
constexpr u32 TileHeightPixels(xenos::MsaaSamples msaa) {
  return xenos::kEdramTileHeightSamples >> xenos::SampleRowsLog2(msaa);
}

// How far `to` is ahead of `from` in the ring.
constexpr u32 TileDistance(u32 from, u32 to) { return (to - from) % xenos::kEdramTileCount; }

// The width of each component of a color sample, from its lowest bit up; 0 for a missing one.
constexpr std::array<u32, 4> ComponentBits(xenos::ColorRenderTargetFormat format) {
  using enum xenos::ColorRenderTargetFormat;
  switch (format) {
    case k_8_8_8_8:
    case k_8_8_8_8_GAMMA:
      return {8, 8, 8, 8};
    case k_2_10_10_10:
    case k_2_10_10_10_AS_10_10_10_10:
    case k_2_10_10_10_FLOAT:
    case k_2_10_10_10_FLOAT_AS_16_16_16_16:
      return {10, 10, 10, 2};
    case k_16_16:
    case k_16_16_FLOAT:
      return {16, 16};
    case k_16_16_16_16:
    case k_16_16_16_16_FLOAT:
      return {16, 16, 16, 16};
    case k_32_FLOAT:
      return {32};
    case k_32_32_FLOAT:
      return {32, 32};
  }
  return {};
}

// Whether red, green and blue are unsigned floats with 7 mantissa and 3 exponent bits.
constexpr bool Is7e3(xenos::ColorRenderTargetFormat format) {
  using enum xenos::ColorRenderTargetFormat;
  return format == k_2_10_10_10_FLOAT || format == k_2_10_10_10_FLOAT_AS_16_16_16_16;
}

}  // namespace edram

// Identifies a surface placed in the EDRAM. Surfaces with equal keys are the same host render
// target. All zeros means no surface.
struct EdramSurfaceKey {
  u32 base_tile : 11 = 0;
  u32 pitch_tiles : 8 = 0;  // at 32 bpp
  xenos::MsaaSamples msaa : 2 = xenos::MsaaSamples::k1X;
  u32 is_depth : 1 = 0;
  // The depth format, or the color format with those that share a host format folded into one.
  u32 resource_format : 4 = 0;
  u32 padding : 6 = 0;

  u32 bits() const { return std::bit_cast<u32>(*this); }
  bool empty() const { return bits() == 0; }
  bool operator==(const EdramSurfaceKey& other) const { return bits() == other.bits(); }

  xenos::ColorRenderTargetFormat color_format() const {
    return static_cast<xenos::ColorRenderTargetFormat>(resource_format);
  }
  xenos::DepthRenderTargetFormat depth_format() const {
    return static_cast<xenos::DepthRenderTargetFormat>(resource_format);
  }
  const char* format_name() const;
  bool is_64bpp() const {
    return !is_depth && xenos::IsColorRenderTargetFormat64bpp(color_format());
  }

  // The tiles from one row of tiles to the next: twice the pitch at 64 bpp.
  u32 row_tiles() const { return pitch_tiles << is_64bpp(); }
  u32 width_pixels() const { return pitch_tiles * edram::TileWidthPixels(msaa); }
};
static_assert(sizeof(EdramSurfaceKey) == sizeof(u32));

// The name of a depth or a color render target format, for messages.
const char* GetRenderTargetFormatName(bool is_depth, u32 format);

}  // namespace qel::graphics
