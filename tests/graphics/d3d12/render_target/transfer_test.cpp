/*
 * Checks that words in EDRAM keep their bits and places when render targets of other formats,
 * sample counts and pitches take over their tiles. A scene loads words, TakeOver hands the tiles
 * to one target after another, and CompareWords returns an empty text if nothing differs. The
 * order of the calls matters, as a takeover reads what the owners before it left. The depth test
 * draws with an equality comparison instead, because the host's extra precision does not show in
 * the guest's words.
 */
#include <catch2/generators/catch_generators.hpp>

#include "edram_scene.h"

namespace qel::test {
namespace {

using enum ColorRenderTargetFormat;
using enum DepthRenderTargetFormat;

// Twelve tiles, and EDRAM has 2048, so the first row is tiles 2044 to 2047 and the other two wrap
// around to tiles 0 to 7.
constexpr Tiles kTiles{.base = 2044, .pitch = 4, .rows = 3};
constexpr u32 kSampleCounts[] = {1, 2, 4};

// The words are read back from the last owner, without another transfer.
void CheckTransfer(EdramScene& scene, TargetFormat from, u32 from_samples, TargetFormat to,
                   u32 to_samples) {
  CAPTURE(from.name(), from_samples, to.name(), to_samples);
  scene.Load(kTiles);
  scene.TakeOver(kTiles, from, from_samples);
  // Another pitch makes another target even of the same format, and moves every row.
  scene.TakeOver({kTiles.base, 6, 2}, to, to_samples);
  // Six tiles by two rows are the same twelve as four by three, so the whole range is with its
  // last owner here. Tile 0 of EDRAM, for one, has moved from the start of the second row to the
  // fifth place of the first.
  CHECK(scene.CompareWords(kTiles) == "");
}

TEST_CASE("words keep their bits between any two formats") {
  EdramScene scene;
  for (const TargetFormat from : ResourceFormats()) {
    for (const TargetFormat to : ResourceFormats()) CheckTransfer(scene, from, 1, to, 1);
  }
}

TEST_CASE("words keep their places between any two sample counts") {
  EdramScene scene;
  const TargetFormat formats[] = {k_32_FLOAT, k_32_32_FLOAT, kD24S8};
  for (const TargetFormat from : formats) {
    for (const TargetFormat to : formats) {
      for (const u32 from_samples : kSampleCounts) {
        for (const u32 to_samples : kSampleCounts) {
          CheckTransfer(scene, from, from_samples, to, to_samples);
        }
      }
    }
  }
}

TEST_CASE("the stencil is transferred bit by bit where a shader cannot write it") {
  EdramScene scene({.variables = {{"native_stencil_value_output", "false"}}});
  CheckTransfer(scene, k_8_8_8_8_GAMMA, 1, kD24S8, 1);
  CheckTransfer(scene, k_2_10_10_10_FLOAT, 1, kD24FS8, 2);
  CheckTransfer(scene, k_16_16_16_16, 4, kD24S8, 4);
  CheckTransfer(scene, kD24FS8, 1, kD24S8, 1);
}

// About 3,000 pipelines, so it runs only when asked for by its tag.
TEST_CASE("every transfer pipeline keeps the words", "[.exhaustive]") {
  const bool native_stencil = GENERATE(true, false);
  EdramScene scene(
      {.variables = {{"native_stencil_value_output", native_stencil ? "true" : "false"}}});
  for (const TargetFormat from : ResourceFormats()) {
    for (const TargetFormat to : ResourceFormats()) {
      // The setting is about writing stencil, so color destinations are left to the run with true.
      if (!native_stencil && !to.is_depth) continue;
      for (const u32 from_samples : kSampleCounts) {
        for (const u32 to_samples : kSampleCounts) {
          CheckTransfer(scene, from, from_samples, to, to_samples);
        }
      }
    }
  }
}

TEST_CASE("one draw takes tiles from several owners, in the middle of their rows") {
  EdramScene scene({.variables = {{"depth_transfer_not_equal_test", "false"}}});
  // These are tiles 2038 to 2047 and 0 to 9. The owners that follow overlap: D24S8 takes 2041 to
  // 2046, 16_16_16_16 takes 2046 to 3, and 2_10_10_10 takes 3 and 4.
  const Tiles tiles{.base = 2038, .pitch = 5, .rows = 4};
  scene.Load(tiles);
  scene.TakeOver({2041, 3, 2}, kD24S8, 2);
  scene.TakeOver({2046, 2, 3}, k_16_16_16_16, 1);
  scene.TakeOver({3, 1, 2}, k_2_10_10_10, 4);
  CHECK(scene.CompareWords(tiles) == "");
  // Covers tiles 2039 to 2047 and 0 to 6, four to a row. The first row begins with two tiles that
  // nobody took since the load and ends with two of D24S8. The last row has two of 2_10_10_10 and
  // then two loaded ones.
  scene.TakeOver({2039, 4, 4}, k_16_16, 1);
  CHECK(scene.CompareWords(tiles) == "");
}

TEST_CASE("depth keeps the host's precision through another owner") {
  // The returning surface is the same target, which reads a copy of itself, or another one.
  const auto [returns_to_itself, samples] =
      GENERATE(table<bool, u32>({{true, 1}, {true, 2}, {true, 4}, {false, 2}}));
  EdramScene scene({.scale = {samples == 2 ? 3u : 1u, 1}, .bindless = samples == 4});
  const Tiles tiles{.base = 2046, .pitch = 2, .rows = 2};
  // Without a 24-bit host format, D24S8 is kept as floats too.
  for (const TargetFormat format : {kD24FS8, kD24S8}) {
    CAPTURE(format.name(), returns_to_itself, samples);
    const Surface depth = tiles.AsSurface(format, samples);
    const Rect rect = tiles.RectOf(depth);

    // Every pixel gets a depth of its own with more bits than the guest's format has.
    const auto draw_slope = [&](u32 depth_control) {
      scene.Set(reg::kRB_DEPTHCONTROL, depth_control);
      scene.Draw(rect, {.z = 0.3001f, .dz_dx = 0.00131f, .dz_dy = 0.00717f});
    };
    scene.Clear(depth, rect, 0);
    scene.Bind({}, depth);
    draw_slope(DepthControl(CompareFunction::kAlways, true));

    // What the other owner overwrites must not come back.
    const Surface color = tiles.AsSurface(k_8_8_8_8, 1);
    scene.TakeOver(tiles, k_8_8_8_8, 1);
    // This is the last of the four tiles. Read as D24S8, 0x123456 is a depth of about 0.07, while
    // the slope starts near 0.3 and rises, so the second slope cannot equal it.
    scene.Clear(color, {80, 16, 80, 16}, 0x12345600);
    if (!returns_to_itself) scene.TakeOver({tiles.base, 1, 4}, format, 1);

    scene.Bind({}, depth);
    scene.Set(reg::kRB_STENCILREFMASK, 0xFFFF01);
    // Depth writes are off, and the test passes only where the returned depth has exactly the bits
    // that the first slope wrote. The stencil becomes 1 there and stays at the cleared 0 where
    // precision was lost.
    draw_slope(DepthControl(CompareFunction::kEqual, false) |
               StencilControl(CompareFunction::kAlways, {}, StencilOp::kReplace, {}));

    const EdramModel& result = scene.ReadBack(tiles);
    u32 wrong = 0;
    ForEachSample(depth, rect, [&](u32 x, u32 y, u32 sample) {
      const u64 word = result.Read(depth, x, y, sample);
      // The overwritten tile is the bottom right quarter at any sample count. With four samples
      // the surface is 80x16 pixels and the tile starts at (40, 8).
      const bool was_overwritten = x >= rect.width / 2 && y >= rect.height / 2;
      wrong += was_overwritten ? word != 0x12345600 : (word & 0xFF) != 1;
    });
    CHECK(wrong == 0);
  }
}

TEST_CASE("scaled words keep their bits and their places") {
  const auto [path, scale] =
      GENERATE(table<std::string, Scale>({{"rtv", {2, 2}}, {"rov", {2, 2}}, {"rtv", {3, 1}}}));
  CAPTURE(path, scale.x, scale.y);
  EdramScene scene({.path = path, .scale = scale, .bindless = scale.x == 3});
  CheckTransfer(scene, k_16_16_16_16, 2, kD24FS8, 4);
  CheckTransfer(scene, kD24S8, 1, kD24FS8, 4);
  scene.Clear(kTiles.AsSurface(k_32_32_FLOAT, 4), {8, 8, 24, 8}, scene.RandomSample());
  // A tile is 80 pixels wide at two samples, so columns 168 to 231 leave 8 pixels on both sides of
  // the third tile, which must keep their old words.
  scene.Clear(kTiles.AsSurface(kD24S8, 2), {168, 0, 64, 16}, scene.RandomSample());
  CHECK(scene.CompareWords(kTiles) == "");
  CHECK(scene.CompareResolve({.source = kTiles.AsSurface(k_8_8_8_8, 4),
                              .rect = {32, 8, 40, 16},
                              .format = TextureFormat::k_5_6_5,
                              .sample_select = 6}) == "");
}

}  // namespace
}  // namespace qel::test
