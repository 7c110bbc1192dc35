/*
 * Tracks page by page whether the host GPU's copy of guest memory is current, and refreshes it on
 * request. A request merges its ranges, allocates sparse memory where needed, uploads pending
 * packet writes and then hands the stale pages to the back end. A later CPU write comes in through
 * OnPhysicalMemoryInvalidated, which clears the page bits and fires watches. While an export is
 * open, pages that the CPU overwrites are saved first, so that EndExport can fit the exported
 * words around the CPU's. InitializeTracking must run before the first request, since the page
 * maps have no words until then.
 */
#include "graphics/shared_memory.h"

#include <qel/bits.h>
#include <qel/perf/zone.h>
#include <qel/system/xmemory.h>
#include <qel/thread/mutex.h>

#include <algorithm>
#include <cstring>

namespace qel::graphics {

using thread::global_critical_region;

namespace {

// PagesOf relies on this test: a length of 0 would make its last byte come before the start, and a
// start past the buffer would wrap `kBufferSize - start`.
bool IsOutsideOrEmpty(u32 start, u32 length) {
  return length == 0 || start >= SharedMemory::kBufferSize;
}

}  // namespace

// The page size is taken to be a power of two: for 4096 the bit width of 4095 is 12, so `address
// >> 12` is the page.
SharedMemory::SharedMemory(memory::Memory& memory)
    : memory_(memory), page_size_log2_(std::bit_width(memory.system_page_size() - 1)) {}

// ShutdownTracking may have run already; a second run finds a null callback handle and unregisters
// nothing.
SharedMemory::~SharedMemory() { ShutdownTracking(); }

void SharedMemory::InitializeTracking() {
  // One bit a page: 512 MiB in pages of 4 KiB makes 131072 bits, or 2048 words. They start as
  // zero, so nothing is valid yet.
  valid_pages_ = gpu_written_pages_ = shared_pages_ = old_shared_pages_ = pages_in_use_ =
      BitVector(kBufferSize >> page_size_log2_);
  // Registered only once the maps have their size, since the callback indexes them. It holds a
  // plain pointer to this object, so it must be unregistered before the object goes.
  invalidation_callback_handle_ = memory_.RegisterPhysicalMemoryInvalidationCallback(
      [](void* self, u32 start, u32 length, bool exact_range) {
        return static_cast<SharedMemory*>(self)->OnPhysicalMemoryInvalidated(start, length,
                                                                             exact_range);
      },
      this);
}

void SharedMemory::InitializeSparseHostGpuMemory(u32 granularity_log2) {
  sparse_granularity_log2_ = granularity_log2;
  // At least one bit, because an empty vector is how EnsureHostGpuMemoryAllocated tells that the
  // buffer is not sparse.
  sparse_allocated_ = BitVector(std::max(kBufferSize >> granularity_log2, 1u));
}

void SharedMemory::ShutdownTracking() {
  const auto lock = global_critical_region::Acquire();
  // Watch owners hear that the whole buffer is gone before the tracking is torn down. After that
  // the page maps have no words, so no page may be tested or filled until InitializeTracking runs
  // again.
  FireWatches(lock, PagesOf(0, kBufferSize), false);
  range_watches_.ReleaseStorage();
  if (invalidation_callback_handle_) {
    memory_.UnregisterPhysicalMemoryInvalidationCallback(
        std::exchange(invalidation_callback_handle_, nullptr));
  }
  valid_pages_ = gpu_written_pages_ = sparse_allocated_ = {};
  sparse_allocations_ = sparse_used_bytes_ = 0;
  PlotSparseUsage();
}

void SharedMemory::ClearCache() {
  const auto lock = global_critical_region::Acquire();
  FireWatches(lock, PagesOf(0, kBufferSize), true);
  range_watches_.ReleaseStorage();
  // This takes the lock a second time, which works because the mutex is recursive.
  RefreshValidPagesFromGpuWritten();
}

void SharedMemory::BeginSubmission() {
  const auto lock = global_critical_region::Acquire();
  // Starts from the valid pages and grows in MarkRangeValid. Invalidation does not shrink it, so a
  // page that a recorded command may have read still counts after the CPU has written to it.
  pages_in_use_ = valid_pages_;
}

// The range starts inside the buffer, is not empty, and is cut off at the buffer's end.
SharedMemory::PageRange SharedMemory::PagesOf(u32 start, u32 length) const {
  // Goes by the inclusive last byte, so that a range ending on a page boundary does not take in
  // the next page. With 4 KiB pages, start 0x1800 and length 0x800 give last 0x1FFF and pages [1,
  // 2); length 0x801 gives [1, 3).
  const u32 last = start + std::min(length, kBufferSize - start) - 1;
  return {start >> page_size_log2_, (last >> page_size_log2_) + 1};
}

SharedMemory::GlobalWatchHandle SharedMemory::RegisterGlobalWatch(GlobalWatchCallback callback,
                                                                  void* context) {
  const auto lock = global_critical_region::Acquire();
  // The handle is the element's address, which a list keeps stable while other watches come and
  // go.
  return &global_watches_.emplace_back(callback, context);
}

void SharedMemory::UnregisterGlobalWatch(GlobalWatchHandle handle) {
  const auto lock = global_critical_region::Acquire();
  // FireWatches may be walking the list, so it is the one that erases.
  static_cast<GlobalWatch*>(handle)->callback = nullptr;
}

SharedMemory::WatchHandle SharedMemory::WatchMemoryRange(u32 start, u32 length,
                                                         WatchCallback callback, void* context,
                                                         void* data, u64 argument) {
  if (IsOutsideOrEmpty(start, length)) return nullptr;
  const auto lock = global_critical_region::Acquire();
  return range_watches_.Add({callback, context, data, argument, start,
                             start + std::min(length, kBufferSize - start) - 1});
}

void SharedMemory::UnwatchMemoryRange(WatchHandle handle) {
  const auto lock = global_critical_region::Acquire();
  range_watches_.Remove(static_cast<RangeWatches::WatchRange*>(handle));
}

void SharedMemory::FireWatches(const GlobalLock& lock, PageRange pages, bool invalidated_by_gpu) {
  FireGlobalWatches(lock, pages, invalidated_by_gpu);
  // Widened to whole pages: [1, 3) in 4 KiB pages becomes the bytes 0x1000 to 0x2FFF.
  range_watches_.Fire(lock, pages.first << page_size_log2_, (pages.end << page_size_log2_) - 1,
                      invalidated_by_gpu);
}

void SharedMemory::FireGlobalWatches(const GlobalLock& lock, PageRange pages,
                                     bool invalidated_by_gpu) {
  const u32 address_first = pages.first << page_size_log2_;
  const u32 address_last = (pages.end << page_size_log2_) - 1;
  // A callback may fire watches again, as the mutex is recursive, or unregister one. Counting the
  // depth leaves the erasing to the outermost call, so no element disappears under a loop that is
  // still walking the list.
  ++firing_depth_;
  for (const GlobalWatch& watch : global_watches_) {
    if (!watch.callback) continue;
    watch.callback(lock, watch.context, address_first, address_last, invalidated_by_gpu);
  }
  if (--firing_depth_ == 0) {
    global_watches_.remove_if([](const GlobalWatch& watch) { return !watch.callback; });
  }
}

void SharedMemory::RangeWrittenByGpu(u32 start, u32 length) {
  if (IsOutsideOrEmpty(start, length)) return;
  // The lock is a temporary that ends with this statement; MarkRangeValid takes its own.
  FireWatches(global_critical_region::Acquire(), PagesOf(start, length), true);
  MarkRangeValid(start, length, true);
}

// Records byte spans instead of clearing the valid bits. In a valid page the new span is joined to
// those already pending there, so that UploadPacketWrites can later send just these bytes.
void SharedMemory::RangeWrittenByPacket(u32 start, u32 length) {
  if (IsOutsideOrEmpty(start, length)) return;
  length = std::min(length, kBufferSize - start);
  const PageRange pages = PagesOf(start, length);
  const auto lock = global_critical_region::Acquire();
  // A texture can be current although its pages are no longer valid.
  range_watches_.Fire(lock, start, start + length - 1, true);
  for (u32 page = pages.first; page < pages.end; ++page) {
    if (!valid_pages_.Test(page)) continue;
    u32 first = std::max(start, page << page_size_log2_);
    u32 end = std::min(start + length, (page + 1) << page_size_log2_);
    // Of a page written whole, nothing that the GPU wrote is left.
    const bool is_whole = end - first == 1u << page_size_log2_;
    FireGlobalWatches(lock, {page, page + 1}, !is_whole);
    // Those of a page neither touch nor overlap.
    auto write = packet_writes_.upper_bound(first);
    // The span before may reach into this one or end where it starts: with [0x100, 0x140) pending,
    // a write of [0x140, 0x180) becomes [0x100, 0x180). The page test keeps a span from growing
    // over a page boundary, since UploadPacketWrites checks the page of the first byte only.
    if (write != packet_writes_.begin() && std::prev(write)->second >= first &&
        std::prev(write)->first >> page_size_log2_ == page) {
      first = (--write)->first;
    }
    // `end` grows along the way, so one write can swallow several later spans.
    while (write != packet_writes_.end() && write->first <= end &&
           write->first >> page_size_log2_ == page) {
      end = std::max(end, write->second);
      write = packet_writes_.erase(write);
    }
    packet_writes_.emplace_hint(write, first, end);
  }
}

bool SharedMemory::IsValid(u32 page) const {
  const auto lock = global_critical_region::Acquire();
  return valid_pages_.Test(page);
}

bool SharedMemory::IsAccessible(u32 page) const {
  u32 protect;
  return memory_.GetPhysicalHeap()->QueryProtect(page << page_size_log2_, &protect) &&
         protect & (memory::kMemoryProtectRead | memory::kMemoryProtectWrite);
}

void SharedMemory::MarkRangeValid(u32 start, u32 length, bool written_by_gpu) {
  if (IsOutsideOrEmpty(start, length)) return;
  const PageRange pages = PagesOf(start, length);
  // Done without the lock, as pages_in_use_ and packet_writes_ belong to the command thread, so
  // this method must run there.
  pages_in_use_.Fill(pages.first, pages.end, true);
  if (!written_by_gpu) {
    // The whole pages are being uploaded, which covers what is pending in them. A span lies within
    // one page, so looking up its start is enough.
    packet_writes_.erase(packet_writes_.lower_bound(pages.first << page_size_log2_),
                         packet_writes_.lower_bound(pages.end << page_size_log2_));
  }

  // A page that the guest has not mapped cannot be watched, so it must not count as valid.
  inaccessible_pages_.clear();
  for (u32 page = pages.first; written_by_gpu && page < pages.end; ++page) {
    if (!IsAccessible(page)) inaccessible_pages_.push_back(page);
  }

  // The lock also covers the watch: a write that faults in between must not leave a page valid and
  // unwatched.
  const auto lock = global_critical_region::Acquire();
  valid_pages_.Fill(pages.first, pages.end, true);
  // Filled with the flag's value rather than only set, so an upload from guest memory also clears
  // an older GPU mark.
  gpu_written_pages_.Fill(pages.first, pages.end, written_by_gpu);
  for (const u32 page : inaccessible_pages_) {
    valid_pages_.Fill(page, page + 1, false);
    gpu_written_pages_.Fill(page, page + 1, false);
  }
  memory_.EnablePhysicalMemoryAccessCallbacks(
      pages.first << page_size_log2_, (pages.end - pages.first) << page_size_log2_, true, false);
}

// Gives up what the GPU wrote as well: the next request uploads guest memory over it.
void SharedMemory::InvalidateAllPages() {
  const auto lock = global_critical_region::Acquire();
  valid_pages_.Clear();
  gpu_written_pages_.Clear();
}

void SharedMemory::RefreshValidPagesFromGpuWritten() {
  const auto lock = global_critical_region::Acquire();
  valid_pages_ = gpu_written_pages_;
}

// Uploading a block of 64 pages again costs less than a fault for each of them. What the GPU wrote
// exists nowhere else, so the widening stops there.
SharedMemory::PageRange SharedMemory::WidenInvalidation(PageRange pages) const {
  // For page 70 alone, with only page 66 written by the GPU, the result is [67, 128): the walk
  // down stops above 66, and the search up ends at the block's edge. If the end is already a
  // multiple of 64, it stays.
  constexpr u32 kBlockPages = BitVector::kWordBits;
  while (pages.first % kBlockPages != 0 && !gpu_written_pages_.Test(pages.first - 1)) --pages.first;
  pages.end = gpu_written_pages_.Find(pages.end, round_up(pages.end, kBlockPages), true);
  return pages;
}

std::pair<u32, u32> SharedMemory::OnPhysicalMemoryInvalidated(u32 start, u32 length,
                                                              bool exact_range) {
  if (IsOutsideOrEmpty(start, length)) return {0, 0xFFFFFFFF};
  const auto lock = global_critical_region::Acquire();
  PageRange pages = PagesOf(start, length);
  if (!exact_range) pages = WidenInvalidation(pages);
  // Must come before the valid bits are cleared, because it skips invalid pages, and before the
  // CPU's write lands, because it copies the old contents. It takes the widened range, as that is
  // what may go unwatched afterwards.
  SaveExportedPages(pages);
  // Has to run before gpu_written_pages_ is cleared below; Find jumps from one written page to the
  // next.
  for (u32 page = pages.first; (page = gpu_written_pages_.Find(page, pages.end, true)) < pages.end;
       ++page) {
    shared_pages_.Fill(page, page + 1, true);
  }
  valid_pages_.Fill(pages.first, pages.end, false);
  gpu_written_pages_.Fill(pages.first, pages.end, false);
  // Guest memory does not have the export yet, so uploading these would undo it.
  for (u32 page = pages.first; page < pages.end && !overwritten_pages_.empty(); ++page) {
    const auto overwritten = overwritten_pages_.find(page);
    if (overwritten == overwritten_pages_.end() || overwritten->second.empty()) continue;
    valid_pages_.Fill(page, page + 1, true);
    gpu_written_pages_.Fill(page, page + 1, true);
  }
  FireWatches(lock, pages, false);
  return {pages.first << page_size_log2_, (pages.end - pages.first) << page_size_log2_};
}

void SharedMemory::BeginExport(u32 start, u32 length) {
  if (IsOutsideOrEmpty(start, length)) return;
  const auto lock = global_critical_region::Acquire();
  exports_.push_back(PagesOf(start, length));
}

bool SharedMemory::IsWrittenByBoth(u32 start, u32 length) const {
  if (IsOutsideOrEmpty(start, length)) return false;
  const PageRange pages = PagesOf(start, length);
  const auto lock = global_critical_region::Acquire();
  return shared_pages_.Find(pages.first, pages.end, true) < pages.end ||
         old_shared_pages_.Find(pages.first, pages.end, true) < pages.end;
}

void SharedMemory::ForgetOldCpuWrites() {
  const auto lock = global_critical_region::Acquire();
  // A mark moves to the old map at the first call and is gone after the second, so it outlives at
  // least one full interval between calls.
  std::swap(shared_pages_, old_shared_pages_);
  shared_pages_.Clear();
}

// Call this before the CPU writes there.
void SharedMemory::SaveExportedPages(PageRange written) {
  for (const PageRange& pages : exports_) {
    const u32 end = std::min(pages.end, written.end);
    for (u32 page = std::max(pages.first, written.first); page < end; ++page) {
      // An invalid page has yet to be uploaded for the export, which will see this write.
      if (!valid_pages_.Test(page)) continue;
      // Only the first write saves the contents. Later calls keep that copy, as the guest's words
      // may have changed by then and would no longer show which of them the CPU wrote.
      const auto [saved, is_new] = overwritten_pages_.try_emplace(page);
      const u32* const contents = memory_.TranslatePhysical<u32*>(page << page_size_log2_);
      if (!IsAccessible(page)) {
        saved->second.clear();
      } else if (is_new) {
        saved->second.assign(contents, contents + (1u << page_size_log2_) / sizeof(u32));
      }
      has_overwritten_exports_ = true;
    }
  }
}

// Writes the data page by page, so the lock is held for one page at a time, and then closes the
// bracket. The range must be one given to BeginExport, since the entry is found by its pages.
void SharedMemory::EndExport(u32 start, u32 length, const u8* data) {
  if (IsOutsideOrEmpty(start, length)) return;
  const PageRange pages = PagesOf(start, length);
  for (u32 page = pages.first; data && page < pages.end; ++page) {
    // With 4 KiB pages, 0x300 bytes at 0x1F00 become 0x100 bytes at 0x1F00 and 0x200 bytes at
    // 0x2000, the latter from `data + 0x100`.
    const u32 address = std::max(start, page << page_size_log2_);
    const u32 end = std::min(start + length, (page + 1) << page_size_log2_);
    WriteExportedBytes(address, data + (address - start), end - address);
  }

  const auto lock = global_critical_region::Acquire();
  // Taken off the list before the test below, or this export would keep its own pages from being
  // released.
  exports_.erase(std::ranges::find(exports_, pages));
  const size_t ended = std::erase_if(overwritten_pages_, [this](const auto& entry) {
    const u32 page = entry.first;
    const auto contains_page = [page](PageRange other) {
      return page >= other.first && page < other.end;
    };
    // Another open export still needs the saved words to tell which ones the CPU has changed.
    if (std::ranges::any_of(exports_, contains_page)) return false;
    // The host copy lacks the CPU's words, which guest memory has. Making the page invalid lets
    // the next request upload it.
    valid_pages_.Fill(page, page + 1, false);
    gpu_written_pages_.Fill(page, page + 1, false);
    return true;
  });
  has_overwritten_exports_ = !overwritten_pages_.empty();
  if (ended) FireWatches(lock, pages, false);
}

// The bytes are within one page. The physical view is never write-protected.
void SharedMemory::WriteExportedBytes(u32 address, const u8* data, u32 length) {
  u32* const guest = memory_.TranslatePhysical<u32*>(address);
  // The CPU's first write to a page of an export faults, and then waits for this lock.
  const auto lock = global_critical_region::Acquire();
  const auto overwritten = overwritten_pages_.find(address >> page_size_log2_);
  if (overwritten == overwritten_pages_.end()) {
    std::memcpy(guest, data, length);
    return;
  }
  if (overwritten->second.empty()) return;
  // The CPU has written the words that differ from the saved ones, and may be writing more of them.
  u32* const saved = &overwritten->second[(address & ((1u << page_size_log2_) - 1)) / sizeof(u32)];
  for (u32 i = 0; i * sizeof(u32) < length; ++i) {
    u32 expected = saved[i];
    // The last word may be partial: of 6 bytes, 2 go into the second word, and its other 2 keep
    // the saved value.
    u32 exported = expected;
    std::memcpy(&exported, data + i * sizeof(u32),
                std::min<u32>(length - i * sizeof(u32), sizeof(u32)));
    // With 5 saved and 9 exported, a guest word that is still 5 becomes 9, and one that the CPU
    // has set to 7 stays 7. Comparing and storing is one atomic step, so a CPU write cannot slip
    // in between and be lost. Saving the 9 lets a later export of the same word replace it in
    // turn.
    if (std::atomic_ref(guest[i]).compare_exchange_strong(expected, exported)) saved[i] = exported;
  }
}

bool SharedMemory::RequestRange(u32 start, u32 length) {
  const std::pair range(start, length);
  return RequestRanges(&range, 1);
}

bool SharedMemory::RequestRanges(const std::pair<u32, u32>* ranges, size_t count) {
  if (!ranges) return true;
  if (!MergeRequests({ranges, count})) return false;
  // The memory must be there before either kind of upload writes to it.
  for (const auto& [start, length] : merged_requests_) {
    if (!EnsureHostGpuMemoryAllocated(start, length)) return false;
  }
  if (!UploadPacketWrites()) return false;
  FindStalePages();
  QEL_PROFILE_PLOT("gpu/shared_memory/request_ranges_count", count);
  QEL_PROFILE_PLOT("gpu/shared_memory/request_ranges_merged_count", merged_requests_.size());
  QEL_PROFILE_PLOT("gpu/shared_memory/request_ranges_upload_count", upload_ranges_.size());
  return upload_ranges_.empty() || UploadRanges(upload_ranges_);
}

// Leaves the ranges in merged_requests_, sorted and neither overlapping nor touching.
bool SharedMemory::MergeRequests(std::span<const std::pair<u32, u32>> ranges) {
  merged_requests_.clear();
  for (const auto& [start, length] : ranges) {
    if (length == 0) continue;
    // The first test keeps the subtraction from wrapping. An empty range was skipped above, so it
    // is accepted wherever it starts.
    if (start > kBufferSize || length > kBufferSize - start) return false;
    merged_requests_.emplace_back(start, length);
  }
  if (merged_requests_.size() < 2) return true;
  std::ranges::sort(merged_requests_);
  auto last = merged_requests_.begin();
  // Compacts in place, as `last` is never ahead of the element being read. (0x1000, 0x1000),
  // (0x1800, 0x1000) and (0x2800, 0x100) become (0x1000, 0x1900); the third joins because it
  // starts where the second ends.
  for (const auto [start, length] : merged_requests_) {
    if (start <= last->first + last->second) {
      last->second = std::max(last->second, start + length - last->first);
    } else {
      *++last = {start, length};
    }
  }
  merged_requests_.erase(last + 1, merged_requests_.end());
  return true;
}

bool SharedMemory::UploadPacketWrites() {
  for (const auto& [start, length] : merged_requests_) {
    auto write = packet_writes_.upper_bound(start);
    // upper_bound skips a span that starts at or before the request, so step back if that one
    // reaches into it.
    if (write != packet_writes_.begin() && std::prev(write)->second > start) --write;
    while (write != packet_writes_.end() && write->first < start + length) {
      const auto [first, end] = *write;
      // Other pages are uploaded whole.
      if (IsValid(first >> page_size_log2_) && !UploadBytes(first, end - first)) return false;
      // Erased only after its upload has succeeded or was not needed, so a failed one stays
      // pending for the next request.
      write = packet_writes_.erase(write);
    }
  }
  return true;
}

void SharedMemory::FindStalePages() {
  upload_ranges_.clear();
  const auto lock = global_critical_region::Acquire();
  u32 page = 0;
  for (const auto& [start, length] : merged_requests_) {
    const PageRange pages = PagesOf(start, length);
    // Two requests may share a page.
    page = std::max(page, pages.first);
    while ((page = valid_pages_.Find(page, pages.end, false)) < pages.end) {
      const u32 count = valid_pages_.Find(page, pages.end, true) - page;
      // Requests for [0, 0x800) and [0x1000, 0x2000) do not touch, but in 4 KiB pages their stale
      // pages 0 and 1 do, and go out as one upload, (0, 2).
      if (!upload_ranges_.empty() &&
          upload_ranges_.back().first + upload_ranges_.back().second == page) {
        upload_ranges_.back().second += count;
      } else {
        upload_ranges_.emplace_back(page, count);
      }
      page += count;
    }
  }
}

// Allocates the runs of granules that have no memory yet. The length must not be 0, which
// MergeRequests sees to.
bool SharedMemory::EnsureHostGpuMemoryAllocated(u32 start, u32 length) {
  if (sparse_allocated_.empty()) return true;
  const u32 end = ((start + length - 1) >> sparse_granularity_log2_) + 1;
  u32 granule = start >> sparse_granularity_log2_;
  while ((granule = sparse_allocated_.Find(granule, end, false)) < end) {
    const u32 count = sparse_allocated_.Find(granule, end, true) - granule;
    if (!AllocateSparseHostGpuMemoryRange(granule, count)) return false;
    // Marked run by run, so that when a later run fails, the next request does not allocate this
    // one again.
    sparse_allocated_.Fill(granule, granule + count, true);
    ++sparse_allocations_;
    sparse_used_bytes_ += count << sparse_granularity_log2_;
    PlotSparseUsage();
  }
  return true;
}

void SharedMemory::PlotSparseUsage() const {
  QEL_PROFILE_PLOT("gpu/shared_memory/host_gpu_memory_sparse_allocations", sparse_allocations_);
  QEL_PROFILE_PLOT("gpu/shared_memory/host_gpu_memory_sparse_used_mb",
                   divide_round_up(sparse_used_bytes_, 1u << 20));
}

}  // namespace qel::graphics
