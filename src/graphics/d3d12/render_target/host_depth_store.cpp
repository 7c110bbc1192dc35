/*
 * Copies the depth of a render target into the EDRAM buffer with a compute shader, one dispatch
 * for each rectangle. Initialize builds a shared root signature and one pipeline per sample count,
 * and has to succeed before Store is called. Store obtains its descriptors first, then queues the
 * state changes and binds everything once, so that only the constants change between rectangles.
 */
#include "graphics/d3d12/render_target/host_depth_store.h"

#include <fmt/format.h>
#include <qel/bits.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include "graphics/d3d12/command_processor.h"
#include "shaders/host_depth_store_1x.h"
#include "shaders/host_depth_store_2x.h"
#include "shaders/host_depth_store_4x.h"

namespace qel::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

// The values are positions in the parameter list that Initialize passes to CreateRootSignature, so
// the two orders must change together.
enum RootParameter : u32 { kConstants, kSource, kDest };

// A thread stores 8 samples of a row, and a group has 8 x 8 threads.
constexpr u32 kGroupWidthSamples = 64;
constexpr u32 kGroupHeightSamples = 8;

// The fields fill two 32-bit words exactly: 11 + 10 + 11 bits, then 10 + 3 + 3 + 1 + 15. A field
// that grows has to take its bits from the same word, and the shaders must unpack the same layout.
struct Constants {
  // A surface of the largest pitch is a little wider than 8192 pixels, hence 11 bits.
  u32 x_div_8 : 11;
  u32 y_div_8 : 10;
  u32 width_div_8 : 11;

  u32 pitch_tiles : 10;
  u32 scale_x : 3;
  u32 scale_y : 3;
  u32 native_2x_msaa : 1;
  u32 padding : 15 = 0;
};
constexpr u32 kConstantCount = sizeof(Constants) / sizeof(u32);

}  // namespace

bool HostDepthStore::Initialize() {
  root_signature_ =
      context_.CreateRootSignature({{util::RootConstants(0, kConstantCount),
                                     util::RootTable(kRangeT[0]), util::RootTable(kRangeU0)}});
  if (!CheckCreated(root_signature_, "the host depth storing root signature")) return false;

  const std::span<const u32> code[] = {shaders::host_depth_store_1x, shaders::host_depth_store_2x,
                                       shaders::host_depth_store_4x};
  // Index i stands for 1 << i samples, so 0, 1 and 2 give 1, 2 and 4. Store indexes the array with
  // the guest sample count enumeration and relies on this order.
  for (u32 i = 0; i < pipelines_.size(); ++i) {
    pipelines_[i] = context_.CreateComputePipeline(root_signature_.Get(), code[i],
                                                   fmt::format("Host Depth Store {}xMSAA", 1 << i));
    if (!CheckCreated(pipelines_[i],
                      fmt::format("the {}-sample host depth storing pipeline", 1 << i))) {
      return false;
    }
  }
  return true;
}

// Rectangles are in unscaled guest pixels, and x, y, width and height must be multiples of 8,
// because the divisions below drop any remainder.
bool HostDepthStore::Store(D3D12RenderTarget& target, std::span<const PixelRect> rects) {
  constexpr EdramView kDestView = EdramView::kR32G32B32A32UintUAV;
  views_.Clear();
  views_.Add(target.srv());
  views_.Add(kDestView);
  // This comes before any transition or binding, so running out of descriptors leaves the tracked
  // resource states as they were.
  if (!views_.Commit()) return false;

  D3D12CommandProcessor& command_processor = context_.command_processor;
  DeferredCommandList& list = command_processor.deferred_command_list();
  const RenderTargetOptions& options = context_.options;
  const EdramSurfaceKey key = target.key();
  context_.edram.Transition(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  context_.edram.CommitWrites(EdramModification::kUnordered);
  target.Transition(command_processor, D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
  list.SetComputeRootSignature(root_signature_.Get());
  // The tables must follow the root signature, as setting a different signature invalidates the
  // arguments bound before it.
  list.SetComputeRootDescriptorTable(kSource, views_[target.srv()]);
  list.SetComputeRootDescriptorTable(kDest, views_[kDestView]);
  command_processor.SetExternalPipeline(pipelines_[static_cast<u32>(key.msaa)].Get());

  for (const PixelRect& rect : rects) {
    const Constants constants{.x_div_8 = rect.x / 8,
                              .y_div_8 = rect.y / 8,
                              .width_div_8 = rect.width / 8,
                              .pitch_tiles = key.pitch_tiles,
                              .scale_x = options.scale_x,
                              .scale_y = options.scale_y,
                              .native_2x_msaa = options.use_native_2x_msaa};
    list.SetComputeRoot32BitConstants(kConstants, kConstantCount, &constants, 0);
    // The multiplication binds before the shift. A width of 80 at scale 2 with a column shift of 1
    // gives 320 samples, which is 5 groups.
    const u32 columns = rect.width * options.scale_x << xenos::SampleColumnsLog2(key.msaa);
    const u32 rows = rect.height * options.scale_y << xenos::SampleRowsLog2(key.msaa);
    // A width may end inside a group, so 40 samples still need one group of 64. The height is a
    // multiple of 8, so the rows divide evenly.
    context_.Dispatch(divide_round_up(columns, kGroupWidthSamples), rows / kGroupHeightSamples);
  }
  context_.edram.MarkModified(EdramModification::kUnordered);
  return true;
}

}  // namespace qel::graphics::d3d12
