#pragma once

#include <qel/types.h>

#include <array>
#include <deque>
#include <mutex>
#include <vector>

namespace qel::graphics {

// One-shot watches on ranges of guest physical memory. A watch has a node in each 4 MiB bucket that
// it touches, so firing walks only the neighbourhood of a write. Records are pooled, and callbacks
// may add, remove and fire watches. The caller holds the global critical region throughout.
class RangeWatches {
 public:
  using Lock = std::unique_lock<std::recursive_mutex>;
  using Callback = void (*)(const Lock& global_lock, void* context, void* data, u64 argument,
                            bool invalidated_by_gpu);
  struct WatchNode;

  struct WatchRange {
    Callback callback;
    void* context;
    void* data;
    u64 argument;
    u32 address_first;
    u32 address_last;
    WatchNode* first_node;  // null while the callback runs
  };

  struct WatchNode {
    WatchRange* range;
    WatchNode* next_in_range;
    WatchNode* previous_in_bucket;
    WatchNode* next_in_bucket;
  };

  WatchRange* Add(const WatchRange& watch);
  void Remove(WatchRange* range);
  // Calls and removes every watch that overlaps the inclusive range.
  void Fire(const Lock& lock, u32 address_first, u32 address_last, bool invalidated_by_gpu);
  // Frees the pools, unless a watch is still using them.
  void ReleaseStorage();

 private:
  static constexpr u32 kBucketSizeLog2 = 22;
  static constexpr u32 kBucketCount = 128;

  template <typename T>
  struct Pool {
    T* Take();

    std::deque<T> records;
    std::vector<T*> free;
  };

  // The position of a running Fire. They form a stack, because callbacks may fire too.
  struct Walk {
    WatchNode* next;
    Walk* outer;
  };

  void Unlink(WatchRange& range);

  std::array<WatchNode*, kBucketCount> buckets_{};
  Pool<WatchRange> ranges_;
  Pool<WatchNode> nodes_;
  Walk* walk_ = nullptr;
};

}  // namespace qel::graphics
