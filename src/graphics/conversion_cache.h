#pragma once

#include <qel/graphics/xenos.h>

#include <array>
#include <memory_resource>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

namespace qel::memory {
class Memory;
}

namespace qel::graphics {

enum class IndexBufferType : u32 {
  kNone,
  kGuestDma,       // the guest's buffer, in place in the shared memory
  kHostConverted,  // written on the CPU; valid for the current frame
  kHostBuiltin,
  // The host draws from the built-in buffer and the vertex shader fetches the guest's indices.
  kGuestDmaForExpansion,
};

// The indices that the host draws.
struct HostIndices {
  static constexpr u64 kNoHandle = ~u64{0};

  u32 host_draw_vertex_count = 0;
  IndexBufferType index_buffer_type = IndexBufferType::kNone;
  xenos::IndexFormat host_index_format = xenos::IndexFormat::kInt16;
  // The swap that the vertex shader still has to apply.
  xenos::Endian host_index_endian = xenos::Endian::kNone;
  bool host_primitive_reset_enabled = false;
  // The back end's handle of converted indices, or a byte offset into the built-in buffer.
  u64 host_index_buffer_handle = kNoHandle;
};

// A range of guest indices and everything that shapes their conversion.
struct ConversionCacheKey {
  u32 end() const { return address + count * xenos::IndexSize(format); }
  bool Overlaps(u32 range_start, u32 range_end) const {
    return address < range_end && end() > range_start;
  }
  bool operator==(const ConversionCacheKey&) const = default;

  u32 address;
  u32 reset_index;  // in guest byte order; 0 unless `reset_in_use`
  u32 count : 16;
  xenos::IndexFormat format : 1;
  xenos::Endian endian : 2;
  u32 reset_in_use : 1;
  xenos::PrimitiveType converted_primitive : 6;  // kNone when only the values are rewritten
  u32 masked_to_24_bits : 1;
};

// Remembers the outcome of index conversions until the frame ends or the guest writes the indices.
//
// Lookups and stores run on the command thread, invalidations on any thread inside the global
// critical region. `mutex_` is taken after that region and never held over a call to guest memory.
class ConversionCache {
 public:
  explicit ConversionCache(memory::Memory& memory) : memory_(memory) {}
  ~ConversionCache();

  // Returns the cached result, or calls `convert` (which returns std::optional<HostIndices>) and
  // stores its result unless the guest has written the range meanwhile.
  template <typename Convert>
  std::optional<HostIndices> FindOrConvert(const ConversionCacheKey& key, Convert convert) {
    if (!IsWorthCaching(key)) return convert();
    if (const auto cached = FindOrBeginTransaction(key)) return cached;
    const std::optional<HostIndices> result = convert();
    EndTransaction(result);
    return result;
  }

  void Clear();

  // Guest memory's callback. Returns the range that it may stop watching.
  std::pair<u32, u32> Invalidate(u32 start, u32 length, bool exact_range);

 private:
  // At least the size of the largest index buffer, so that one touches at most two buckets.
  static constexpr u32 kBucketSizeLog2 = 18;
  static constexpr u32 kBucketSize = 1 << kBucketSizeLog2;
  static constexpr u32 kBucketCount = xenos::kPhysicalMemorySize >> kBucketSizeLog2;

  struct KeyHash {
    size_t operator()(const ConversionCacheKey& key) const {
      return u64{key.count} << 32 | key.address;
    }
  };

  static bool IsWorthCaching(const ConversionCacheKey& key);
  std::optional<HostIndices> FindOrBeginTransaction(const ConversionCacheKey& key);
  void EndTransaction(const std::optional<HostIndices>& result);

  memory::Memory& memory_;
  void* invalidation_callback_handle_ = nullptr;

  // Guarded by mutex_. The pool and the buckets keep their memory, so a warm cache allocates
  // nothing.
  std::mutex mutex_;
  std::pmr::unsynchronized_pool_resource pool_;
  std::pmr::unordered_map<ConversionCacheKey, HostIndices, KeyHash> results_{&pool_};
  std::array<std::vector<ConversionCacheKey>, kBucketCount> buckets_;  // by a key's first byte
  std::optional<ConversionCacheKey> transaction_;  // being converted and not yet invalidated
};

}  // namespace qel::graphics
