/*
 * Tests which render targets the cache binds for a draw, which tiles they take and what has to be
 * transferred into them. Each test issues draws on a FakeCache and then looks at the bound
 * targets, the tile ownership, the transfers and the number of creations. State carries over from
 * draw to draw within one cache, so the order of the draws is part of each test. In the bound
 * arrays and masks, slot 0 is depth and slots 1 to 4 are the colors.
 */
#include "captured_log.h"
#include "fake_cache.h"
#include "graphics/pipeline/render_target/flags.h"

namespace qel::graphics {
namespace {

using test::FakeCache;
using Surface = FakeCache::Surface;
using Transfers = RenderTargetCache::Transfers;
using Messages = std::vector<std::string>;

constexpr u32 k8888 = 0, kGamma = 1, k2101010 = 2, k16161616 = 5, kAs10101010 = 10, k32Float = 14;
constexpr u32 kD24S8 = 0, kD24FS8 = 1;

// The last case passes the guest's limit of 8192 but fails on the host's: 8192 is rounded up to
// 103 tiles, or 8240 pixels, and twice that is 16480.
TEST_CASE("an invalid surface drops the draw") {
  const struct {
    u32 scale;
    FakeCache::DrawState state;
    const char* message;
  } cases[] = {
      {1, {.msaa = 3}, "8x MSAA requested by the guest, Xenos only supports up to 4x"},
      {1,
       {.pitch = 8193},
       "Surface pitch 8193 larger than the maximum texture width 8192 specified by the guest"},
      {2,
       {.pitch = 8192},
       "Surface pitch aligned to EDRAM tiles and resolution-scaled 16480 larger than the maximum "
       "host render target width 16384"},
  };
  for (const auto& [scale, state, message] : cases) {
    FakeCache cache(RenderTargetPath::kRtv, scale);
    const qel::test::CapturedLog log;
    CHECK_FALSE(cache.Draw(state));
    CHECK(log.Messages() == Messages{message});
  }
}

TEST_CASE("of two surfaces at one base the lower color wins, and depth loses") {
  FakeCache cache;
  REQUIRE(cache.Draw(
      {.depth = Surface{300}, .colors = {Surface{100}, Surface{100, k32Float}, Surface{300}}}));
  // Bits 1 and 3 are colors 0 and 2. Color 1 loses tile 100 to color 0, and depth loses tile 300
  // to color 2.
  CHECK(cache.bound_mask() == 0b01010);
  CHECK(cache.bound(1)->key().resource_format == k8888);

  // A pitch of zero is no error: the draw succeeds with nothing bound.
  REQUIRE(cache.Draw({.colors = {Surface{100}}, .pitch = 0}));
  CHECK(cache.bound_mask() == 0);
}

// A 160x33 draw needs 2 * 3 = 6 tiles. With 4x MSAA both dimensions double, which gives 4 * 5 =
// 20, and 64 bpp makes it 40. A 1280x720 draw would need 720 tiles, but color at 0 has only 300
// before depth at 300.
TEST_CASE("a surface extends to the bottom of the draw or to the next surface") {
  const struct {
    const char* name;
    FakeCache::DrawState state;
    // If set, the smallest gap limits all surfaces. It is measured in 32-bpp tiles, so a 64-bpp
    // color with 300 tiles leaves depth only 150.
    bool clamp_to_min;
    u32 depth_tiles;
    u32 color_tiles;
  } cases[] = {
      {"by height", {Surface{300}, {Surface{0}}, 160, 33}, true, 6, 6},
      {"64 bpp and 4x", {Surface{300}, {Surface{0, k16161616}}, 160, 33, 2}, true, 20, 40},
      {"by the smaller gap", {Surface{300}, {Surface{0}}, 1280, 720}, true, 300, 300},
      {"a 64-bpp gap", {Surface{300}, {Surface{0, k16161616}}, 1280, 720}, true, 150, 300},
      {"each by its own gap", {Surface{300}, {Surface{0}}, 1280, 720}, false, 720, 300},
      {"across the wrap", {Surface{100}, {Surface{2000}}, 1280, 720}, false, 720, 148},
      {"all of the EDRAM", {{}, {Surface{5}}, 1280, 8000}, true, 0, 2048},
  };
  for (const auto& [name, state, clamp_to_min, depth_tiles, color_tiles] : cases) {
    INFO(name);
    FakeCache cache;
    // The flag is global, so each case sets it instead of relying on what the previous one left.
    FLAGS_mrt_edram_used_range_clamp_to_min_storage_() = clamp_to_min;
    REQUIRE(cache.Draw(state));
    CHECK(cache.CountTiles(cache.bound(0)) == depth_tiles);
    CHECK(cache.CountTiles(cache.bound(1)) == color_tiles);
  }
}

TEST_CASE("taking tiles yields one transfer for each run of a previous owner, once") {
  FakeCache cache;
  // Sixteen tiles from 2040 on are 2040 to 2047 and 0 to 7. Nobody owned them, so there is nothing
  // to transfer.
  cache.Draw({.colors = {Surface{2040}}, .height = 128});
  RenderTarget* wrapped = cache.bound(1);
  CHECK(cache.draw_transfers()[1].empty());
  cache.Draw({.colors = {Surface{12}}, .height = 32});
  RenderTarget* second = cache.bound(1);

  // Twenty tiles from 2044 on reach tile 15 after the wrap. The first owner's run is split at the
  // wrap, and tiles 8 to 11, which have no owner, yield no transfer.
  const FakeCache::DrawState over_both{.colors = {std::nullopt, Surface{2044, k32Float}}};
  cache.Draw(over_both);
  CHECK(cache.draw_transfers()[2] ==
        Transfers{{2044, 2048, wrapped}, {0, 8, wrapped}, {12, 16, second}});
  // The target owns its tiles by now, so the same draw transfers nothing.
  cache.Draw(over_both);
  CHECK(cache.draw_transfers()[2].empty());
}

TEST_CASE("formats that share their host format share a target") {
  FakeCache cache;
  for (const u32 format : {k8888, kGamma, k2101010, kAs10101010}) {
    cache.Draw({.colors = {Surface{0, format}}});
  }
  // The fake back end does not keep gamma distinct, so the first two formats share one target and
  // the last two share another.
  CHECK(cache.creations == 2);
}

TEST_CASE("float depth remembers where its precise values are") {
  FakeCache cache;
  cache.Draw({.depth = Surface{0, kD24FS8}, .height = 32});
  RenderTarget* float_depth = cache.bound(0);
  cache.Draw({.colors = {Surface{0}}, .height = 64});
  RenderTarget* color = cache.bound(1);

  SECTION("for a return to the same target") {
    cache.ClearCache();  // it owns no tile, but must survive
    cache.Draw({.depth = Surface{0, kD24FS8}, .height = 64});
    CHECK(cache.creations == 2);
    // Tiles 0 to 3 held float depth before color took them, so their transfer names both sources.
    // Tiles 4 to 7 never did.
    CHECK(cache.draw_transfers()[0] == Transfers{{0, 4, color, float_depth}, {4, 8, color}});
  }
  SECTION("but not for the other depth format") {
    cache.Draw({.depth = Surface{0, kD24S8}, .height = 64});
    // A different depth format cannot use the precise values, so all eight tiles come from color
    // in a single transfer.
    CHECK(cache.draw_transfers()[0] == Transfers{{0, 8, color}});
  }
}

TEST_CASE("unused targets stay bound while they fit the draws") {
  FakeCache cache;
  cache.Draw({.depth = Surface{300, kD24FS8}, .colors = {Surface{0, k32Float}}});
  cache.Draw({.depth = Surface{300, kD24FS8}});
  cache.Draw({});
  u32 formats[5];
  // Neither surface is used by the last draw, but both are still reported, with the depth format
  // first.
  CHECK(cache.GetLastUpdateBoundRenderTargets(formats) == 0b00011);
  CHECK(std::ranges::equal(formats, std::array{kD24FS8, k32Float, 0u, 0u, 0u}));

  SECTION("another target unbinds them") {
    // The new color replaces the old one in slot 1, and the unused depth target goes as well.
    cache.Draw({.colors = {Surface{600}}});
    CHECK(cache.bound_mask() == 0b00010);
  }
  SECTION("so does another sample count") {
    // Bound targets must agree in their sample count, so this happens even though the draw uses no
    // surface.
    cache.Draw({.msaa = 1});
    CHECK(cache.bound_mask() == 0);
  }
}

TEST_CASE("a failed creation is logged once and drops draws until the cache is cleared") {
  FakeCache cache;
  const FakeCache::DrawState state{.colors = {Surface{7, k32Float}}, .pitch = 1280, .msaa = 1};
  const qel::test::CapturedLog log;
  cache.fails_creation = true;
  CHECK_FALSE(cache.Draw(state));
  // Creation would succeed from here on, but the remembered failure still drops the draw and logs
  // no second message.
  cache.fails_creation = false;
  CHECK_FALSE(cache.Draw(state));
  // The height comes from the EDRAM size and not from the draw: 2048 tiles at 16 per row are 128
  // rows, each 8 pixels high at 2x MSAA.
  CHECK(log.Messages() == Messages{"Failed to create a 1280x1024 2xMSAA color render target with "
                                   "guest format 14 at EDRAM base 7"});
  cache.ClearCache();
  CHECK(cache.Draw(state));
}

TEST_CASE("a cache clear unbinds a bound target that has lost its tiles") {
  FakeCache cache;
  cache.Draw({.depth = Surface{0}, .colors = {Surface{20}}});
  // Depth now reaches over tiles 0 to 39 and takes all of the color target's tiles, 20 to 39. The
  // color target stays bound without owning anything.
  cache.Draw({.depth = Surface{0}, .height = 320});
  REQUIRE(cache.bound_mask() == 0b11);
  cache.ClearCache();
  CHECK(cache.bound_mask() == 0b01);

  cache.Draw({.depth = Surface{0}, .colors = {Surface{20}}});
  // The cache clear destroyed the color target, so it is created a second time, and its content
  // comes from depth, the current owner.
  CHECK(cache.creations == 3);
  CHECK(cache.draw_transfers()[1] == Transfers{{20, 40, cache.bound(0)}});
}

TEST_CASE("the interlock path needs one barrier when a draw enters another surface's tiles") {
  FakeCache cache(RenderTargetPath::kRov);
  cache.Draw({.depth = Surface{100, kD24S8}, .colors = {Surface{0, k8888}}});
  // The same tiles are used with other formats, which needs no barrier.
  cache.Draw({.depth = Surface{100, kD24FS8}, .colors = {Surface{0, k32Float}}});
  CHECK(cache.barriers == 0);
  // Depth and color trade places, so both enter tiles that the other wrote. One barrier serves
  // both.
  cache.Draw({.depth = Surface{0}, .colors = {Surface{100}}});
  CHECK(cache.barriers == 1);
  CHECK(cache.creations == 0);
  CHECK(cache.bound_mask() == 0);
}

}  // namespace
}  // namespace qel::graphics
