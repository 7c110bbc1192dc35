#pragma once

#include <array>
#include <span>

#include "graphics/d3d12/render_target/render_target.h"

namespace qel::graphics::d3d12 {

// Saves the host depth of a render target in the EDRAM buffer, for a transfer that both reads and
// overwrites it. With host render targets the buffer is only scratch memory, so the copy starts at
// tile 0 and does not swap tile halves.
class HostDepthStore {
 public:
  explicit HostDepthStore(const PassContext& context) : context_(context), views_(context) {}

  bool Initialize();

  // Returns false when the descriptors have run out.
  bool Store(D3D12RenderTarget& target, std::span<const PixelRect> rects);

 private:
  const PassContext& context_;
  PassViews views_;
  ComPtr<ID3D12RootSignature> root_signature_;
  std::array<ComPtr<ID3D12PipelineState>, 3> pipelines_;  // by sample count
};

}  // namespace qel::graphics::d3d12
