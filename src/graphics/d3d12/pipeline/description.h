#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <array>
#include <cstring>

#include "graphics/d3d12/geometry_shader.h"
#include "graphics/pipeline/shader/dxbc/modification.h"
#include "graphics/register_file.h"

// Everything that a pipeline state object bakes in. Descriptions are hashed, compared and stored in
// files as raw bytes, so no field or enumerator may move and unused fields stay zero.
namespace qel::graphics {
struct PrimitiveProcessingResult;
}

namespace qel::graphics::d3d12 {

enum class PipelineStripCutIndex : u32 { kNone, kFFFF, kFFFFFFFF };
enum class PipelineTopologyType : u32 { kPoint, kLine, kTriangle };
enum class PipelineCullMode : u32 { kNone, kFront, kBack, kDisableRasterization };

enum class PipelineBlendFactor : u32 {
  kZero,
  kOne,
  kSrcColor,
  kInvSrcColor,
  kSrcAlpha,
  kInvSrcAlpha,
  kDestColor,
  kInvDestColor,
  kDestAlpha,
  kInvDestAlpha,
  kBlendFactor,
  kInvBlendFactor,
  kSrcAlphaSat,
  kBlendFactorAlpha,
  kInvBlendFactorAlpha,
};

struct PipelineRenderTarget {
  u32 used : 1;
  xenos::ColorRenderTargetFormat format : 4;
  PipelineBlendFactor src_blend : 4;
  PipelineBlendFactor dest_blend : 4;
  xenos::BlendOp blend_op : 3;
  PipelineBlendFactor src_blend_alpha : 4;
  PipelineBlendFactor dest_blend_alpha : 4;
  xenos::BlendOp blend_op_alpha : 3;
  u32 write_mask : 4;
  u32 reserved : 1;
};

struct PipelineDescription {
  u64 vertex_shader_hash;
  u64 vertex_shader_modification;
  u64 pixel_shader_hash;  // 0 without a pixel shader
  u64 pixel_shader_modification;

  i32 depth_bias;  // in units of the host's depth, or the bits of a float
  float depth_bias_slope_scaled;

  PipelineStripCutIndex strip_cut_index : 2;
  // A xenos::TessellationMode for domain shaders, otherwise a PipelineTopologyType.
  u32 primitive_topology_type_or_tessellation_mode : 2;
  GeometryShaderKind geometry_shader : 2;
  u32 fill_mode_wireframe : 1;
  PipelineCullMode cull_mode : 2;
  u32 front_counter_clockwise : 1;
  u32 depth_clip : 1;
  u32 sample_count_log2 : 2;
  xenos::DepthRenderTargetFormat depth_format : 1;
  xenos::CompareFunction depth_func : 3;
  u32 depth_write : 1;
  u32 stencil_enable : 1;
  u32 stencil_read_mask : 8;
  u32 reserved : 5;

  u32 stencil_write_mask : 8;
  xenos::StencilOp stencil_front_fail_op : 3;
  xenos::StencilOp stencil_front_depth_fail_op : 3;
  xenos::StencilOp stencil_front_pass_op : 3;
  xenos::CompareFunction stencil_front_func : 3;
  xenos::StencilOp stencil_back_fail_op : 3;
  xenos::StencilOp stencil_back_depth_fail_op : 3;
  xenos::StencilOp stencil_back_pass_op : 3;
  xenos::CompareFunction stencil_back_func : 3;

  std::array<PipelineRenderTarget, xenos::kMaxColorRenderTargets> render_targets;

  bool operator==(const PipelineDescription& other) const {
    return std::memcmp(this, &other, sizeof(*this)) == 0;
  }
  u64 Hash() const;

  bool uses_depth() const { return depth_func != xenos::CompareFunction::kAlways || depth_write; }
  bool uses_depth_or_stencil() const { return uses_depth() || stencil_enable; }
  // The unit of float depth varies with the depth, so an offset that is constant is kept as it is.
  bool has_float_depth_offset() const {
    return depth_format == xenos::DepthRenderTargetFormat::kD24FS8 && depth_bias_slope_scaled == 0;
  }
  HostVertexShaderType host_vertex_shader_type() const {
    return VertexShaderModification::FromValue(vertex_shader_modification).host_vertex_shader_type;
  }
  bool tessellated() const { return IsDomainShader(host_vertex_shader_type()); }
  GeometryShaderKey geometry_shader_key() const;
};
static_assert(sizeof(PipelineDescription) == 64);

// The state of a draw that does not come straight from the registers.
struct PipelineDrawState {
  Shader::Translation* vertex_shader;
  Shader::Translation* pixel_shader;  // may be null
  const PrimitiveProcessingResult* primitives;
  bool polygonal;
  bool rasterizes;
  reg::RB_DEPTHCONTROL normalized_depth_control;
  u32 normalized_color_mask;
  std::array<reg::RB_BLENDCONTROL, xenos::kMaxColorRenderTargets> blend_controls;
  // Depth first, then the color targets. No target is bound on the interlock path.
  u32 bound_render_targets;
  std::array<u32, 1 + xenos::kMaxColorRenderTargets> render_target_formats;
};

// The host has one stencil reference and one pair of masks for both faces. Those of back faces are
// used when only they are drawn.
reg::RB_STENCILREFMASK GetHostStencilRefMask(const RegisterFile& regs, reg::RB_DEPTHCONTROL control,
                                             bool polygonal);

PipelineDescription BuildPipelineDescription(const RegisterFile& regs,
                                             const PipelineDrawState& draw,
                                             bool pixel_shader_interlock);

}  // namespace qel::graphics::d3d12
