/*
 * Plays small guest GPU scenes through the D3D12 render target code and checks guest memory, a
 * captured image or the scene's model of the EDRAM. The first test drives a replay directly. The
 * others use EdramScene: Load puts known words into tiles, an operation follows, TakeErrors gives
 * the logged messages, and CompareWords returns an empty string when the EDRAM matches the model.
 */
#include <algorithm>
#include <catch2/generators/catch_generators.hpp>

#include "edram_scene.h"
#include "gpu_device.h"

namespace qel::test {
namespace {

using enum ColorRenderTargetFormat;
using Messages = std::vector<std::string>;

// Makes the creation of pipelines fail while `work` runs.
void WithFailingPipelines(auto&& work) {
  // The object needs a name: an unnamed temporary would be destroyed before `work` is called.
  const LayerSwitches switches("fail_pipelines");
  work();
}

TEST_CASE("a drawn triangle reaches guest memory and the screen") {
  const std::string path = GENERATE("rtv", "rov");
  // The two generators give four runs. Bindless is on at scale 1 and off at 2, so both modes meet
  // both paths without more runs.
  const u32 scale = GENERATE(1, 2);
  CAPTURE(path, scale);
  gpureplay::Replay replay({.variables = {{"readback_resolve", "full"},
                                          {"render_target_path_d3d12", path},
                                          {"resolution_scale", std::to_string(scale)},
                                          {"d3d12_bindless", scale == 1 ? "true" : "false"}}});
  // The lower left half is white. Its last two rows of tiles are past the end of the EDRAM. The
  // vertices share a page with a small texture that is resolved before they are used.
  replay.Run(R"(
include common.scene
set RB_COLOR_INFO color_base=2046
set RB_COLOR_CLEAR 0xFFFF0000
resolve FRONT 64x64 color_clear_enable=1
vertices vf0 0x100F00 f32
  -1  1 0 1   1 1 1 1
   1 -1 0 1   1 1 1 1
  -1 -1 0 1   1 1 1 1
resolve 0x100000 8x8 format=5_6_5
draw TriangleList 3
resolve FRONT 64x64
swap FRONT 64x64)");

  const Resolve front{.dest_pitch = 64};
  // At (50, 51) x is less than y, which is inside the triangle. Its mirror (51, 50) keeps the
  // colour of the first resolve's clear.
  CHECK(replay.Read32(0x02000000 + front.TexelOffset(50, 51)) == 0xFFFFFFFF);
  CHECK(replay.Read32(0x02000000 + front.TexelOffset(51, 50)) == 0xFFFF0000);

  // The diagonal has the steps of host pixels.
  const gpureplay::Image image = replay.Capture();
  REQUIRE(image.width == 64 * scale);
  REQUIRE(image.height == 64 * scale);
  // The clear colour 0xFFFF0000 reads as 0xFF in the capture. At scale 2, host pixels (0, 1) and
  // (1, 0) belong to one guest pixel but must differ, so an image enlarged from guest pixels would
  // fail.
  u32 wrong = 0;
  for (u32 y = 0; y < image.height; ++y) {
    for (u32 x = 0; x < image.width; ++x) wrong += image.Pixel(x, y) != (x < y ? 0xFFFFFF : 0xFF);
  }
  CHECK(wrong == 0);
  CHECK(replay.Errors() == Messages{});
}

TEST_CASE("a draw or a clear of an invalid surface changes nothing") {
  EdramScene scene;
  const Tiles tiles{.base = 0, .pitch = 1, .rows = 1};
  scene.Load(tiles);
  const std::pair<Surface, const char*> cases[] = {
      {{.pitch = 8193},
       "Surface pitch 8193 larger than the maximum texture width 8192 specified by the guest"},
      {{.samples = 8}, "8x MSAA requested by the guest, Xenos only supports up to 4x"},
  };
  for (const auto& [surface, message] : cases) {
    scene.Bind(surface, {});
    scene.Draw({0, 0, 8, 8}, {});
    // `at` throws if nothing was logged, so a missing message fails the test.
    CHECK(scene.TakeErrors().at(0) == message);
  }
  scene.RunResolve({.source = {ColorRenderTargetFormat{9}}, .rect = {0, 0, 8, 8}}, {.color = 0});
  CHECK(scene.TakeErrors().at(0) == "D3D12RenderTargetCache: Unknown color render target format 9");
  CHECK(scene.CompareWords(tiles) == "");
}

TEST_CASE("a resolve without a valid destination still clears") {
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  const Tiles tiles{.base = 0, .pitch = 1, .rows = 2};
  scene.Load(tiles);
  scene.Run(
      "set RB_COLOR_CLEAR 0x12345678\n"
      "resolve FRONT 32x16 format=DXT1 color_clear_enable=1");
  // The commands were given as text, so the model is told of the clear here. Pixels outside 32x16
  // must keep the loaded words.
  scene.model().Fill(tiles.AsSurface(k_8_8_8_8, 1), {0, 0, 32, 16}, 0x12345678);
  CHECK(scene.TakeErrors() ==
        Messages{"Tried to resolve to format k_DXT1, which is not a ColorFormat"});
  CHECK(scene.replay().Read32(0x02000000) == 0);
  CHECK(scene.CompareWords(tiles) == "");
}

TEST_CASE("a failed transfer pipeline is reported once, and other transfers go on") {
  // No guest pipeline must be left for a thread to create when all fail.
  EdramScene scene({.variables = {{"async_shader_compilation", "false"}}});
  const Tiles tiles{.base = 0, .pitch = 1, .rows = 1};
  scene.TakeOver({100, 1, 1}, k_32_FLOAT, 1);  // creates the guest's pipeline
  scene.Load(tiles);
  WithFailingPipelines([&] { scene.TakeOver(tiles, k_32_FLOAT, 1); });
  CHECK(scene.TakeErrors().back() ==
        "D3D12RenderTargetCache: Failed to create a render target ownership transfer pipeline for "
        "1-sample k_8_8_8_8 -> 1-sample k_32_FLOAT for mode 1");

  // Pipelines can be created again, but the failed one is not retried: the same transfer still
  // loses the words, hence the expected mismatch.
  scene.Load(tiles);
  scene.TakeOver(tiles, k_32_FLOAT, 1);
  CHECK(scene.CompareWords(tiles) != "");
  scene.Load(tiles);
  scene.TakeOver(tiles, k_16_16, 1);
  CHECK(scene.CompareWords(tiles) == "");
}

TEST_CASE("a resolve whose dump pipeline has failed neither copies nor clears") {
  // As above.
  EdramScene scene({.variables = {{"direct_host_resolve", GENERATE("true", "false")},
                                  {"async_shader_compilation", "false"}}});
  const Tiles tiles{.base = 0, .pitch = 1, .rows = 1};
  const Resolve resolve{.rect = {0, 0, 32, 16}};
  scene.Load(tiles);
  WithFailingPipelines([&] { scene.RunResolve(resolve); });
  const Messages errors = scene.TakeErrors();
  CHECK(std::ranges::count(errors,
                           "D3D12RenderTargetCache: Failed to create a render target dumping "
                           "pipeline for 1-sample render targets with format k_8_8_8_8") == 1);

  // The failure outlasts the failing scope. The clear to 0 is requested so that a clear without a
  // copy shows up in the comparison below.
  const std::span<const u8> dest = scene.RunResolve(resolve, {.color = 0});
  CHECK(scene.TakeErrors().at(0) ==
        "D3D12RenderTargetCache: Failed to dump host render targets for resolve");
  CHECK(std::ranges::all_of(dest, [](u8 byte) { return byte == EdramScene::kBackground; }));
  // The failed pipeline serves one-sample k_8_8_8_8 targets, so the words move to k_32_FLOAT
  // before they are compared.
  scene.TakeOver(tiles, k_32_FLOAT, 1);
  CHECK(scene.CompareWords(tiles) == "");
}

}  // namespace
}  // namespace qel::test
