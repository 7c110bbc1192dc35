#pragma once

#include <array>

#include "graphics/d3d12/render_target/binder.h"

namespace qel::graphics::d3d12 {

// Clears a rectangle of a host render target to the guest's packed value.
class ClearPass {
 public:
  ClearPass(const PassContext& context, RenderTargetBinder& binder)
      : context_(context), binder_(binder) {}

  bool Initialize();

  // The upper half of `value` is the second word of a 64-bpp sample.
  void Clear(D3D12RenderTarget& target, u64 value, const PixelRect& rect);

 private:
  void ClearByDrawing(D3D12RenderTarget& target, u64 value, const D3D12_RECT& rect);

  const PassContext& context_;
  RenderTargetBinder& binder_;
  ComPtr<ID3D12RootSignature> root_signature_;
  // For k_32_FLOAT and k_32_32_FLOAT, by sample count.
  std::array<std::array<ComPtr<ID3D12PipelineState>, 3>, 2> pipelines_;
};

}  // namespace qel::graphics::d3d12
