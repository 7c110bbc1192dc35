#pragma once

#include <qel/types.h>

#include <vector>

#include "graphics/pipeline/render_target/edram.h"

// Turns linear ranges of EDRAM tiles into rectangles that can be drawn or dispatched.
namespace qel::graphics {

class RenderTarget;

// In guest pixels of one surface, relative to its base tile.
struct PixelRect {
  u32 x = 0;
  u32 y = 0;
  u32 width = 0;
  u32 height = 0;

  bool operator==(const PixelRect&) const = default;
};

// Returns the number of pieces of `rect` that `cutout` leaves, at most four, and appends them to
// `out`. Both pointers may be null.
u32 SubtractRect(const PixelRect& rect, const PixelRect* cutout, std::vector<PixelRect>* out);

// Returns the number of rectangles that the tiles [first_tile, end_tile) cover in `surface` outside
// `cutout`, and appends them to `out`. Both pointers may be null.
u32 GetTileRangeRects(u32 first_tile, u32 end_tile, EdramSurfaceKey surface,
                      const PixelRect* cutout, std::vector<PixelRect>* out);

// The tiles that a resolve touches: `rows` rows of `row_length` tiles, `pitch` tiles apart.
struct TileArea {
  u32 base = 0;
  u32 row_length = 0;
  u32 rows = 0;
  u32 pitch = 0;
};

// A block of tiles that one dispatch covers.
struct TileDispatch {
  u32 offset_tiles;  // from the base of the area
  u32 width_tiles;
  u32 height_rows;

  bool operator==(const TileDispatch&) const = default;
};

// The part of a TileArea whose contents are in one render target. It is a linear run, so its first
// and last rows may be partial. Rows and columns are relative to the area.
struct OwnedRect {
  RenderTarget* render_target;
  u32 row_first;
  u32 row_count;
  u32 first_row_start;
  u32 last_row_end;

  // Appends at most three blocks: the partial first row, the full rows and the partial last row.
  void SplitOwnedRectToDispatches(const TileArea& area, std::vector<TileDispatch>& out) const;

  bool operator==(const OwnedRect&) const = default;
};

}  // namespace qel::graphics
