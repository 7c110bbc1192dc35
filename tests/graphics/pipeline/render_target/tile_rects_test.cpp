/*
 * Tests the geometry that turns tile ranges into pixel rectangles and owned runs into compute
 * dispatches. Random ranges are compared pixel by pixel with a direct calculation, while the fixed
 * cases pin down how few rectangles or dispatches may be used.
 */
#include "graphics/pipeline/render_target/tile_rects.h"

#include <algorithm>
#include <catch2/catch_test_macros.hpp>
#include <random>

namespace qel::graphics {
namespace {

using xenos::MsaaSamples;

// The subtraction is unsigned: a point left of or above the rectangle wraps to a huge value and
// fails the comparison. An empty rectangle contains nothing.
bool Contains(const PixelRect& rect, u32 x, u32 y) {
  return x - rect.x < rect.width && y - rect.y < rect.height;
}

TEST_CASE("the rectangles of a tile range cover its pixels outside the cut-out exactly once") {
  std::mt19937 random(1);
  const auto below = [&](u32 limit) { return static_cast<u32>(random() % limit); };
  for (int round = 0; round < 500; ++round) {
    const bool is_64bpp = below(2);
    // The base is within 18 tiles of the end, so that most surfaces cross the wrap.
    const EdramSurfaceKey surface{.base_tile = 2030 + below(18),
                                  .pitch_tiles = 1 + below(4),
                                  .msaa = static_cast<MsaaSamples>(below(3)),
                                  .resource_format = is_64bpp ? 5u : 0u};
    // A range is on one side of the wrap, so half of them begin below the base.
    const u32 first = below(2) ? below(10) : surface.base_tile + below(2048 - surface.base_tile);
    // A length of 0 gives an empty range, which must have no rectangles.
    const u32 end = std::min(first + below(20), 2048u);
    // All edges, those of the tiles included, are multiples of 4, so testing every fourth pixel
    // below misses nothing. The cut-out may be empty.
    const PixelRect cutout{4 * below(40), 4 * below(40), 4 * below(40), 4 * below(40)};
    CAPTURE(round);

    std::vector<PixelRect> rects;
    const u32 count = GetTileRangeRects(first, end, surface, &cutout, &rects);
    REQUIRE(count == rects.size());
    // Without an output vector the function must return the same count.
    REQUIRE(count == GetTileRangeRects(first, end, surface, &cutout, nullptr));

    const u32 tile_width = (surface.msaa == MsaaSamples::k4X ? 40 : 80) >> is_64bpp;
    const u32 tile_height = surface.msaa == MsaaSamples::k1X ? 16 : 8;
    const u32 pitch = surface.pitch_tiles << is_64bpp;
    u32 wrong = 0;
    // Fifty rows are enough even at a pitch of one tile: from base 2030 to the highest wrapped
    // end, 28, there are 46 tiles.
    for (u32 y = 0; y < 50 * tile_height; y += 4) {
      // One more column than the surface has, to catch rectangles that stick out on the right.
      for (u32 x = 0; x < (pitch + 1) * tile_width; x += 4) {
        const u32 tile = (surface.base_tile + y / tile_height * pitch + x / tile_width) % 2048;
        const bool expected =
            x < pitch * tile_width && tile >= first && tile < end && !Contains(cutout, x, y);
        // The number of rectangles at the pixel is compared with 0 or 1, so an overlap is an error
        // as much as a gap.
        wrong += std::ranges::count_if(rects, [&](const PixelRect& rect) {
                   return Contains(rect, x, y);
                 }) != expected;
      }
    }
    REQUIRE(wrong == 0);
  }
}

TEST_CASE("whole rows are one rectangle") {
  std::vector<PixelRect> rects;
  // Tiles 104 to 115 are rows 1 to 3 of a surface four tiles wide: 4 * 80 = 320 pixels by 3 * 16 =
  // 48.
  GetTileRangeRects(104, 116, {.base_tile = 100, .pitch_tiles = 4}, nullptr, &rects);
  CHECK(rects == std::vector<PixelRect>{{0, 16, 320, 48}});
}

// A dispatch is a tile offset, a width and a number of rows. Four rows from column 3 to column 7
// become 7 tiles at offset 3, two full rows of 10 at 16, and 7 tiles at 3 * 16 = 48. A first or
// last row that is full joins the block.
TEST_CASE("an owned run is dispatched as its partial rows and one block of full rows") {
  const TileArea area{.row_length = 10, .rows = 8, .pitch = 16};
  const struct {
    OwnedRect rect;
    std::vector<TileDispatch> dispatches;
  } cases[] = {
      {{nullptr, 2, 1, 3, 7}, {{35, 4, 1}}},
      {{nullptr, 0, 2, 3, 7}, {{3, 7, 1}, {16, 7, 1}}},
      {{nullptr, 0, 4, 3, 7}, {{3, 7, 1}, {16, 10, 2}, {48, 7, 1}}},
      {{nullptr, 0, 3, 3, 10}, {{3, 7, 1}, {16, 10, 2}}},
      {{nullptr, 1, 3, 0, 10}, {{16, 10, 3}}},
  };
  for (const auto& [rect, expected] : cases) {
    CAPTURE(rect.row_count, rect.first_row_start, rect.last_row_end);
    std::vector<TileDispatch> dispatches;
    rect.SplitOwnedRectToDispatches(area, dispatches);
    CHECK(dispatches == expected);
  }
}

}  // namespace
}  // namespace qel::graphics
