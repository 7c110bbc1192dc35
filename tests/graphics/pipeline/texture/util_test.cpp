/*
 * Checks the address arithmetic of guest textures, from single tiled texels up to whole mip
 * chains. The tiling tests compare the upper bounds with offsets gathered by brute force, and the
 * layout tests then build on tiling, packed tails and padding together. The last two cover what is
 * read from a fetch constant: its usable pages and levels, and its component signs.
 */
#include <qel/graphics/texture/util.h>

#include <algorithm>
#include <array>
#include <catch2/catch_test_macros.hpp>
#include <catch2/generators/catch_generators.hpp>
#include <set>
#include <tuple>
#include <vector>

namespace {

using namespace qel::graphics;
using namespace texture_util;
using enum xenos::DataDimension;
using xenos::TextureFormat;

TEST_CASE("tiling is one-to-one and stays below its upper bound") {
  const u32 size_log2 = GENERATE(0, 1, 2, 3, 4);
  // With 9 slices the texture spans more than one group of 4, the depth of a 3D tile.
  const u32 depth = GENERATE(0, 3, 9);  // 0 is 2D
  CAPTURE(size_log2, depth);
  constexpr u32 kWidth = 70, kHeight = 40, kPitch = 96;
  std::vector<u32> offsets;
  for (u32 z = 0; z < std::max(depth, 1u); ++z) {
    for (u32 y = 0; y < kHeight; ++y) {
      for (u32 x = 0; x < kWidth; ++x) {
        offsets.push_back(depth ? GetTiledOffset3D(x, y, z, kPitch, kHeight, size_log2)
                                : GetTiledOffset2D(x, y, kPitch, size_log2));
      }
    }
  }
  std::ranges::sort(offsets);
  // Two texels overlap when they start closer than one texel's size, equal offsets included. The
  // offsets must be sorted first, or the unsigned difference would wrap and hide an overlap.
  const auto overlap = [&](u32 a, u32 b) { return b - a < 1u << size_log2; };
  CHECK(std::ranges::adjacent_find(offsets, overlap) == offsets.end());
  CHECK(offsets.back() <
        (depth ? GetTiledAddressUpperBound3D(kWidth, kHeight, depth, kPitch, kHeight, size_log2)
               : GetTiledAddressUpperBound2D(kWidth, kHeight, kPitch, size_log2)));
}

TEST_CASE("the upper bound at a tile's corner is the highest address before it") {
  const u32 size_log2 = GENERATE(0, 1, 2, 3, 4);
  const bool is_3d = GENERATE(false, true);
  const u32 pitch = GENERATE(32, 64, 96, 128);
  CAPTURE(size_log2, is_3d, pitch);
  constexpr u32 kHeight = 64;
  const u32 depth = is_3d ? 12 : 1, tile_depth = is_3d ? 4 : 1;
  // The maximum is never reset, so at each corner it covers this tile and all those visited before
  // it, in order of x, then y, then z.
  u32 highest = 0, wrong = 0;
  const auto cover_tile = [&](u32 left, u32 top, u32 front) {
    for (u32 i = 0; i < 32 * 32 * tile_depth; ++i) {
      // One counter walks the tile: 32 texels per row, 32 rows per slice, so 1024 texels per step
      // in z.
      const u32 x = left + i % 32, y = top + i / 32 % 32, z = front + i / 1024;
      const u32 offset = is_3d ? GetTiledOffset3D(x, y, z, pitch, kHeight, size_log2)
                               : GetTiledOffset2D(x, y, pitch, size_log2);
      highest = std::max(highest, offset + (1 << size_log2));
    }
  };
  for (u32 back = tile_depth; back <= depth; back += tile_depth) {
    for (u32 bottom = 32; bottom <= kHeight; bottom += 32) {
      for (u32 right = 32; right <= pitch; right += 32) {
        cover_tile(right - 32, bottom - 32, back - tile_depth);
        const u32 bound =
            is_3d ? GetTiledAddressUpperBound3D(right, bottom, back, pitch, kHeight, size_log2)
                  : GetTiledAddressUpperBound2D(right, bottom, pitch, size_log2);
        // Mismatches are counted to make one check at the end instead of one per corner.
        wrong += bound != highest;
      }
    }
  }
  CHECK(wrong == 0);
}

TEST_CASE("known tiled addresses") {
  // A wrong but still one-to-one tiling would pass the first test, so one address is pinned.
  CHECK(GetTiledOffset2D(5, 9, 64, 2) == 0x4B4);
  // A single 1-byte texel already gets the bound of its whole tile, whose 1024 bytes are scattered
  // below 2560.
  CHECK(GetTiledAddressUpperBound2D(1, 1, 32, 0) == 2560);
  CHECK(GetTiledAddressUpperBound2D(0, 1, 32, 0) == 0);
}

TEST_CASE("the levels of a packed tail do not overlap") {
  const auto [width, height] =
      GENERATE(table<u32, u32>({{256, 256}, {16, 16}, {512, 8}, {8, 512}, {100, 60}}));
  CAPTURE(width, height);
  std::set<std::pair<u32, u32>> texels;
  // Runs until the longer side is used up. The shorter one stays at 1 by then: level 4 of 512x8 is
  // 32x1.
  for (u32 mip = 0; std::max(width, height) >> mip; ++mip) {
    u32 left, top, z;
    const bool is_packed =
        GetPackedMipOffset(width, height, 1, TextureFormat::k_8, mip, left, top, z);
    CHECK(is_packed == (mip >= GetPackedMipLevel(width, height)));
    CHECK(z == 0);
    for (u32 y = 0; is_packed && y < std::max(height >> mip, 1u); ++y) {
      for (u32 x = 0; x < std::max(width >> mip, 1u); ++x) {
        // A texel that is already in the set belongs to an earlier level of the tail.
        if (!texels.emplace(left + x, top + y).second) FAIL("level " << mip);
      }
    }
  }
}

TEST_CASE("a texture's levels follow each other up to the packed tail") {
  const TextureGuestLayout layout = GetGuestTextureLayout(k2DOrStacked, 8, 256, 256, 1, true,
                                                          TextureFormat::k_8_8_8_8, true, true, 15);
  // The 15 levels asked for are cut to 8, at which 256 texels have shrunk to 1.
  CHECK(layout.max_level == 8);
  CHECK(layout.packed_level == 4);
  CHECK(layout.base.level_data_extent_bytes == 256 * 256 * 4);
  // Level 0 is the base and has no offset here. Levels 1 to 3 take 0x10000, 0x4000 and 0x1000
  // bytes, so the tail starts at 0x15000; level 5 lies inside it and keeps 0.
  CHECK(std::vector(layout.mip_offsets_bytes, layout.mip_offsets_bytes + 6) ==
        std::vector<u32>{0, 0, 0x10000, 0x14000, 0x15000, 0});
  CHECK(layout.mips_total_extent_bytes == 0x16000);

  const TextureGuestLayout small =
      GetGuestTextureLayout(k2DOrStacked, 1, 16, 16, 2, false, TextureFormat::k_8, true, true, 4);
  CHECK(small.packed_level == 0);
  // The linear base keeps the pitch it was given, while rows of mips are padded to 256 bytes.
  CHECK(small.base.row_pitch_bytes == 32);
  CHECK(small.mips[0].row_pitch_bytes == 256);
  // The first of the two layers counts in full with 32 rows; the second ends after 15 rows and the
  // 32 bytes used of its 16th.
  CHECK(small.mips_total_extent_bytes == 32 * 256 + 15 * 256 + 32);
}

TEST_CASE("a 3D level's extent covers its last slice when its rows are padded") {
  const TextureGuestLayout layout =
      GetGuestTextureLayout(k3D, 1, 32, 130, 32, true, TextureFormat::k_8_8_8_8, false, true, 1);
  // Level 1 has 65 rows, which tiles alone would pad to 96. The offset below is computed with 128
  // rows, so it means nothing unless this holds.
  REQUIRE(layout.mips[1].slice_block_rows == 128);
  CHECK(static_cast<u32>(GetTiledOffset3D(15, 64, 15, 32, 128, 2)) <
        layout.mips_total_extent_bytes);
}

TEST_CASE("a fetch constant's pages and mip range limit each other") {
  using Result = std::array<u32, 4>;  // base page, mip page, lowest level, highest level
  // The texture is 100x10, so level 6 is the last. In order: the highest level is clamped; without
  // a mip page only the base is left; without mip levels the mip page is dropped; without a base
  // page the range starts at level 1; a lowest level above the highest raises the latter, and the
  // base goes unused.
  const struct {
    Result given, used;
  } cases[] = {{{1, 2, 0, 15}, {1, 2, 0, 6}},
               {{1, 0, 2, 4}, {1, 0, 0, 0}},
               {{1, 2, 0, 0}, {1, 0, 0, 0}},
               {{0, 2, 0, 3}, {0, 2, 1, 3}},
               {{1, 2, 4, 2}, {0, 2, 4, 4}}};
  for (const auto& [given, used] : cases) {
    xenos::pl_gpu_texture_fetch_t fetch = {};
    fetch.dimension = k2DOrStacked;
    fetch.size_2d = {99, 9, 0};
    fetch.base_page = given[0];
    fetch.mip_page = given[1];
    fetch.mip_min_level = given[2];
    fetch.mip_max_level = given[3];
    Result result;
    GetSubresourcesFromFetchConstant(fetch, nullptr, nullptr, nullptr, &result[0], &result[1],
                                     &result[2], &result[3]);
    CHECK(result == used);
  }
}

TEST_CASE("signs follow the swizzle, and constants are signed only with all the rest") {
  using xenos::MakeSwizzle;
  // Signs take two bits per component, x lowest. In the second case x and y are both 1, so the
  // constants 4 and 5 become 1 as well; in the third y is 3, so they stay 0. With constants alone,
  // the four signs of the fetch decide: 0x55 gives 0x55, but 0x15 gives 0.
  const struct {
    u32 signs, swizzle, swizzled;
  } cases[] = {{0b11'10'01'00, MakeSwizzle(3, 2, 1, 0), 0b00'01'10'11},
               {0b00'00'01'01, MakeSwizzle(0, 1, 4, 5), 0x55},
               {0b00'00'11'01, MakeSwizzle(0, 1, 4, 5), 0b00'00'11'01},
               {0x55, MakeSwizzle(4, 4, 5, 5), 0x55},
               {0x15, MakeSwizzle(4, 4, 5, 5), 0}};
  for (const auto& [signs, swizzle, swizzled] : cases) {
    // The signs start at bit 2 of the first dword.
    xenos::pl_gpu_texture_fetch_t fetch = {{signs << 2}};
    fetch.swizzle = swizzle;
    CHECK(SwizzleSigns(fetch) == swizzled);
  }
}

}  // namespace
