/*
 * Creates the root signatures of all transfer modes up front and the pipelines when a key is first
 * requested. Initialize must succeed first, because pipeline creation takes the signature of the
 * key's mode from the array it fills. For a new key, CreatePipelines generates the pixel shader,
 * starts from the common fill description and has DescribeOutput adapt the formats and the depth
 * and stencil state. The result is cached under the bits of the key, and an empty one stands for a
 * failure.
 */
#include "graphics/d3d12/render_target/transfer_pipelines.h"

#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include "graphics/d3d12/render_target/formats.h"
#include "graphics/d3d12/render_target/transfer_shader.h"
#include "graphics/flags.h"
#include "shaders/transfer_vert.h"

namespace qel::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

// The fields left at zero place the position at offset 0 of slot 0, which matches the two floats
// of a vertex in the transfer pass.
constexpr D3D12_INPUT_ELEMENT_DESC kPositionElement = {.SemanticName = "POSITION",
                                                       .Format = DXGI_FORMAT_R32G32_FLOAT};

// The stencil test always passes, so each sample that also passes the depth test takes the
// reference value. The caller chooses what happens to samples that fail the depth test.
void EnableStencilWrite(D3D12_DEPTH_STENCIL_DESC& state, D3D12_STENCIL_OP depth_fail) {
  state.StencilEnable = true;
  state.StencilWriteMask = 0xFF;
  state.FrontFace = {.StencilFailOp = D3D12_STENCIL_OP_KEEP,
                     .StencilDepthFailOp = depth_fail,
                     .StencilPassOp = D3D12_STENCIL_OP_REPLACE,
                     .StencilFunc = D3D12_COMPARISON_FUNC_ALWAYS};
  state.BackFace = state.FrontFace;
}

void DescribeOutput(TransferPipelineKey key, const RenderTargetOptions& options,
                    D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc) {
  // Only the format is filled in, as this key serves just to interpret the number for color or
  // depth.
  const EdramSurfaceKey dest{.resource_format = key.dest_resource_format};
  const TransferOutput output = key.mode_info().output;
  if (output == TransferOutput::kColor) {
    desc.BlendState.RenderTarget[0].RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL;
    desc.NumRenderTargets = 1;
    desc.RTVFormats[0] =
        GetHostColorFormat(dest.color_format(), options.use_gamma_as_unorm16).bit_exact;
    return;
  }

  desc.DSVFormat = GetHostDepthFormat(dest.depth_format()).depth_stencil;
  D3D12_DEPTH_STENCIL_DESC& state = desc.DepthStencilState;
  // The full write mask set here is narrowed to a single bit for each pipeline in CreatePipelines.
  if (output == TransferOutput::kStencilBit)
    return EnableStencilWrite(state, D3D12_STENCIL_OP_KEEP);

  // Host depth must come through a transfer unchanged.
  desc.Flags = D3D12_PIPELINE_STATE_FLAG_UNROUNDED_DEPTH_OUTPUT;
  // Not rewriting unchanged depth keeps the host's depth compression effective. The stencil of
  // those samples must still be written.
  const bool skips_equal = FLAGS_depth_transfer_not_equal_test_storage_();
  state.DepthEnable = true;
  state.DepthWriteMask = D3D12_DEPTH_WRITE_MASK_ALL;
  state.DepthFunc = skips_equal ? D3D12_COMPARISON_FUNC_NOT_EQUAL : D3D12_COMPARISON_FUNC_ALWAYS;
  if (options.use_native_stencil_output) {
    // With NOT_EQUAL, a sample whose depth is unchanged fails the depth test, so its stencil has
    // to be replaced by the depth fail operation. With ALWAYS that operation is not reached.
    EnableStencilWrite(state, skips_equal ? D3D12_STENCIL_OP_REPLACE : D3D12_STENCIL_OP_KEEP);
  }
}

// The same format number means different things for color and depth, so the mode selects how each
// is named. A stencil bit output counts as depth, because it writes to a depth target.
void LogFailure(TransferPipelineKey key) {
  const TransferModeInfo& mode = key.mode_info();
  const std::string host_depth =
      mode.has_host_depth ? fmt::format(" + {}-sample host depth{}",
                                        edram::SampleCount(key.host_depth_source_msaa_samples),
                                        key.host_depth_source_is_copy ? " copy" : "")
                          : "";
  QEL_LOG_ERROR(
      log::gpu,
      "D3D12RenderTargetCache: Failed to create a render target ownership transfer pipeline for "
      "{}-sample {}{} -> {}-sample {} for mode {}",
      edram::SampleCount(key.source_msaa_samples),
      GetRenderTargetFormatName(mode.source_is_depth, key.source_resource_format), host_depth,
      edram::SampleCount(key.dest_msaa_samples),
      GetRenderTargetFormatName(mode.output != TransferOutput::kColor, key.dest_resource_format),
      static_cast<u32>(key.mode));
}

}  // namespace

bool TransferPipelines::Initialize() {
  // Lets modes with equal masks share a signature during this loop. Color to color and color to
  // depth both read the color (bit 1) and the address (bit 4), so both have mask 0x12. The array
  // keeps the signatures alive afterwards.
  std::unordered_map<u32, ComPtr<ID3D12RootSignature>> by_mask;
  for (u32 mode = 0; mode < root_signatures_.size(); ++mode) {
    const TransferBindings bindings =
        kTransferModes[mode].bindings(context_.options.use_native_stencil_output);
    ComPtr<ID3D12RootSignature>& shared = by_mask[bindings.mask];
    if (!shared) shared = CreateRootSignature(bindings);
    if (!CheckCreated(shared,
                      fmt::format("the render target ownership transfer root signature {:X}",
                                  bindings.mask))) {
      return false;
    }
    root_signatures_[mode] = shared;
  }
  return true;
}

ComPtr<ID3D12RootSignature> TransferPipelines::CreateRootSignature(
    TransferBindings bindings) const {
  std::vector<D3D12_ROOT_PARAMETER> parameters;
  // Parameters must be added in enum order without gaps, because RootParameter computes an index
  // by counting the lower bindings that are present.
  for (u32 i = 0; i < static_cast<u32>(TransferBinding::kCount); ++i) {
    const auto binding = static_cast<TransferBinding>(i);
    if (!bindings.Has(binding)) continue;
    // Constants and textures count their registers separately, so the address can be b1 while the
    // depth is t1.
    const u32 reg = GetShaderRegister(binding);
    parameters.push_back(IsRootConstant(binding)
                             ? util::RootConstants(reg, 1, D3D12_SHADER_VISIBILITY_PIXEL)
                             : util::RootTable(kRangeT[reg], D3D12_SHADER_VISIBILITY_PIXEL));
  }
  return context_.CreateRootSignature(parameters,
                                      D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT);
}

std::span<const TransferPipelines::Pipeline> TransferPipelines::GetOrCreateTransferPipelines(
    TransferPipelineKey key) {
  // The entry is inserted empty and stays so after a failure, which is what keeps later calls from
  // trying again. Elements of the map do not move when it grows, so a returned span stays valid
  // while other keys are added.
  const auto [it, is_new] = pipelines_.try_emplace(key.bits());
  if (is_new) {
    it->second = CreatePipelines(key);
    if (it->second.empty()) LogFailure(key);
  }
  return it->second;
}

std::vector<TransferPipelines::Pipeline> TransferPipelines::CreatePipelines(
    TransferPipelineKey key) {
  // The description refers to the bytecode in this reused buffer, so no other shader may be
  // generated until the pipelines below exist.
  GenerateTransferShader(key, context_.options, built_shader_);
  auto desc = context_.DescribeFillPipeline(root_signature(key.mode), shaders::transfer_vert,
                                            built_shader_, key.dest_msaa_samples);
  desc.InputLayout = {&kPositionElement, 1};
  DescribeOutput(key, context_.options, desc);

  const bool per_bit = key.mode_info().output == TransferOutput::kStencilBit;
  std::vector<Pipeline> pipelines(per_bit ? 8 : 1);
  for (u32 bit = 0; bit < pipelines.size(); ++bit) {
    // The eight pipelines differ only in this mask, from 0x01 for bit 0 to 0x80 for bit 7.
    if (per_bit) desc.DepthStencilState.StencilWriteMask = static_cast<u8>(1 << bit);
    pipelines[bit] = context_.CreateGraphicsPipeline(desc);
    // One missing bit would leave wrong stencil values, so a single failure discards the whole
    // set.
    if (!pipelines[bit]) return {};
  }
  return pipelines;
}

}  // namespace qel::graphics::d3d12
