/*
 * Reduces the draw state to the values that select a translation of a vertex or pixel shader. Both
 * functions combine registers with results of the shader's analysis, so the shader must be
 * analyzed first. Several settings are ignored when the shader or the draw cannot use them, which
 * avoids translations that would differ only in name.
 */
#include "graphics/d3d12/pipeline/modifications.h"

#include <algorithm>
#include <bit>

#include "graphics/util/draw.h"

namespace qel::graphics::d3d12 {
namespace {

// Bits of Shader::point_outputs_written.
constexpr u32 kPointSizeOutput = 1 << 0;
constexpr u32 kVertexKillOutput = 1 << 2;

u32 DynamicRegisterCount(const Shader& shader, u32 highest_allocated_register) {
  if (!shader.temps_dynamically_addressed()) return 0;
  // Indexing at run time may reach any allocated register, not just those named in the code. With
  // 7 as the highest allocated register and a count of 5, this returns max(8, 5) = 8.
  return std::max(highest_allocated_register + 1, shader.temp_register_count());
}

bool DrawsPoints(const RegisterFile& regs) {
  return regs.Get<reg::VGT_DRAW_INITIATOR>().prim_type == xenos::PrimitiveType::kPointList;
}

u32 CentroidInterpolators(const RegisterFile& regs) {
  if (regs.Get<reg::RB_SURFACE_INFO>().msaa_samples == xenos::MsaaSamples::k1X) return 0;
  switch (regs.Get<reg::SQ_CONTEXT_MISC>().sample_control) {
    case xenos::SampleControl::kCentroidsOnly:
      return ~0u;
    case xenos::SampleControl::kCentersOnly:
      return 0;
    default:
      // A set bit in the pattern selects the center, hence the inversion. The result also has bits
      // beyond the real interpolators, which the caller masks off: a mask of 0b0111 with a pattern
      // of 0b0101 leaves 0b0010.
      return ~u32{regs.Get<reg::SQ_INTERPOLATOR_CNTL>().sampling_pattern};
  }
}

DepthStencilMode ChooseDepthStencilMode(const RegisterFile& regs, const Shader& shader,
                                        reg::RB_DEPTHCONTROL depth_control,
                                        const RenderTargetOptions& options) {
  if (options.path == RenderTargetPath::kRov) return DepthStencilMode::kNoModifiers;
  if (depth_control.z_enable && options.use_depth_float24_convert_in_ps &&
      regs.Get<reg::RB_DEPTH_INFO>().depth_format == xenos::DepthRenderTargetFormat::kD24FS8) {
    return options.use_depth_float24_round ? DepthStencilMode::kFloat24Rounding
                                           : DepthStencilMode::kFloat24Truncating;
  }
  // An early test is ruled out if the shader decides on the depth or coverage of the pixel, or if
  // it exports to memory, as a pixel rejected early would lose its exports. Alpha matters only if
  // the shader writes color target 0.
  const bool must_run_first =
      shader.writes_depth() || shader.kills_pixels() || shader.memexport_eM_written() ||
      ((shader.color_targets_written() & 1) &&
       draw_util::DoesCoverageDependOnAlpha(regs.Get<reg::RB_COLORCONTROL>()));
  return must_run_first ? DepthStencilMode::kNoModifiers : DepthStencilMode::kEarlyHint;
}

}  // namespace

VertexShaderModification ComputeVertexShaderModification(const RegisterFile& regs,
                                                         const Shader& shader,
                                                         HostVertexShaderType host_type,
                                                         u32 interpolator_mask) {
  const auto clip = regs.Get<reg::PA_CL_CLIP_CNTL>();
  const u32 planes = clip.clip_disable ? 0 : clip.ucp_enable;
  VertexShaderModification out;
  out.interpolator_mask = interpolator_mask;
  out.user_clip_plane_count = std::popcount(planes);
  // Without enabled planes the cull setting has no effect, so it is forced to false.
  out.user_clip_plane_cull = planes && clip.ucp_cull_only;
  out.vertex_kill_and = (shader.point_outputs_written() & kVertexKillOutput) && !clip.vtx_kill_or;
  out.output_point_size = (shader.point_outputs_written() & kPointSizeOutput) && DrawsPoints(regs);
  out.dynamic_register_count =
      DynamicRegisterCount(shader, regs.Get<reg::SQ_PROGRAM_CNTL>().vs_num_reg);
  out.clip_plane_mode = clip.point_sprite_ucp_mode;
  out.host_vertex_shader_type = host_type;
  return out;
}

PixelShaderModification ComputePixelShaderModification(
    const RegisterFile& regs, const Shader& shader, u32 interpolator_mask,
    u32 param_gen_interpolator, reg::RB_DEPTHCONTROL normalized_depth_control,
    const RenderTargetOptions& options) {
  PixelShaderModification out;
  out.interpolator_mask = interpolator_mask;
  out.interpolators_centroid = interpolator_mask & CentroidInterpolators(regs);
  // An index at or beyond the limit means that no interpolator receives the generated parameters.
  if (param_gen_interpolator < xenos::kMaxInterpolators) {
    out.param_gen_enable = 1;
    out.param_gen_interpolator = param_gen_interpolator;
    out.param_gen_point = DrawsPoints(regs);
  }
  out.dynamic_register_count =
      DynamicRegisterCount(shader, regs.Get<reg::SQ_PROGRAM_CNTL>().ps_num_reg);
  out.depth_stencil_mode = ChooseDepthStencilMode(regs, shader, normalized_depth_control, options);
  return out;
}

}  // namespace qel::graphics::d3d12
