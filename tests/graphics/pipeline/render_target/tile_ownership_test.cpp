/*
 * Compares the merged ranges of the ownership map with a plain table of 2048 tiles over a thousand
 * random assignments. The fixed seed makes a failing round repeatable.
 */
#include "graphics/pipeline/render_target/tile_ownership.h"

#include <catch2/catch_test_macros.hpp>
#include <random>

namespace qel::graphics {
namespace {

TEST_CASE("the ranges equal a table of all tiles and stay merged") {
  std::mt19937 random(2);
  TileOwnershipMap map;
  std::vector<TileOwnership> tiles(2048);
  for (int round = 0; round < 1000; ++round) {
    // Coarse steps make ranges meet and reach the end of the EDRAM often.
    const u32 start = random() % 32 * 128;
    // The length ranges from 0, which must change nothing, to 16 * 128 = 2048, the whole EDRAM.
    // Multiples of 37 give ends off the coarse grid.
    const u32 length = random() % 17 * (random() % 2 ? 128 : 37);
    const bool is_depth = random() % 2;
    const EdramSurfaceKey key{.pitch_tiles = 1 + static_cast<u32>(random() % 2),
                              .is_depth = is_depth,
                              .resource_format = 1};
    map.Assign(start, length, key, is_depth);
    for (u32 i = 0; i < length; ++i) {
      // Starts go up to 31 * 128 = 3968, so the start itself may need wrapping, too.
      TileOwnership& tile = tiles[(start + i) % 2048];
      tile.owner = key;
      // A color assignment leaves the depth owner in place, so two tiles with the same owner can
      // still differ.
      if (is_depth) tile.host_depth_owners[1] = key;
    }

    CAPTURE(round);
    u32 next = 0;
    for (const auto& [first, range] : map.ranges()) {
      REQUIRE(first == next);
      REQUIRE(first < range.end_tile);
      // Neighbors with equal owners would have to be one range. Tiles 2047 and 0 are not compared,
      // since ranges do not merge across the wrap.
      REQUIRE((first == 0 || !tiles[first - 1].HasSameOwners(range)));
      REQUIRE(std::all_of(tiles.begin() + first, tiles.begin() + range.end_tile,
                          [&](const TileOwnership& tile) { return tile.HasSameOwners(range); }));
      next = range.end_tile;
    }
    REQUIRE(next == 2048);
  }
}

}  // namespace
}  // namespace qel::graphics
