#pragma once

#include <qel/graphics/texture/util.h>
#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <array>
#include <atomic>
#include <list>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "graphics/pipeline/texture/key.h"
#include "graphics/pipeline/texture/scaled_resolve_pages.h"
#include "graphics/register_file.h"
#include "graphics/shared_memory.h"

namespace qel::graphics {

// Keeps one host texture for each key, binds the fetch constants to them before a draw, and evicts
// the least recently used when memory is over the limits. The host API is left to a subclass.
//
// A texture's base level and its mips are loaded and watched separately. A watch fires on whichever
// thread wrote the memory; it only sets flags, and the next draw rebinds and reloads. Everything
// else runs on the command thread.
class TextureCache {
 public:
  using TextureKey = graphics::TextureKey;

  static constexpr u32 kMaxDrawResolutionScale = 7;

  // Returns false if a setting had to be lowered.
  static bool GetConfigDrawResolutionScale(u32& x, u32& y);

  // `swizzled_signs_out` may be null.
  static void BindingInfoFromFetchConstant(const xenos::pl_gpu_texture_fetch_t& fetch,
                                           TextureKey& key_out, u8* swizzled_signs_out);

  virtual ~TextureCache();
  TextureCache(const TextureCache&) = delete;
  TextureCache& operator=(const TextureCache&) = delete;

  // The GPU must be idle.
  virtual void ClearCache();
  virtual void CompletedSubmissionUpdated(u64 completed_submission_index);
  virtual void BeginSubmission(u64 submission_index);
  virtual void BeginFrame();
  // Destroys the least recently used textures that the GPU is done with, until that many bytes are
  // free, and returns whether there were any. Sparing those of this frame and the last keeps a card
  // that is too small from loading everything anew in each frame.
  bool MakeRoom(u64 size, bool spares_recent);
  u64 current_submission_time_ms() const { return current_submission_time_ms_; }
  u64 host_memory_usage() const { return textures_total_host_memory_usage_; }
  virtual bool EnsureScaledResolveMemoryCommitted(u32 start, u32 length,
                                                  u32 scaled_alignment_log2) {
    return false;
  }
  // Binds and loads the textures of the fetch constants in the mask.
  virtual void RequestTextures(u32 used_texture_mask);

  void MarkFetchConstantWritten(u32 index) { fetch_bindings_in_sync_ &= ~(1u << index); }
  void MarkFetchConstantsWritten(u32 first, u32 last);

  // Valid after RequestTextures.
  u8 GetActiveTextureSwizzledSigns(u32 fetch_constant) const {
    return fetch_bindings_[fetch_constant].swizzled_signs;
  }
  bool IsActiveTextureResolutionScaled(u32 fetch_constant) const;

  u32 draw_resolution_scale_x() const { return draw_resolution_scale_x_; }
  u32 draw_resolution_scale_y() const { return draw_resolution_scale_y_; }
  bool IsDrawResolutionScaled() const { return scaled_resolve_pages_.has_value(); }

  // Call after a resolve has written the range.
  void MarkRangeAsResolved(u32 start, u32 length);
  bool IsAnyPageScaledResolved(u32 start, u32 length) const;

 protected:
  class Texture {
   public:
    // Sets of parts are masks of 1 << Part.
    enum Part : u32 { kBase, kMips, kPartCount };

    virtual ~Texture();
    Texture(const Texture&) = delete;
    Texture& operator=(const Texture&) = delete;

    const TextureKey& key() const { return key_; }
    const texture_util::TextureGuestLayout& guest_layout() const { return guest_layout_; }
    // The start and length of a part in guest memory.
    std::pair<u32, u32> GetRange(u32 part) const;

    // Keeps the texture alive until the current submission has completed.
    void MarkUsed();
    void LogAction(std::string_view action) const { key_.LogAction(action, &guest_layout_); }

   protected:
    // A texture whose usage is not tracked is never evicted; another texture owns it.
    Texture(TextureCache& cache, const TextureKey& key, u64 host_memory_usage, bool track_usage);

   private:
    friend class TextureCache;

    static void OnWatchFired(const SharedMemory::GlobalLock& lock, void* context, void* data,
                             u64 part, bool invalidated_by_gpu);

    // Marks the outdated parts as current, watches them and returns them. This precedes reading
    // their data, so that a write during the load outdates them again.
    u32 BeginLoad();
    void AbandonLoad(u32 parts);

    TextureCache& cache_;
    const TextureKey key_;
    const texture_util::TextureGuestLayout guest_layout_;
    const u64 host_memory_usage_;

    // Command thread only.
    u64 last_usage_submission_index_;
    u64 last_usage_time_ms_;
    std::optional<std::list<Texture*>::iterator> usage_entry_;

    // Written under the global critical region; the mask is also read without it.
    std::atomic<u32> outdated_parts_ = 0;
    SharedMemory::WatchHandle watches_[kPartCount] = {};
  };

  struct FetchBinding {
    bool needs_unsigned() const { return swizzled_signs != texture_util::kAllSigned; }
    bool needs_signed() const { return texture_util::IsAnySigned(swizzled_signs); }

    TextureKey key;
    u32 host_swizzle = kSwizzleAllZero;
    u8 swizzled_signs = 0;
    // Also serves signed components, unless the format has separate signed data.
    Texture* texture = nullptr;
    Texture* texture_signed = nullptr;
  };

  static constexpr u32 kSwizzleAllZero =
      xenos::MakeSwizzle(xenos::kSwizzle0, xenos::kSwizzle0, xenos::kSwizzle0, xenos::kSwizzle0);

  TextureCache(const RegisterFile& register_file, SharedMemory& shared_memory,
               u32 draw_resolution_scale_x, u32 draw_resolution_scale_y);

  virtual bool HasSeparateSignedData(TextureKey key) const { return false; }
  virtual bool SupportsScaledLoad(TextureKey key) const { return false; }
  virtual u32 GetFormatHostSwizzle(TextureKey key) const = 0;
  virtual u32 GetMaxWidthHeightForDimension(xenos::DataDimension dimension) const = 0;
  virtual u32 GetMaxDepthOrArraySizeForDimension(xenos::DataDimension dimension) const = 0;
  // Null on failure.
  virtual std::unique_ptr<Texture> CreateHostTexture(TextureKey key) = 0;
  virtual bool UploadTextureLevels(Texture& texture, bool load_base, bool load_mips) = 0;
  // The bindings in the mask may now need other views.
  virtual void OnFetchBindingsChanged(u32 changed_mask) {}

  // The texture's key may differ: scaled, or reduced to what the host supports. Null on failure.
  Texture* GetOrCreateTexture(TextureKey key);
  bool EnsureTextureLoaded(Texture& texture);

  // For the subclass's destructor, because its textures refer to it. Notifies nobody.
  void DestroyAllTextures();

  const RegisterFile& register_file() const { return register_file_; }
  const FetchBinding& fetch_binding(u32 index) const { return fetch_bindings_[index]; }

 private:
  struct TextureLoadRequest {
    Texture* texture;
    u32 parts;
  };

  static void OnMemoryInvalidated(const SharedMemory::GlobalLock& lock, void* context,
                                  u32 first_address, u32 last_address, bool invalidated_by_gpu);

  void ResetBindings();
  bool UpdateBinding(u32 index);
  void BindTextures(FetchBinding& binding);
  bool IsScaledResolveResult(const TextureKey& key) const;
  std::optional<TextureKey> FitToHostLimits(TextureKey key) const;

  void QueueLoad(Texture* texture);
  bool LoadQueuedTextures();
  bool RequestRanges(std::span<const TextureLoadRequest> requests);
  bool LoadTextureData(const TextureLoadRequest& request);

  bool IsEvictable(const Texture& texture, u64 now_ms) const;
  void EvictOldest();
  void AdjustHostMemoryUsage(u64 added, u64 removed);
  void PlotTextureCount() const;

  const RegisterFile& register_file_;
  SharedMemory& shared_memory_;
  const u32 draw_resolution_scale_x_;
  const u32 draw_resolution_scale_y_;

  // Guarded by the global critical region. Exists only when scaled.
  std::optional<ScaledResolvePages> scaled_resolve_pages_;
  SharedMemory::GlobalWatchHandle global_watch_ = nullptr;

  // Set by any texture's watch.
  std::atomic<bool> textures_outdated_ = false;

  // Command thread only.
  u64 current_submission_index_ = 0;
  u64 current_submission_time_ms_ = 0;
  u64 completed_submission_index_ = 0;
  u64 frame_first_submission_ = 0;
  u64 last_frame_first_submission_ = 0;
  u64 textures_total_host_memory_usage_ = 0;
  std::list<Texture*> textures_by_last_use_;  // oldest first
  std::unordered_map<TextureKey, std::unique_ptr<Texture>, TextureKey::Hasher> textures_;
  std::array<FetchBinding, xenos::kTextureFetchConstantCount> fetch_bindings_;
  u32 fetch_bindings_in_sync_ = 0;
  // Members only so that draws do not allocate.
  std::vector<TextureLoadRequest> load_queue_;
  std::vector<std::pair<u32, u32>> load_ranges_;
};

}  // namespace qel::graphics
