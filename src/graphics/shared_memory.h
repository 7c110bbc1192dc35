#pragma once

#include <qel/graphics/xenos.h>

#include <atomic>
#include <list>
#include <map>
#include <mutex>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "graphics/range_watches.h"
#include "graphics/util/bit_vector.h"

namespace qel::memory {
class Memory;
}

namespace qel::graphics {

// Keeps the host GPU's copy of the guest's 512 MiB coherent; a physical address is also the offset
// in that copy. One bit a host page says whether the copy is current, another whether the GPU wrote
// it. Valid pages are write-protected in guest memory, so a CPU write invalidates them and fires
// the watches; a request uploads what is stale. The back end owns the buffer and does the
// uploading.
//
// Requests come from the command thread, invalidations from any thread. The global critical region
// guards the page bits and the watches, and is held during every callback.
class SharedMemory {
 public:
  static constexpr u32 kBufferSize = xenos::kPhysicalMemorySize;

  using GlobalLock = std::unique_lock<std::recursive_mutex>;
  // The addresses span whole pages; the last is inclusive.
  using GlobalWatchCallback = void (*)(const GlobalLock& global_lock, void* context,
                                       u32 address_first, u32 address_last,
                                       bool invalidated_by_gpu);
  // (global_lock, void* context, void* data, u64 argument, bool invalidated_by_gpu)
  using WatchCallback = RangeWatches::Callback;
  using GlobalWatchHandle = void*;
  using WatchHandle = void*;

  virtual ~SharedMemory();
  SharedMemory(const SharedMemory&) = delete;
  SharedMemory& operator=(const SharedMemory&) = delete;

  // Fires all watches and invalidates everything that the GPU did not write.
  virtual void ClearCache();

  // Forgets which pages earlier submissions have used.
  void BeginSubmission();

  // A global watch hears of every invalidation until it is unregistered.
  GlobalWatchHandle RegisterGlobalWatch(GlobalWatchCallback callback, void* context);
  void UnregisterGlobalWatch(GlobalWatchHandle handle);

  // A range watch fires once, and its handle is invalid afterwards. Null for an empty range.
  WatchHandle WatchMemoryRange(u32 start, u32 length, WatchCallback callback, void* context,
                               void* data, u64 argument);
  void UnwatchMemoryRange(WatchHandle handle);

  // Makes the (start, length) ranges current in the host copy. False when one lies outside guest
  // memory or the back end fails.
  bool RequestRanges(const std::pair<u32, u32>* ranges, size_t count);
  bool RequestRange(u32 start, u32 length);

  // Fires the range's watches and marks it as valid and written by the GPU.
  void RangeWrittenByGpu(u32 start, u32 length);
  // Makes later requests upload what a packet is about to write to guest memory. The rest of its
  // pages stays valid: they may hold what exists only in the host copy, or get a fence for each
  // draw.
  void RangeWrittenByPacket(u32 start, u32 length);

  // Bracket a memory export that is read back: from before the range is requested for it until its
  // data can be written to guest memory. Words that the CPU writes in between are newer than the
  // export. They stay in guest memory, and the GPU sees them once the export has ended. Exports of
  // the same memory must end in the order in which they began, and start at a multiple of 4.
  void BeginExport(u32 start, u32 length);
  // Null data means that nothing was exported.
  void EndExport(u32 start, u32 length, const u8* data);
  // Whether the CPU has written to the pages of an export that has not ended.
  bool HasOverwrittenExports() const { return has_overwritten_exports_; }
  // Whether the CPU has written over what the GPU wrote to the range's pages, since the last but
  // one call of ForgetOldCpuWrites.
  bool IsWrittenByBoth(u32 start, u32 length) const;
  void ForgetOldCpuWrites();

  // Neither fires a watch.
  void InvalidateAllPages();
  void RefreshValidPagesFromGpuWritten();

  // Guest memory's callback. Returns the range that it may stop watching.
  std::pair<u32, u32> OnPhysicalMemoryInvalidated(u32 start, u32 length, bool exact_range);

 protected:
  explicit SharedMemory(memory::Memory& memory);

  void InitializeTracking();
  void InitializeSparseHostGpuMemory(u32 granularity_log2);
  void ShutdownTracking();

  virtual bool AllocateSparseHostGpuMemoryRange(u32 first_granule, u32 granule_count) {
    return false;
  }
  // Uploads (first page, page count) ranges. Call MarkRangeValid before copying each piece, so that
  // a CPU write during the copy invalidates it again.
  virtual bool UploadRanges(const std::vector<std::pair<u32, u32>>& upload_page_ranges) = 0;
  void MarkRangeValid(u32 start, u32 length, bool written_by_gpu);
  // Uploads a part of a valid page.
  virtual bool UploadBytes(u32 start, u32 length) = 0;
  // The first page of the range that the submission's commands may have used, or that none can have
  // used; `end` if there is none. They may have used what was valid at any time since it began.
  u32 FindPageInUse(u32 first, u32 end, bool in_use) const {
    return pages_in_use_.Find(first, end, in_use);
  }

  memory::Memory& memory() const { return memory_; }
  u32 page_size_log2() const { return page_size_log2_; }

 private:
  struct PageRange {
    u32 first;
    u32 end;

    bool operator==(const PageRange&) const = default;
  };
  struct GlobalWatch {
    GlobalWatchCallback callback;  // null once unregistered
    void* context;
  };

  PageRange PagesOf(u32 start, u32 length) const;
  bool IsValid(u32 page) const;
  bool IsAccessible(u32 page) const;
  PageRange WidenInvalidation(PageRange pages) const;
  void FireWatches(const GlobalLock& lock, PageRange pages, bool invalidated_by_gpu);
  void FireGlobalWatches(const GlobalLock& lock, PageRange pages, bool invalidated_by_gpu);
  bool MergeRequests(std::span<const std::pair<u32, u32>> ranges);
  bool UploadPacketWrites();
  void FindStalePages();
  void SaveExportedPages(PageRange written);
  void WriteExportedBytes(u32 address, const u8* data, u32 length);
  bool EnsureHostGpuMemoryAllocated(u32 start, u32 length);
  void PlotSparseUsage() const;

  memory::Memory& memory_;
  const u32 page_size_log2_;
  void* invalidation_callback_handle_ = nullptr;

  // Command thread only.
  u32 sparse_granularity_log2_ = 0;
  BitVector sparse_allocated_;  // empty when the whole buffer is allocated at once
  u32 sparse_allocations_ = 0;
  u32 sparse_used_bytes_ = 0;
  std::vector<std::pair<u32, u32>> merged_requests_;
  std::vector<std::pair<u32, u32>> upload_ranges_;
  std::vector<u32> inaccessible_pages_;
  BitVector pages_in_use_;
  // What packets have written to valid pages, and no request has asked for since: from the start to
  // the end, in one page.
  std::map<u32, u32> packet_writes_;

  // Guarded by the global critical region.
  BitVector valid_pages_;
  BitVector gpu_written_pages_;
  // Those that the CPU has then written to, since the last ForgetOldCpuWrites and before it.
  BitVector shared_pages_;
  BitVector old_shared_pages_;
  std::vector<PageRange> exports_;  // those that have not ended
  // The contents of their pages before the CPU wrote there; empty if the guest has freed the page.
  std::unordered_map<u32, std::vector<u32>> overwritten_pages_;
  std::atomic<bool> has_overwritten_exports_{false};
  std::list<GlobalWatch> global_watches_;
  u32 firing_depth_ = 0;
  RangeWatches range_watches_;
};

}  // namespace qel::graphics
