/*
 * Links watches into per-bucket lists and calls those that a write overlaps. Add builds the links,
 * and Unlink undoes them for both Remove and Fire, which then free the range record themselves.
 * Running walks are reachable through `walk_`, so that Unlink can move them off a node that is
 * going away.
 */
#include "graphics/range_watches.h"

#include <utility>

namespace qel::graphics {

// A reused record keeps its old contents, so the caller must overwrite it.
template <typename T>
T* RangeWatches::Pool<T>::Take() {
  if (free.empty()) return &records.emplace_back();
  T* const record = free.back();
  free.pop_back();
  return record;
}

RangeWatches::WatchRange* RangeWatches::Add(const WatchRange& watch) {
  WatchRange* const range = ranges_.Take();
  *range = watch;
  WatchNode** link = &range->first_node;
  // A range from 0x3FFFF0 to 0x400010 gets nodes in buckets 0 and 1. The last address must lie
  // below 512 MiB, where the 128 buckets end.
  for (u32 bucket = watch.address_first >> kBucketSizeLog2;
       bucket <= watch.address_last >> kBucketSizeLog2; ++bucket) {
    WatchNode* const node = nodes_.Take();
    *node = {.range = range, .next_in_bucket = std::exchange(buckets_[bucket], node)};
    if (node->next_in_bucket) node->next_in_bucket->previous_in_bucket = node;
    *link = node;
    link = &node->next_in_range;
  }
  return range;
}

void RangeWatches::Unlink(WatchRange& range) {
  u32 bucket = range.address_first >> kBucketSizeLog2;
  for (WatchNode* node = std::exchange(range.first_node, nullptr); node;
       node = node->next_in_range, ++bucket) {
    WatchNode* const previous = node->previous_in_bucket;
    WatchNode* const next = node->next_in_bucket;
    (previous ? previous->next_in_bucket : buckets_[bucket]) = next;
    if (next) next->previous_in_bucket = previous;
    // Outer walks may also be waiting on this node.
    for (Walk* walk = walk_; walk; walk = walk->outer) {
      if (walk->next == node) walk->next = next;
    }
    nodes_.free.push_back(node);
  }
}

void RangeWatches::Remove(WatchRange* range) {
  // A callback may remove its own watch, which Fire frees afterwards.
  if (!range->first_node) return;
  Unlink(*range);
  ranges_.free.push_back(range);
}

void RangeWatches::Fire(const Lock& lock, u32 address_first, u32 address_last,
                        bool invalidated_by_gpu) {
  Walk walk{.outer = walk_};
  walk_ = &walk;
  for (u32 bucket = address_first >> kBucketSizeLog2; bucket <= address_last >> kBucketSizeLog2;
       ++bucket) {
    walk.next = buckets_[bucket];
    while (walk.next) {
      WatchRange& range = *walk.next->range;
      walk.next = walk.next->next_in_bucket;
      if (range.address_last < address_first || range.address_first > address_last) continue;
      // Unlinking first means that a watch spanning several buckets is called once.
      Unlink(range);
      range.callback(lock, range.context, range.data, range.argument, invalidated_by_gpu);
      ranges_.free.push_back(&range);
    }
  }
  walk_ = walk.outer;
}

void RangeWatches::ReleaseStorage() {
  // During a callback its range is not yet free, so the pools stay.
  if (ranges_.free.size() != ranges_.records.size()) return;
  ranges_ = {};
  nodes_ = {};
}

}  // namespace qel::graphics
