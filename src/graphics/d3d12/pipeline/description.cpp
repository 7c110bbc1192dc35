/*
 * Condenses the guest's registers and the state of a draw into the fixed-size description by which
 * pipelines are told apart. BuildPipelineDescription() starts from zeros and fills it in stages
 * whose order matters, as some read what earlier ones stored: the primitives need the vertex
 * shader's modification, and the depth bias needs the depth format. Where state cannot affect the
 * draw, the stages prefer a fixed value, so that draws which differ only there share a pipeline.
 * The hash and the geometry shader key are then derived from the description alone.
 */
#include "graphics/d3d12/pipeline/description.h"

#include <xxhash.h>

#include <algorithm>
#include <bit>
#include <cmath>

#include "graphics/d3d12/flags.h"
#include "graphics/primitive_processor.h"
#include "graphics/util/draw.h"

namespace qel::graphics::d3d12 {
namespace {

using xenos::PrimitiveType;

PipelineBlendFactor ColorBlendFactor(xenos::BlendFactor factor) {
  using Guest = xenos::BlendFactor;
  using Host = PipelineBlendFactor;
  switch (factor) {
    case Guest::kOne:
      return Host::kOne;
    case Guest::kSrcColor:
      return Host::kSrcColor;
    case Guest::kOneMinusSrcColor:
      return Host::kInvSrcColor;
    case Guest::kSrcAlpha:
      return Host::kSrcAlpha;
    case Guest::kOneMinusSrcAlpha:
      return Host::kInvSrcAlpha;
    case Guest::kDstColor:
      return Host::kDestColor;
    case Guest::kOneMinusDstColor:
      return Host::kInvDestColor;
    case Guest::kDstAlpha:
      return Host::kDestAlpha;
    case Guest::kOneMinusDstAlpha:
      return Host::kInvDestAlpha;
    case Guest::kConstantColor:
      return Host::kBlendFactor;
    case Guest::kOneMinusConstantColor:
      return Host::kInvBlendFactor;
    case Guest::kConstantAlpha:
      return Host::kBlendFactorAlpha;
    case Guest::kOneMinusConstantAlpha:
      return Host::kInvBlendFactorAlpha;
    case Guest::kSrcAlphaSaturate:
      return Host::kSrcAlphaSat;
    // Guest values without a case of their own end here too, so the result is always a named host
    // factor.
    default:
      return Host::kZero;
  }
}

// Direct3D 12 refuses color factors in the alpha equation.
PipelineBlendFactor AlphaBlendFactor(xenos::BlendFactor factor) {
  using enum PipelineBlendFactor;
  // Goes through the color table first and then replaces what is not allowed here. For example,
  // kOneMinusSrcColor becomes kInvSrcColor and then kInvSrcAlpha, while kOne passes through
  // unchanged.
  switch (const PipelineBlendFactor host = ColorBlendFactor(factor)) {
    case kSrcColor:
      return kSrcAlpha;
    case kInvSrcColor:
      return kInvSrcAlpha;
    case kDestColor:
      return kDestAlpha;
    case kInvDestColor:
      return kInvDestAlpha;
    // The constant has one factor for both equations, which takes the alpha in this one.
    case kBlendFactorAlpha:
      return kBlendFactor;
    case kInvBlendFactorAlpha:
      return kInvBlendFactor;
    default:
      return host;
  }
}

void DescribePrimitives(const PrimitiveProcessingResult& primitives, PipelineDescription& out) {
  if (primitives.host_primitive_reset_enabled) {
    // The cut value has to be as wide as the indices: 0xFFFF would be an ordinary vertex in a
    // 32-bit buffer. Without primitive reset the field stays kNone.
    out.strip_cut_index = primitives.host_index_format == xenos::IndexFormat::kInt16
                              ? PipelineStripCutIndex::kFFFF
                              : PipelineStripCutIndex::kFFFFFFFF;
  }
  // Reads the vertex shader modification, which must already be stored. The return keeps the
  // topology below from overwriting the field that both share, and leaves a tessellated draw
  // without a geometry shader.
  if (out.tessellated()) {
    out.primitive_topology_type_or_tessellation_mode =
        static_cast<u32>(primitives.tessellation_mode);
    return;
  }
  auto topology = PipelineTopologyType::kTriangle;
  switch (primitives.host_primitive_type) {
    case PrimitiveType::kPointList:
      topology = PipelineTopologyType::kPoint;
      out.geometry_shader = GeometryShaderKind::kPointList;
      break;
    case PrimitiveType::kLineList:
    case PrimitiveType::kLineStrip:
    case PrimitiveType::k2DLineStrip:
      topology = PipelineTopologyType::kLine;
      break;
    case PrimitiveType::kRectangleList:
      // A rectangle comes as three vertices, so the triangle topology already fits the input of
      // the geometry shader.
      out.geometry_shader = GeometryShaderKind::kRectangleList;
      break;
    case PrimitiveType::kQuadList:
      // A line with adjacency is the only host primitive with four vertices.
      topology = PipelineTopologyType::kLine;
      out.geometry_shader = GeometryShaderKind::kQuadList;
      break;
    default:
      break;
  }
  out.primitive_topology_type_or_tessellation_mode = static_cast<u32>(topology);
}

// Only faces that survive culling decide the fill mode. If front faces are culled and set to lines
// while back faces are filled, the result is solid. A face in point mode counts as wireframe, like
// one in line mode.
void DescribeFaces(reg::PA_SU_SC_MODE_CNTL mode, PipelineDescription& out) {
  out.front_counter_clockwise = !mode.front_is_clockwise;
  out.cull_mode = mode.cull_front  ? PipelineCullMode::kFront
                  : mode.cull_back ? PipelineCullMode::kBack
                                   : PipelineCullMode::kNone;
  // The host has one fill mode for both faces, and none for points.
  out.fill_mode_wireframe =
      mode.poly_mode == xenos::PolygonMode::kDual &&
      ((!mode.cull_front && mode.poly_type_front != xenos::PolygonType::kTriangles) ||
       (!mode.cull_back && mode.poly_type_back != xenos::PolygonType::kTriangles));
}

void DescribeStencil(const RegisterFile& regs, const PipelineDrawState& draw,
                     PipelineDescription& out) {
  const reg::RB_DEPTHCONTROL control = draw.normalized_depth_control;
  const bool two_sided = draw.polygonal && control.backface_enable;
  const reg::RB_STENCILREFMASK masks = GetHostStencilRefMask(regs, control, draw.polygonal);
  out.stencil_enable = 1;
  out.stencil_read_mask = masks.read_mask;
  out.stencil_write_mask = masks.write_mask;
  out.stencil_front_fail_op = control.stencil_fail;
  out.stencil_front_depth_fail_op = control.stencil_z_fail;
  out.stencil_front_pass_op = control.stencil_z_pass;
  out.stencil_front_func = control.stencil_func;
  // Unless the stencil is two-sided, back faces repeat the front operations. Both facings then
  // behave alike, and unused back-face bits in the register do not lead to another pipeline.
  out.stencil_back_fail_op = two_sided ? control.stencil_fail_bf : control.stencil_fail;
  out.stencil_back_depth_fail_op = two_sided ? control.stencil_z_fail_bf : control.stencil_z_fail;
  out.stencil_back_pass_op = two_sided ? control.stencil_z_pass_bf : control.stencil_z_pass;
  out.stencil_back_func = two_sided ? control.stencil_func_bf : control.stencil_func;
}

void DescribeDepthStencil(const RegisterFile& regs, const PipelineDrawState& draw,
                          PipelineDescription& out) {
  // uses_depth() takes any other function as a use of depth, so this has to be set even when no
  // depth target is bound. With depth_write still zero, it means that depth is unused.
  out.depth_func = xenos::CompareFunction::kAlways;
  // Bit 0 stands for the depth target, the bits above it for the color targets.
  if (!(draw.bound_render_targets & 1)) return;
  const reg::RB_DEPTHCONTROL control = draw.normalized_depth_control;
  if (control.z_enable) {
    out.depth_func = control.z_func;
    out.depth_write = control.z_write_enable;
  }
  if (control.stencil_enable) DescribeStencil(regs, draw, out);
  // The format is stored only if depth or stencil is in use, so that otherwise it cannot tell two
  // pipelines apart. The mask keeps the value within its one-bit field.
  if (out.uses_depth_or_stencil()) {
    out.depth_format =
        static_cast<xenos::DepthRenderTargetFormat>(draw.render_target_formats[0] & 1);
  }
}

// Each offset has a pipeline of its own, and a game may compute it anew for every frame. So this
// rounds it, by less than 2^-21 and by less than a 256th of a small one, which matters where the
// depth is small. Float24 has no finer step than 2^-34.
float RoundFloatDepthOffset(float offset) {
  // frexp() returns an exponent e with the magnitude in [2^(e-1), 2^e), so a step of 2^(e-9)
  // divides the offset into 256 to 512 steps. 2^-20 has e = -19 and a step of 2^-28, which makes
  // 256 steps. For 0.001, e is -9 and the step is limited to 2^-21, so 2097.15 steps become 2097.
  // For 2^-36 the step is held at 2^-34, and a quarter of a step rounds to zero.
  int exponent;
  std::frexp(offset, &exponent);
  const float step = std::ldexp(1.0f, std::clamp(exponent - 9, -34, -21));
  const float steps = std::round(offset / step);
  return steps == 0 ? 0 : steps * step;  // never -0, which would be another offset
}

// After the depth format, on which the unit depends.
void DescribeDepthBias(const RegisterFile& regs, bool polygonal, PipelineDescription& out) {
  float scale, offset;
  draw_util::GetPreferredFacePolygonOffset(regs, polygonal, scale, offset);
  // The guest may write any float, and converting NaN or a huge one is undefined. No depth
  // reaches 2.
  offset = std::isnan(offset) ? 0 : std::clamp(offset, -2.0f, 2.0f);
  // The guest's scale is per 1/16 pixel.
  out.depth_bias_slope_scaled = scale / 16;
  // Depends on the slope just stored: only a float24 target with a slope of zero gets the bits of
  // a float here. In the other cases the same field holds an integer, so it must be read through
  // this same test.
  if (out.has_float_depth_offset()) {
    out.depth_bias = std::bit_cast<i32>(RoundFloatDepthOffset(offset));
    return;
  }
  // A float24 step is eight steps of the host's float32 depth.
  const float units = out.depth_format == xenos::DepthRenderTargetFormat::kD24FS8
                          ? std::ceil(std::abs(offset) * 2097152.0f) * 8
                          : std::ceil(std::abs(offset) * 16777215.0f);
  // Rounding the magnitude up and restoring the sign afterwards keeps small offsets from
  // vanishing, equally in both directions. With unorm24, 0.0000001 is 1.68 units and becomes 2,
  // and its negative becomes -2. The limit of 2 on the offset keeps the units near 2^25 at most,
  // well within an i32.
  out.depth_bias = static_cast<i32>(std::copysign(units, offset));
}

PipelineRenderTarget DescribeRenderTarget(u32 format, u32 write_mask, reg::RB_BLENDCONTROL blend) {
  PipelineRenderTarget target{};
  // A bound target keeps its format even if the draw writes none of its components.
  target.used = 1;
  target.format = static_cast<xenos::ColorRenderTargetFormat>(format);
  target.write_mask = write_mask;
  if (!write_mask) {
    // Blending is irrelevant, so it must not create another pipeline.
    target.src_blend = target.src_blend_alpha = PipelineBlendFactor::kOne;
    return target;
  }
  target.src_blend = ColorBlendFactor(blend.color_src);
  target.dest_blend = ColorBlendFactor(blend.color_dest);
  target.blend_op = blend.color_op;
  target.src_blend_alpha = AlphaBlendFactor(blend.alpha_src);
  target.dest_blend_alpha = AlphaBlendFactor(blend.alpha_dest);
  target.blend_op_alpha = blend.alpha_op;
  return target;
}

}  // namespace

// Covers the raw bytes, reserved bits included, just as operator== compares them. Equal state
// therefore gives equal hashes only if the description was zeroed before it was filled.
u64 PipelineDescription::Hash() const { return XXH3_64bits(this, sizeof(*this)); }

// Uses nothing but the description, so the key can be formed without the registers of the draw.
// Without a pixel shader its modification is zero.
GeometryShaderKey PipelineDescription::geometry_shader_key() const {
  const auto vertex = VertexShaderModification::FromValue(vertex_shader_modification);
  GeometryShaderKey key;
  key.kind = geometry_shader;
  // The geometry shader needs only the number of interpolators: a mask of 0b1011 gives 3.
  key.interpolator_count = std::popcount(u32{vertex.interpolator_mask});
  key.user_clip_plane_count = vertex.user_clip_plane_count;
  key.user_clip_plane_cull = vertex.user_clip_plane_cull;
  key.vertex_kill_and = vertex.vertex_kill_and;
  key.point_size_input = vertex.output_point_size;
  key.point_coordinates_output =
      PixelShaderModification::FromValue(pixel_shader_modification).param_gen_point;
  key.clip_plane_mode = vertex.clip_plane_mode;
  return key;
}

reg::RB_STENCILREFMASK GetHostStencilRefMask(const RegisterFile& regs, reg::RB_DEPTHCONTROL control,
                                             bool polygonal) {
  // With front faces culled, only back faces can reach the stencil test, so their register can
  // take the one place that the host offers. If both faces are drawn, the front values apply to
  // both.
  const bool back_only =
      polygonal && control.backface_enable && regs.Get<reg::PA_SU_SC_MODE_CNTL>().cull_front;
  return regs.Get<reg::RB_STENCILREFMASK>(back_only ? reg::kRB_STENCILREFMASK_BF
                                                    : reg::kRB_STENCILREFMASK);
}

PipelineDescription BuildPipelineDescription(const RegisterFile& regs,
                                             const PipelineDrawState& draw,
                                             bool pixel_shader_interlock) {
  // Zeroes every field, including those that the early returns below never reach.
  PipelineDescription out{};
  out.vertex_shader_hash = draw.vertex_shader->shader().ucode_hash();
  out.vertex_shader_modification = draw.vertex_shader->modification();
  DescribePrimitives(*draw.primitives, out);
  // Without rasterization, pixel shader and output state have no effect. Leaving them zero lets
  // such draws share a pipeline if their vertex shader and primitives match.
  if (!draw.rasterizes) {
    out.cull_mode = PipelineCullMode::kDisableRasterization;
    return out;
  }

  if (draw.pixel_shader) {
    out.pixel_shader_hash = draw.pixel_shader->shader().ucode_hash();
    out.pixel_shader_modification = draw.pixel_shader->modification();
  }
  if (draw.polygonal) DescribeFaces(regs.Get<reg::PA_SU_SC_MODE_CNTL>(), out);
  if (out.tessellated() && FLAGS_d3d12_tessellation_wireframe_storage_())
    out.fill_mode_wireframe = 1;
  out.depth_clip = !regs.Get<reg::PA_CL_CLIP_CNTL>().clip_disable;

  const xenos::MsaaSamples samples = regs.Get<reg::RB_SURFACE_INFO>().msaa_samples;
  if (pixel_shader_interlock) {
    // Rasterization without targets has no 2x mode. The pixel shader does all the rest.
    out.sample_count_log2 =
        static_cast<u32>(samples == xenos::MsaaSamples::k2X ? xenos::MsaaSamples::k4X : samples);
    return out;
  }

  DescribeDepthStencil(regs, draw, out);
  DescribeDepthBias(regs, draw.polygonal, out);
  // Dropping the depth bit lines the bits up with the color target index. If bound_render_targets
  // is 0b00101, depth and color target 1 are bound, and this is 0b10.
  const u32 bound_colors = draw.bound_render_targets >> 1;
  for (u32 i = 0; i < xenos::kMaxColorRenderTargets; ++i) {
    if (!(bound_colors >> i & 1)) continue;
    // Formats are shifted by one because depth comes first, while the color mask has four bits per
    // target from bit 0 on: target 2 takes bits 8 to 11.
    out.render_targets[i] =
        DescribeRenderTarget(draw.render_target_formats[1 + i],
                             draw.normalized_color_mask >> (4 * i) & 0xF, draw.blend_controls[i]);
  }
  // Also without targets, for occlusion queries.
  out.sample_count_log2 = static_cast<u32>(samples);
  return out;
}

}  // namespace qel::graphics::d3d12
