/*
 * Cuts the map at both ends of an assignment, rewrites the ranges between them, then merges equal
 * neighbours, so the ranges stay gapless.
 */
#include "graphics/pipeline/render_target/tile_ownership.h"

namespace qel::graphics {

void TileOwnershipMap::Reset() {
  if (!ranges_.empty()) ranges_.erase(std::next(ranges_.begin()), ranges_.end());
  ranges_[0] = {};
}

TileOwnershipMap::Ranges::iterator TileOwnershipMap::SplitAt(u32 tile) {
  if (tile == xenos::kEdramTileCount) return ranges_.end();
  const auto range = std::prev(ranges_.upper_bound(tile));
  if (range->first == tile) return range;
  const auto tail = ranges_.emplace_hint(std::next(range), tile, range->second);
  // The tail has already copied the old end: cutting 0 to 100 at 40 gives 0 to 40 and 40 to 100.
  range->second.end_tile = tile;
  return tail;
}

void TileOwnershipMap::Assign(u32 start, u32 length, EdramSurfaceKey key, bool owns_host_depth) {
  for (const auto [first, end] : SplitAtWrap(start, length)) {
    if (first == end) continue;
    auto range = SplitAt(first);
    const auto after = SplitAt(end);
    for (auto it = range; it != after; ++it) {
      it->second.owner = key;
      if (owns_host_depth) it->second.host_depth_owners[key.resource_format] = key;
    }

    // Starts one range early and goes on while a range begins at or before `end`, so that both
    // outer neighbours can merge.
    if (range != ranges_.begin()) --range;
    for (auto next = std::next(range); next != ranges_.end() && next->first <= end;) {
      if (range->second.HasSameOwners(next->second)) {
        range->second.end_tile = next->second.end_tile;
        next = ranges_.erase(next);
      } else {
        range = next++;
      }
    }
  }
}

}  // namespace qel::graphics
