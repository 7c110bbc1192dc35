// The cache's work for resolves: where the copied tiles are, and what a clear takes over.

#include <qel/bits.h>
#include <qel/logging.h>

#include <algorithm>

#include "graphics/pipeline/render_target/cache.h"
#include "graphics/util/draw_resolve.h"

namespace qel::graphics {
namespace {

// The tiles that a clear takes in one surface, counted from its base.
struct ClearSpan {
  EdramSurfaceKey key;
  // Counted in tiles of the surface's own format, so a 64-bpp surface has twice the number for the
  // same pixels.
  u32 offset = 0;
  u32 length = 0;

  u32 start() const { return key.base_tile + offset; }
};

// Spans the tiles from the one with the top left pixel of `rect` to the one with the bottom right
// pixel, including those beside the rectangle in between. `rect` must not be empty, or subtracting
// 1 could wrap. With a pitch of 10 tiles at 1X, a rectangle of 160 x 16 pixels at (80, 16) covers
// tiles 11 and 12: offset 11, length 2. At 64 bpp that becomes offset 22, length 4.
ClearSpan GetClearSpan(EdramSurfaceKey key, const PixelRect& rect) {
  const auto tile_at = [&](u32 x, u32 y) {
    return y / edram::TileHeightPixels(key.msaa) * key.pitch_tiles +
           x / edram::TileWidthPixels(key.msaa);
  };
  const auto to_surface = [&](u32 tile) {
    return std::min(tile << key.is_64bpp(), xenos::kEdramTileCount);
  };
  const u32 first = to_surface(tile_at(rect.x, rect.y));
  // The 1 is added before the doubling, which keeps both halves of the last tile at 64 bpp: 13
  // becomes 26, not 25.
  const u32 end = to_surface(tile_at(rect.x + rect.width - 1, rect.y + rect.height - 1) + 1);
  return {key, first, end - first};
}

}  // namespace

// Merges neighboring ranges of one owner into runs, which `flush` turns into rows and columns
// relative to the area's base.
void RenderTargetCache::CollectOwnedRects(const TileArea& area, std::vector<OwnedRect>& out) const {
  out.clear();
  // A pitch of 0 makes the row length 0 too, so the return below also keeps `flush` from dividing
  // by zero.
  const u32 row_length = std::min(area.row_length, area.pitch);
  if (row_length == 0 || area.rows == 0) return;

  // Consecutive ranges with one owner, which differ only in their host depth owners.
  struct Run {
    EdramSurfaceKey owner;
    u32 first_tile = 0;
    u32 end_tile = 0;
  } run;
  const auto flush = [&] {
    // Drops the initial empty run as well as tiles that nobody owns.
    if (run.owner.empty()) return;
    const u32 start = edram::TileDistance(area.base, run.first_tile);
    const u32 end = start + (run.end_tile - run.first_tile);
    // A run that begins to the right of the area enters it in the next row.
    const bool begins_outside = start % area.pitch >= row_length;
    // With a pitch of 10 and a row length of 4, a run over tiles 6 to 22 begins outside, so it
    // covers rows 1 and 2, from column 0 to before column 3. A run over tiles 6 to 8 gets 1 for
    // both row bounds and is dropped, as it lies wholly beside the area.
    const u32 row_first = start / area.pitch + begins_outside;
    const u32 row_end = divide_round_up(end, area.pitch);
    if (row_first >= row_end) return;
    out.push_back({.render_target = FindRenderTarget(run.owner),
                   .row_first = row_first,
                   .row_count = row_end - row_first,
                   .first_row_start = begins_outside ? 0 : start % area.pitch,
                   .last_row_end = std::min(row_length, end - area.pitch * (row_end - 1))});
  };

  // The last row counts only up to its row length: 3 rows with a pitch of 10 and a length of 4
  // make 24 tiles.
  ownership_.ForEach(area.base, area.pitch * (area.rows - 1) + row_length,
                     [&](u32 first, u32 end, const TileOwnership& range) {
                       if (range.owner != run.owner || first != run.end_tile) {
                         flush();
                         run = {range.owner, first};
                       }
                       run.end_tile = end;
                     });
  // The loop flushes only at a change, so the last run is still pending.
  flush();
}

// `layout` has the pitch and the sample count; `offset_tiles` is the 32-bpp tile of the surface in
// which the area begins.
std::optional<PixelRect> RenderTargetCache::GetResolveClearRect(const draw_util::ResolveInfo& info,
                                                                EdramSurfaceKey layout,
                                                                u32 offset_tiles) const {
  const u32 surface_width = layout.width_pixels();
  if (surface_width * scale_x_ > GetMaxRenderTargetWidth()) {
    QEL_LOG_ERROR(log::gpu,
                  "Surface pitch aligned to EDRAM tiles and resolution-scaled {} larger than the "
                  "maximum host render target width {} in a resolve",
                  surface_width * scale_x_, GetMaxRenderTargetWidth());
    return std::nullopt;
  }
  const u32 surface_height = GetRenderTargetHeight(layout.pitch_tiles, layout.msaa);

  constexpr u32 kUnit = xenos::kResolveAlignmentPixels;
  const draw_util::ResolveCoordinateInfo coordinates = info.coordinate_info;
  // Tile 23 at a pitch of 10 and 1X is column 3 of row 2, which puts the area at pixel (240, 32).
  const u32 tile_x = offset_tiles % layout.pitch_tiles * edram::TileWidthPixels(layout.msaa);
  const u32 tile_y = offset_tiles / layout.pitch_tiles * edram::TileHeightPixels(layout.msaa);
  PixelRect rect;
  // The origin is clamped first so that the subtractions for the size cannot wrap. An area that
  // begins past an edge ends up with no size and yields no rectangle.
  rect.x = std::min(surface_width, tile_x + kUnit * coordinates.edram_offset_x_div_8);
  rect.y = std::min(surface_height, tile_y + kUnit * coordinates.edram_offset_y_div_8);
  rect.width = std::min(surface_width - rect.x, kUnit * coordinates.width_div_8);
  rect.height = std::min(surface_height - rect.y, kUnit * info.height_div_8);
  if (rect.width == 0 || rect.height == 0) return std::nullopt;
  return rect;
}

// Depth and color spans both come from one pixel rectangle. `clear` is written only once that
// rectangle is known, so the earlier returns leave its previous contents in place.
bool RenderTargetCache::PrepareHostRenderTargetsResolveClear(const draw_util::ResolveInfo& info,
                                                             ResolveClear& clear) {
  const bool clears_depth = info.IsClearingDepth();
  if (!clears_depth && !info.IsClearingColor()) return false;

  // Depth and color share their geometry, so either describes it.
  const draw_util::ResolveEdramInfo area =
      clears_depth ? info.depth_edram_info : info.color_edram_info;
  const u32 surface_base = clears_depth ? info.depth_surface_base : info.color_surface_base;
  // The key holds the pitch at 32 bpp, so 20 tiles at 64 bpp become 10.
  const u32 pitch_tiles = area.pitch_tiles >> area.format_is_64bpp;
  const xenos::MsaaSamples msaa = area.msaa_samples;
  // GetResolveClearRect divides by the pitch.
  if (pitch_tiles == 0) return false;
  if (pitch_tiles > xenos::GetSurfacePitchTiles(xenos::kTexture2DCubeMaxWidthHeight, msaa, false)) {
    QEL_LOG_ERROR(log::gpu,
                  "Surface pitch in 80-sample groups {} at {}x MSAA larger than the maximum "
                  "texture width {} specified by the guest in a resolve",
                  pitch_tiles, edram::SampleCount(msaa), xenos::kTexture2DCubeMaxWidthHeight);
    return false;
  }
  const EdramSurfaceKey layout{.pitch_tiles = pitch_tiles, .msaa = msaa};
  // The distance goes around the ring: from base 2040 to tile 8 it is 16 tiles, or 8 once halved
  // for 64 bpp.
  const std::optional<PixelRect> rect = GetResolveClearRect(
      info, layout, edram::TileDistance(surface_base, area.base_tiles) >> area.format_is_64bpp);
  if (!rect) return false;

  const auto get_span = [&](u32 base_tile, bool is_depth, u32 resource_format) {
    return GetClearSpan({base_tile, pitch_tiles, msaa, is_depth, resource_format}, *rect);
  };
  std::array<ClearSpan, 2> spans;
  auto& [depth, color] = spans;
  if (clears_depth) depth = get_span(info.depth_surface_base, true, info.depth_edram_info.format);
  if (info.IsClearingColor()) {
    // The format is folded as in FindDrawSurfaces, since any other key would name a different
    // render target than the draws use.
    const auto format = static_cast<xenos::ColorRenderTargetFormat>(info.color_edram_info.format);
    color = get_span(info.color_surface_base, false, GetColorResourceFormat(format));
  }
  if (depth.length != 0 && color.length != 0) {
    color.length = std::min(color.length, edram::TileDistance(color.start(), depth.start()));
    depth.length = std::min(depth.length, edram::TileDistance(depth.start(), color.start()));
  }

  clear.rect = *rect;
  for (std::size_t i = 0; i < spans.size(); ++i) {
    const ClearSpan& span = spans[i];
    clear.transfers[i].clear();
    clear.render_targets[i] = span.length != 0 ? GetOrCreateRenderTarget(span.key) : nullptr;
    if (clear.render_targets[i]) {
      // Contents under the rectangle are about to be overwritten, so only what lies outside it is
      // worth copying.
      TakeTileOwnership(span.key, span.offset, span.length, &clear.transfers[i], &clear.rect);
    }
  }
  // One target is enough; a failed creation leaves its entry null.
  return clear.render_targets[0] || clear.render_targets[1];
}

}  // namespace qel::graphics
