/*
 * Converts a guest pipeline description, with its translated shaders, into a Direct3D 12 pipeline
 * state object. CreateD3D12Pipeline fills one zeroed D3D12_GRAPHICS_PIPELINE_STATE_DESC in steps:
 * fixed state first, then the vertex or tessellation stages, then the pixel shader and the output
 * merger unless rasterization is disabled. The helpers map guest values to host ones by table or
 * by offset, and return false for a combination that has no host equivalent. The render target
 * path decides much of the rest, as the interlock path binds neither color targets nor a depth
 * buffer. The descriptor only points at shader code, which has to stay alive until the device call
 * returns.
 */
#include "graphics/d3d12/pipeline/state_factory.h"

#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <string>
#include <utility>

#include "graphics/d3d12/render_target/render_target_cache.h"
#include "shaders/float24_round.h"
#include "shaders/float24_truncate.h"
#include "shaders/hull_adaptive_quad.h"
#include "shaders/hull_adaptive_triangle.h"
#include "shaders/hull_continuous_quad_1.h"
#include "shaders/hull_continuous_quad_4.h"
#include "shaders/hull_continuous_triangle_1.h"
#include "shaders/hull_continuous_triangle_3.h"
#include "shaders/hull_discrete_quad_1.h"
#include "shaders/hull_discrete_quad_4.h"
#include "shaders/hull_discrete_triangle_1.h"
#include "shaders/hull_discrete_triangle_3.h"
#include "shaders/tessellation_adaptive.h"
#include "shaders/tessellation_indexed.h"

namespace qel::graphics::d3d12 {
namespace {

using std::to_underlying;
using ui::d3d12::util::Bytecode;
using xenos::TessellationMode;
using enum HostVertexShaderType;

// There is none for lines, nor for adaptive patches with control point indices.
constexpr struct {
  TessellationMode mode;
  HostVertexShaderType domain;
  std::span<const u32> code;
} kHullShaders[] = {
    {TessellationMode::kDiscrete, kTriangleDomainCPIndexed, shaders::hull_discrete_triangle_3},
    {TessellationMode::kDiscrete, kTriangleDomainPatchIndexed, shaders::hull_discrete_triangle_1},
    {TessellationMode::kDiscrete, kQuadDomainCPIndexed, shaders::hull_discrete_quad_4},
    {TessellationMode::kDiscrete, kQuadDomainPatchIndexed, shaders::hull_discrete_quad_1},
    {TessellationMode::kContinuous, kTriangleDomainCPIndexed, shaders::hull_continuous_triangle_3},
    {TessellationMode::kContinuous, kTriangleDomainPatchIndexed,
     shaders::hull_continuous_triangle_1},
    {TessellationMode::kContinuous, kQuadDomainCPIndexed, shaders::hull_continuous_quad_4},
    {TessellationMode::kContinuous, kQuadDomainPatchIndexed, shaders::hull_continuous_quad_1},
    {TessellationMode::kAdaptive, kTriangleDomainPatchIndexed, shaders::hull_adaptive_triangle},
    {TessellationMode::kAdaptive, kQuadDomainPatchIndexed, shaders::hull_adaptive_quad},
};

// By PipelineBlendFactor. Only a damaged description has the last one.
constexpr D3D12_BLEND kBlendFactors[16] = {D3D12_BLEND_ZERO,
                                           D3D12_BLEND_ONE,
                                           D3D12_BLEND_SRC_COLOR,
                                           D3D12_BLEND_INV_SRC_COLOR,
                                           D3D12_BLEND_SRC_ALPHA,
                                           D3D12_BLEND_INV_SRC_ALPHA,
                                           D3D12_BLEND_DEST_COLOR,
                                           D3D12_BLEND_INV_DEST_COLOR,
                                           D3D12_BLEND_DEST_ALPHA,
                                           D3D12_BLEND_INV_DEST_ALPHA,
                                           D3D12_BLEND_BLEND_FACTOR,
                                           D3D12_BLEND_INV_BLEND_FACTOR,
                                           D3D12_BLEND_SRC_ALPHA_SAT,
                                           D3D12_BLEND_ALPHA_FACTOR,
                                           D3D12_BLEND_INV_ALPHA_FACTOR,
                                           D3D12_BLEND_ZERO};

// By xenos::BlendOp, with the undefined values adding.
constexpr D3D12_BLEND_OP kBlendOps[8] = {
    D3D12_BLEND_OP_ADD,          D3D12_BLEND_OP_SUBTRACT, D3D12_BLEND_OP_MIN, D3D12_BLEND_OP_MAX,
    D3D12_BLEND_OP_REV_SUBTRACT, D3D12_BLEND_OP_ADD,      D3D12_BLEND_OP_ADD, D3D12_BLEND_OP_ADD};

// The guest's order is the host's, which starts at 1.
D3D12_COMPARISON_FUNC ToHost(xenos::CompareFunction function) {
  // Guest value 0 becomes 1, D3D12_COMPARISON_FUNC_NEVER, and 7 becomes 8,
  // D3D12_COMPARISON_FUNC_ALWAYS.
  return static_cast<D3D12_COMPARISON_FUNC>(to_underlying(function) + 1);
}
D3D12_STENCIL_OP ToHost(xenos::StencilOp op) {
  // Here too 0 becomes 1, D3D12_STENCIL_OP_KEEP. A zeroed host field would be no valid operation,
  // so the offset matters even for the default.
  return static_cast<D3D12_STENCIL_OP>(to_underlying(op) + 1);
}

// Points into the vector without copying it, so the container must neither change nor go away
// while the result is in use.
D3D12_SHADER_BYTECODE DxbcBytecode(const std::vector<u8>& container) {
  return {container.data(), container.size()};
}

// Null passes, because the pixel shader is optional. An untranslated shader has no usable binary,
// so the pipeline is given up before the binary is read.
bool CheckTranslated(const D3D12Translation* translation, const char* stage) {
  if (!translation || translation->is_translated()) return true;
  QEL_LOG_ERROR(log::gpu, "{} shader {:016X} not translated", stage,
                translation->shader().ucode_hash());
  return false;
}

// Fills in the topology and the stages before the pixel shader. The vertex shader must not be
// null. False means a topology or a tessellation setup that the host cannot draw, and the caller
// then drops the descriptor.
bool SetVertexStages(const PipelineRuntimeDescription& runtime,
                     D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc) {
  const PipelineDescription& description = runtime.description;
  // The guest's vertex shader runs as the host's vertex shader in a plain draw, but as its domain
  // shader in a tessellated one.
  const D3D12_SHADER_BYTECODE guest_shader =
      DxbcBytecode(runtime.vertex_shader->translated_binary());
  // One field with two meanings: a topology type for kVertex, and a tessellation mode for the
  // other host vertex shader types.
  const u32 topology_or_mode = description.primitive_topology_type_or_tessellation_mode;
  desc.GS = Bytecode(runtime.geometry_shader);

  if (description.host_vertex_shader_type() == kVertex) {
    constexpr D3D12_PRIMITIVE_TOPOLOGY_TYPE kTopologyTypes[] = {
        D3D12_PRIMITIVE_TOPOLOGY_TYPE_POINT, D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE,
        D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE};
    // The value comes from a description that may have been read from a file, so it is checked
    // before it becomes an index. Only 0, 1 and 2 pass.
    if (topology_or_mode >= std::size(kTopologyTypes)) return false;
    desc.PrimitiveTopologyType = kTopologyTypes[topology_or_mode];
    desc.VS = guest_shader;
    return true;
  }
  const auto mode = static_cast<TessellationMode>(topology_or_mode);
  // Both columns must match. Discrete mode with kQuadDomainCPIndexed finds hull_discrete_quad_4,
  // while adaptive mode with the same domain finds no row and the pipeline is refused. A mode
  // outside the enumeration ends the same way.
  const auto* hull = std::ranges::find_if(kHullShaders, [&](const auto& row) {
    return row.mode == mode && row.domain == description.host_vertex_shader_type();
  });
  if (hull == std::end(kHullShaders)) return false;
  desc.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_PATCH;
  // With the guest shader moved to the domain stage, a fixed shader takes the vertex stage.
  // Adaptive mode has its own, and the other modes share one.
  desc.VS = mode == TessellationMode::kAdaptive ? Bytecode(shaders::tessellation_adaptive)
                                                : Bytecode(shaders::tessellation_indexed);
  desc.HS = Bytecode(hull->code);
  desc.DS = guest_shader;
  return true;
}

D3D12_INDEX_BUFFER_STRIP_CUT_VALUE GetStripCutValue(PipelineStripCutIndex index) {
  switch (index) {
    case PipelineStripCutIndex::kFFFF:
      return D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_0xFFFF;
    case PipelineStripCutIndex::kFFFFFFFF:
      return D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_0xFFFFFFFF;
    default:
      return D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_DISABLED;
  }
}

// A constant depth bias as the rasterizer takes it. A clamp of 0 means no limit, a positive one is
// an upper limit and a negative one a lower limit.
struct DepthBias {
  i32 units;
  float clamp;
};

// The depth_bias field holds either an integer bias, passed on unchanged, or the bits of a float
// offset. Direct3D scales the integer by the primitive's depth if the depth buffer is
// floating-point, so a fixed offset has to be made from the clamp. For a guest offset of 0.5 the
// clamp is 0.25. At a depth of 0.5 the largest bias gives about 2^31 * 2^-24 = 128, which the
// clamp cuts to 0.25.
DepthBias GetDepthBias(const PipelineDescription& description) {
  if (!description.has_float_depth_offset()) return {description.depth_bias, 0};
  // The largest bias exceeds the offset at any depth above 1/128 of it, so the clamp is what is
  // added. Host depth is halved, and a clamp of 0 would be none.
  const float offset = std::bit_cast<float>(description.depth_bias) / 2;
  // Zero, denormals, infinities and NaN all give no bias. Zero in particular would turn the clamp
  // off and leave the huge bias in force.
  if (!std::isnormal(offset)) return {};
  // Both values carry the sign of the offset. With opposite signs the clamp would not limit the
  // bias.
  return {offset < 0 ? -INT32_MAX : INT32_MAX, offset};
}

D3D12_RASTERIZER_DESC GetRasterizerState(const PipelineDescription& description,
                                         const RenderTargetOptions& options) {
  // The clamp limits the sum of the constant and the slope-scaled bias, so a float offset is also
  // the most that both can add together.
  const DepthBias depth_bias = GetDepthBias(description);
  // Direct3D takes the steeper of the two screen directions, hence the larger scale: a slope
  // factor of 2 at a scale of 1 by 3 becomes 6. Any cull mode other than front or back,
  // kDisableRasterization included, culls nothing here.
  return {
      .FillMode =
          description.fill_mode_wireframe ? D3D12_FILL_MODE_WIREFRAME : D3D12_FILL_MODE_SOLID,
      .CullMode = description.cull_mode == PipelineCullMode::kFront  ? D3D12_CULL_MODE_FRONT
                  : description.cull_mode == PipelineCullMode::kBack ? D3D12_CULL_MODE_BACK
                                                                     : D3D12_CULL_MODE_NONE,
      .FrontCounterClockwise = description.front_counter_clockwise,
      .DepthBias = depth_bias.units,
      .DepthBiasClamp = depth_bias.clamp,
      // The slope per host pixel shrinks as the resolution grows.
      .SlopeScaledDepthBias =
          description.depth_bias_slope_scaled * std::max(options.scale_x, options.scale_y),
      .DepthClipEnable = description.depth_clip,
  };
}

D3D12_DEPTH_STENCIL_DESC GetDepthStencilState(const PipelineDescription& d) {
  // Zeroed means that both tests are off, so each block below only has to describe a test that is
  // in use. Stencil can be on while depth stays off.
  D3D12_DEPTH_STENCIL_DESC state{};
  if (d.uses_depth()) {
    state.DepthEnable = true;
    state.DepthWriteMask = d.depth_write ? D3D12_DEPTH_WRITE_MASK_ALL : D3D12_DEPTH_WRITE_MASK_ZERO;
    state.DepthFunc = ToHost(d.depth_func);
  }
  if (d.stencil_enable) {
    state.StencilEnable = true;
    state.StencilReadMask = d.stencil_read_mask;
    state.StencilWriteMask = d.stencil_write_mask;
    // Direct3D's order is fail, depth fail, pass, function. The three operations have the same
    // type, so the compiler would not notice a swap.
    state.FrontFace = {ToHost(d.stencil_front_fail_op), ToHost(d.stencil_front_depth_fail_op),
                       ToHost(d.stencil_front_pass_op), ToHost(d.stencil_front_func)};
    state.BackFace = {ToHost(d.stencil_back_fail_op), ToHost(d.stencil_back_depth_fail_op),
                      ToHost(d.stencil_back_pass_op), ToHost(d.stencil_back_func)};
  }
  return state;
}

// Factors index a table of 16 and operations one of 8, so the description must keep its values
// below those sizes.
D3D12_RENDER_TARGET_BLEND_DESC GetBlendState(const PipelineRenderTarget& target) {
  const auto replaces = [](PipelineBlendFactor source, PipelineBlendFactor dest,
                           xenos::BlendOp op) {
    // Source times one plus destination times zero is the source itself, which needs no blending.
    // One switch covers color and alpha, so blending stays off only if both pass this test.
    return source == PipelineBlendFactor::kOne && dest == PipelineBlendFactor::kZero &&
           op == xenos::BlendOp::kAdd;
  };
  return {
      .BlendEnable =
          !replaces(target.src_blend, target.dest_blend, target.blend_op) ||
          !replaces(target.src_blend_alpha, target.dest_blend_alpha, target.blend_op_alpha),
      .SrcBlend = kBlendFactors[to_underlying(target.src_blend)],
      .DestBlend = kBlendFactors[to_underlying(target.dest_blend)],
      .BlendOp = kBlendOps[to_underlying(target.blend_op)],
      .SrcBlendAlpha = kBlendFactors[to_underlying(target.src_blend_alpha)],
      .DestBlendAlpha = kBlendFactors[to_underlying(target.dest_blend_alpha)],
      .BlendOpAlpha = kBlendOps[to_underlying(target.blend_op_alpha)],
      .RenderTargetWriteMask = static_cast<u8>(target.write_mask),
  };
}

}  // namespace

ComPtr<ID3D12PipelineState> PipelineStateFactory::CreateD3D12Pipeline(
    const PipelineRuntimeDescription& runtime) const {
  const PipelineDescription& description = runtime.description;
  std::string name = fmt::format("VS {:016X}", description.vertex_shader_hash);
  if (runtime.pixel_shader) name += fmt::format(", PS {:016X}", description.pixel_shader_hash);
  QEL_LOG_DEBUG(log::gpu, "Creating graphics pipeline with {}", name);
  // Must precede the steps below, which read the translated binaries.
  if (!CheckTranslated(runtime.vertex_shader, "Vertex") ||
      !CheckTranslated(runtime.pixel_shader, "Pixel"))
    return nullptr;

  D3D12_GRAPHICS_PIPELINE_STATE_DESC desc{};
  desc.pRootSignature = runtime.root_signature;
  desc.IBStripCutValue = GetStripCutValue(description.strip_cut_index);
  desc.RasterizerState = GetRasterizerState(description, render_target_cache_.options());
  // These defaults remain for pipelines without rasterization and for the interlock path. The
  // other path replaces them in SetOutputMerger.
  desc.SampleMask = D3D12_DEFAULT_SAMPLE_MASK;
  desc.SampleDesc.Count = 1;
  if (!SetVertexStages(runtime, desc)) return nullptr;
  // Without a pixel shader and without targets, only the vertex stages have an effect.
  if (description.cull_mode != PipelineCullMode::kDisableRasterization) {
    desc.PS = GetPixelShader(runtime);
    if (!SetOutputMerger(description, desc)) return nullptr;
  }

  ComPtr<ID3D12PipelineState> state;
  // Unlike the silent returns above, a refusal by the device is unexpected and is logged with the
  // shader hashes.
  if (FAILED(device_->CreateGraphicsPipelineState(&desc, IID_PPV_ARGS(&state)))) {
    QEL_LOG_ERROR(log::gpu, "Failed to create graphics pipeline with {}", name);
    return nullptr;
  }
  // Widening character by character is enough, as the name is pure ASCII.
  state->SetName(std::u16string(name.begin(), name.end()).c_str());
  return state;
}

// The cases are tried in order: the guest's own shader, the interlock path's depth-only shader, a
// depth conversion, and last no shader at all, which leaves depth to the fixed hardware.
D3D12_SHADER_BYTECODE PipelineStateFactory::GetPixelShader(
    const PipelineRuntimeDescription& runtime) const {
  const RenderTargetOptions& options = render_target_cache_.options();
  if (runtime.pixel_shader) return DxbcBytecode(runtime.pixel_shader->translated_binary());
  // The interlock path binds no depth buffer, so without some pixel shader a depth-only draw would
  // have no effect.
  if (options.path == RenderTargetPath::kRov) return DxbcBytecode(depth_only_pixel_shader_);
  // The conversion applies only to draws that use depth in the 24-bit float format. Other draws
  // keep the pixel stage empty.
  if (options.use_depth_float24_convert_in_ps && runtime.description.uses_depth() &&
      runtime.description.depth_format == xenos::DepthRenderTargetFormat::kD24FS8) {
    return options.use_depth_float24_round ? Bytecode(shaders::float24_round)
                                           : Bytecode(shaders::float24_truncate);
  }
  return {};
}

// Also changes RasterizerState, so the caller has to assign that first, or the forced sample count
// would be overwritten.
bool PipelineStateFactory::SetOutputMerger(const PipelineDescription& description,
                                           D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc) const {
  const RenderTargetOptions& options = render_target_cache_.options();
  const auto samples = static_cast<xenos::MsaaSamples>(description.sample_count_log2);
  // Checked on both paths, before the value is used to derive any host setting.
  if (samples > xenos::MsaaSamples::k4X) return false;
  if (options.path == RenderTargetPath::kRov) {
    // With no targets bound, only the forced count tells the rasterizer how many samples to cover.
    // Direct3D 12 takes 1 or 4 here but not 2, so 2X is refused.
    desc.RasterizerState.ForcedSampleCount = edram::SampleCount(samples);
    return samples != xenos::MsaaSamples::k2X;
  }

  desc.SampleDesc.Count = options.host_sample_count(samples);
  desc.SampleMask = options.host_sample_mask(samples);
  desc.DepthStencilState = GetDepthStencilState(description);
  if (description.uses_depth_or_stencil())
    desc.DSVFormat = render_target_cache_.GetDepthDXGIFormat(description.depth_format);
  // Without this, Direct3D would apply the blend state and write mask of target 0 to all targets.
  desc.BlendState.IndependentBlendEnable = true;
  for (u32 i = 0; i < xenos::kMaxColorRenderTargets; ++i) {
    const PipelineRenderTarget& target = description.render_targets[i];
    if (!target.used) continue;
    // The count has to reach the highest used index, not the number of used targets. With targets
    // 0 and 2 in use it ends at 3, and slot 1 keeps DXGI_FORMAT_UNKNOWN.
    desc.NumRenderTargets = i + 1;
    desc.RTVFormats[i] = render_target_cache_.GetColorDrawDXGIFormat(target.format);
    if (desc.RTVFormats[i] == DXGI_FORMAT_UNKNOWN) return false;
    desc.BlendState.RenderTarget[i] = GetBlendState(target);
  }
  return true;
}

}  // namespace qel::graphics::d3d12
