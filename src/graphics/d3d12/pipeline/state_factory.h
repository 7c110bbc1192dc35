#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>

#include <span>
#include <vector>

#include "graphics/d3d12/pipeline/description.h"
#include "graphics/d3d12/shader.h"

namespace qel::graphics::d3d12 {

class D3D12RenderTargetCache;

// A description with the shaders that it names and their root signature.
struct PipelineRuntimeDescription {
  PipelineDescription description;
  ID3D12RootSignature* root_signature;
  D3D12Translation* vertex_shader;
  D3D12Translation* pixel_shader;        // may be null
  std::span<const u32> geometry_shader;  // may be empty
};

// Builds pipeline state objects from descriptions. Immutable, so any thread may use it.
class PipelineStateFactory {
 public:
  // The depth-only pixel shader serves draws without a pixel shader on the interlock path.
  PipelineStateFactory(ID3D12Device* device, const D3D12RenderTargetCache& render_target_cache,
                       std::vector<u8> depth_only_pixel_shader)
      : device_(device),
        render_target_cache_(render_target_cache),
        depth_only_pixel_shader_(std::move(depth_only_pixel_shader)) {}

  // Returns null on failure, silently for state that the host cannot draw.
  ComPtr<ID3D12PipelineState> CreateD3D12Pipeline(const PipelineRuntimeDescription& runtime) const;

 private:
  D3D12_SHADER_BYTECODE GetPixelShader(const PipelineRuntimeDescription& runtime) const;
  bool SetOutputMerger(const PipelineDescription& description,
                       D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc) const;

  ID3D12Device* const device_;
  const D3D12RenderTargetCache& render_target_cache_;
  const std::vector<u8> depth_only_pixel_shader_;
};

}  // namespace qel::graphics::d3d12
