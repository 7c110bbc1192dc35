// The cache's work for each draw.

#include <qel/bits.h>
#include <qel/logging.h>

#include <algorithm>

#include "graphics/pipeline/render_target/cache.h"
#include "graphics/pipeline/render_target/flags.h"

namespace qel::graphics {

// Reads the shared layout, finds the surfaces, measures them and then takes their tiles. On the
// interlock path only an invalid layout drops the draw; with host render targets a failed creation
// does so too.
bool RenderTargetCache::Update(bool is_rasterization_done,
                               reg::RB_DEPTHCONTROL normalized_depth_control,
                               u32 normalized_color_mask, const Shader& vertex_shader) {
  const std::optional<EdramSurfaceKey> layout = ReadSurfaceLayout();
  if (!layout) return false;

  Slots<DrawSurface> storage;
  std::span<DrawSurface> surfaces;
  if (is_rasterization_done && layout->pitch_tiles != 0) {
    const bool uses_depth =
        normalized_depth_control.z_enable || normalized_depth_control.stencil_enable;
    surfaces = FindDrawSurfaces(*layout, uses_depth, normalized_color_mask, storage);
  }
  if (!surfaces.empty()) MeasureDrawSurfaces(surfaces, vertex_shader);

  // Called even without surfaces, because it also discards the transfers of the previous draw.
  if (GetPath() == RenderTargetPath::kRtv) return TakeHostRenderTargets(surfaces, *layout);
  TakeInterlockTiles(surfaces);
  return true;
}

// Leaves the base, the depth flag and the format at zero; FindDrawSurfaces fills them in for each
// surface.
std::optional<EdramSurfaceKey> RenderTargetCache::ReadSurfaceLayout() const {
  const auto surface_info = register_file_.Get<reg::RB_SURFACE_INFO>();
  const xenos::MsaaSamples msaa = surface_info.msaa_samples;
  if (msaa > xenos::MsaaSamples::k4X) {
    QEL_LOG_ERROR(log::gpu, "{}x MSAA requested by the guest, Xenos only supports up to 4x",
                  edram::SampleCount(msaa));
    return std::nullopt;
  }
  const u32 pitch = surface_info.surface_pitch;
  if (pitch > xenos::kTexture2DCubeMaxWidthHeight) {
    QEL_LOG_ERROR(
        log::gpu,
        "Surface pitch {} larger than the maximum texture width {} specified by the guest", pitch,
        xenos::kTexture2DCubeMaxWidthHeight);
    return std::nullopt;
  }

  const EdramSurfaceKey layout{.pitch_tiles = xenos::GetSurfacePitchTiles(pitch, msaa, false),
                               .msaa = msaa};
  // At 4X a tile is 40 pixels wide, so a pitch of 16 tiles is 640 pixels, or 1920 at a horizontal
  // scale of 3. The interlock path creates no target of this width and skips the limit.
  const u32 host_width = layout.width_pixels() * scale_x_;
  if (GetPath() == RenderTargetPath::kRtv && host_width > GetMaxRenderTargetWidth()) {
    QEL_LOG_ERROR(log::gpu,
                  "Surface pitch aligned to EDRAM tiles and resolution-scaled {} larger than the "
                  "maximum host render target width {}",
                  host_width, GetMaxRenderTargetWidth());
    return std::nullopt;
  }
  return layout;
}

// The returned span points into `storage`, which must outlive it. Only surfaces with equal bases
// are dropped here; MeasureDrawSurfaces cuts the others off where the next one begins.
std::span<RenderTargetCache::DrawSurface> RenderTargetCache::FindDrawSurfaces(
    EdramSurfaceKey layout, bool uses_depth, u32 color_mask, Slots<DrawSurface>& storage) const {
  auto end = storage.begin();
  // Of two surfaces at one base, the one that is added first wins.
  const auto add = [&](u32 slot, u32 base_tile, u32 resource_format) {
    // Insertion keeps the bases ascending: with 0 and 600 present, 300 goes between them and 600
    // moves back one place.
    const auto position = std::find_if(storage.begin(), end, [&](const DrawSurface& surface) {
      return surface.key.base_tile >= base_tile;
    });
    if (position != end && position->key.base_tile == base_tile) return;
    std::move_backward(position, end, end + 1);
    ++end;
    *position = {.slot = slot, .key = layout};
    position->key.base_tile = base_tile;
    position->key.is_depth = slot == kDepthSlot;
    position->key.resource_format = resource_format;
  };

  for (u32 target = 0; target < xenos::kMaxColorRenderTargets; ++target) {
    // Each target has four mask bits, so a mask of 0x00F0 selects target 1 alone, which goes to
    // slot 2.
    if ((color_mask >> (4 * target) & 0xF) == 0) continue;
    const reg::RB_COLOR_INFO info = register_file_.GetColorInfo(target);
    add(1 + target, info.color_base, GetColorResourceFormat(info.color_format));
  }
  // Depth comes last, so a color target at the same base takes precedence over it.
  if (uses_depth) {
    const auto info = register_file_.Get<reg::RB_DEPTH_INFO>();
    // With the interlock the depth format stays out of the key, so switching it alone is no change
    // of owner.
    add(kDepthSlot, info.depth_base,
        GetPath() == RenderTargetPath::kRtv ? static_cast<u32>(info.depth_format) : 0);
  }
  return {storage.begin(), end};
}

// The guest states no height, so a surface extends to the estimated bottom of the draw, or to the
// next surface.
void RenderTargetCache::MeasureDrawSurfaces(std::span<DrawSurface> surfaces,
                                            const Shader& vertex_shader) {
  // Needs at least one surface, sorted by base. Pitch and sample count are the same in all of
  // them, so the first one serves.
  const EdramSurfaceKey layout = surfaces.front().key;
  const bool may_run_shader =
      GetPath() == RenderTargetPath::kRtv ||
      FLAGS_execute_unclipped_draw_vs_on_cpu_for_psi_render_backend_storage_();
  const u32 height = std::min(draw_extent_estimator_.EstimateMaxY(may_run_shader, vertex_shader),
                              GetRenderTargetHeight(layout.pitch_tiles, layout.msaa));

  // The tiles that the draw covers in a surface, counted at 64 bpp so that halving stays exact.
  u32 tiles_64bpp =
      2 * layout.pitch_tiles * divide_round_up(height, edram::TileHeightPixels(layout.msaa));
  for (std::size_t i = 0; i < surfaces.size(); ++i) {
    DrawSurface& surface = surfaces[i];
    // The last surface may run around the ring up to the first. Bases 0 and 720 leave room for 720
    // and 1328 tiles; a single surface has all 2048.
    const u32 next_base = i + 1 < surfaces.size()
                              ? surfaces[i + 1].key.base_tile
                              : surfaces.front().key.base_tile + xenos::kEdramTileCount;
    surface.length_tiles = next_base - surface.key.base_tile;
    // Targets that are drawn together have one height, which the tightest of them reveals.
    if (surfaces.size() > 1 && FLAGS_mrt_edram_used_range_clamp_to_min_storage_()) {
      // A pitch of 16 tiles and a height of 720 at 1X give 2 * 16 * 45 = 1440. If two 32-bpp
      // surfaces lie at 0 and 600, the first has room for 600 tiles, which lowers this to 1200,
      // and both end up with 600.
      tiles_64bpp = std::min(tiles_64bpp, surface.length_tiles << !surface.key.is_64bpp());
    }
  }
  // Needs a second pass, because a later surface can still lower the common height.
  for (DrawSurface& surface : surfaces) {
    surface.length_tiles = std::min(surface.length_tiles, tiles_64bpp >> !surface.key.is_64bpp());
  }
}

// Finds or creates all targets before any tile changes hands, so a failed creation leaves the
// ownership and the bindings as they were.
bool RenderTargetCache::TakeHostRenderTargets(std::span<const DrawSurface> surfaces,
                                              EdramSurfaceKey layout) {
  for (Transfers& transfers : draw_transfers_) transfers.clear();

  Slots<RenderTarget*> used{};
  for (const DrawSurface& surface : surfaces) {
    RenderTarget* bound = bound_render_targets_[surface.slot];
    used[surface.slot] =
        bound && bound->key() == surface.key ? bound : GetOrCreateRenderTarget(surface.key);
    if (!used[surface.slot]) return false;
  }
  for (const DrawSurface& surface : surfaces) {
    TakeTileOwnership(surface.key, 0, surface.length_tiles, &draw_transfers_[surface.slot]);
  }

  if (!CanKeepBoundRenderTargets(used, layout)) {
    bound_render_targets_ = used;
    // With no surfaces there is nothing bound to keep, so the next draw chooses its targets
    // afresh.
    bound_render_targets_valid_ = !surfaces.empty();
  }
  return true;
}

// Keeps the bindings if the draw uses a subset of them. With depth and slot 1 bound, a draw to
// slot 1 alone keeps both, while one that adds slot 2 replaces the whole set by what it uses.
bool RenderTargetCache::CanKeepBoundRenderTargets(const Slots<RenderTarget*>& used,
                                                  EdramSurfaceKey layout) const {
  if (!bound_render_targets_valid_) return false;
  for (u32 slot = 0; slot < kSlotCount; ++slot) {
    const RenderTarget* bound = bound_render_targets_[slot];
    if (used[slot] && used[slot] != bound) return false;
    // Bound targets that the draw leaves idle must fit its layout too.
    if (bound &&
        (bound->key().pitch_tiles != layout.pitch_tiles || bound->key().msaa != layout.msaa)) {
      return false;
    }
  }
  return true;
}

void RenderTargetCache::TakeInterlockTiles(std::span<const DrawSurface> surfaces) {
  // The interlock orders only invocations at one pixel position, and another surface maps its
  // pixels to other words.
  if (std::ranges::any_of(surfaces, [&](const DrawSurface& surface) {
        return OwnershipChangeNeedsTransfer(surface.key, 0, surface.length_tiles);
      })) {
    RequestInterlockBarrier();
  }
  // Must follow the check above, which compares with the previous owners. No transfers are
  // collected, since the contents already lie in the shared buffer.
  for (const DrawSurface& surface : surfaces) {
    TakeTileOwnership(surface.key, 0, surface.length_tiles, nullptr);
  }
}

}  // namespace qel::graphics
