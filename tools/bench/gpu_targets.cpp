// The ownership transfers of frames with and without EDRAM aliasing.

#include <fmt/format.h>

#include "bench.h"
#include "graphics/d3d12/linked_gpu.h"
#include "graphics/d3d12/render_target/render_target_cache.h"

namespace qel::bench {
namespace {

using graphics::d3d12::D3D12CommandProcessor;
using test::LinkedGpu;

// Draws into each color base in turn, with a clearing resolve after each, for three frames.
std::size_t CountTransfers(LinkedGpu& gpu, std::initializer_list<u32> bases) {
  std::size_t count = 0;
  for (int frame = 0; frame < 3; ++frame) {
    for (const u32 base : bases) {
      gpu.Run(fmt::format("set RB_COLOR_INFO color_base={}\ndraw TriangleList 3", base));
      gpu.Call([&](D3D12CommandProcessor& processor) {
        for (const auto& list : processor.render_target_cache().draw_transfers()) {
          count += list.size();
        }
      });
      gpu.Run("resolve FRONT 64x64 color_clear_enable=1 depth_clear_enable=1");
    }
    gpu.Run("swap FRONT 64x64");
  }
  return count;
}

}  // namespace

void gpu_targets() {
  LinkedGpu gpu;
  gpu.RunFile("triangle.scene");
  gpu.Run("set RB_DEPTHCONTROL z_enable=1 z_write_enable=1 z_func=Always");
  const std::size_t separate = CountTransfers(gpu, {0, 100, 200});
  const std::size_t overlapping = CountTransfers(gpu, {0, 1});
  fmt::print("transfers in three frames: {} with separate targets, {} with overlapping ones\n",
             separate, overlapping);
}

}  // namespace qel::bench
