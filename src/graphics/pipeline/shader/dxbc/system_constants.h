#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <array>
#include <cstddef>

// Per-draw state that translated shaders read from `pl_system_cbuffer`. The command processor
// fills it, the translator addresses it by member, and the built-in GLSL shaders repeat parts of
// its layout.
namespace qel::graphics {

// Bit numbers in SystemConstants::flags of the fields that are wider than one bit.
inline constexpr u32 kSystemFlagAlphaFunctionShift = 7;      // a 3-bit compare function
inline constexpr u32 kSystemFlagRovDepthFunctionShift = 15;  // likewise

enum SystemFlag : u32 {
  // A shader of the draw exports to memory, so the shared memory is bound as a UAV.
  SystemFlagSharedMemoryIsUav = 1 << 0,
  // The guest has already divided the position's xy or z by w.
  SystemFlagVtxXyFmt = 1 << 1,
  SystemFlagVtxZFmt = 1 << 2,
  // The position's w is the host's w. When clear, it holds the reciprocal.
  SystemFlagVtxW0Fmt = 1 << 3,
  SystemFlagPrimitivePolygonal = 1 << 4,
  SystemFlagPrimitiveLine = 1 << 5,
  SystemFlagDepthFloat24 = 1 << 6,
  SystemFlagAlphaPassIfLess = 1 << kSystemFlagAlphaFunctionShift,
  SystemFlagAlphaPassIfEqual = 2 << kSystemFlagAlphaFunctionShift,
  SystemFlagAlphaPassIfGreater = 4 << kSystemFlagAlphaFunctionShift,
  SystemFlagConvertColor0ToGamma = 1 << 10,
  SystemFlagConvertColor1ToGamma = 1 << 11,
  SystemFlagConvertColor2ToGamma = 1 << 12,
  SystemFlagConvertColor3ToGamma = 1 << 13,

  // Only for the pixel shader interlock (ROV) path.
  SystemFlagRovDepthStencil = 1 << 14,
  SystemFlagRovDepthPassIfLess = 1 << kSystemFlagRovDepthFunctionShift,
  SystemFlagRovDepthPassIfEqual = 2 << kSystemFlagRovDepthFunctionShift,
  SystemFlagRovDepthPassIfGreater = 4 << kSystemFlagRovDepthFunctionShift,
  SystemFlagRovDepthWrite = 1 << 18,
  SystemFlagRovStencilTest = 1 << 19,
  // Neither the alpha test nor alpha to mask can drop a sample after the early test.
  SystemFlagRovDepthStencilEarlyWrite = 1 << 20,

  // Only for host render targets: the host's format holds colors that the guest's does not.
  SystemFlagClampColor0 = 1 << 21,
  SystemFlagClampColor1 = 1 << 22,
  SystemFlagClampColor2 = 1 << 23,
  SystemFlagClampColor3 = 1 << 24,
};

// Added to the guest color format (bits 0-3) in SystemConstants::edram_rt_format_flags.
enum RtFormatFlag : u32 {
  RtFormatFlag64bpp = 1 << 4,
  RtFormatFlagFixed = 1 << 5,    // RGB is clamped around blending
  RtFormatFlagClamped = 1 << 6,  // alpha is clamped around blending
};

// The value of SystemConstants::edram_rt_format_flags for a guest color format.
constexpr u32 GetRtFormatFlags(xenos::ColorRenderTargetFormat format) {
  using enum xenos::ColorRenderTargetFormat;
  const auto code = static_cast<u32>(format);
  switch (format) {
    case k_8_8_8_8:
    case k_8_8_8_8_GAMMA:
    case k_2_10_10_10:
    case k_2_10_10_10_AS_10_10_10_10:
    case k_16_16:
      return code | RtFormatFlagFixed | RtFormatFlagClamped;
    case k_16_16_16_16:
      return code | RtFormatFlag64bpp | RtFormatFlagFixed | RtFormatFlagClamped;
    case k_2_10_10_10_FLOAT:
    case k_2_10_10_10_FLOAT_AS_16_16_16_16:
      return code | RtFormatFlagClamped;
    case k_16_16_16_16_FLOAT:
    case k_32_32_FLOAT:
      return code | RtFormatFlag64bpp;
    default:
      return code;
  }
}

// In shaders each member has the prefix `pl_`.
struct SystemConstants {
  template <std::size_t N>
  using Floats = std::array<float, N>;
  template <std::size_t N>
  using Uints = std::array<u32, N>;

  u32 flags;  // SystemFlag
  Floats<2> tessellation_factor_range;
  u32 line_loop_closing_index;

  u32 vertex_index_endian;
  u32 vertex_index_offset;
  Uints<2> vertex_index_min_max;

  std::array<Floats<4>, 6> user_clip_planes;  // the enabled planes, packed

  Floats<3> ndc_scale;
  float point_vertex_diameter_min;

  Floats<3> ndc_offset;
  float point_vertex_diameter_max;

  Floats<2> point_constant_diameter;
  Floats<2> point_screen_diameter_to_ndc_radius;

  Uints<8> texture_swizzled_signs;  // one byte per fetch constant, two bits per component

  u32 textures_resolution_scaled;  // one bit per fetch constant
  Uints<2> sample_count_log2;
  float alpha_test_reference;

  u32 alpha_to_mask;  // four 2-bit dither offsets and bit 8, or 0 when disabled
  u32 edram_32bpp_tile_pitch_dwords_scaled;
  u32 edram_depth_base_dwords_scaled;
  u32 padding;

  Floats<4> color_exp_bias;  // a factor per color target

  Floats<2> edram_poly_offset_front;  // scale, offset
  Floats<2> edram_poly_offset_back;

  // Front and back: reference, read mask, write mask, function and operations.
  std::array<Uints<4>, 2> edram_stencil;

  Uints<4> edram_rt_base_dwords_scaled;
  Uints<4> edram_rt_format_flags;
  // Minimum RGB, minimum A, maximum RGB, maximum A. With SystemFlagClampColor0 and the others, the
  // second is what a NaN in RGB becomes, and alpha is clamped to [0, 1].
  std::array<Floats<4>, 4> edram_rt_clamp;
  std::array<Uints<2>, 4> edram_rt_keep_mask;
  Uints<4> edram_rt_blend_factors_ops;  // in the layout of RB_BLENDCONTROL
  Floats<4> edram_blend_constant;

  Floats<4> alpha_exp_bias;  // the factor for alpha, where it is not that of the color

  bool operator==(const SystemConstants&) const = default;
};
static_assert(sizeof(SystemConstants) == 480);

}  // namespace qel::graphics
