/*
 * Clears parts of EDRAM through surfaces of varying format and sample count, then compares the
 * words of whole tile ranges with the expected ones. Each comparison covers more than the cleared
 * area where stray writes matter. The resolve tests check the copy first and the tiles second,
 * since a resolve can clear its source after copying.
 */
#include <catch2/generators/catch_generators.hpp>

#include "edram_scene.h"

namespace qel::test {
namespace {

using enum ColorRenderTargetFormat;
using enum DepthRenderTargetFormat;

// These 12 tiles start 6 before the end of the 2048, so the range wraps around to tile 0.
constexpr Tiles kTiles{.base = 2042, .pitch = 4, .rows = 3};

TEST_CASE("a clear writes its words in every format and leaves the rest of its tiles alone") {
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  // Starts off the tile edges to leave samples around it. With 4 samples its bottom, 24, becomes
  // sample row 48, the last that three rows of 16 can hold.
  const Rect rect{8, 8, 24, 16};
  u32 samples = 1;
  for (const TargetFormat format : AllFormats()) {
    const Surface surface = kTiles.AsSurface(format, samples);
    CAPTURE(scene.path(), format.name(), samples);
    scene.Load(kTiles);
    scene.Clear(surface, rect, scene.RandomSample());
    CHECK(scene.CompareWords(kTiles) == "");
    // Cycles through 1, 2 and 4, so each format is tested with one sample count.
    samples = samples == 4 ? 1 : samples * 2;
  }
}

TEST_CASE("clear values at the limits of the host's formats are exact") {
  EdramScene scene;
  // Many of these are lost in a conversion through float: 16777217 is 2^24 + 1, which a float
  // rounds, and 0xFFFFFFFF is a NaN.
  const struct {
    TargetFormat format;
    u32 samples;
    u64 value;
  } cases[] = {
      {k_32_FLOAT, 1, 16777216},
      {k_32_FLOAT, 1, 16777217},
      {k_32_FLOAT, 2, 0xFFFFFFFF},
      {k_32_FLOAT, 4, 0xFFFFFF00},
      {k_32_32_FLOAT, 1, 0x01000001'00000001},
      {k_32_32_FLOAT, 4, 0x80000000'3F800000},
      {k_16_16, 1, 0x8000'8001},
      {k_16_16_FLOAT, 1, 0x7C01'0001},
      {kD24S8, 1, 0xFFFFFF00},
      {kD24S8, 1, 0x800000FF},
      {kD24S8, 1, 0x7FFFFF01},
      {kD24S8, 1, 0x00000180},
      {kD24FS8, 1, 0xFFFFFF00},
      {kD24FS8, 1, 0x00000100},
  };
  for (const auto& [format, samples, value] : cases) {
    CAPTURE(format.name(), value);
    const Surface surface = kTiles.AsSurface(format, samples);
    scene.Clear(surface, kTiles.RectOf(surface), value);
    CHECK(scene.CompareWords(kTiles) == "");
  }
}

TEST_CASE("a resolve copies before it clears color and depth") {
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  // The two surfaces start out in each other's tiles, so each is a source of the other's transfer.
  const Tiles tiles{.base = 0, .pitch = 2, .rows = 4};
  const Surface color{k_8_8_8_8, 0, 160};
  const Surface depth{kD24S8, 4, 160};
  scene.Load(tiles);
  scene.TakeOver({kD24S8, 0, 160}, 32);

  // Crosses the tile edges at x = 80 and y = 16, so it touches four tiles of each surface.
  // Clearing before copying would put the clear color into the destination.
  const Resolve resolve{.source = color, .rect = {40, 8, 96, 16}};
  CHECK(scene.CompareResolve(resolve, {.color = 0x11223344, .depth = {{depth, 0x55667788}}}) == "");
  CHECK(scene.CompareWords(tiles) == "");
}

TEST_CASE("a depth resolve does not clear color") {
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  const Tiles tiles{.base = 0, .pitch = 1, .rows = 2};
  scene.Load(tiles);
  // Puts the color target at tile 1, beside the depth in tile 0, where a wrong color clear would
  // show up in the comparison.
  scene.Set(reg::kRB_COLOR_INFO, 1);
  CHECK(scene.CompareResolve({.source = {kD24S8}, .rect = {0, 0, 80, 16}}, {.color = 0}) == "");
  CHECK(scene.CompareWords(tiles) == "");
}

}  // namespace
}  // namespace qel::test
