/*
 * Manages a guest window onto physical memory and detects writes to pages that devices have
 * copied. Allocating, releasing and protecting go through both the parent heap, which holds the
 * physical pages, and this window's own page table. EnableAccessCallbacks marks host pages in
 * watched_pages_ and makes them read-only; a write then faults, and TriggerCallbacks tells the
 * devices and opens the pages again. The global critical region guards the watches and is taken
 * before heap_mutex_, which is not held here while device callbacks run.
 */
#include <qel/logging.h>
#include <qel/system/xmemory.h>
#include <qel/thread/mutex.h>

#include <algorithm>
#include <utility>

namespace qel::memory {
namespace {

using thread::global_critical_region;

// The window from kOffsetWindowBase up leaves the first page of physical memory out.
constexpr u32 kOffsetWindowPhysicalBase = 0x1000;

// One write lifts the watches around it up to the borders of this block.
constexpr u32 kUnwatchBlockSize = 0x400000;

// A host lets a process have some 65,000 mappings, and each run of watched pages may need two. With
// more runs than this, those in one block of pages are joined.
constexpr u32 kMaxSeparateRuns = 0x1000;
constexpr u32 kJoinedBlockPages = 64;

}  // namespace

// Calls visit once for each unbroken stretch of matching pages, so that a stretch costs one host
// call instead of one per page. With pages 2 to 9 and matches at 3, 4 and 7, visit gets {3, 4} and
// then {7, 7}. The bound is tested before the next page, so nothing after pages.last is looked up.
template <typename Matches, typename Visit>
void PhysicalHeap::ForEachRun(HostPages pages, Matches matches, Visit visit) {
  for (u32 page = pages.first; page <= pages.last; ++page) {
    if (!matches(page)) continue;
    const u32 first = page;
    while (page < pages.last && matches(page + 1)) ++page;
    visit(HostPages{first, page});
  }
}

void PhysicalHeap::Initialize(Memory* memory, u8* membase, HeapType heap_type, u32 heap_base,
                              u32 heap_size, u32 page_size, VirtualHeap* parent) {
  const bool is_offset_window = heap_base >= kOffsetWindowBase;
  BaseHeap::Initialize(memory, membase, heap_type, heap_base, heap_size, page_size,
                       is_offset_window ? kOffsetWindowHostOffset : 0);
  parent_heap_ = parent;
  physical_base_ = is_offset_window ? kOffsetWindowPhysicalBase : 0;
  system_page_size_ = memory->system_page_size();
  // Host pages are counted from before the host offset and rounded up, so a partly used last page
  // has an entry too. A heap of 0x5000 bytes at offset 0x1000 needs two pages of 0x4000.
  system_page_count_ =
      (heap_size + host_address_offset_ + system_page_size_ - 1) / system_page_size_;
  watched_pages_.resize(system_page_count_);
}

bool PhysicalHeap::Alloc(u32 size, u32 alignment, u32 allocation_type, u32 protect, bool top_down,
                         u32* out_address) {
  return AllocRange(heap_base_, heap_base_ + heap_size_ - 1, size, alignment, allocation_type,
                    protect, true, out_address);
}

bool PhysicalHeap::AllocSystemHeap(u32 size, u32 alignment, u32 allocation_type, u32 protect,
                                   bool top_down, u32* out_address) {
  return Alloc(size, alignment, allocation_type, protect, top_down, out_address);
}

bool PhysicalHeap::AllocRange(u32 low_address, u32 high_address, u32 size, u32 alignment,
                              u32 allocation_type, u32 protect, bool top_down, u32* out_address) {
  *out_address = 0;
  const u32 heap_last = heap_base_ + heap_size_ - 1;
  // The limits are clamped to the window before the translation, as an address outside it has no
  // physical counterpart here.
  const u32 low = GetPhysicalAddress(std::clamp(low_address, heap_base_, heap_last));
  const u32 high = GetPhysicalAddress(std::clamp(high_address, heap_base_, heap_last));
  u32 address;
  {
    // A release frees the physical memory first. Nobody may take that before the window has let go.
    const auto global_lock = global_critical_region::Acquire();
    std::unique_lock heap_lock(heap_mutex_);
    u32 physical_address;
    // Size and alignment are rounded to this window's pages, which may be larger than the
    // parent's, so that the parent hands out whatever the window pins next.
    if (!parent_heap_->TakeRange(low, high, RoundToPages(size), RoundToPages(alignment),
                                 allocation_type, protect, top_down, &physical_address)) {
      QEL_LOG_ERROR(log::sys, "PhysicalHeap::Alloc unable to alloc physical memory in parent heap");
      return false;
    }
    // In the offset window, physical 0x5000 lies at heap_base_ + 0x4000, because the window starts
    // at physical 0x1000.
    address = heap_base_ + physical_address - physical_base_;
    if (!TakeFixed(address, size, page_size_, allocation_type, protect)) {
      QEL_LOG_ERROR(log::sys, "PhysicalHeap::Alloc unable to pin physical memory in physical heap");
      // The parent has already handed out the memory, so it must be given back, or no window could
      // allocate it again.
      parent_heap_->Release(physical_address);
      return false;
    }
    // Device callbacks run without the heap lock, but still under the global region, so the range
    // cannot be released in between.
    heap_lock.unlock();
    ReportNewMemory(address, size);
  }
  Scribble(address, size, allocation_type, protect);
  *out_address = address;
  return true;
}

bool PhysicalHeap::AllocFixed(u32 base_address, u32 size, u32 alignment, u32 allocation_type,
                              u32 protect) {
  {
    const auto global_lock = global_critical_region::Acquire();
    std::unique_lock heap_lock(heap_mutex_);
    if (!parent_heap_->TakeFixed(GetPhysicalAddress(base_address), RoundToPages(size),
                                 RoundToPages(alignment), allocation_type, protect)) {
      QEL_LOG_ERROR(log::sys, "PhysicalHeap::Alloc unable to alloc physical memory in parent heap");
      return false;
    }
    if (!TakeFixed(base_address, size, page_size_, allocation_type, protect)) {
      QEL_LOG_ERROR(log::sys, "PhysicalHeap::Alloc unable to pin physical memory in physical heap");
      return false;
    }
    heap_lock.unlock();
    ReportNewMemory(base_address, size);
  }
  Scribble(base_address, size, allocation_type, protect);
  return true;
}

// Devices may have copied the memory while it was free, when it could not be watched. Committing
// has also set the host's protection anew, which switches watches off.
void PhysicalHeap::ReportNewMemory(u32 address, u32 size) {
  const HostPages pages = *FindHostPages(address - heap_base_, u32(RoundToPages(size)));
  memory_->CallInvalidationCallbacks(GetPhysicalRange(pages), true);
  // EnableAccessCallbacks skips pages that are marked as watched. A mark left over from before
  // would keep the new memory from being protected, and writes to it would go unnoticed.
  SetWatched(pages, false);
}

bool PhysicalHeap::Decommit(u32 address, u32 size) {
  const auto global_lock = global_critical_region::Acquire();
  if (!parent_heap_->Decommit(GetPhysicalAddress(address), size)) {
    QEL_LOG_ERROR(log::sys, "PhysicalHeap::Decommit failed due to parent heap failure");
    return false;
  }
  // TriggerCallbacks consumes a lock, so the region is taken once more; the outer lock keeps it
  // held until the window's own pages are gone. The devices are told while the page table still
  // describes the range. The exact range is used because the neighbouring pages are not affected.
  TriggerCallbacks(global_critical_region::Acquire(), address, size, true, true);
  return BaseHeap::Decommit(address, size);
}

bool PhysicalHeap::Release(u32 base_address, u32* out_region_size) {
  const auto global_lock = global_critical_region::Acquire();
  if (!parent_heap_->Release(GetPhysicalAddress(base_address))) {
    QEL_LOG_ERROR(log::sys, "PhysicalHeap::Release failed due to parent heap failure");
    return false;
  }
  u32 size;
  // The size has to be queried before BaseHeap::Release, which ends the region that it describes.
  if (QuerySize(base_address, &size)) {
    TriggerCallbacks(global_critical_region::Acquire(), base_address, size, true, true);
  }
  return BaseHeap::Release(base_address, out_region_size);
}

bool PhysicalHeap::Protect(u32 address, u32 size, u32 protect, u32* out_old_protect) {
  const auto global_lock = global_critical_region::Acquire();
  const bool is_writable = ToPageAccess(protect) == PageAccess::kReadWrite;
  // Read before the page table changes. A size of 0 counts as one byte, as the last address would
  // otherwise lie before the first.
  const bool was_writable =
      QueryRangeAccess(address, address + std::max(size, 1u) - 1) == PageAccess::kReadWrite;
  if (is_writable) {
    // The last argument leaves the host's protection alone, because the Protect calls below set
    // it. The devices are told now, while the old contents are still unchanged by the coming
    // writes.
    TriggerCallbacks(global_critical_region::Acquire(), address, size, true, true, false);
  }
  if (!parent_heap_->Protect(GetPhysicalAddress(address), size, protect, out_old_protect)) {
    QEL_LOG_ERROR(log::sys, "PhysicalHeap::Protect failed due to parent heap failure");
    return false;
  }
  if (!BaseHeap::Protect(address, size, protect)) return false;
  // Devices may have copied what could not be watched because the guest could not write it.
  if (is_writable && !was_writable) {
    // Has to follow both Protect calls, since a page is watched only if its table entry already
    // lets the guest write.
    EnableAccessCallbacks(GetPhysicalAddress(address), size, true, false);
  }
  return true;
}

void PhysicalHeap::EnableAccessCallbacks(u32 physical_address, u32 length,
                                         bool enable_invalidation_notifications,
                                         bool enable_data_providers) {
  if (!enable_invalidation_notifications) return;
  const std::optional<HostPages> pages =
      FindHostPages(i64{physical_address} - physical_base_, length);
  if (!pages) return;

  const auto global_lock = global_critical_region::Acquire();
  // LimitSeparateRuns takes heap_mutex_ itself, so it runs before the lock below.
  bool protected_all = LimitSeparateRuns();
  {
    std::lock_guard heap_lock(heap_mutex_);
    // Pages that the guest cannot write are left out: they need no watch, and lifting one must not
    // make them writable. Protect calls this again when they become writable.
    ForEachRun(
        *pages, [this](u32 page) { return !watched_pages_[page] && IsGuestWritable(page); },
        [&](HostPages run) {
          SetWatched(run, true);
          protected_all &= ProtectHostPages(run, PageAccess::kReadOnly);
        });
  }
  // Called after the heap lock is released, because giving up runs device callbacks and takes
  // heap_mutex_ in Unwatch.
  if (!protected_all) memory_->GiveUpWatches();
}

// Returns true if a watched page was hit, which tells the fault handler to retry the write. Reads
// are never watched, so a read fault returns false. The devices hear of whole host pages, as a
// single fault opens at least one of them.
bool PhysicalHeap::TriggerCallbacks(std::unique_lock<std::recursive_mutex> global_lock,
                                    u32 virtual_address, u32 length, bool is_write,
                                    bool unwatch_exact_range, bool unprotect) {
  const auto lock = std::move(global_lock);
  if (!is_write) return false;
  const std::optional<HostPages> hit = FindHostPages(i64{virtual_address} - heap_base_, length);
  if (!hit || !IsAnyWatched(*hit)) return false;

  const PhysicalRange written = GetPhysicalRange(*hit);
  // When the caller sets the protection itself, it does so for its own range alone. Lifting
  // watches beyond that would leave pages read-only on the host with no watch to explain the
  // fault.
  const bool exact = unwatch_exact_range || !unprotect;
  auto [first, last] = memory_->CallInvalidationCallbacks(written, exact);
  HostPages unwatched = *hit;
  if (!exact) {
    const u32 written_last = written.start + written.length - 1;
    // The result covers the written pages even if the devices' ranges do not, or the same write
    // would fault forever. It also stays within the surrounding 4 MiB: a write to 0x01234000 can
    // lift watches from 0x01000000 to 0x013FFFFF at most, and a device that returns 0x01230000 to
    // 0x0123FFFF narrows it to that.
    first = std::max(std::min(first, written.start), written.start & ~(kUnwatchBlockSize - 1));
    last = std::min(std::max(last, written_last), written_last | (kUnwatchBlockSize - 1));
    unwatched = *FindHostPages(i64{first} - physical_base_, last - first + 1);
  }
  // Joining may watch the written pages again, so it has to come before Unwatch, which then opens
  // them.
  const bool limited = LimitSeparateRuns();
  if (!Unwatch(unwatched, unprotect) || !limited) memory_->GiveUpWatches();
  return true;
}

// Joins runs by watching what is between them, at the price of a fault when the guest writes there.
// A change adds one run at most, so they are counted only once in so many changes. False when the
// host refuses.
bool PhysicalHeap::LimitSeparateRuns() {
  // The count walks the whole table, so it is made on one call in 4096 and the others return at
  // once.
  if (++watch_changes_ % kMaxSeparateRuns != 0) return true;
  const auto is_watched = [this](u32 page) { return watched_pages_[page]; };
  u32 run_count = 0;
  ForEachRun({0, system_page_count_ - 1}, is_watched, [&](HostPages) { ++run_count; });
  if (run_count < kMaxSeparateRuns) return true;

  bool done = true;
  std::lock_guard heap_lock(heap_mutex_);
  for (u32 first = 0; first < system_page_count_; first += kJoinedBlockPages) {
    const HostPages block{first, std::min(first + kJoinedBlockPages, system_page_count_) - 1};
    // Blocks without watches stay untouched. In a block with watches at pages 3 and 40, the pages
    // that the guest can write are watched as well; if it can write all 64, two runs become one.
    if (!IsAnyWatched(block)) continue;
    ForEachRun(
        block, [this](u32 page) { return IsGuestWritable(page); },
        [&](HostPages run) {
          SetWatched(run, true);
          done &= ProtectHostPages(run, PageAccess::kReadOnly);
        });
  }
  return done;
}

// Expects the global critical region to be held, and heap_mutex_ to be free, as Unwatch takes it.
void PhysicalHeap::TriggerAllCallbacks() {
  ForEachRun(
      {0, system_page_count_ - 1}, [this](u32 page) { return watched_pages_[page]; },
      [this](HostPages run) {
        memory_->CallInvalidationCallbacks(GetPhysicalRange(run), true);
        Unwatch(run, true);
      });
}

// Where the guest may write, the host must let it do so again, unless the caller sets the
// protection itself.
bool PhysicalHeap::Unwatch(HostPages pages, bool unprotect) {
  bool done = true;
  if (unprotect) {
    std::lock_guard heap_lock(heap_mutex_);
    ForEachRun(
        pages, [this](u32 page) { return watched_pages_[page] && IsGuestWritable(page); },
        [&](HostPages run) { done &= ProtectHostPages(run, PageAccess::kReadWrite); });
  }
  // The marks go even if the host refused to open the pages. The result tells TriggerCallbacks to
  // give up the remaining watches.
  SetWatched(pages, false);
  return done;
}

// Clips the range to the heap and widens it to whole host pages; an empty or outside range gives
// no value. With 4 KiB host pages and no host offset, offset 0x1800 with length 0x1000 ends at
// 0x27FF and gives pages 1 and 2.
std::optional<PhysicalHeap::HostPages> PhysicalHeap::FindHostPages(i64 offset, u32 length) const {
  const i64 begin = std::max<i64>(offset, 0);
  const i64 end = std::min<i64>(offset + length, heap_size_);
  if (begin >= end) return std::nullopt;
  return HostPages{u32((begin + host_address_offset_) / system_page_size_),
                   u32((end - 1 + host_address_offset_) / system_page_size_)};
}

PhysicalRange PhysicalHeap::GetPhysicalRange(HostPages pages) const {
  const u32 begin = OffsetOf(pages.first);
  const u32 end = std::min(OffsetOf(pages.last + 1), heap_size_);
  return {physical_base_ + begin, end - begin};
}

u32 PhysicalHeap::OffsetOf(u32 host_page) const {
  const u32 host_offset = host_page * system_page_size_;
  // The first host page may begin before the heap does, and the maximum keeps the unsigned
  // subtraction from wrapping. With pages of 0x4000 and a host offset of 0x1000, page 0 gives
  // offset 0 and page 1 gives 0x3000.
  return std::max(host_offset, host_address_offset_) - host_address_offset_;
}

// Callers hold heap_mutex_, which guards the page table. Several host pages can share an entry:
// with 64 KiB guest pages, offset 0x13000 belongs to entry 1.
bool PhysicalHeap::IsGuestWritable(u32 host_page) const {
  const PageEntry& page = page_table_[OffsetOf(host_page) >> page_size_shift_];
  return ToPageAccess(page.current_protect) == PageAccess::kReadWrite;
}

bool PhysicalHeap::ProtectHostPages(HostPages pages, PageAccess access) {
  // Host pages are numbered from the window's base, so host_address_offset_ is already contained
  // in the page number and must not be added again.
  return memory::Protect(membase_ + heap_base_ + u64{pages.first} * system_page_size_,
                         u64{pages.last - pages.first + 1} * system_page_size_, access);
}

void PhysicalHeap::SetWatched(HostPages pages, bool watched) {
  std::fill(watched_pages_.begin() + pages.first, watched_pages_.begin() + pages.last + 1, watched);
}

bool PhysicalHeap::IsAnyWatched(HostPages pages) const {
  const auto end = watched_pages_.begin() + pages.last + 1;
  return std::find(watched_pages_.begin() + pages.first, end, true) != end;
}

bool PhysicalHeap::IsHostPageWriteWatched(u32 host_page) const { return watched_pages_[host_page]; }

// If a guest page is smaller than a host page, neighbours share one host protection, and changes
// to it must exclude each other. A 64 KiB window over a parent with 4 KiB pages needs the lock on
// a host with 16 KiB pages, because the smaller size counts. Otherwise the returned lock holds
// nothing.
PhysicalHeap::HostPageLock PhysicalHeap::AcquireHostPageReconcileLock() const {
  const bool shares_host_pages =
      std::min(page_size_, parent_heap_->page_size()) < system_page_size_;
  return shares_host_pages ? global_critical_region::Acquire() : HostPageLock();
}

}  // namespace qel::memory
