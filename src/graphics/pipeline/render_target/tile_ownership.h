#pragma once

#include <qel/types.h>

#include <algorithm>
#include <array>
#include <map>

#include "graphics/pipeline/render_target/edram.h"

namespace qel::graphics {

// Who holds the contents of a range of tiles.
struct TileOwnership {
  u32 end_tile = xenos::kEdramTileCount;
  // Empty when nobody does and the contents are undefined.
  EdramSurfaceKey owner;
  // By depth format: the last surface that wrote the range with more precision than the guest
  // format has. A transfer back into that format restores the exact values from it.
  std::array<EdramSurfaceKey, 2> host_depth_owners;

  bool HasSameOwners(const TileOwnership& other) const {
    return owner == other.owner && host_depth_owners == other.host_depth_owners;
  }
};

// Divides the EDRAM into ranges with their owners. The ranges always cover all tiles, and
// neighbours with the same owners are merged, so a steady frame has one range for each surface.
class TileOwnershipMap {
 public:
  using Ranges = std::map<u32, TileOwnership>;  // by first tile

  TileOwnershipMap() { Reset(); }

  // Leaves all tiles without an owner.
  void Reset();

  const Ranges& ranges() const { return ranges_; }

  // Calls `visit(first, end, ownership)` for the part of each range within `length` tiles from
  // `start`, in ring order. A part never crosses the end of the EDRAM.
  template <typename Visitor>
  void ForEach(u32 start, u32 length, Visitor&& visit) const {
    for (const auto [first, end] : SplitAtWrap(start, length)) {
      if (first == end) continue;
      for (auto it = std::prev(ranges_.upper_bound(first)); it != ranges_.end() && it->first < end;
           ++it) {
        visit(std::max(it->first, first), std::min(it->second.end_tile, end), it->second);
      }
    }
  }

  // Makes `key` the owner of `length` tiles from `start`, and their host depth owner if asked.
  void Assign(u32 start, u32 length, EdramSurfaceKey key, bool owns_host_depth);

 private:
  struct Extent {
    u32 first;
    u32 end;
  };

  // The tiles up to the end of the EDRAM, and those that continue at its beginning.
  static std::array<Extent, 2> SplitAtWrap(u32 start, u32 length) {
    start %= xenos::kEdramTileCount;
    const u32 end = start + std::min(length, xenos::kEdramTileCount);
    const u32 wrapped = std::max(end, xenos::kEdramTileCount) - xenos::kEdramTileCount;
    return {{{start, end - wrapped}, {0, wrapped}}};
  }

  // Returns the range that starts at `tile`, cutting one in two if needed.
  Ranges::iterator SplitAt(u32 tile);

  Ranges ranges_;
};

}  // namespace qel::graphics
