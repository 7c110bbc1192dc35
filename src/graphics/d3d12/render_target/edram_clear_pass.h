#pragma once

#include <array>

#include "graphics/d3d12/render_target/pass.h"
#include "graphics/util/draw_resolve.h"

namespace qel::graphics::d3d12 {

// Performs the clears of a resolve in the EDRAM buffer, on the interlock path.
class EdramClearPass {
 public:
  explicit EdramClearPass(const PassContext& context) : context_(context), views_(context) {}

  bool Initialize();

  // The buffer must be ready for unordered writes. Returns false when descriptors have run out.
  bool Clear(const draw_util::ResolveInfo& info);

 private:
  void ClearSurface(const draw_util::ResolveInfo& info, draw_util::ResolveEdramInfo surface,
                    u64 value);

  const PassContext& context_;
  PassViews views_;
  ComPtr<ID3D12RootSignature> root_signature_;
  std::array<ComPtr<ID3D12PipelineState>, 2> pipelines_;  // for 32 and for 64 bpp
};

}  // namespace qel::graphics::d3d12
