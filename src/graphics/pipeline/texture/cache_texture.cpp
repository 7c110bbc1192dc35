/*
 * Keeps a host texture in step with the guest memory behind it and with the cache's usage list and
 * memory total. outdated_parts_ holds one bit for the base and one for the mips: BeginLoad takes
 * the set bits and installs watches, OnWatchFired sets a bit again when the guest memory changes,
 * and AbandonLoad returns bits that were taken but not loaded.
 */
#include <qel/thread/mutex.h>

#include "graphics/pipeline/texture/cache.h"

namespace qel::graphics {

TextureCache::Texture::Texture(TextureCache& cache, const TextureKey& key, u64 host_memory_usage,
                               bool track_usage)
    : cache_(cache),
      key_(key),
      guest_layout_(key.GetGuestLayout()),
      host_memory_usage_(host_memory_usage),
      last_usage_submission_index_(cache.current_submission_index_),
      last_usage_time_ms_(cache.current_submission_time_ms_) {
  for (const u32 part : {kBase, kMips}) {
    if (GetRange(part).second) outdated_parts_ |= 1 << part;
  }
  std::list<Texture*>& by_last_use = cache.textures_by_last_use_;
  // New entries go to the end and MarkUsed moves them back there, so the front holds the least
  // recently used texture.
  if (track_usage) usage_entry_ = by_last_use.insert(by_last_use.end(), this);
  cache.AdjustHostMemoryUsage(host_memory_usage, 0);
}

TextureCache::Texture::~Texture() {
  // The watches hold a raw pointer to this texture, so they must be gone before it is.
  AbandonLoad(1 << kBase | 1 << kMips);
  if (usage_entry_) cache_.textures_by_last_use_.erase(*usage_entry_);
  cache_.AdjustHostMemoryUsage(0, host_memory_usage_);
}

void TextureCache::Texture::MarkUsed() {
  // One move per submission is enough, so repeated uses within the same one return here.
  if (!usage_entry_ || last_usage_submission_index_ >= cache_.current_submission_index_) return;
  last_usage_submission_index_ = cache_.current_submission_index_;
  last_usage_time_ms_ = cache_.current_submission_time_ms_;
  std::list<Texture*>& by_last_use = cache_.textures_by_last_use_;
  by_last_use.splice(by_last_use.end(), by_last_use, *usage_entry_);
}

std::pair<u32, u32> TextureCache::Texture::GetRange(u32 part) const {
  return part == kBase ? std::pair(key_.base_address(), guest_layout_.base.level_data_extent_bytes)
                       : std::pair(key_.mip_address(), guest_layout_.mips_total_extent_bytes);
}

u32 TextureCache::Texture::BeginLoad() {
  if (outdated_parts_.load(std::memory_order_acquire) == 0) return 0;
  const auto lock = thread::global_critical_region::Acquire();
  const u32 parts = outdated_parts_.exchange(0);
  for (const u32 part : {kBase, kMips}) {
    if (!(parts & 1 << part)) continue;
    const auto [start, length] = GetRange(part);
    // The watch is in place before the method returns, so a guest write during the load that
    // follows sets the bit again.
    watches_[part] =
        cache_.shared_memory_.WatchMemoryRange(start, length, OnWatchFired, this, nullptr, part);
  }
  return parts;
}

void TextureCache::Texture::AbandonLoad(u32 parts) {
  const auto lock = thread::global_critical_region::Acquire();
  outdated_parts_ |= parts;
  for (const u32 part : {kBase, kMips}) {
    if (parts & 1 << part && watches_[part]) {
      cache_.shared_memory_.UnwatchMemoryRange(std::exchange(watches_[part], nullptr));
    }
  }
}

void TextureCache::Texture::OnWatchFired(const SharedMemory::GlobalLock&, void* context, void*,
                                         u64 part, bool) {
  Texture& texture = *static_cast<Texture*>(context);
  // Clears the handle so that AbandonLoad does not unwatch a watch that has already fired.
  texture.watches_[part] = nullptr;
  texture.outdated_parts_ |= 1 << part;
  texture.cache_.textures_outdated_.store(true, std::memory_order_release);
}

}  // namespace qel::graphics
