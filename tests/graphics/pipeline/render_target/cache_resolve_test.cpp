/*
 * Tests how the render target cache prepares a resolve that clears EDRAM, and how it divides a
 * tile area among owners. MakeClear turns surfaces and a pixel rectangle into the resolve
 * description that the cache takes, and the cache must recover the rectangle from it. Ownership is
 * set up by earlier draws on a FakeCache and read back as tile counts, transfers or rectangles.
 */
#include "captured_log.h"
#include "fake_cache.h"
#include "graphics/util/draw_resolve.h"

namespace qel::graphics {
namespace {

using test::FakeCache;
using Surface = FakeCache::Surface;
using Rects = std::vector<OwnedRect>;

// A single-sampled resolve that clears the given surfaces. `rect` is in multiples of 8.
draw_util::ResolveInfo MakeClear(std::optional<Surface> depth, std::optional<Surface> color,
                                 PixelRect rect, u32 pitch_tiles = 2) {
  const auto describe = [&](Surface surface, bool is_depth) {
    draw_util::ResolveEdramInfo area{};
    area.format_is_64bpp = surface.format == 5;
    // A 64-bpp surface needs twice as many tiles for the same pixels, so its pitch and its origin
    // are both doubled.
    area.pitch_tiles = pitch_tiles << area.format_is_64bpp;
    area.is_depth = is_depth;
    // The tile that holds the rectangle's corner. For x = 88, y = 40 and a pitch of 2 it is 40 /
    // 16 * 2 + 88 / 80 = 5.
    const u32 origin = rect.y / 16 * pitch_tiles + rect.x / 80;
    // Tile addresses wrap at 2048: base 2046 with origin 5 begins at tile 3.
    area.base_tiles = (surface.base + (origin << area.format_is_64bpp)) % 2048;
    area.format = surface.format;
    return area;
  };
  draw_util::ResolveInfo info{};
  if (depth) {
    info.rb_copy_control.depth_clear_enable = true;
    info.depth_edram_info = describe(*depth, true);
    // The surface base is passed next to the area's base because their distance tells where in the
    // surface the rectangle lies.
    info.depth_surface_base = depth->base;
  }
  if (color) {
    info.rb_copy_control.color_clear_enable = true;
    info.color_edram_info = describe(*color, false);
    info.color_surface_base = color->base;
  }
  // What remains within the tile, in units of 8 pixels: x = 88 leaves 1, and y = 40 also leaves 1.
  info.coordinate_info.edram_offset_x_div_8 = rect.x % 80 / 8;
  info.coordinate_info.edram_offset_y_div_8 = rect.y % 16 / 8;
  info.coordinate_info.width_div_8 = rect.width / 8;
  info.height_div_8 = rect.height / 8;
  return info;
}

TEST_CASE("a clear takes the tiles of its rectangle") {
  const PixelRect rect{88, 40, 48, 32};  // tiles 5 to 9 of a surface two tiles wide
  const struct {
    const char* name;
    std::optional<Surface> depth;
    std::optional<Surface> color;
    // The count spans the first to the last tile touched, including those between the rows. When
    // color begins at tile 5 and depth at tile 8, color keeps only tiles 5 to 7. Equal starts
    // refuse the clear.
    u32 depth_tiles;
    u32 color_tiles;
  } cases[] = {
      {"both", Surface{100}, Surface{0}, 5, 5},
      {"64 bpp", {}, Surface{0, 5}, 0, 10},
      {"beyond the wrap", {}, Surface{2046}, 0, 5},
      {"color runs into depth", Surface{3}, Surface{0}, 5, 3},
      {"equal starts", Surface{0}, Surface{0}, 0, 0},
      {"neither", {}, {}, 0, 0},
  };
  for (const auto& [name, depth, color, depth_tiles, color_tiles] : cases) {
    INFO(name);
    FakeCache cache;
    RenderTargetCache::ResolveClear clear;
    const bool clears =
        cache.PrepareHostRenderTargetsResolveClear(MakeClear(depth, color, rect), clear);
    REQUIRE(clears == (color_tiles != 0));
    if (!clears) continue;
    CHECK(clear.rect == rect);
    CHECK(cache.CountTiles(clear.render_targets[0]) == depth_tiles);
    CHECK(cache.CountTiles(clear.render_targets[1]) == color_tiles);
  }
}

TEST_CASE("tiles that a clear covers entirely are not transferred") {
  FakeCache cache;
  // The two draws own tiles 0 to 3 and 4 to 7, in a format other than that of the clear.
  cache.Draw({.colors = {Surface{0, 14}}, .height = 32});
  cache.Draw({.colors = {Surface{4, 14}}, .height = 32});
  RenderTargetCache::ResolveClear clear;
  REQUIRE(cache.PrepareHostRenderTargetsResolveClear(MakeClear({}, Surface{0}, {0, 0, 160, 56}),
                                                     clear));
  // The clear reaches down to row 56, so it covers the last row of tiles, 6 and 7, only by half.
  // The first owner's tiles are covered entirely and need no transfer; the second owner's run is
  // transferred whole.
  CHECK(clear.transfers[1] == RenderTargetCache::Transfers{{4, 8, cache.bound(1)}});
}

TEST_CASE("a clear outside the limits is refused") {
  FakeCache cache;
  RenderTargetCache::ResolveClear clear;
  const qel::test::CapturedLog log;
  // The origin is 512 tiles after the base at a pitch of one tile, which puts the rectangle at row
  // 8192. This refusal logs nothing.
  CHECK_FALSE(cache.PrepareHostRenderTargetsResolveClear(
      MakeClear({}, Surface{0}, {0, 8192, 8, 8}, 1), clear));
  // A pitch of 104 tiles is 104 * 80 = 8320 pixels, above the limit of 8192.
  CHECK_FALSE(cache.PrepareHostRenderTargetsResolveClear(
      MakeClear({}, Surface{0}, {0, 0, 8, 8}, 104), clear));
  CHECK(log.Messages() ==
        std::vector<std::string>{"Surface pitch in 80-sample groups 104 at 1x MSAA larger than the "
                                 "maximum texture width 8192 specified by the guest in a resolve"});
}

TEST_CASE("an area is divided among the owners of its tiles") {
  FakeCache cache;
  // A surface one tile wide owns exactly `tiles` consecutive tiles from `base` on.
  const auto own = [&](u32 base, u32 tiles) {
    cache.Draw({.colors = {Surface{base}}, .pitch = 80, .height = 16 * tiles});
    return cache.bound(1);
  };
  Rects rects;
  // The rows begin at tiles 2016, 2032, 0 and 16. The six tiles between one row's end and the next
  // row's start are outside the area.
  const TileArea area{.base = 2016, .row_length = 10, .rows = 4, .pitch = 16};

  SECTION("nobody") {
    cache.CollectOwnedRects(area, rects);
    CHECK(rects.empty());
  }
  SECTION("a run from the middle of a row") {
    // Tiles 2019 to 2038 start at column 3 of row 0 and end before column 7 of row 1, as 2039 -
    // 2032 = 7.
    RenderTarget* owner = own(2019, 20);
    cache.CollectOwnedRects(area, rects);
    CHECK(rects == Rects{{owner, 0, 2, 3, 7}});
  }
  SECTION("runs that begin to the right of the area") {
    // Tiles 2027 and 2028 lie wholly between rows 0 and 1, so this owner must not appear.
    own(2027, 2);
    // This run also begins between the rows, but its tiles 2032 and 2033 are the first two of row
    // 1.
    RenderTarget* owner = own(2030, 4);
    cache.CollectOwnedRects(area, rects);
    CHECK(rects == Rects{{owner, 1, 1, 0, 2}});
  }
  SECTION("a run across the wrap") {
    RenderTarget* owner = own(2000, 200);
    cache.CollectOwnedRects(area, rects);
    // One owner holds the whole area, yet it is reported in two parts, because a run of tiles ends
    // at the wrap.
    CHECK(rects == Rects{{owner, 0, 2, 0, 10}, {owner, 2, 2, 0, 10}});
  }
}

}  // namespace
}  // namespace qel::graphics
