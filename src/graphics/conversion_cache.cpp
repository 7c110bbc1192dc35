/*
 * Keeps converted indices by key and drops them when guest memory reports a write to their range.
 * A lookup that misses opens a transaction and turns on write watching before the caller converts;
 * EndTransaction stores the result only if the transaction is still open. Invalidate closes it
 * when a write hits its range, so stale indices are not stored. Buckets list the keys by address,
 * which spares Invalidate a walk over all results.
 */
#include "graphics/conversion_cache.h"

#include <qel/bits.h>
#include <qel/cvar.h>
#include <qel/system/xmemory.h>

#include <algorithm>

QEL_DEFINE_FLAG(int32_t, primitive_processor_cache_min_indices, 0, "GPU",
                "Minimum indices for primitive processor cache")
    .range(0, 1'000'000);

namespace qel::graphics {

ConversionCache::~ConversionCache() {
  if (!invalidation_callback_handle_) return;
  memory_.UnregisterPhysicalMemoryInvalidationCallback(invalidation_callback_handle_);
}

bool ConversionCache::IsWorthCaching(const ConversionCacheKey& key) {
  const i32 minimum = FLAGS_primitive_processor_cache_min_indices_storage_();
  return minimum >= 0 && key.count != 0 && key.count >= static_cast<u32>(minimum);
}

std::optional<HostIndices> ConversionCache::FindOrBeginTransaction(const ConversionCacheKey& key) {
  {
    const std::lock_guard lock(mutex_);
    if (const auto found = results_.find(key); found != results_.end()) return found->second;
    transaction_ = key;
  }
  if (!invalidation_callback_handle_) {
    invalidation_callback_handle_ = memory_.RegisterPhysicalMemoryInvalidationCallback(
        [](void* cache, u32 start, u32 length, bool exact_range) {
          return static_cast<ConversionCache*>(cache)->Invalidate(start, length, exact_range);
        },
        this);
  }
  // Before the conversion reads the indices, so that no later write goes unnoticed.
  memory_.EnablePhysicalMemoryAccessCallbacks(key.address, key.end() - key.address, true, false);
  return std::nullopt;
}

void ConversionCache::EndTransaction(const std::optional<HostIndices>& result) {
  const std::lock_guard lock(mutex_);
  const std::optional<ConversionCacheKey> key = std::exchange(transaction_, std::nullopt);
  if (!key || !result) return;
  results_.emplace(*key, *result);
  buckets_[key->address >> kBucketSizeLog2].push_back(*key);
}

std::pair<u32, u32> ConversionCache::Invalidate(u32 start, u32 length, bool exact_range) {
  constexpr std::pair<u32, u32> kNoLimit = {0, 0xFFFFFFFF};
  if (length == 0 || start >= xenos::kPhysicalMemorySize) return kNoLimit;
  // Clipping the length first keeps the sum from overflowing.
  u32 end = start + std::min(length, xenos::kPhysicalMemorySize - start);
  if (!exact_range) {
    // An inexact write of 4 bytes at 0x50000 grows to the range from 0x40000 up to 0x80000, and
    // buckets 0 and 1 are searched.
    start &= ~(kBucketSize - 1);
    end = round_up(end, kBucketSize);
  }

  const std::lock_guard lock(mutex_);
  bool removed = transaction_ && transaction_->Overlaps(start, end);
  if (removed) transaction_.reset();
  // A key that starts in the previous bucket may reach into the range.
  const u32 first_bucket = std::max(start >> kBucketSizeLog2, 1u) - 1;
  // Raising the bucket number to at least 1 before subtracting keeps bucket 0 from wrapping to a
  // huge number.
  for (u32 bucket = first_bucket; bucket <= (end - 1) >> kBucketSizeLog2; ++bucket) {
    std::erase_if(buckets_[bucket], [&](const ConversionCacheKey& key) {
      if (!key.Overlaps(start, end)) return false;
      results_.erase(key);
      return removed = true;
    });
  }
  return removed ? std::pair(start, end - start) : kNoLimit;
}

void ConversionCache::Clear() {
  const std::lock_guard lock(mutex_);
  // Only buckets named by a result need clearing, since each stored key is in both containers.
  for (const auto& [key, result] : results_) buckets_[key.address >> kBucketSizeLog2].clear();
  results_.clear();
}

}  // namespace qel::graphics
