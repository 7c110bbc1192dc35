/*
 * Clears the depth and color surfaces of a resolve directly in the EDRAM buffer with compute
 * shaders. Clear() commits the buffer's view and sets the root signature and table once, then
 * ClearSurface() sends constants, picks a pipeline by sample size and dispatches for each surface
 * to be cleared. Both surfaces share the rectangle but have their own value and EDRAM placement.
 * The modification level kept by the EDRAM buffer links the two: the first clear marks its writes,
 * and the second waits for them.
 */
#include "graphics/d3d12/render_target/edram_clear_pass.h"

#include <fmt/format.h>
#include <qel/bits.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include "graphics/d3d12/command_processor.h"
#include "shaders/resolve_clear_32bpp.h"
#include "shaders/resolve_clear_32bpp_scaled.h"
#include "shaders/resolve_clear_64bpp.h"
#include "shaders/resolve_clear_64bpp_scaled.h"

namespace qel::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

enum RootParameter : u32 { kConstants, kEdram };

// A thread clears 8 samples of a row, and a group has 8 x 8 threads.
constexpr u32 kGroupSize = 8;

// Copied word for word into the root constants at b0, so the order and size of the members are
// part of the shaders' interface.
struct Constants {
  u64 value;
  draw_util::ResolveEdramInfo edram_info;
  draw_util::ResolveCoordinateInfo coordinate_info;
};
constexpr u32 kConstantCount = sizeof(Constants) / sizeof(u32);

// By sample size, then unscaled and scaled.
constexpr std::span<const u32> kShaders[2][2] = {
    {shaders::resolve_clear_32bpp, shaders::resolve_clear_32bpp_scaled},
    {shaders::resolve_clear_64bpp, shaders::resolve_clear_64bpp_scaled},
};

}  // namespace

bool EdramClearPass::Initialize() {
  root_signature_ = context_.CreateRootSignature(
      {{util::RootConstants(0, kConstantCount), util::RootTable(kRangeU0)}});
  if (!CheckCreated(root_signature_, "the resolve EDRAM buffer clear root signature")) return false;

  // The index is 0 for 32 bpp and 1 for 64 bpp, the same order as in kShaders and as
  // format_is_64bpp selects in ClearSurface().
  for (u32 i = 0; i < pipelines_.size(); ++i) {
    const u32 bpp = 32 << i;
    pipelines_[i] = context_.CreateComputePipeline(root_signature_.Get(),
                                                   kShaders[i][context_.options.is_scaled()],
                                                   fmt::format("Resolve Clear {}bpp", bpp));
    if (!CheckCreated(pipelines_[i],
                      fmt::format("the {}bpp resolve EDRAM buffer clear pipeline", bpp))) {
      return false;
    }
  }
  return true;
}

bool EdramClearPass::Clear(const draw_util::ResolveInfo& info) {
  // One view serves both sample sizes: a 16-byte element holds four 32-bpp samples or two 64-bpp
  // ones.
  constexpr EdramView kView = EdramView::kR32G32B32A32UintUAV;
  views_.Clear();
  views_.Add(kView);
  // Nothing has been recorded yet at this point, so a failure leaves the command list untouched.
  if (!views_.Commit()) return false;

  DeferredCommandList& list = context_.command_processor.deferred_command_list();
  list.SetComputeRootSignature(root_signature_.Get());
  list.SetComputeRootDescriptorTable(kEdram, views_[kView]);
  // Depth goes first, so where both surfaces share tiles the color value is what remains.
  if (info.IsClearingDepth()) ClearSurface(info, info.depth_edram_info, info.rb_depth_clear);
  if (info.IsClearingColor()) ClearSurface(info, info.color_edram_info, info.color_clear_value());
  return true;
}

void EdramClearPass::ClearSurface(const draw_util::ResolveInfo& info,
                                  draw_util::ResolveEdramInfo surface, u64 value) {
  // The guest may place depth and color on the same tiles, where the two clears must not race.
  context_.edram.CommitWrites(EdramModification::kUnordered);
  const Constants constants{value, surface, info.coordinate_info};
  context_.command_processor.deferred_command_list().SetComputeRoot32BitConstants(
      kConstants, kConstantCount, &constants, 0);
  context_.command_processor.SetExternalPipeline(pipelines_[surface.format_is_64bpp].Get());

  const xenos::MsaaSamples msaa = surface.msaa_samples;
  // Each thread covers 8 samples, so the width in units of 8 pixels, scaled and multiplied by the
  // sample columns, is the thread count. A width of 640 pixels at scale 2 with two sample columns
  // gives 80 * 2 << 1 = 320 threads, or 40 groups.
  const u32 threads_x = info.coordinate_info.width_div_8 * context_.options.scale_x
                        << xenos::SampleColumnsLog2(msaa);
  // The width is rounded up so that a partly filled last group still runs. The height needs no
  // division, as a group has 8 rows and the value already counts in eights.
  context_.Dispatch(divide_round_up(threads_x, kGroupSize),
                    info.height_div_8 * context_.options.scale_y << xenos::SampleRowsLog2(msaa));
  context_.edram.MarkModified(EdramModification::kUnordered);
}

}  // namespace qel::graphics::d3d12
