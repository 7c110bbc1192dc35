#pragma once

#include <array>

#include "graphics/d3d12/render_target/pass.h"
#include "graphics/util/draw_resolve.h"

namespace qel::graphics::d3d12 {

class D3D12SharedMemory;
class D3D12TextureCache;

// Copies the area of a resolve from the EDRAM buffer into the host's copy of guest memory, or into
// the scaled resolve memory when the resolution is scaled.
class ResolveCopyPass {
 public:
  explicit ResolveCopyPass(const PassContext& context) : context_(context), views_(context) {}

  bool Initialize();

  // Returns false, with nothing copied, when no shader fits or a resource cannot be had.
  bool Copy(const draw_util::ResolveInfo& info, D3D12SharedMemory& shared_memory,
            D3D12TextureCache& texture_cache);

 private:
  u32 constant_count() const;
  bool RequestDestination(const draw_util::ResolveInfo& info, D3D12SharedMemory& shared_memory,
                          D3D12TextureCache& texture_cache) const;
  // Transitions the destination and returns its view.
  D3D12_GPU_DESCRIPTOR_HANDLE UseDestination(u32 element_size_log2,
                                             D3D12SharedMemory& shared_memory,
                                             D3D12TextureCache& texture_cache) const;

  const PassContext& context_;
  PassViews views_;
  ComPtr<ID3D12RootSignature> root_signature_;
  std::array<ComPtr<ID3D12PipelineState>, draw_util::kResolveCopyShaders.size()> pipelines_;
};

}  // namespace qel::graphics::d3d12
