/*
 * Serves a draw by turning fetch constants into loaded host textures. RequestTextures rebuilds the
 * stale bindings from the registers, which finds or creates a texture per key and queues its
 * outdated parts, then loads the queue as one batch. Bindings hold bare pointers into the texture
 * map, so code that destroys textures has to reset the bindings first or mark the bound textures
 * as used. Eviction takes textures from the front of a list ordered by last use. Pages written by
 * scaled resolves are tracked under the global critical region and decide whether a key names a
 * scaled texture.
 */
#include "graphics/pipeline/texture/cache.h"

#include <qel/bits.h>
#include <qel/chrono/clock.h>
#include <qel/perf/zone.h>
#include <qel/thread/mutex.h>

#include <algorithm>

#include "graphics/pipeline/texture/flags.h"

namespace qel::graphics {
namespace {

// The memory limit flags are in megabytes, while usage is counted in bytes.
constexpr u64 kMegabyte = 1 << 20;
// The loaders read whole 16-byte vectors.
constexpr u32 kLoadAlignmentLog2 = 4;

// A texture that reaches past the end of memory can never be loaded. Draws would sample
// uninitialized host memory, of which a garbage fetch constant can ask for gigabytes.
bool IsInsidePhysicalMemory(const TextureKey& key) {
  // The layout's 32-bit extents overflow for such sizes.
  const u64 texels = u64{key.width()} * key.height() * key.depth_or_array_size();
  // Computed in 64 bits: 8192 x 8192 x 64 is 2^32 texels, which would wrap to 0 in 32 bits and
  // pass.
  if (texels * key.format_info().bits_per_pixel / 8 > xenos::kPhysicalMemorySize) return false;
  const texture_util::TextureGuestLayout layout = key.GetGuestLayout();
  // Comparing with the room left after the address avoids a sum that could overflow. An extent of
  // 0 fits at any address inside memory.
  return layout.base.level_data_extent_bytes <= xenos::kPhysicalMemorySize - key.base_address() &&
         layout.mips_total_extent_bytes <= xenos::kPhysicalMemorySize - key.mip_address();
}

}  // namespace

// A non-default axis flag wins over the common scale. With a common scale of 9 and a y flag of 2,
// x becomes 7, y stays 2 and the result is false. Values below 1 are raised to 1 while still
// signed, which does not count as lowering.
bool TextureCache::GetConfigDrawResolutionScale(u32& x, u32& y) {
  const auto axis = [](const char* name, i32 value) {
    return static_cast<u32>(
        std::max(cvar::HasNonDefaultValue(name) ? value : FLAGS_resolution_scale_storage_(), 1));
  };
  const u32 wanted_x = axis("draw_resolution_scale_x", FLAGS_draw_resolution_scale_x_storage_());
  const u32 wanted_y = axis("draw_resolution_scale_y", FLAGS_draw_resolution_scale_y_storage_());
  x = std::min(wanted_x, kMaxDrawResolutionScale);
  y = std::min(wanted_y, kMaxDrawResolutionScale);
  return x == wanted_x && y == wanted_y;
}

void TextureCache::BindingInfoFromFetchConstant(const xenos::pl_gpu_texture_fetch_t& fetch,
                                                TextureKey& key_out, u8* swizzled_signs_out) {
  key_out = GetTextureKey(fetch);
  // Zero for an invalid key, so that leftover sign bits in an unused constant do not make
  // UpdateBinding see a change.
  if (swizzled_signs_out) {
    *swizzled_signs_out = key_out.is_valid ? texture_util::SwizzleSigns(fetch) : 0;
  }
}

TextureCache::TextureCache(const RegisterFile& register_file, SharedMemory& shared_memory,
                           u32 draw_resolution_scale_x, u32 draw_resolution_scale_y)
    : register_file_(register_file),
      shared_memory_(shared_memory),
      draw_resolution_scale_x_(draw_resolution_scale_x),
      draw_resolution_scale_y_(draw_resolution_scale_y) {
  if (draw_resolution_scale_x > 1 || draw_resolution_scale_y > 1) {
    // Must exist before the watch is registered, because the callback dereferences it without a
    // check.
    scaled_resolve_pages_.emplace();
    global_watch_ = shared_memory.RegisterGlobalWatch(OnMemoryInvalidated, this);
  }
}

TextureCache::~TextureCache() {
  DestroyAllTextures();
  // The watch holds a bare pointer to this cache. It goes while the page marks still exist, as
  // members are destroyed after this body.
  if (global_watch_) shared_memory_.UnregisterGlobalWatch(global_watch_);
}

void TextureCache::DestroyAllTextures() {
  fetch_bindings_.fill({});
  fetch_bindings_in_sync_ = 0;
  textures_.clear();
  PlotTextureCount();
}

void TextureCache::ClearCache() {
  // Unlike DestroyAllTextures, this tells the subclass about the dropped bindings, and does so
  // while the textures still exist.
  ResetBindings();
  DestroyAllTextures();
}

void TextureCache::BeginSubmission(u64 submission_index) {
  current_submission_index_ = submission_index;
  current_submission_time_ms_ = chrono::Clock::QueryHostUptimeMillis();
}

void TextureCache::BeginFrame() {
  // If frames begin at submissions 10 and 14, the second call leaves 10 here and 14 in
  // frame_first_submission_, so MakeRoom can spare whatever was used since 10. Relies on
  // BeginSubmission having stored the new index already.
  last_frame_first_submission_ = std::exchange(frame_first_submission_, current_submission_index_);
  // Gives textures that could not be created or loaded another try.
  ResetBindings();
}

// Bindings

void TextureCache::MarkFetchConstantsWritten(u32 first, u32 last) {
  // The ends may come in either order: 5 and 2 mark constants 2 to 5. If both lie past the last
  // constant, the loop does not run, which also keeps the shift inside the mask.
  const u32 end = std::min(std::max(first, last), xenos::kTextureFetchConstantCount - 1) + 1;
  for (u32 index = std::min(first, last); index < end; ++index) MarkFetchConstantWritten(index);
}

bool TextureCache::IsActiveTextureResolutionScaled(u32 fetch_constant) const {
  const FetchBinding& binding = fetch_bindings_[fetch_constant];
  return (binding.texture && binding.texture->key().scaled_resolve) ||
         (binding.texture_signed && binding.texture_signed->key().scaled_resolve);
}

void TextureCache::ResetBindings() {
  u32 reset_mask = 0;
  for (u32 index = 0; index < fetch_bindings_.size(); ++index) {
    // Bindings with an invalid key hold no textures and can stay in sync. For the others, the
    // cleared key forces a new texture lookup when they are next used.
    if (!fetch_bindings_[index].key.is_valid) continue;
    fetch_bindings_[index] = {};
    reset_mask |= 1u << index;
  }
  fetch_bindings_in_sync_ &= ~reset_mask;
  if (reset_mask) OnFetchBindingsChanged(reset_mask);
}

void TextureCache::RequestTextures(u32 used_texture_mask) {
  // A write may also have changed whether a range is a scaled resolve result, and so which texture
  // a fetch constant names.
  if (textures_outdated_.exchange(false, std::memory_order_acquire)) ResetBindings();

  u32 changed_mask = 0;
  // Visits each set bit from the lowest up. With 0b1101 used and 0b0100 in sync, 0b1001 is stale,
  // so constants 0 and 3 are updated.
  for (u32 stale = used_texture_mask & ~fetch_bindings_in_sync_; stale; stale &= stale - 1) {
    const u32 index = tzcnt(stale);
    if (UpdateBinding(index)) changed_mask |= 1u << index;
  }
  // Holds even where the texture is null or fails to load below. Such a binding is left alone
  // until its constant is written or the bindings are reset, instead of being retried in each
  // draw.
  fetch_bindings_in_sync_ |= used_texture_mask;
  QEL_PROFILE_PLOT("gpu/texture_cache/request_textures_pending_load_count", load_queue_.size());
  LoadQueuedTextures();
  if (changed_mask) OnFetchBindingsChanged(changed_mask);
}

// Returns whether the binding needs other views now.
bool TextureCache::UpdateBinding(u32 index) {
  const xenos::pl_gpu_texture_fetch_t fetch = register_file_.GetTextureFetch(index);
  FetchBinding binding;
  BindingInfoFromFetchConstant(fetch, binding.key, &binding.swizzled_signs);
  const FetchBinding& old = fetch_bindings_[index];
  if (binding.key.is_valid) {
    binding.host_swizzle = ComposeHostSwizzle(fetch.swizzle, GetFormatHostSwizzle(binding.key));
    // The pointers carry over without a lookup. The key here does not say whether the texture is
    // scaled, so a change of that needs ResetBindings to be noticed.
    if (binding.key == old.key) {
      binding.texture = old.texture;
      binding.texture_signed = old.texture_signed;
    }
    BindTextures(binding);
  }
  // New signs alone count only if they change which of the two views are needed.
  const bool changed = binding.key != old.key || binding.host_swizzle != old.host_swizzle ||
                       binding.needs_unsigned() != old.needs_unsigned() ||
                       binding.needs_signed() != old.needs_signed() ||
                       binding.texture != old.texture ||
                       binding.texture_signed != old.texture_signed;
  // `old` refers to this slot, so the comparison has to come first.
  fetch_bindings_[index] = binding;
  return changed;
}

void TextureCache::BindTextures(FetchBinding& binding) {
  // Without separate signed data, one texture serves all components and texture_signed stays null.
  // With it, all-signed components bind only texture_signed, and a mix of signed and unsigned
  // binds both.
  const bool is_separate = HasSeparateSignedData(binding.key);
  const auto bind = [&](Texture*& texture, bool is_needed, bool signed_separate) {
    TextureKey key = binding.key;
    key.signed_separate = signed_separate;
    // A carried-over texture is queued as well, because a write may have outdated it since the
    // last draw.
    texture = !is_needed ? nullptr : texture ? texture : GetOrCreateTexture(key);
    QueueLoad(texture);
  };
  bind(binding.texture, !is_separate || binding.needs_unsigned(), false);
  bind(binding.texture_signed, is_separate && binding.needs_signed(), true);
}

// Creation

TextureCache::Texture* TextureCache::GetOrCreateTexture(TextureKey wanted_key) {
  // Scaled and unscaled versions of the same guest texture have different keys, and so can exist
  // side by side.
  wanted_key.scaled_resolve = IsScaledResolveResult(wanted_key);
  const std::optional<TextureKey> key = FitToHostLimits(wanted_key);
  if (!key) return nullptr;
  if (const auto found = textures_.find(*key); found != textures_.end()) {
    found->second->MarkUsed();  // before another one needs room
    return found->second.get();
  }

  std::unique_ptr<Texture> texture =
      IsInsidePhysicalMemory(*key) ? CreateHostTexture(*key) : nullptr;
  // Nothing is stored for a failure, so the next lookup of this key tries again.
  if (!texture) {
    key->LogAction("Failed to create");
    return nullptr;
  }
  texture->LogAction("Created");
  Texture* const created = textures_.emplace(*key, std::move(texture)).first->second.get();
  PlotTextureCount();
  return created;
}

bool TextureCache::IsScaledResolveResult(const TextureKey& key) const {
  // Resolves write only tiled data.
  if (!IsDrawResolutionScaled() || !key.tiled || !SupportsScaledLoad(key)) return false;
  const texture_util::TextureGuestLayout layout = key.GetGuestLayout();
  // One marked page in either part is enough to treat the whole texture as scaled.
  return IsAnyPageScaledResolved(key.base_address(), layout.base.level_data_extent_bytes) ||
         IsAnyPageScaledResolved(key.mip_address(), layout.mips_total_extent_bytes);
}

// Gives up as little as possible: first the scaling, then the base level. With a limit of 16384
// and a scale of 3, a width of 8192 would need 24576, so the texture is used unscaled. Depth is
// not scaled.
std::optional<TextureKey> TextureCache::FitToHostLimits(TextureKey key) const {
  const u32 max_size = GetMaxWidthHeightForDimension(key.dimension);
  const u32 max_depth = GetMaxDepthOrArraySizeForDimension(key.dimension);
  const auto fits = [&](const TextureKey& key) {
    return key.width() * (key.scaled_resolve ? draw_resolution_scale_x_ : 1) <= max_size &&
           key.height() * (key.scaled_resolve ? draw_resolution_scale_y_ : 1) <= max_size &&
           key.depth_or_array_size() <= max_depth;
  };
  if (fits(key)) return key;
  key.scaled_resolve = false;
  if (fits(key)) return key;
  const std::optional<TextureKey> mip = key.GetFirstMip();
  return mip && fits(*mip) ? mip : std::nullopt;
}

// Loading

bool TextureCache::EnsureTextureLoaded(Texture& texture) {
  // Queues nothing if the texture is current, which gives true. The result covers everything in
  // the queue.
  QueueLoad(&texture);
  return LoadQueuedTextures();
}

void TextureCache::QueueLoad(Texture* texture) {
  // BeginLoad marks the parts as current right away, so a texture bound to several constants is
  // queued once.
  if (const u32 parts = texture ? texture->BeginLoad() : 0) load_queue_.push_back({texture, parts});
}

// Returns whether all were loaded.
bool TextureCache::LoadQueuedTextures() {
  if (load_queue_.empty()) return true;
  // One bad range fails the whole batch, but must not keep the other textures from loading.
  const bool has_all_ranges = RequestRanges(load_queue_);
  QEL_PROFILE_PLOT("gpu/texture_cache/request_textures_pending_range_count", load_ranges_.size());
  bool loaded_all = true;
  for (const TextureLoadRequest& request : load_queue_) {
    // After a failed batch, each request is tried alone. If the second of three has a bad range,
    // the first and third still load, and the result is false.
    if ((has_all_ranges || RequestRanges({&request, 1})) && LoadTextureData(request)) continue;
    // BeginLoad has already marked these parts as current, so the failure has to be reported back
    // to the texture.
    request.texture->AbandonLoad(request.parts);
    loaded_all = false;
  }
  load_queue_.clear();
  return loaded_all;
}

// Leaves the ranges in `load_ranges_`.
bool TextureCache::RequestRanges(std::span<const TextureLoadRequest> requests) {
  load_ranges_.clear();
  for (const auto& [texture, parts] : requests) {
    for (const u32 part : {Texture::kBase, Texture::kMips}) {
      if (!(parts & 1 << part)) continue;
      const auto [start, length] = texture->GetRange(part);
      // A length of 100 becomes 112, so that the last vector read is covered too.
      load_ranges_.emplace_back(start, round_up(length, 1u << kLoadAlignmentLog2));
    }
  }
  return shared_memory_.RequestRanges(load_ranges_.data(), load_ranges_.size());
}

bool TextureCache::LoadTextureData(const TextureLoadRequest& request) {
  Texture& texture = *request.texture;
  for (const u32 part : {Texture::kBase, Texture::kMips}) {
    if (!texture.key().scaled_resolve || !(request.parts & 1 << part)) continue;
    const auto [start, length] = texture.GetRange(part);
    // The base class returns false here, so scaled textures load only with a subclass that
    // provides the memory. Failure in one part fails the whole request.
    if (!EnsureScaledResolveMemoryCommitted(start, length, kLoadAlignmentLog2)) return false;
  }
  if (!UploadTextureLevels(texture, request.parts & 1 << Texture::kBase,
                           request.parts & 1 << Texture::kMips)) {
    return false;
  }
  texture.LogAction("Loaded");
  return true;
}

// Eviction

void TextureCache::CompletedSubmissionUpdated(u64 completed_submission_index) {
  completed_submission_index_ = completed_submission_index;
  const u64 now_ms = chrono::Clock::QueryHostUptimeMillis();
  const auto can_evict = [&] {
    // The list is ordered by last use, so if the oldest texture must stay, the others must too.
    return !textures_by_last_use_.empty() && IsEvictable(*textures_by_last_use_.front(), now_ms);
  };
  if (!can_evict()) return;
  // Bindings may point to the textures about to go. Done only once something is evictable, since
  // it makes the next draws rebind everything.
  ResetBindings();
  do {
    EvictOldest();
  } while (can_evict());
  PlotTextureCount();
}

bool TextureCache::IsEvictable(const Texture& texture, u64 now_ms) const {
  if (texture.last_usage_submission_index_ > completed_submission_index_) return false;
  const u64 usage_mb = divide_round_up(textures_total_host_memory_usage_, kMegabyte);
  // A scale of 2 x 3 raises both limits by 5 times the flag, and a scale of 1 x 1 by nothing.
  const u64 scaling_mb = (draw_resolution_scale_x_ * draw_resolution_scale_y_ - 1) *
                         FLAGS_texture_cache_memory_limit_render_to_texture_storage_();
  if (usage_mb > FLAGS_texture_cache_memory_limit_hard_storage_() + scaling_mb) return true;
  const u64 lifetime_ms = FLAGS_texture_cache_memory_limit_soft_lifetime_storage_() * u64{1000};
  // Above the hard limit age does not matter; between the limits a texture must also have been
  // idle. With limits of 400 and 800 and a lifetime of 30 seconds, 500 MB evicts only what was
  // unused for 30000 ms.
  return usage_mb > FLAGS_texture_cache_memory_limit_soft_storage_() + scaling_mb &&
         now_ms >= texture.last_usage_time_ms_ + lifetime_ms;
}

bool TextureCache::MakeRoom(u64 size, bool spares_recent) {
  // A draw marks its textures only after it has bound all of them.
  for (const FetchBinding& binding : fetch_bindings_) {
    // Marking moves bound textures out of reach of the loop below, which is why the bindings need
    // no reset here.
    if (binding.texture) binding.texture->MarkUsed();
    if (binding.texture_signed) binding.texture_signed->MarkUsed();
  }
  const u64 usage = textures_total_host_memory_usage_;
  // Runs until `size` bytes have been freed: from a usage of 100 with a size of 30, until 70 or
  // less is left. The result is true even if less was freed.
  while (!textures_by_last_use_.empty() && textures_total_host_memory_usage_ + size > usage) {
    const u64 last_usage = textures_by_last_use_.front()->last_usage_submission_index_;
    if (last_usage > completed_submission_index_ ||
        (spares_recent && last_usage >= last_frame_first_submission_)) {
      break;
    }
    EvictOldest();
  }
  return textures_total_host_memory_usage_ < usage;
}

void TextureCache::EvictOldest() {
  // The list must not be empty. Erasing the map entry destroys the texture.
  textures_.erase(textures_.find(textures_by_last_use_.front()->key()));
}

void TextureCache::AdjustHostMemoryUsage(u64 added, u64 removed) {
  // The difference may wrap when more is removed than added, but the unsigned sum still comes out
  // right.
  textures_total_host_memory_usage_ += added - removed;
  QEL_PROFILE_PLOT("gpu/texture_cache/total_host_memory_usage_mb",
                   divide_round_up(textures_total_host_memory_usage_, kMegabyte));
}

void TextureCache::PlotTextureCount() const {
  QEL_PROFILE_PLOT("gpu/texture_cache/textures", textures_.size());
}

// Scaled resolve results

void TextureCache::MarkRangeAsResolved(u32 start, u32 length) {
  if (length == 0) return;
  start &= xenos::kPhysicalAddressMask;
  length = std::min(length, xenos::kPhysicalMemorySize - start);
  if (scaled_resolve_pages_) {
    const auto lock = thread::global_critical_region::Acquire();
    // Takes the last address, not the end, so a length of 0 has to be ruled out above. The lock is
    // released before shared memory is notified.
    scaled_resolve_pages_->Mark(start, start + length - 1);
  }
  shared_memory_.RangeWrittenByGpu(start, length);
}

bool TextureCache::IsAnyPageScaledResolved(u32 start, u32 length) const {
  // Checking the start first keeps the subtraction below from wrapping.
  if (!scaled_resolve_pages_ || start >= xenos::kPhysicalMemorySize || length == 0) return false;
  length = std::min(length, xenos::kPhysicalMemorySize - start);
  const auto lock = thread::global_critical_region::Acquire();
  return scaled_resolve_pages_->IsAnyMarked(start, start + length - 1);
}

void TextureCache::OnMemoryInvalidated(const SharedMemory::GlobalLock&, void* context,
                                       u32 first_address, u32 last_address,
                                       bool invalidated_by_gpu) {
  // A resolve marks its pages and then reports its own write, which must not remove the marks.
  // Other writes replace the resolved data, so their range loses them. The caller already holds
  // the global lock.
  if (invalidated_by_gpu) return;
  static_cast<TextureCache*>(context)->scaled_resolve_pages_->Unmark(first_address, last_address);
}

}  // namespace qel::graphics
