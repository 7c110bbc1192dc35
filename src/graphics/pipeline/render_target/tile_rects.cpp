/*
 * Cuts a run of tiles, which continues from row to row, into a partial first row, a block of full
 * rows and a partial last row. For drawing, the blocks are scaled to pixels and go through the
 * cutout subtraction, which also counts and outputs them. For dispatches they stay in tiles and no
 * cutout applies.
 */
#include "graphics/pipeline/render_target/tile_rects.h"

#include <algorithm>

namespace qel::graphics {

u32 SubtractRect(const PixelRect& rect, const PixelRect* cutout, std::vector<PixelRect>* out) {
  u32 count = 0;
  const auto add = [&](u32 left, u32 top, u32 right, u32 bottom) {
    if (left >= right || top >= bottom) return;
    if (out) out->push_back({left, top, right - left, bottom - top});
    ++count;
  };

  const u32 right = rect.x + rect.width;
  const u32 bottom = rect.y + rect.height;
  // Without a cutout, the empty rectangle at 0, 0 fails the overlap test below, so `rect` comes
  // out whole.
  const PixelRect cut = cutout ? *cutout : PixelRect{};
  const u32 cut_left = std::max(rect.x, cut.x);
  const u32 cut_top = std::max(rect.y, cut.y);
  const u32 cut_right = std::min(right, cut.x + cut.width);
  const u32 cut_bottom = std::min(bottom, cut.y + cut.height);
  if (cut_left >= cut_right || cut_top >= cut_bottom) {
    add(rect.x, rect.y, right, bottom);
  } else {
    // The strips above and below take the full width, those at the sides only the height of the
    // cut. A 100x100 rect with a 40x50 cut at 20, 30 leaves 100x30, 20x50, 40x50 and 100x20.
    add(rect.x, rect.y, right, cut_top);
    add(rect.x, cut_top, cut_left, cut_bottom);
    add(cut_right, cut_top, right, cut_bottom);
    add(rect.x, cut_bottom, right, bottom);
  }
  return count;
}

u32 GetTileRangeRects(u32 first_tile, u32 end_tile, EdramSurfaceKey surface,
                      const PixelRect* cutout, std::vector<PixelRect>* out) {
  if (first_tile >= end_tile) return 0;

  const u32 tile_width = edram::TileWidthPixels(surface.msaa, surface.is_64bpp());
  const u32 tile_height = edram::TileHeightPixels(surface.msaa);
  const auto add = [&](u32 column, u32 row, u32 columns, u32 rows) {
    return SubtractRect(
        {column * tile_width, row * tile_height, columns * tile_width, rows * tile_height}, cutout,
        out);
  };

  const u32 pitch = surface.row_tiles();
  const u32 start = edram::TileDistance(surface.base_tile, first_tile);
  const u32 end = start + (end_tile - first_tile);
  const u32 first_row = start / pitch;
  const u32 first_column = start % pitch;
  if (first_row == (end - 1) / pitch) return add(first_column, first_row, end - start, 1);

  // The run spans at least two rows here, so the number of full rows cannot go below 0. With pitch
  // 10, start 7 and end 25 the result is 3 tiles in row 0, all of row 1 and 5 tiles in row 2.
  const u32 full_rows_begin = first_row + (first_column != 0);
  const u32 full_rows_end = end / pitch;
  u32 count = 0;
  if (first_column != 0) count += add(first_column, first_row, pitch - first_column, 1);
  count += add(0, full_rows_begin, pitch, full_rows_end - full_rows_begin);
  count += add(0, full_rows_end, end % pitch, 1);
  return count;
}

void OwnedRect::SplitOwnedRectToDispatches(const TileArea& area,
                                           std::vector<TileDispatch>& out) const {
  if (row_count == 0) return;
  const auto add = [&](u32 column, u32 row, u32 columns, u32 rows) {
    if (rows != 0) out.push_back({row * area.pitch + column, columns, rows});
  };
  if (row_count == 1) return add(first_row_start, row_first, last_row_end - first_row_start, 1);

  const bool partial_first = first_row_start != 0;
  const bool partial_last = last_row_end != area.row_length;
  if (partial_first) add(first_row_start, row_first, area.row_length - first_row_start, 1);
  // With at least two rows the subtraction cannot underflow; two partial rows leave 0, which `add`
  // drops.
  add(0, row_first + partial_first, area.row_length, row_count - partial_first - partial_last);
  if (partial_last) add(0, row_first + row_count - 1, last_row_end, 1);
}

}  // namespace qel::graphics
