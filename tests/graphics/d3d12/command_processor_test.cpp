/*
 * Looks inside the Direct3D 12 command processor of a linked GPU, where a picture alone would not
 * show waste or a missing step. Scenes run as usual, and gpu.Call hands the processor itself to a
 * function. BytesRecorded combines the two and measures how much the deferred command list grows,
 * from which the tests tell what a draw has caused. Other tests use up the descriptor views, count
 * allocations or read the window title.
 */
#include "graphics/d3d12/command_processor.h"

#include <qel/platform/env.h>

#include <catch2/generators/catch_generators.hpp>

#include "gpu_device.h"
#include "graphics/d3d12/linked_gpu.h"
#include "graphics/d3d12/picture.h"
#include "graphics/flags.h"
#include "heap_operations.h"

namespace qel::graphics::d3d12 {
namespace {

using test::LinkedGpu;

// The two draws differ in position, texture and filter, so repeating them changes constants,
// texture and sampler bindings each time.
constexpr const char* kTexturedDraws = R"(
constants vs c2 0 0 0 0
texture tf0 0x3000000 32x32
draw RectangleList 3
constants vs c2 16 0 0 0
texture tf0 0x3010000 32x32 mag_filter=Linear
draw RectangleList 3
)";

// Valid while one submission stays open, as a submission in between would empty the list and spoil
// the difference. The callers therefore switch off d3d12_submit_on_primary_buffer_end.
std::size_t BytesRecorded(LinkedGpu& gpu, const std::string& scene) {
  const auto size = [](D3D12CommandProcessor& processor) {
    return processor.deferred_command_list().size_bytes();
  };
  const std::size_t before = gpu.Call(size);
  gpu.Run(scene);
  return gpu.Call(size) - before;
}

TEST_CASE("A draw records only what has changed") {
  LinkedGpu gpu({{"d3d12_submit_on_primary_buffer_end", "false"},
                 {"d3d12_bindless", GENERATE("true", "false")}});
  gpu.RunFile("draws/render_to_texture.scene");
  gpu.Run("draw RectangleList 3");
  const auto bytes_recorded_by = [&](const std::string& scene) {
    return BytesRecorded(gpu, scene + "\ndraw RectangleList 3");
  };
  constexpr std::size_t kDraw = 24, kRootArgument = 24;
  CHECK(bytes_recorded_by("") == kDraw);
  CHECK(bytes_recorded_by("constants vs c2 64 0 0 0") == kDraw);  // the same value
  CHECK(bytes_recorded_by("constants vs c3 1 2 3 4") == kDraw);   // which no shader reads
  // A new value costs one root argument more, 24 + 24 = 48 bytes.
  CHECK(bytes_recorded_by("constants vs c2 1 0 0 0") == kDraw + kRootArgument);
  CHECK(bytes_recorded_by("set RB_ALPHA_REF 0.5") == kDraw + kRootArgument);
}

TEST_CASE("Fresh vertices interrupt the draws only if one has used their pages") {
  LinkedGpu gpu({{"d3d12_submit_on_primary_buffer_end", "false"},
                 {"d3d12_async_submission", GENERATE("true", "false")}});
  gpu.RunFile("grid.scene");
  test::ExpectedPicture expected;
  u32 cell = 0;
  // Each draws a square from vertices that the CPU has just written.
  const auto draw_from = [&](u32 address) {
    expected.Square(cell % 8, cell / 8, 0xFFFFFF);
    const u32 x = 16 * (cell % 8) + 4, y = 16 * (cell / 8) + 4;
    ++cell;
    return BytesRecorded(gpu, fmt::format("vertices vf0 {0} f32 {1} {2} 0  {3} {2} 0  {3} {4} 0  "
                                          "{1} {4} 0\ndraw TriangleFan 4",
                                          address, x, y, x + 8, y + 8));
  };
  draw_from(0x3000000);
  // The first draw carried the setup, so this one on an untouched page is the yardstick.
  const std::size_t uninterrupted = draw_from(0x3001000);
  CHECK(draw_from(0x3002000) == uninterrupted);
  // An earlier draw in this submission reads from this page, so the new vertices must be ordered
  // after it, which takes extra commands.
  CHECK(draw_from(0x3001000) > uninterrupted);
  CHECK(draw_from(0x3003000) == uninterrupted);
  gpu.Run("swap FRONT 8x8");
  // The write before this draw, which begins a submission, has invalidated the whole block.
  draw_from(0x3002000);
  // Used before the swap, but by no draw of the new submission, so it costs no more than a fresh
  // page.
  CHECK(draw_from(0x3000000) == uninterrupted);
  gpu.Run(test::kPresentGrid);
  CHECK(expected.Difference(gpu.Capture()) == "");
}

// The picture cannot show a missing barrier on lavapipe, which finishes each draw before the next.
TEST_CASE("On the interlock path a barrier precedes a draw into another surface's tiles") {
  LinkedGpu gpu(
      {{"d3d12_submit_on_primary_buffer_end", "false"}, {"render_target_path_d3d12", "rov"}});
  gpu.Run("include grid.scene\ndraw TriangleFan 4");
  const auto draw_at = [&](u32 base) {
    return BytesRecorded(gpu,
                         fmt::format("set RB_COLOR_INFO color_base={}\ndraw TriangleFan 4", base));
  };
  // Base 100 is clear of the tiles that start at 0, and the return to 0 meets its own surface,
  // whose pixels the interlock keeps in order.
  const std::size_t without_barrier = draw_at(100);
  CHECK(draw_at(0) == without_barrier);
  // Base 101 lays a different surface over tiles that were written at 100.
  CHECK(draw_at(101) > without_barrier);
  // The barrier has also settled the first surface's writes.
  CHECK(draw_at(1) == without_barrier);
}

TEST_CASE("Draws allocate nothing after the first frames") {
  // The validation layer allocates whenever a fence is read.
  const std::string switches = platform::env::get("QEL_D3D12_TEST").value_or("");
  // The layer's switches are off just while the GPU is built, then restored for later tests.
  platform::env::unset("QEL_D3D12_TEST");
  // So does the statistics line, which is logged by the clock.
  LinkedGpu gpu({{"d3d12_submit_on_primary_buffer_end", "false"}, {"gpu_cp_stats_seconds", "0"}});
  platform::env::set("QEL_D3D12_TEST", switches);
  gpu.RunFile("draws/render_to_texture.scene");
  std::string draws;
  for (int i = 0; i < 50; ++i) draws += kTexturedDraws;
  const auto count = [&] {
    return gpu.Call([](auto&) { return test::CountHeapOperations().allocations; });
  };
  u64 allocations = 0;
  // The early frames fill pools and caches. Each pass overwrites the count, so only the last frame
  // is judged.
  for (int frame = 0; frame < 6; ++frame) {
    const u64 before = count();
    gpu.Run(draws);
    allocations = count() - before;
    gpu.Run(test::kPresentGrid);
    gpu.Capture();
  }
  CHECK(allocations == 0);
}

TEST_CASE("The scratch buffer has one user at a time, and views are granted all or none") {
  LinkedGpu gpu;
  gpu.Call([](D3D12CommandProcessor& processor) {
    constexpr auto kState = D3D12_RESOURCE_STATE_COPY_DEST;
    CHECK(!processor.RequestScratchGPUBuffer(1, kState));
    REQUIRE(processor.BeginSubmission(false));
    // Sizes are rounded up to steps of 16 MB: 20'000'000 is more than 16 << 20 and gets 32 << 20.
    // The last request for 1 byte still gets 32 MB, as the larger buffer is kept.
    for (const auto [size, buffer_size] :
         {std::pair{1, 16 << 20}, {20'000'000, 32 << 20}, {1, 32 << 20}}) {
      ID3D12Resource* buffer = processor.RequestScratchGPUBuffer(size, kState);
      CHECK(buffer->GetDesc().Width == u64(buffer_size));
      CHECK(!processor.RequestScratchGPUBuffer(1, kState));
      processor.ReleaseScratchGPUBuffer(buffer, kState);
    }

    while (processor.AllocateBindlessView() != kNoBindlessView) {
    }
    // Exactly two views are free now. The request for three fails without taking either, or the
    // one for two would fail as well.
    processor.ReleaseBindlessView(262142);
    processor.ReleaseBindlessView(262143);
    DescriptorHandlePair views[3];
    CHECK(!processor.RequestOneUseSingleViewDescriptors(3, views));
    CHECK(processor.RequestOneUseSingleViewDescriptors(2, views));
    CHECK(!processor.RequestOneUseSingleViewDescriptors(1, views));
    // One-use views come back when the submissions that held them have finished.
    CHECK(processor.AwaitAllSubmissions());
    CHECK(processor.RequestOneUseSingleViewDescriptors(2, views));
  });
}

TEST_CASE("A swap with too few views for FXAA is shown without it") {
  LinkedGpu gpu({{"swap_post_effect", "fxaa"}});
  gpu.RunFile("triangle.scene");
  const gpureplay::Image smoothed = gpu.Capture();
  gpu.Call([](D3D12CommandProcessor& processor) {
    // Views lent to earlier submissions have to be back first; otherwise they could be returned
    // later and give FXAA enough.
    CHECK(processor.AwaitAllSubmissions());
    while (processor.AllocateBindlessView() != kNoBindlessView) {
    }
    processor.ReleaseBindlessView(262142);
    processor.ReleaseBindlessView(262143);
  });
  gpu.Run("swap FRONT 64x64");
  // Half of the picture is the background, and FXAA blends some of that into the triangle's edges.
  CHECK(smoothed.Count(0x000040) < 64 * 64 / 2);
  CHECK(gpu.Capture().Count(0x000040) == 64 * 64 / 2);
  CHECK(gpu.Errors().empty());
}

TEST_CASE("Debug markers are recorded and replayed between other commands") {
  LinkedGpu gpu({{"gpu_debug_markers", "true"}, {"d3d12_submit_on_primary_buffer_end", "false"}});
  if (!IsGpuDebugMarkersEnabled()) SKIP("An earlier test in this process has fixed the setting");
  gpu.Call([](D3D12CommandProcessor& processor) {
    REQUIRE(processor.BeginSubmission(false));
    const std::size_t before = processor.deferred_command_list().size_bytes();
    // The width pads the text to 300 characters; the check below wants the list to grow by more
    // than 255 bytes.
    processor.BeginDebugEvent("%300d", 1);
    processor.SetDebugMarker("%s", "marker");
    processor.EndDebugEvent();
    CHECK(processor.deferred_command_list().size_bytes() > before + 255);
  });

  gpu.RunFile("draws/render_to_texture.scene");
  gpu.Run("draw RectangleList 3");
  constexpr std::size_t kDraw = 24;
  CHECK(BytesRecorded(gpu, "draw RectangleList 3") > kDraw);

  gpu.RunFile("triangle.scene");
  CHECK(gpu.Capture().Count(0x000040) == 64 * 64 / 2);
  CHECK(gpu.Errors().empty());
  // A resolve of nothing is reported, and records no other command.
  gpu.Run("draw TriangleFan 4");
  CHECK(BytesRecorded(gpu, "resolve 0x3000000 32x32 rect=0,0,0,0") > 0);
}

TEST_CASE("The title names the render target path and the scale that could be granted") {
  // Set before the GPU is built, as the scale is settled then. Of the 8x1 asked for, 7x1 is
  // granted, or 4x1 without sparse buffers.
  const test::LayerSwitches switches(GENERATE("", "no_sparse_buffers"));
  const std::string granted = test::LayerSwitches::IsSet("no_sparse_buffers") ? "4x1" : "7x1";
  LinkedGpu gpu({{"render_target_path_d3d12", "rov"}, {"draw_resolution_scale_x", "8"}});
  CHECK(gpu.Call([](D3D12CommandProcessor& processor) { return processor.GetWindowTitleText(); }) ==
        "Direct3D 12 - ROV " + granted);
  CHECK(test::CountMessages(gpu, "reducing to " + granted) == 1);
}

}  // namespace
}  // namespace qel::graphics::d3d12
