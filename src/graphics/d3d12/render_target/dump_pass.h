#pragma once

#include <array>
#include <span>
#include <unordered_map>
#include <vector>

#include "graphics/d3d12/render_target/render_target.h"

namespace qel::graphics::d3d12 {

// Writes the contents of host render targets into the EDRAM buffer, where a resolve reads them.
class DumpPass {
 public:
  explicit DumpPass(const PassContext& context) : context_(context), views_(context) {}

  bool Initialize();

  // `rects` are the owned parts of `area`; they get reordered. Returns false when descriptors have
  // run out or a pipeline is missing.
  bool DumpHostRenderTargets(const TileArea& area, std::span<OwnedRect> rects);

  // The same, but it records nothing unless every rectangle can be dumped.
  bool TryDirectHostResolve(const TileArea& area, std::span<OwnedRect> rects);

 private:
  // Returns null after a failure, which is logged once and not retried.
  ID3D12PipelineState* GetOrCreateDumpPipeline(EdramSurfaceKey surface);
  void Dump(const TileArea& area, const OwnedRect& rect, RootArguments& arguments);

  const PassContext& context_;
  // For color and for depth.
  std::array<ComPtr<ID3D12RootSignature>, 2> root_signatures_;
  std::unordered_map<u32, ComPtr<ID3D12PipelineState>> pipelines_;  // by the bits of the key

  // Kept for their storage.
  PassViews views_;
  std::vector<TileDispatch> dispatches_;
  std::vector<u32> built_shader_;
};

}  // namespace qel::graphics::d3d12
