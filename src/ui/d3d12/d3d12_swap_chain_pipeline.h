/*
 * Builds the description of a graphics pipeline that renders to a swap chain buffer, from a root
 * signature and two compiled shaders.
 */
#pragma once

#include <qel/ui/d3d12/d3d12_presenter.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <span>

namespace qel::ui::d3d12 {

// A pipeline that draws opaque, unculled triangles to a swap chain buffer.
inline D3D12_GRAPHICS_PIPELINE_STATE_DESC SwapChainPipelineDesc(ID3D12RootSignature* root_signature,
                                                                std::span<const u32> vertex_shader,
                                                                std::span<const u32> pixel_shader) {
  // Both the write mask and the sample mask must be set, since zero in either would suppress the
  // output. Fields not named are zero, which leaves blending, depth and stencil tests off and
  // gives no input layout. The shader spans are referenced, so they must outlive the use of the
  // description.
  return {
      .pRootSignature = root_signature,
      .VS = util::Bytecode(vertex_shader),
      .PS = util::Bytecode(pixel_shader),
      .BlendState = {.RenderTarget = {{.RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL}}},
      .SampleMask = UINT32_MAX,
      .RasterizerState = {.FillMode = D3D12_FILL_MODE_SOLID,
                          .CullMode = D3D12_CULL_MODE_NONE,
                          .DepthClipEnable = true},
      .PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE,
      .NumRenderTargets = 1,
      .RTVFormats = {D3D12Presenter::kSwapChainFormat},
      .SampleDesc = {.Count = 1},
  };
}

}  // namespace qel::ui::d3d12
