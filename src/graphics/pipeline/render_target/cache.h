#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "graphics/pipeline/render_target/edram.h"
#include "graphics/pipeline/render_target/tile_ownership.h"
#include "graphics/pipeline/render_target/tile_rects.h"
#include "graphics/register_file.h"
#include "graphics/util/draw_extent_estimator.h"

// The half of the EDRAM emulation that is independent of the host API. Before each draw it finds
// the surfaces that the draw touches and makes them the owners of their tiles. With host render
// targets, a change of owner yields transfers, which the back end executes to carry the contents
// over. With pixel shader interlock, all surfaces share one buffer and a change of owner only calls
// for a barrier.
//
// Used by the command processor's thread alone.
namespace qel::graphics {

namespace draw_util {
struct ResolveInfo;
}

enum class RenderTargetPath : u32 {
  kRtv,  // every surface is a host render target
  kRov,  // pixel shaders access one EDRAM buffer in rasterizer order
};

// A host render target; the back end derives from it.
class RenderTarget {
 public:
  explicit RenderTarget(EdramSurfaceKey key) : key_(key) {}
  virtual ~RenderTarget() = default;

  EdramSurfaceKey key() const { return key_; }

 private:
  EdramSurfaceKey key_;
};

// Tiles whose contents must be copied into their new owner.
struct OwnershipTransfer {
  u32 first_tile;
  u32 end_tile;  // at most 2048: a wrapped range is two transfers
  RenderTarget* source;
  // Holds the exact host depth of the tiles in the destination's format. Null when nothing does,
  // or when the source itself does.
  RenderTarget* source_host_depth;

  bool operator==(const OwnershipTransfer&) const = default;
};

class RenderTargetCache {
 public:
  // Slot 0 is depth, slots 1 to 4 are the color targets.
  static constexpr u32 kDepthSlot = 0;
  static constexpr u32 kSlotCount = 5;
  template <typename T>
  using Slots = std::array<T, kSlotCount>;
  using Transfers = std::vector<OwnershipTransfer>;

  // What a resolve clears with host render targets: depth first, then color. Either may be null.
  struct ResolveClear {
    PixelRect rect;
    std::array<RenderTarget*, 2> render_targets{};
    std::array<Transfers, 2> transfers;
  };

  RenderTargetCache(const RegisterFile& register_file, const memory::Memory& memory, u32 scale_x,
                    u32 scale_y);
  virtual ~RenderTargetCache() = default;
  RenderTargetCache(const RenderTargetCache&) = delete;
  RenderTargetCache& operator=(const RenderTargetCache&) = delete;

  virtual RenderTargetPath GetPath() const = 0;
  u32 scale_x() const { return scale_x_; }
  u32 scale_y() const { return scale_y_; }

  // Prepares the render targets of a draw. Returns false when the draw must be dropped.
  virtual bool Update(bool is_rasterization_done, reg::RB_DEPTHCONTROL normalized_depth_control,
                      u32 normalized_color_mask, const Shader& vertex_shader);

  // Makes the next draw bind only the targets that it uses.
  void ResetLastUpdate() { bound_render_targets_valid_ = false; }

  // Returns the mask of the slots that the last update left bound, and writes their resource
  // formats (0 for an empty slot) to the kSlotCount elements of `formats`, which may be null.
  u32 GetLastUpdateBoundRenderTargets(u32* formats) const;
  // What the last update had to copy into each slot's target.
  const Slots<Transfers>& draw_transfers() const { return draw_transfers_; }

  // Deletes the render targets that hold no EDRAM contents and are out of use. Returns whether
  // there were any.
  bool DeleteUnusedRenderTargets();
  // Creates the render targets that have found no room. Returns false at the first that still finds
  // none.
  bool RetryFailedCreations();
  // Deletes unused render targets, and has the next draws try failed creations again.
  void ClearCache();

  // Finds the render targets that hold the contents of `area`.
  void CollectOwnedRects(const TileArea& area, std::vector<OwnedRect>& out) const;

 protected:
  // Whether k_8_8_8_8_GAMMA has a host format of its own.
  virtual bool IsGammaRenderTargetDistinct() const = 0;
  virtual u32 GetMaxRenderTargetWidth() const = 0;
  virtual u32 GetMaxRenderTargetHeight() const = 0;
  // Returns null on failure.
  virtual std::unique_ptr<RenderTarget> CreateRenderTarget(EdramSurfaceKey key) = 0;
  // Whether the host keeps depth of this format more precisely than the guest.
  virtual bool IsHostDepthEncodingDifferent(xenos::DepthRenderTargetFormat format) const = 0;
  // Whether the GPU or one of the last frames uses the target.
  virtual bool IsInUse(const RenderTarget& target) const { return false; }
  // Called on the interlock path when a draw is about to touch tiles of another surface.
  virtual void RequestInterlockBarrier() {}

  const RegisterFile& register_file() const { return register_file_; }

  // The height in guest pixels at which a surface has used all of the EDRAM or reached the limit
  // of the host.
  u32 GetRenderTargetHeight(u32 pitch_tiles, xenos::MsaaSamples msaa) const;

  // The targets to bind for the last update. Those of earlier draws stay for as long as they are
  // compatible, which saves rebinding.
  const Slots<RenderTarget*>& bound_render_targets() const { return bound_render_targets_; }

  // Takes the tiles that a resolve clears. Returns false when there is nothing to clear.
  bool PrepareHostRenderTargetsResolveClear(const draw_util::ResolveInfo& info,
                                            ResolveClear& clear);

  void ForgetTileOwnership() { ownership_.Reset(); }

 private:
  // A surface that the current draw uses.
  struct DrawSurface {
    u32 slot;
    EdramSurfaceKey key;
    u32 length_tiles;
  };

  // Reads the pitch and the sample count that all surfaces of the draw share, and validates them.
  std::optional<EdramSurfaceKey> ReadSurfaceLayout() const;
  // Fills `storage` with the surfaces that the draw writes, sorted by base.
  std::span<DrawSurface> FindDrawSurfaces(EdramSurfaceKey layout, bool uses_depth, u32 color_mask,
                                          Slots<DrawSurface>& storage) const;
  void MeasureDrawSurfaces(std::span<DrawSurface> surfaces, const Shader& vertex_shader);
  bool TakeHostRenderTargets(std::span<const DrawSurface> surfaces, EdramSurfaceKey layout);
  void TakeInterlockTiles(std::span<const DrawSurface> surfaces);
  bool CanKeepBoundRenderTargets(const Slots<RenderTarget*>& used, EdramSurfaceKey layout) const;

  u32 GetColorResourceFormat(xenos::ColorRenderTargetFormat format) const;
  std::optional<PixelRect> GetResolveClearRect(const draw_util::ResolveInfo& info,
                                               EdramSurfaceKey layout, u32 offset_tiles) const;

  RenderTarget* FindRenderTarget(EdramSurfaceKey key) const;
  RenderTarget* GetOrCreateRenderTarget(EdramSurfaceKey key);

  bool OwnershipChangeNeedsTransfer(EdramSurfaceKey key, u32 offset_tiles, u32 length_tiles) const;
  // Appends to `transfers`, if given, what must be copied, except for ranges within `cutout`.
  void TakeTileOwnership(EdramSurfaceKey key, u32 offset_tiles, u32 length_tiles,
                         Transfers* transfers, const PixelRect* cutout = nullptr);

  const RegisterFile& register_file_;
  const u32 scale_x_;
  const u32 scale_y_;
  DrawExtentEstimator draw_extent_estimator_;

  // By the bits of the key. Null records a failed creation.
  std::unordered_map<u32, std::unique_ptr<RenderTarget>> render_targets_;
  TileOwnershipMap ownership_;

  Slots<RenderTarget*> bound_render_targets_{};
  bool bound_render_targets_valid_ = false;
  Slots<Transfers> draw_transfers_;
};

}  // namespace qel::graphics
