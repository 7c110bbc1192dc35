/*
 * Fills the shader constants that describe a draw's fixed-function state, from the guest registers
 * and inputs prepared for the draw. UpdateSystemConstantValues assigns the common flags, fills the
 * vertex, point and pixel output fields, then takes one of two branches. On the ROV path the
 * shader does depth, stencil and blending itself and needs EDRAM addresses, formats and blend
 * state; otherwise it gets clamps for 7e3 colors. Both branches add flags with |=, so they have to
 * come after CommonFlags. Fields that do not matter to the draw are skipped and keep their old
 * values.
 */
#include "graphics/d3d12/system_constants.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "graphics/pipeline/render_target/edram.h"
#include "graphics/pipeline/render_target/psi_color_format.h"

namespace qel::graphics::d3d12 {
namespace {

using std::to_underlying;
using xenos::ColorRenderTargetFormat;
using xenos::CompareFunction;
using Float2 = std::array<float, 2>;
using Float4 = std::array<float, 4>;

// A disabled test becomes one that passes, so the shader constants need no separate enable bit.
CompareFunction AlphaFunction(reg::RB_COLORCONTROL control) {
  return control.alpha_test_enable ? control.alpha_func : CompareFunction::kAlways;
}

// Builds the flags from nothing, so that none are left over from the previous draw.
u32 CommonFlags(const RegisterFile& regs, const RenderTargetOptions& options,
                const SystemConstantInputs& draw) {
  const auto vte = regs.Get<reg::PA_CL_VTE_CNTL>();
  u32 flags = to_underlying(AlphaFunction(regs.Get<reg::RB_COLORCONTROL>()))
              << kSystemFlagAlphaFunctionShift;
  if (draw.shared_memory_is_uav) flags |= SystemFlagSharedMemoryIsUav;
  if (vte.vtx_xy_fmt) flags |= SystemFlagVtxXyFmt;
  if (vte.vtx_z_fmt) flags |= SystemFlagVtxZFmt;
  if (vte.vtx_w0_fmt) flags |= SystemFlagVtxW0Fmt;
  if (draw.primitive_polygonal) flags |= SystemFlagPrimitivePolygonal;
  if (draw_util::IsPrimitiveLine(regs)) flags |= SystemFlagPrimitiveLine;
  if (regs.Get<reg::RB_DEPTH_INFO>().depth_format == xenos::DepthRenderTargetFormat::kD24FS8)
    flags |= SystemFlagDepthFloat24;
  // The targets have consecutive bits: target 2 uses the bit of target 0 shifted left by 2. With
  // gamma stored as 16-bit unorm, the loop does not run and the shader is not told to convert.
  for (u32 i = 0; i < xenos::kMaxColorRenderTargets && !options.use_gamma_as_unorm16; ++i) {
    if (regs.GetColorInfo(i).color_format == ColorRenderTargetFormat::k_8_8_8_8_GAMMA)
      flags |= SystemFlagConvertColor0ToGamma << i;
  }
  return flags;
}

void UpdateVertexProcessing(const RegisterFile& regs, const SystemConstantInputs& draw,
                            SystemConstants& out) {
  // The guest's levels count the added vertices of an edge, the host's factors its segments.
  out.tessellation_factor_range = {regs.Get<float>(reg::kVGT_HOS_MIN_TESS_LEVEL) + 1,
                                   regs.Get<float>(reg::kVGT_HOS_MAX_TESS_LEVEL) + 1};
  out.line_loop_closing_index = draw.primitives.line_loop_closing_index;
  out.vertex_index_endian = to_underlying(draw.primitives.host_index_endian);
  out.vertex_index_offset = regs.Get<reg::VGT_INDX_OFFSET>().offset;
  out.vertex_index_min_max = {regs.Get<reg::VGT_MIN_VTX_INDX>().index,
                              regs.Get<reg::VGT_MAX_VTX_INDX>().index};

  const auto clip = regs.Get<reg::PA_CL_CLIP_CNTL>();
  u32 slot = 0;
  // Clearing the lowest set bit in each step packs the enabled planes into the first slots: a mask
  // of 0b101000 puts planes 3 and 5 in slots 0 and 1. Slots after the last enabled plane keep
  // their old values.
  for (u32 planes = clip.clip_disable ? 0 : clip.ucp_enable; planes; planes &= planes - 1) {
    // A plane takes four registers, so plane 3 starts 12 after plane 0.
    out.user_clip_planes[slot++] =
        regs.Get<Float4>(reg::kPA_CL_UCP_0_X + 4 * std::countr_zero(planes));
  }
  out.ndc_scale = std::to_array(draw.viewport.ndc_scale);
  out.ndc_offset = std::to_array(draw.viewport.ndc_offset);
}

void UpdatePointSizes(const RegisterFile& regs, const RenderTargetOptions& options,
                      const draw_util::ViewportInfo& viewport, SystemConstants& out) {
  // The registers hold radii in 1/16 pixels.
  constexpr float kDiameter = 2.0f / 16;
  const auto limits = regs.Get<reg::PA_SU_POINT_MINMAX>();
  const auto size = regs.Get<reg::PA_SU_POINT_SIZE>();
  // A register value of 8 is a radius of half a pixel, and 8 * 0.125 gives the diameter of 1.
  out.point_vertex_diameter_min = limits.min_size * kDiameter;
  out.point_vertex_diameter_max = limits.max_size * kDiameter;
  out.point_constant_diameter = {size.width * kDiameter, size.height * kDiameter};
  // NDC is 2 units wide, so the halving of the diameter cancels out: 8 guest pixels at a scale of
  // 2 in a viewport of 2560 host pixels have a radius of 8 * 2 / 2560 = 0.00625. The maximum
  // avoids a division by 0 for an empty viewport.
  out.point_screen_diameter_to_ndc_radius = {
      static_cast<float>(options.scale_x) / std::max(viewport.xy_extent[0], 1u),
      static_cast<float>(options.scale_y) / std::max(viewport.xy_extent[1], 1u)};
}

void UpdatePixelOutput(const RegisterFile& regs, const HostBlending& blending,
                       SystemConstants& out) {
  // Lies above the offsets, so that an enabled mode with offsets of 0 gives 0x100 and differs from
  // the 0 of a disabled one.
  constexpr u32 kAlphaToMaskEnabled = 1 << 8;
  const xenos::MsaaSamples samples = regs.Get<reg::RB_SURFACE_INFO>().msaa_samples;
  const auto control = regs.Get<reg::RB_COLORCONTROL>();
  out.sample_count_log2 = {xenos::SampleColumnsLog2(samples), xenos::SampleRowsLog2(samples)};
  out.alpha_test_reference = regs.Get<float>(reg::kRB_ALPHA_REF);
  out.alpha_to_mask =
      control.alpha_to_mask_enable ? control.alpha_to_mask_offsets | kAlphaToMaskEnabled : 0;
  out.color_exp_bias = blending.color_scale;
  out.alpha_exp_bias = blending.alpha_scale;
}

void UpdateEdramColorTargets(const RegisterFile& regs, u32 color_mask, u32 tile_dwords,
                             SystemConstants& out) {
  // Drops bits 13 to 15 and 29 to 31, so that what the guest leaves there does not change the
  // constants.
  constexpr u32 kBlendFieldsMask = 0x1FFF1FFF;
  for (u32 i = 0; i < xenos::kMaxColorRenderTargets; ++i) {
    const reg::RB_COLOR_INFO info = regs.GetColorInfo(i);
    // Each target has four mask bits: a color_mask of 0x00F0 gives 0 for target 0 and 0xF for
    // target 1.
    const PSIColorFormatInfo format =
        GetPSIColorFormatInfo(info.color_format, color_mask >> (4 * i) & 0xF);
    // Written even for targets that the draw leaves alone, because the mask is what tells the
    // shader to keep the old contents.
    out.edram_rt_keep_mask[i] = {format.keep_low, format.keep_high};
    if (format.keeps_everything()) continue;
    // The base counts tiles, and tile_dwords includes the resolution scale.
    out.edram_rt_base_dwords_scaled[i] = info.color_base * tile_dwords;
    out.edram_rt_format_flags[i] = GetRtFormatFlags(info.color_format);
    out.edram_rt_clamp[i] = {format.rgb_low, format.alpha_low, format.rgb_high, format.alpha_high};
    out.edram_rt_blend_factors_ops[i] = regs.GetBlendControl(i).value & kBlendFieldsMask;
  }
  out.edram_blend_constant = regs.Get<Float4>(reg::kRB_BLEND_RED);
}

void UpdateEdramPolygonOffset(const RegisterFile& regs, const RenderTargetOptions& options,
                              bool polygonal, SystemConstants& out) {
  // Scale and offset are in adjacent registers and are read as a pair. A scale of 16 at 2x2
  // resolution becomes 16 * 2 / 16 = 2. If the axes differ, the larger factor is used. A disabled
  // offset gives zeros.
  const auto read = [&](bool enabled, u32 scale_register) {
    if (!enabled) return Float2{};
    // The scale is per 1/16 guest pixel, and the shader's derivatives are per host pixel.
    const auto [scale, offset] = regs.Get<Float2>(scale_register);
    return Float2{scale * (std::max(options.scale_x, options.scale_y) / 16.0f), offset};
  };
  const auto mode = regs.Get<reg::PA_SU_SC_MODE_CNTL>();
  // Points and lines have an enable bit of their own but share the front registers, and having no
  // back face, they get the same values for both sides.
  out.edram_poly_offset_front =
      read(polygonal ? mode.poly_offset_front_enable : mode.poly_offset_para_enable,
           reg::kPA_SU_POLY_OFFSET_FRONT_SCALE);
  out.edram_poly_offset_back =
      polygonal ? read(mode.poly_offset_back_enable, reg::kPA_SU_POLY_OFFSET_BACK_SCALE)
                : out.edram_poly_offset_front;
}

void UpdateEdramDepthStencil(const RegisterFile& regs, const SystemConstantInputs& draw,
                             SystemConstants& out) {
  const reg::RB_DEPTHCONTROL control = draw.normalized_depth_control;
  // With both tests off, no depth or stencil flag is set and the stencil fields stay as they were.
  if (!control.z_enable && !control.stencil_enable) return;
  out.flags |= SystemFlagRovDepthStencil;
  // With stencil alone, the depth comparison has to pass, or it would reject samples that the
  // guest keeps.
  out.flags |= to_underlying(control.z_enable ? control.z_func : CompareFunction::kAlways)
               << kSystemFlagRovDepthFunctionShift;
  if (control.z_enable && control.z_write_enable) out.flags |= SystemFlagRovDepthWrite;
  // When coverage depends on alpha, it is not known until the shader has computed the color, so
  // depth and stencil cannot be stored ahead of that.
  if (!draw_util::DoesCoverageDependOnAlpha(regs.Get<reg::RB_COLORCONTROL>()))
    out.flags |= SystemFlagRovDepthStencilEarlyWrite;
  if (!control.stencil_enable) return;

  out.flags |= SystemFlagRovStencilTest;
  // The shader gets a face's function and three operations as the register packs them.
  constexpr u32 kFrontOperationsShift = 8, kBackOperationsShift = 20;
  // The shift and mask take 12 bits: 8 to 19 for the front and 20 to 31 for the back.
  const auto face = [&](u32 masks_register, u32 operations_shift) {
    const auto masks = regs.Get<reg::RB_STENCILREFMASK>(masks_register);
    return std::array<u32, 4>{masks.reference, masks.read_mask, masks.write_mask,
                              control.value >> operations_shift & 0xFFF};
  };
  out.edram_stencil[0] = face(reg::kRB_STENCILREFMASK, kFrontOperationsShift);
  // Without separate back state, and for points and lines, the back repeats the front, so either
  // entry is valid.
  out.edram_stencil[1] = control.backface_enable && draw.primitive_polygonal
                             ? face(reg::kRB_STENCILREFMASK_BF, kBackOperationsShift)
                             : out.edram_stencil[0];
}

// Whether the stored color is the shader's or the old one, and no mixture of them.
bool StoresColorUnmixed(reg::RB_BLENDCONTROL blend) {
  // Minimum and maximum ignore the blend factors, so these are checked for addition alone.
  return blend.color_op == xenos::BlendOp::kMin || blend.color_op == xenos::BlendOp::kMax ||
         (blend.color_op == xenos::BlendOp::kAdd && blend.color_src == xenos::BlendFactor::kOne &&
          blend.color_dest == xenos::BlendFactor::kZero);
}

// Whether the source is added as it is to all of the old color, as light is.
bool AddsWholeColor(reg::RB_BLENDCONTROL blend) {
  return blend.color_op == xenos::BlendOp::kAdd && blend.color_src == xenos::BlendFactor::kOne &&
         blend.color_dest == xenos::BlendFactor::kOne;
}

// Host render targets hold 7e3 colors as 16-bit floats, which can be negative, larger or NaN.
void UpdateHostColorClamps(const RegisterFile& regs, SystemConstants& out) {
  // What is mixed may leave the guest's range before the sum is in it again: a negative color
  // darkens, and a bright one can have a small factor. But an infinity would become a NaN when a
  // later draw multiplies it by 0. This limit still gives white with a factor of 1/255. Light needs
  // no more than the brightest color, and many such draws must not add up to an infinity.
  constexpr float kMixedLimit = 8192;
  for (u32 i = 0; i < xenos::kMaxColorRenderTargets; ++i) {
    const ColorRenderTargetFormat format = regs.GetColorInfo(i).color_format;
    if (!edram::Is7e3(format)) continue;
    const reg::RB_BLENDCONTROL blend = regs.GetBlendControl(i);
    // The mask of 0xF stands for a write to all four channels. It is not the draw's mask, as just
    // the top of the range is needed here.
    const float high = GetPSIColorFormatInfo(format, 0xF).rgb_high;
    // The minimum of a NaN and the old color is the old color.
    const float nan_value = blend.color_op == xenos::BlendOp::kMin ? high : 0;
    out.flags |= SystemFlagClampColor0 << i;
    // The elements are the lower limit, the replacement for NaN and the upper limit, and the
    // unmixed case leaves the fourth at 0 too. UpdateEdramColorTargets packs the same field in
    // another way. As for the mixed limit, 8192 / 255 is about 32.1, just above 31.875, the
    // largest 7e3 value.
    out.edram_rt_clamp[i] =
        StoresColorUnmixed(blend)
            ? Float4{0, nan_value, high}
            : Float4{-kMixedLimit, nan_value, AddsWholeColor(blend) ? high : kMixedLimit};
  }
}

// With pixel shader interlock, the shader is the output merger.
void UpdateEdram(const RegisterFile& regs, const RenderTargetOptions& options,
                 const SystemConstantInputs& draw, SystemConstants& out) {
  // Addresses grow with the scaled area: at 3x3, a tile takes 9 times its unscaled dwords.
  const u32 tile_dwords = edram::kTileWords * options.scale_x * options.scale_y;
  const auto surface = regs.Get<reg::RB_SURFACE_INFO>();
  // The distance in dwords from one row of tiles to the next, counted for 32-bit formats.
  out.edram_32bpp_tile_pitch_dwords_scaled =
      xenos::GetSurfacePitchTiles(surface.surface_pitch, surface.msaa_samples, false) * tile_dwords;
  out.edram_depth_base_dwords_scaled = regs.Get<reg::RB_DEPTH_INFO>().depth_base * tile_dwords;
  UpdateEdramPolygonOffset(regs, options, draw.primitive_polygonal, out);
  UpdateEdramColorTargets(regs, draw.normalized_color_mask, tile_dwords, out);
  UpdateEdramDepthStencil(regs, draw, out);
}

}  // namespace

void UpdateSystemConstantValues(const RegisterFile& regs, const RenderTargetOptions& options,
                                const SystemConstantInputs& draw, SystemConstants& constants) {
  constants.flags = CommonFlags(regs, options, draw);
  UpdateVertexProcessing(regs, draw, constants);
  // Point sizes are left alone for other primitives, so that changes to those registers do not
  // alter the constants.
  if (regs.Get<reg::VGT_DRAW_INITIATOR>().prim_type == xenos::PrimitiveType::kPointList) {
    UpdatePointSizes(regs, options, draw.viewport, constants);
  }
  UpdatePixelOutput(regs, draw.blending, constants);
  // The two branches give edram_rt_clamp different layouts, so a draw takes one or the other.
  if (options.path == RenderTargetPath::kRov) {
    UpdateEdram(regs, options, draw, constants);
  } else {
    UpdateHostColorClamps(regs, constants);
  }
}

}  // namespace qel::graphics::d3d12
