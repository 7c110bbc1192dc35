#pragma once

#include <qel/memory/layout.h>
#include <qel/memory/pages.h>
#include <qel/types.h>

#include <mutex>
#include <optional>
#include <string_view>
#include <vector>

namespace qel::stream {
class ByteStream;
}  // namespace qel::stream

namespace qel::memory {

class Memory;

enum MemoryAllocationFlag : u32 {
  kMemoryAllocationReserve = 1 << 0,
  kMemoryAllocationCommit = 1 << 1,
};

enum MemoryProtectFlag : u32 {
  kMemoryProtectRead = 1 << 0,
  kMemoryProtectWrite = 1 << 1,
  kMemoryProtectNoCache = 1 << 2,
  kMemoryProtectWriteCombine = 1 << 3,
};

// Receives a heap map line by line.
using MapLineWriter = void (*)(std::string_view line);

enum class HeapType : u8 { kVirtual, kImage, kPhysical };

// Between the guest's protection flags and the host's.
PageAccess ToPageAccess(u32 protect);
u32 FromPageAccess(PageAccess access);

// What the guest asks about the memory at an address, in the order of its own record.
struct HeapAllocationInfo {
  u32 base_address;
  u32 allocation_base;
  u32 allocation_protect;
  u32 allocation_size;
  u32 region_size;
  u32 state;
  u32 protect;
};

// One page of a heap; zero when free. Saved states hold these eight bytes.
struct PageEntry {
  // The first page of the region that this page belongs to, and the region's length in pages.
  u32 base_page : 20;
  u32 : 12;
  u32 region_page_count : 20;
  u32 allocation_protect : 4;
  u32 current_protect : 4;
  u32 state : 2;
  u32 : 2;
};
static_assert(sizeof(PageEntry) == 8);

// A fixed range of guest addresses, handed out in pages. The page table is the only record of what
// the guest holds; the host memory behind it belongs to Memory's views and is committed and
// protected here, never unmapped.
//
// heap_mutex_ guards the page table. Where guest pages are smaller than host pages, and in the
// windows on physical memory, the global critical region is taken before it. Guest memory is never
// touched while a heap is locked, because such an access may fault and then needs the global
// critical region. Reset, Save and Restore do not lock: their callers keep other threads away.
class BaseHeap {
 public:
  virtual ~BaseHeap();
  BaseHeap(const BaseHeap&) = delete;
  BaseHeap& operator=(const BaseHeap&) = delete;

  u32 heap_base() const { return heap_base_; }
  u32 heap_size() const { return heap_size_; }
  HeapType heap_type() const { return heap_type_; }
  u32 host_address_offset() const { return host_address_offset_; }
  u32 page_size() const { return page_size_; }
  u32 total_page_count() const { return u32(page_table_.size()); }
  u32 unreserved_page_count() const;
  u32 reserved_page_count() const { return total_page_count() - unreserved_page_count(); }

  template <typename T = u8*>
  T TranslateRelative(u64 offset) const {
    return reinterpret_cast<T>(membase_ + heap_base_ + host_address_offset_ + offset);
  }

  // Forgets every allocation and leaves the memory as it is.
  void Reset();

  // Allocation types and protections are flags from above. A size or alignment of 0 means one page.
  // New memory is not zeroed.
  [[nodiscard]] virtual bool Alloc(u32 size, u32 alignment, u32 allocation_type, u32 protect,
                                   bool top_down, u32* out_address);
  // Whether the heap's own pages have room where Alloc looks for it. Alloc logs its failures.
  bool HasRoomFor(u32 size) const;
  // Commits and reserves over existing allocations; only a pure reservation requires free pages.
  [[nodiscard]] virtual bool AllocFixed(u32 base_address, u32 size, u32 alignment,
                                        u32 allocation_type, u32 protect);
  [[nodiscard]] virtual bool AllocRange(u32 low_address, u32 high_address, u32 size, u32 alignment,
                                        u32 allocation_type, u32 protect, bool top_down,
                                        u32* out_address);
  // Allocates where Alloc never does.
  [[nodiscard]] virtual bool AllocSystemHeap(u32 size, u32 alignment, u32 allocation_type,
                                             u32 protect, bool top_down, u32* out_address);
  // The pages stay reserved.
  virtual bool Decommit(u32 address, u32 size);
  // Only a region's first address releases it.
  virtual bool Release(u32 base_address, u32* out_region_size = nullptr);
  // The pages must be committed and belong to one region.
  virtual bool Protect(u32 address, u32 size, u32 protect, u32* out_old_protect = nullptr);

  // These fail outside the heap.
  bool QueryProtect(u32 address, u32* out_protect) const;
  bool QuerySize(u32 address, u32* out_size) const;
  // Replaces the address by its region's first.
  bool QueryBaseAndSize(u32* in_out_address, u32* out_size) const;
  bool QueryRegionInfo(u32 address, HeapAllocationInfo* out_info) const;
  // The access that the whole range allows.
  PageAccess QueryRangeAccess(u32 low_address, u32 high_address) const;

  void DumpMap(MapLineWriter write_line) const;
  bool Save(stream::ByteStream* stream);
  bool Restore(stream::ByteStream* stream);

 protected:
  // Allocates in its parent as a part of its own operations.
  friend class PhysicalHeap;

  using HostPageLock = std::unique_lock<std::recursive_mutex>;

  BaseHeap();

  void Initialize(Memory* memory, u8* membase, HeapType heap_type, u32 heap_base, u32 heap_size,
                  u32 page_size, u32 host_address_offset);

  // Holds the global critical region where several guest pages share a host page, else nothing.
  virtual HostPageLock AcquireHostPageReconcileLock() const;
  virtual bool IsHostPageWriteWatched(u32 host_page) const;

  // AllocRange and AllocFixed without the filling of `scribble_heap`, which must not happen while a
  // heap is locked.
  bool TakeRange(u32 low_address, u32 high_address, u64 size, u64 alignment, u32 allocation_type,
                 u32 protect, bool top_down, u32* out_address);
  bool TakeFixed(u32 base_address, u64 size, u64 alignment, u32 allocation_type, u32 protect);
  // The last address that Alloc hands out. The system heap is behind it.
  u32 LastAllocAddress() const;
  // The pages that hold that many bytes, at least one: their count, and their size.
  u32 CountPages(u64 size) const;
  u64 RoundToPages(u64 size) const { return u64{CountPages(size)} << page_size_shift_; }
  void Scribble(u32 address, u32 size, u32 allocation_type, u32 protect);

  Memory* memory_ = nullptr;
  u8* membase_ = nullptr;
  HeapType heap_type_ = HeapType::kVirtual;
  u32 heap_base_ = 0;
  u32 heap_size_ = 0;
  u32 page_size_ = 0;
  u32 page_size_shift_ = 0;
  u32 host_address_offset_ = 0;
  mutable std::recursive_mutex heap_mutex_;
  u32 unreserved_page_count_ = 0;
  std::vector<PageEntry> page_table_;

 private:
  struct Pages {
    u32 first;
    u32 count;
  };

  bool SharesHostPages() const;
  u8* HostAddress(u32 page) const { return TranslateRelative(u64{page} << page_size_shift_); }
  const PageEntry* FindPage(u32 address) const;
  // Nothing when the range leaves the heap.
  std::optional<Pages> FindPages(u32 address, u64 size) const;
  std::optional<u32> FindFreePages(u32 first, u32 end, u32 count, u32 alignment,
                                   bool top_down) const;
  bool TakePages(Pages pages, u32 allocation_type, u32 protect);

  // Derives the protection of shared host pages from the guest pages on them.
  bool SyncHostPageAccess(Pages pages);
  PageAccess DeriveHostPageAccess(u32 host_page) const;
  bool RestorePage(u32 page, stream::ByteStream* stream);
};

class VirtualHeap final : public BaseHeap {
 public:
  void Initialize(Memory* memory, u8* membase, HeapType heap_type, u32 heap_base, u32 heap_size,
                  u32 page_size);
};

struct PhysicalRange {
  u32 start;
  u32 length;
};

// A window on physical memory. Allocations are made in the physical heap first, so that two windows
// never hand out the same page, and then entered in the window's own table.
//
// Host pages of a window can be watched: they are write-protected, and the first write calls
// Memory's invalidation callbacks and lifts the watch. The global critical region guards the
// watches and is held throughout every operation that changes pages.
class PhysicalHeap final : public BaseHeap {
 public:
  void Initialize(Memory* memory, u8* membase, HeapType heap_type, u32 heap_base, u32 heap_size,
                  u32 page_size, VirtualHeap* parent);

  u32 GetPhysicalAddress(u32 address) const { return address - heap_base_ + physical_base_; }

  // Allocates the highest free physical memory, regardless of `top_down`.
  [[nodiscard]] bool Alloc(u32 size, u32 alignment, u32 allocation_type, u32 protect, bool top_down,
                           u32* out_address) override;
  [[nodiscard]] bool AllocFixed(u32 base_address, u32 size, u32 alignment, u32 allocation_type,
                                u32 protect) override;
  [[nodiscard]] bool AllocRange(u32 low_address, u32 high_address, u32 size, u32 alignment,
                                u32 allocation_type, u32 protect, bool top_down,
                                u32* out_address) override;
  [[nodiscard]] bool AllocSystemHeap(u32 size, u32 alignment, u32 allocation_type, u32 protect,
                                     bool top_down, u32* out_address) override;
  bool Decommit(u32 address, u32 size) override;
  bool Release(u32 base_address, u32* out_region_size = nullptr) override;
  bool Protect(u32 address, u32 size, u32 protect, u32* out_old_protect = nullptr) override;

  // Watches the writable pages of the range. There are no providers of data, so asking for them
  // alone watches nothing.
  void EnableAccessCallbacks(u32 physical_address, u32 length,
                             bool enable_invalidation_notifications, bool enable_data_providers);
  // Takes the locked global critical region and releases it. True when a watched page was hit.
  bool TriggerCallbacks(std::unique_lock<std::recursive_mutex> global_lock, u32 virtual_address,
                        u32 length, bool is_write, bool unwatch_exact_range, bool unprotect = true);
  // Lifts every watch and reports its pages as written. The caller holds the global critical
  // region.
  void TriggerAllCallbacks();

 private:
  // Pages of the host, counted from the window's start.
  struct HostPages {
    u32 first;
    u32 last;
  };

  HostPageLock AcquireHostPageReconcileLock() const override;
  bool IsHostPageWriteWatched(u32 host_page) const override;

  // The part of the range inside the window; the offset counts from the window's start.
  std::optional<HostPages> FindHostPages(i64 offset, u32 length) const;
  PhysicalRange GetPhysicalRange(HostPages pages) const;
  // Calls visit(pages) for each run of pages that match.
  template <typename Matches, typename Visit>
  static void ForEachRun(HostPages pages, Matches matches, Visit visit);
  // The page's offset in the window.
  u32 OffsetOf(u32 host_page) const;
  bool IsGuestWritable(u32 host_page) const;
  bool ProtectHostPages(HostPages pages, PageAccess access);
  bool IsAnyWatched(HostPages pages) const;
  void SetWatched(HostPages pages, bool watched);
  bool Unwatch(HostPages pages, bool unprotect);
  bool LimitSeparateRuns();
  void ReportNewMemory(u32 address, u32 size);

  VirtualHeap* parent_heap_ = nullptr;
  // The physical address that the window starts at.
  u32 physical_base_ = 0;
  u32 system_page_size_ = 0;
  u32 system_page_count_ = 0;
  std::vector<bool> watched_pages_;
  u32 watch_changes_ = 0;
};

}  // namespace qel::memory
