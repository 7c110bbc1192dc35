#pragma once

#include "graphics/pipeline/shader/dxbc/translation_context.h"

// The pixel shader interlock path. The host has no render targets; each pixel shader does the
// output merger's work itself, in the EDRAM buffer, through a rasterizer-ordered view (ROV).
//
// The depth and stencil test runs before the guest code when it can. If the pixel may still be
// dropped afterwards, the new words wait in `depth_temp`, one component per sample, until the end.
// A late test finds the shader's depth in x of `depth_temp`, or the depth slopes in x and y.
namespace qel::graphics::dxbc {

// Bits of RovParams::state. Each is the first of four, for the samples or the color targets.
inline constexpr u32 kRovCovered = 1 << 0;
inline constexpr u32 kRovDepthDeferred = 1 << 4;
inline constexpr u32 kRovColorWritten = 1 << 8;

inline constexpr u32 kRovAnyCovered = 0b1111 * kRovCovered;
inline constexpr u32 kRovAnyWorkLeft = 0b1111 * (kRovCovered | kRovDepthDeferred);

inline constexpr u32 kMaxSamples = 4;

// The components of `rov_params_temp`. Addresses are in dwords and refer to sample 0.
struct RovParams {
  explicit RovParams(const TranslationContext& c)
      : state(c.rov_params_temp.x()),
        depth_address(c.rov_params_temp.y()),
        color_offset_32bpp(c.rov_params_temp.z()),
        color_offset_64bpp(c.rov_params_temp.w()) {}

  TempComponent state;
  TempComponent depth_address;
  // Relative to the base of a color target; only set when the shader writes a color.
  TempComponent color_offset_32bpp;
  TempComponent color_offset_64bpp;
};

// Sizes in dwords, at the draw resolution scale.
struct EdramGeometry {
  explicit EdramGeometry(const TranslatorOptions& options)
      : tile_width(xenos::kEdramTileWidthSamples * options.draw_resolution_scale_x),
        tile_height(xenos::kEdramTileHeightSamples * options.draw_resolution_scale_y) {}

  u32 tile_size() const { return tile_width * tile_height; }
  u32 total_size() const { return tile_size() * xenos::kEdramTileCount; }
  // From sample 0 of a pixel: sample 1 is in the next row, sample 2 in the next column.
  u32 DepthSampleOffset(u32 sample) const { return (sample & 1) * tile_width + (sample >> 1); }

  u32 tile_width;
  u32 tile_height;
};

// Side effects of the guest code, or its depth, need the test to come after it.
inline bool IsRovDepthStencilEarly(const TranslationContext& c) {
  return !c.is_depth_only && !c.shader.writes_depth() && !c.exports_memory();
}

// rov_addresses.cpp
void EmitRovEdramAddresses(TranslationContext& c);
void EmitEdramLoad(TranslationContext& c, TempComponent target, TempComponent address);
void EmitEdramStore(TranslationContext& c, TempComponent address, TempComponent value);

// rov_depth_stencil.cpp
// Ends the shader for a pixel that needs nothing more. It is also discarded, because a host
// occlusion query counts every pixel that merely returns.
void EmitRovDropPixelIfZero(TranslationContext& c, TempComponent value);
void EmitRovDepthStencilTest(TranslationContext& c);
void EmitRovDeferredDepthWrites(TranslationContext& c);

// rov_color.cpp
void EmitRovColorOutputs(TranslationContext& c);

// rov_color_formats.cpp: between a color and the words of a sample, in x and y of `packed`, by the
// run-time format of the target. Packing expects a clamped color and destroys it.
void EmitRovUnpackColor(TranslationContext& c, u32 target, Temp packed, Temp color);
void EmitRovPackColor(TranslationContext& c, u32 target, Temp color, Temp packed);

}  // namespace qel::graphics::dxbc
