/*
 * Keeps the host render targets that stand for guest EDRAM surfaces and moves ownership of EDRAM
 * tiles between them. Targets are stored by the bits of their surface key, and a null entry
 * records a failed creation. The ownership map holds keys, not pointers, so a key is resolved to a
 * target only when a transfer is built. Cleanup must therefore keep each target whose key still
 * owns tiles, or its contents could no longer be transferred.
 */
#include "graphics/pipeline/render_target/cache.h"

#include <qel/bits.h>
#include <qel/logging.h>

#include <algorithm>
#include <bit>
#include <unordered_set>

namespace qel::graphics {

RenderTargetCache::RenderTargetCache(const RegisterFile& register_file,
                                     const memory::Memory& memory, u32 scale_x, u32 scale_y)
    : register_file_(register_file),
      scale_x_(scale_x),
      scale_y_(scale_y),
      draw_extent_estimator_(register_file, memory) {}

// If given, `formats` must have room for kSlotCount values. Unbound slots get 0 there, so the mask
// is what tells whether a slot is bound.
u32 RenderTargetCache::GetLastUpdateBoundRenderTargets(u32* formats) const {
  u32 mask = 0;
  for (u32 slot = 0; slot < kSlotCount; ++slot) {
    const RenderTarget* target = bound_render_targets_[slot];
    if (target) mask |= 1u << slot;
    if (formats) formats[slot] = target ? target->key().resource_format : 0;
  }
  return mask;
}

bool RenderTargetCache::DeleteUnusedRenderTargets() {
  std::unordered_set<u32> owners;
  for (const auto& [first_tile, range] : ownership_.ranges()) {
    owners.insert(range.owner.bits());
    // Host depth owners count too, because TakeTileOwnership may still name them as a second
    // source.
    for (const EdramSurfaceKey key : range.host_depth_owners) owners.insert(key.bits());
  }
  const auto is_unused = [&](const RenderTarget& target) {
    return !owners.contains(target.key().bits()) && !IsInUse(target);
  };

  // A target can stay bound after it has lost all of its tiles.
  for (RenderTarget*& bound : bound_render_targets_) {
    // The bound pointers do not own their targets, so they must be cleared before the erase below
    // frees the objects.
    if (bound && is_unused(*bound)) {
      bound = nullptr;
      ResetLastUpdate();
    }
  }
  // Null entries stay, so failed creations remain on record. The erased count becomes true if at
  // least one target was deleted.
  return std::erase_if(render_targets_,
                       [&](const auto& entry) { return entry.second && is_unused(*entry.second); });
}

// Stops at the first failure and leaves the remaining null entries for a later call. True means
// that each entry now has a target.
bool RenderTargetCache::RetryFailedCreations() {
  for (auto& [bits, target] : render_targets_) {
    if (!target) target = CreateRenderTarget(std::bit_cast<EdramSurfaceKey>(bits));
    if (!target) return false;
  }
  return true;
}

void RenderTargetCache::ClearCache() {
  DeleteUnusedRenderTargets();
  // Forgetting the failures lets the next request for such a key attempt the creation again.
  std::erase_if(render_targets_, [](const auto& entry) { return !entry.second; });
}

// The height is in guest pixels, hence the division of the host limit by the scale. A zero pitch
// returns early because it would be a divisor below.
u32 RenderTargetCache::GetRenderTargetHeight(u32 pitch_tiles, xenos::MsaaSamples msaa) const {
  if (pitch_tiles == 0) return 0;
  const u32 tile_height = edram::TileHeightPixels(msaa);
  const u32 max_height =
      std::min(GetMaxRenderTargetHeight() / scale_y_, xenos::kTexture2DCubeMaxWidthHeight);
  // A partly filled last tile row counts as a whole one: 100 tiles at a pitch of 15 would give 7
  // rows. The host limit is rounded down to whole rows instead.
  return std::min(divide_round_up(xenos::kEdramTileCount, pitch_tiles), max_height / tile_height) *
         tile_height;
}

// Guest formats that can share a host resource are reduced to one value.
u32 RenderTargetCache::GetColorResourceFormat(xenos::ColorRenderTargetFormat format) const {
  using enum xenos::ColorRenderTargetFormat;
  if (GetPath() == RenderTargetPath::kRov) {
    // Only the size of a sample affects which invocations touch the same word.
    format = xenos::IsColorRenderTargetFormat64bpp(format) ? k_16_16_16_16 : k_8_8_8_8;
  } else if (format == k_8_8_8_8_GAMMA && !IsGammaRenderTargetDistinct()) {
    format = k_8_8_8_8;
  } else if (format == k_2_10_10_10_AS_10_10_10_10) {
    format = k_2_10_10_10;
  } else if (format == k_2_10_10_10_FLOAT_AS_16_16_16_16) {
    format = k_2_10_10_10_FLOAT;
  }
  return static_cast<u32>(format);
}

// Null means either that the key is unknown or that its creation failed.
RenderTarget* RenderTargetCache::FindRenderTarget(EdramSurfaceKey key) const {
  const auto it = render_targets_.find(key.bits());
  return it != render_targets_.end() ? it->second.get() : nullptr;
}

RenderTarget* RenderTargetCache::GetOrCreateRenderTarget(EdramSurfaceKey key) {
  // The null entry is inserted before the creation. If that fails, the entry stays, and later
  // calls return null without trying or logging again.
  const auto [it, is_new] = render_targets_.try_emplace(key.bits());
  if (!is_new) return it->second.get();

  it->second = CreateRenderTarget(key);
  const auto describe = [&] {
    return fmt::format("{}x{} {}xMSAA {} render target with guest format {} at EDRAM base {}",
                       key.width_pixels(), GetRenderTargetHeight(key.pitch_tiles, key.msaa),
                       edram::SampleCount(key.msaa), key.is_depth ? "depth" : "color",
                       u32{key.resource_format}, u32{key.base_tile});
  };
  if (it->second) {
    QEL_LOG_DEBUG(log::gpu, "Created a {}", describe());
  } else {
    QEL_LOG_ERROR(log::gpu, "Failed to create a {}", describe());
  }
  return it->second.get();
}

// Tiles without an owner hold nothing to carry over, and tiles that the key already owns need no
// copy.
bool RenderTargetCache::OwnershipChangeNeedsTransfer(EdramSurfaceKey key, u32 offset_tiles,
                                                     u32 length_tiles) const {
  bool found = false;
  ownership_.ForEach(key.base_tile + offset_tiles, length_tiles,
                     [&](u32, u32, const TileOwnership& range) {
                       found |= !range.owner.empty() && range.owner != key;
                     });
  return found;
}

// Without `transfers`, ownership changes hands but no copies are requested. The same holds for
// ranges that `cutout` leaves without rectangles.
void RenderTargetCache::TakeTileOwnership(EdramSurfaceKey key, u32 offset_tiles, u32 length_tiles,
                                          Transfers* transfers, const PixelRect* cutout) {
  const bool tracks_host_depth = key.is_depth && GetPath() == RenderTargetPath::kRtv &&
                                 IsHostDepthEncodingDifferent(key.depth_format());
  const u32 start = key.base_tile + offset_tiles;

  bool changes = false;
  ownership_.ForEach(start, length_tiles, [&](u32 first, u32 end, const TileOwnership& range) {
    if (range.owner == key) return;
    changes = true;
    if (!transfers || GetTileRangeRects(first, end, key, cutout, nullptr) == 0) return;

    RenderTarget* source = FindRenderTarget(range.owner);
    if (!source) return;
    RenderTarget* host_depth = tracks_host_depth
                                   ? FindRenderTarget(range.host_depth_owners[key.resource_format])
                                   : nullptr;
    // A host depth source equal to the main source adds nothing, and clearing it lets neighbouring
    // ranges merge.
    if (host_depth == source) host_depth = nullptr;

    OwnershipTransfer* last = transfers->empty() ? nullptr : &transfers->back();
    // End tiles are exclusive: ranges 0 to 10 and 10 to 20 with the same sources become one
    // transfer from 0 to 20.
    if (last && last->end_tile == first && last->source == source &&
        last->source_host_depth == host_depth) {
      last->end_tile = end;
    } else {
      transfers->push_back({first, end, source, host_depth});
    }
  });
  // Assigned only after the walk, which needs the previous owners and must not have its ranges
  // changed underneath it.
  if (changes) ownership_.Assign(start, length_tiles, key, tracks_host_depth);
}

}  // namespace qel::graphics
