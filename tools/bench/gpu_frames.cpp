// What a guest draw costs the "GPU Commands" thread, and whether memory stays level over many
// frames.

#include <fmt/format.h>
#include <qel/ui/d3d12/d3d12_provider.h>
#include <time.h>
#include <unistd.h>

#include <fstream>

#include "bench.h"
#include "gpu_draws.h"
#include "graphics/d3d12/linked_gpu.h"
#include "graphics/d3d12/render_target/render_target_cache.h"
#include "graphics/pipeline/shader/shader.h"

namespace qel::bench {
namespace {

using test::LinkedGpu;

// Each draw has other constants and another texture than the one before.
std::string Draws(u32 count) {
  std::string scene;
  for (u32 i = 0; i < count; ++i) {
    scene += fmt::format("constants vs c2 {} {} 0 0\ntexture tf0 {} 32x32\ndraw TriangleList 3\n",
                         i % 80, i % 47, 0x3100000 + i % 16 * 0x1000);
  }
  return scene;
}

// Compiled once, so that the benchmark is not one of the scene compiler.
std::vector<u32> Packets(gpureplay::Replay& replay, const std::string& scene) {
  std::vector<u32> words;
  for (const gpureplay::Step& step : replay.Compile(scene)) {
    if (const auto* write = std::get_if<gpureplay::MemoryWrite>(&step)) {
      replay.Write(write->address, write->bytes);
    } else {
      const auto& packet = std::get<gpureplay::PacketWords>(step);
      words.insert(words.end(), packet.begin(), packet.end());
    }
  }
  return words;
}

void Execute(LinkedGpu& gpu, std::span<const u32> packets) {
  gpu.Submit(packets);
  gpu.WaitUntilIdle();
}

// The least CPU time in some frames. It includes the thread's spinning before and after the
// packets.
double CommandThreadNanoseconds(LinkedGpu& gpu, std::span<const u32> packets,
                                std::span<const u32> present) {
  const auto cpu_time = [](auto&) {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return time.tv_sec * 1e9 + time.tv_nsec;
  };
  double best = 1e30;
  for (int frame = 0; frame < 20; ++frame) {
    const double start = gpu.Call(cpu_time);
    Execute(gpu, packets);
    best = std::min(best, gpu.Call(cpu_time) - start);
    Execute(gpu, present);
  }
  return best;
}

// The render target cache's part of a draw whose color and depth targets are those of the last one.
void PrintRenderTargetUpdate(graphics::d3d12::D3D12CommandProcessor& processor,
                             double draw_nanoseconds) {
  // With clipping on, the cache does not run the vertex shader.
  const graphics::Shader shader(graphics::xenos::ShaderType::kVertex, 0, nullptr, 0, false);
  graphics::reg::RB_DEPTHCONTROL depth_control{};
  depth_control.z_enable = true;
  const auto update = [&] {
    processor.render_target_cache().Update(true, depth_control, 0xF, shader);
  };
  processor.BeginSubmission(true);
  update();
  const std::size_t before = processor.deferred_command_list().size_bytes();
  Print("an update of unchanged render targets", Measure(update), "a guest draw", draw_nanoseconds);
  fmt::print("bytes recorded by those updates: {}\n",
             processor.deferred_command_list().size_bytes() - before);
}

double ResidentMiB() {
  u64 total_pages, resident_pages;
  std::ifstream("/proc/self/statm") >> total_pages >> resident_pages;
  return resident_pages * sysconf(_SC_PAGESIZE) / double{1 << 20};
}

}  // namespace

void gpu_frames() {
  constexpr u32 kDraws = 2000;
  LinkedGpu gpu;
  gpu.RunFile("draws/render_to_texture.scene");
  const std::vector<u32> present = Packets(gpu, "resolve FRONT 128x64\nswap FRONT 128x64");
  const std::vector<u32> few_draws = Packets(gpu, Draws(4));

  const double draws = CommandThreadNanoseconds(gpu, Packets(gpu, Draws(kDraws)), present);
  const u32 vendor =
      gpu.Call([](auto& processor) { return processor.provider().GetAdapterVendorID(); });
  Print("a guest draw on the command thread", draws / kDraws, "recording one in plain Vulkan",
        MeasurePlainVulkanDraw(vendor));
  gpu.Call([&](auto& processor) { PrintRenderTargetUpdate(processor, draws / kDraws); });

  fmt::print("resident memory after 1,000, 4,000, 7,000 and 10,000 frames:");
  for (u32 frame = 1; frame <= 10000; ++frame) {
    gpu.Submit(few_draws);
    Execute(gpu, present);
    if (frame % 3000 == 1000) fmt::print(" {:.1f}", ResidentMiB());
  }
  fmt::print(" MiB\n");
}

}  // namespace qel::bench
