/*
 * Copies host render targets back into the EDRAM buffer with one compute dispatch per tile
 * rectangle. DumpHostRenderTargets() first queues the transitions and gathers the views of all
 * sources, then commits the views, sorts the rectangles and lets Dump() record each one. Pipelines
 * are created on first use and cached by a key without base and pitch, so targets that differ only
 * in those share one. Afterwards the buffer is marked as having unordered writes, which a later
 * CommitWrites() turns into a barrier.
 */
#include "graphics/d3d12/render_target/dump_pass.h"

#include <fmt/format.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <algorithm>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/render_target/dump_shader.h"

namespace qel::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

// The color root signature lacks the stencil, so its last two parameters are one lower.
enum RootParameter : u32 { kOffsets, kSource, kStencil, kPitches, kEdram };

// One element of the view is one guest sample, so a thread stores its sample with a single typed
// write.
EdramView GetDestView(EdramSurfaceKey source) {
  return source.is_64bpp() ? EdramView::kR32G32UintUAV : EdramView::kR32UintUAV;
}

}  // namespace

bool DumpPass::Initialize() {
  for (const bool is_depth : {false, true}) {
    std::vector parameters = {util::RootConstants(0, 1), util::RootTable(kRangeT[0]),
                              util::RootTable(kRangeT[1]), util::RootConstants(1, 1),
                              util::RootTable(kRangeU0)};
    // Removing the stencil table shifts what follows: in the color signature kPitches is parameter
    // 2 instead of 3, and kEdram is 3 instead of 4. Dump() subtracts the same one.
    if (!is_depth) parameters.erase(parameters.begin() + kStencil);
    root_signatures_[is_depth] = context_.CreateRootSignature(parameters);
    if (!CheckCreated(root_signatures_[is_depth],
                      fmt::format("the {} render target dumping root signature",
                                  is_depth ? "depth" : "color"))) {
      return false;
    }
  }
  return true;
}

ID3D12PipelineState* DumpPass::GetOrCreateDumpPipeline(EdramSurfaceKey surface) {
  const EdramSurfaceKey key = GetDumpPipelineKey(surface);
  // The entry is inserted before the pipeline is created. A failure leaves a null pointer in the
  // map, and later calls return it without another attempt.
  const auto [it, is_new] = pipelines_.try_emplace(key.bits());
  if (is_new) {
    GenerateDumpShader(key, context_.options, built_shader_);
    const u32 samples = edram::SampleCount(key.msaa);
    it->second = context_.CreateComputePipeline(
        root_signatures_[key.is_depth].Get(), built_shader_,
        fmt::format("RT Dump {} {}xMSAA", key.format_name(), samples));
    CheckCreated(
        it->second,
        fmt::format("a render target dumping pipeline for {}-sample render targets with format {}",
                    samples, key.format_name()));
  }
  return it->second.Get();
}

bool DumpPass::TryDirectHostResolve(const TileArea& area, std::span<OwnedRect> rects) {
  const auto has_pipeline = [&](const OwnedRect& rect) {
    return GetOrCreateDumpPipeline(rect.render_target->key()) != nullptr;
  };
  // Every pipeline is checked before anything is recorded, and those created here are found in the
  // cache by the dump itself. An empty list returns false here, while DumpHostRenderTargets()
  // counts it as success.
  return !rects.empty() && std::ranges::all_of(rects, has_pipeline) &&
         DumpHostRenderTargets(area, rects);
}

bool DumpPass::DumpHostRenderTargets(const TileArea& area, std::span<OwnedRect> rects) {
  if (rects.empty()) return true;

  D3D12CommandProcessor& command_processor = context_.command_processor;
  context_.edram.Transition(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  // The transition does nothing if the buffer is already in this state, and then earlier
  // dispatches' writes still need a UAV barrier before these dispatches write.
  context_.edram.CommitWrites(EdramModification::kUnordered);
  views_.Clear();
  for (const OwnedRect& rect : rects) {
    D3D12RenderTarget& source = *AsD3D12(rect.render_target);
    source.Transition(command_processor, D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
    source.AddSourceViews(views_);
    views_.Add(GetDestView(source.key()));
  }
  if (!views_.Commit()) return false;

  // Rectangles with the same pipeline come together, and within them those of the same target,
  // which keeps pipeline and argument changes few. The row and start only settle the order inside
  // a target.
  std::ranges::sort(rects, {}, [](const OwnedRect& rect) {
    const EdramSurfaceKey key = rect.render_target->key();
    return std::array{GetDumpPipelineKey(key).bits(), key.bits(), rect.row_first,
                      rect.first_row_start};
  });
  bool complete = true;
  RootArguments arguments(command_processor, RootArguments::Pipeline::kCompute);
  for (const OwnedRect& rect : rects) {
    if (ID3D12PipelineState* pipeline = GetOrCreateDumpPipeline(rect.render_target->key())) {
      command_processor.SetExternalPipeline(pipeline);
      Dump(area, rect, arguments);
    } else {
      // The remaining rectangles are still dumped, and the caller learns from the result that the
      // buffer is incomplete.
      complete = false;
    }
  }
  return complete;
}

void DumpPass::Dump(const TileArea& area, const OwnedRect& rect, RootArguments& arguments) {
  const D3D12RenderTarget& source = *AsD3D12(rect.render_target);
  const EdramSurfaceKey key = source.key();
  const u32 skipped = key.is_depth ? 0 : 1;
  // The signature comes first because root arguments belong to the signature that is set, and
  // changing it invalidates them.
  arguments.SetSignature(root_signatures_[key.is_depth].Get());
  arguments.SetTable(kEdram - skipped, views_[GetDestView(key)]);
  arguments.SetConstant(kPitches - skipped, DumpPitches{area.pitch, key.row_tiles()});
  if (key.is_depth) arguments.SetTable(kStencil, views_[source.stencil_srv()]);
  arguments.SetTable(kSource, views_[source.srv()]);

  const RenderTargetOptions& options = context_.options;
  dispatches_.clear();
  rect.SplitOwnedRectToDispatches(area, dispatches_);
  for (const TileDispatch& dispatch : dispatches_) {
    arguments.SetConstant(kOffsets, DumpOffsets{area.base + dispatch.offset_tiles, key.base_tile});
    // The shift applies to the whole product. Three tiles at a horizontal scale of 2 take 3 * 2 <<
    // 1 = 12 groups at 32 bpp, where a group covers half a tile, and 6 at 64 bpp. Vertically a
    // group spans a full tile.
    context_.Dispatch(dispatch.width_tiles * options.scale_x << !key.is_64bpp(),
                      dispatch.height_rows * options.scale_y);
  }
  context_.edram.MarkModified(EdramModification::kUnordered);
}

}  // namespace qel::graphics::d3d12
