/*
 * Hands out ranges of guest memory and keeps one table entry per guest page with its region, state
 * and protection. An allocation picks pages, gets host memory for them and then enters them in the
 * table; the queries read only the table. If guest pages are smaller than host pages, several
 * share one host page, and SyncHostPageAccess derives its access from all their entries after each
 * change. Operations that change the table take the host page lock first and heap_mutex_ second
 * where they need both.
 */
#include <fmt/format.h>
#include <qel/bits.h>
#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/stream/byte_stream.h>
#include <qel/system/xmemory.h>
#include <qel/thread/mutex.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

QEL_DEFINE_FLAG(bool, protect_on_release, false, "Memory",
                "Protect released memory to prevent accesses");
QEL_DEFINE_FLAG(bool, scribble_heap, false, "Memory",
                "Scribble 0xCD into all allocated heap memory");

namespace qel::memory {
namespace {

// The end of the virtual heaps is reserved for AllocSystemHeap.
constexpr u32 kSystemHeapSize = 0x10000000;
constexpr u32 kSystemHeapSizeOfLargePages = 0x0F000000;

// Divides and does not mask, so the alignment may be any number except 0.
constexpr u64 AlignDown(u64 value, u64 alignment) { return value / alignment * alignment; }

// The heap behind the three windows, whose host view only devices access.
bool IsDeviceView(const BaseHeap& heap) {
  return heap.heap_type() == HeapType::kPhysical && heap.heap_base() == 0;
}

// A guest's page protection binds only its CPU. The GPU still reads a guard page that a texture
// overlaps, and still writes a fence that the CPU may only read.
PageAccess ToHostAccess(const BaseHeap& heap, u32 protect) {
  return IsDeviceView(heap) ? PageAccess::kReadWrite : ToPageAccess(protect);
}

}  // namespace

PageAccess ToPageAccess(u32 protect) {
  // Without the read bit there is no access at all, even if a write bit is set.
  if (!(protect & kMemoryProtectRead)) return PageAccess::kNoAccess;
  return protect & (kMemoryProtectWrite | kMemoryProtectWriteCombine) ? PageAccess::kReadWrite
                                                                      : PageAccess::kReadOnly;
}

// Not an exact inverse of ToPageAccess: write-combined memory comes back as plain read and write.
u32 FromPageAccess(PageAccess access) {
  switch (access) {
    case PageAccess::kReadOnly:
    case PageAccess::kExecuteReadOnly:
      return kMemoryProtectRead;
    case PageAccess::kReadWrite:
    case PageAccess::kExecuteReadWrite:
      return kMemoryProtectRead | kMemoryProtectWrite;
    case PageAccess::kNoAccess:
      break;
  }
  return 0;
}

BaseHeap::BaseHeap() = default;
BaseHeap::~BaseHeap() = default;

void BaseHeap::Initialize(Memory* memory, u8* membase, HeapType heap_type, u32 heap_base,
                          u32 heap_size, u32 page_size, u32 host_address_offset) {
  memory_ = memory;
  membase_ = membase;
  heap_type_ = heap_type;
  heap_base_ = heap_base;
  heap_size_ = heap_size;
  page_size_ = page_size;
  // Pages are found by shifting, so the page size has to be a power of two: 0x1000 gives 12 and
  // 0x10000 gives 16.
  page_size_shift_ = std::countr_zero(page_size);
  host_address_offset_ = host_address_offset;
  page_table_.resize(heap_size / page_size);
  unreserved_page_count_ = total_page_count();
}

void VirtualHeap::Initialize(Memory* memory, u8* membase, HeapType heap_type, u32 heap_base,
                             u32 heap_size, u32 page_size) {
  BaseHeap::Initialize(memory, membase, heap_type, heap_base, heap_size, page_size, 0);
}

// Forgets all regions but leaves host memory and its protection as they are.
void BaseHeap::Reset() {
  std::fill(page_table_.begin(), page_table_.end(), PageEntry{});
  unreserved_page_count_ = total_page_count();
}

u32 BaseHeap::unreserved_page_count() const {
  std::lock_guard heap_lock(heap_mutex_);
  return unreserved_page_count_;
}

// Takes no lock. A caller that reads the entry holds heap_mutex_ for as long as it uses the
// pointer.
const PageEntry* BaseHeap::FindPage(u32 address) const {
  const u32 page = (address - heap_base_) >> page_size_shift_;
  return address >= heap_base_ && page < page_table_.size() ? &page_table_[page] : nullptr;
}

// Counts every page that the range touches, and treats size 0 as one byte. With 4 KiB pages,
// 0x1000 bytes at offset 0x1800 touch pages 1 and 2. The end is computed in 64 bits, so a range
// past the address space fails and does not wrap.
std::optional<BaseHeap::Pages> BaseHeap::FindPages(u32 address, u64 size) const {
  if (address < heap_base_) return std::nullopt;
  const u64 first = (address - heap_base_) >> page_size_shift_;
  const u64 end =
      (address - heap_base_ + std::max<u64>(size, 1) + page_size_ - 1) >> page_size_shift_;
  if (end > page_table_.size()) return std::nullopt;
  return Pages{u32(first), u32(end - first)};
}

// The last byte that Alloc may use. Only virtual heaps hold back an end for the system.
u32 BaseHeap::LastAllocAddress() const {
  const u32 last = heap_base_ + heap_size_ - 1;
  if (heap_type_ != HeapType::kVirtual) return last;
  return last - (page_size_ == 0x10000 ? kSystemHeapSizeOfLargePages : kSystemHeapSize);
}

bool BaseHeap::Alloc(u32 size, u32 alignment, u32 allocation_type, u32 protect, bool top_down,
                     u32* out_address) {
  return AllocRange(heap_base_, LastAllocAddress(), size, alignment, allocation_type, protect,
                    top_down, out_address);
}

// Makes the same kind of search as Alloc but takes nothing, so another thread may have used the
// room by the time the caller allocates.
bool BaseHeap::HasRoomFor(u32 size) const {
  const u32 end = (LastAllocAddress() - heap_base_ + 1) >> page_size_shift_;
  std::lock_guard heap_lock(heap_mutex_);
  return FindFreePages(0, end, CountPages(size), /*alignment=*/1, /*top_down=*/true).has_value();
}

bool BaseHeap::AllocSystemHeap(u32 size, u32 alignment, u32 allocation_type, u32 protect,
                               bool top_down, u32* out_address) {
  const u32 heap_end = heap_base_ + heap_size_;
  const u32 low_address =
      heap_type_ == HeapType::kVirtual ? heap_end - kSystemHeapSize : heap_base_;
  return AllocRange(low_address, heap_end - 1, size, alignment, allocation_type, protect, top_down,
                    out_address);
}

bool BaseHeap::AllocRange(u32 low_address, u32 high_address, u32 size, u32 alignment,
                          u32 allocation_type, u32 protect, bool top_down, u32* out_address) {
  if (!TakeRange(low_address, high_address, size, alignment, allocation_type, protect, top_down,
                 out_address)) {
    return false;
  }
  // Runs after TakeRange has dropped its locks, so filling a large range does not hold up other
  // threads.
  Scribble(*out_address, size, allocation_type, protect);
  return true;
}

bool BaseHeap::AllocFixed(u32 base_address, u32 size, u32 alignment, u32 allocation_type,
                          u32 protect) {
  if (!TakeFixed(base_address, size, alignment, allocation_type, protect)) return false;
  Scribble(base_address, size, allocation_type, protect);
  return true;
}

// Even size 0 takes a page. TakeRange also uses this for alignments, so one below the page size
// becomes 1 page.
u32 BaseHeap::CountPages(u64 size) const {
  return std::max(1u, u32((size + page_size_ - 1) >> page_size_shift_));
}

bool BaseHeap::TakeRange(u32 low_address, u32 high_address, u64 size, u64 alignment,
                         u32 allocation_type, u32 protect, bool top_down, u32* out_address) {
  *out_address = 0;
  const u32 low = std::max(low_address, heap_base_);
  const u32 high = std::min(high_address, heap_base_ + heap_size_ - 1);
  if (high < low) {
    QEL_LOG_ERROR(log::sys, "BaseHeap::Alloc invalid requested range");
    return false;
  }
  const u32 page_count = CountPages(size);
  const u32 alignment_pages = CountPages(alignment);
  // Alignment counts from the start of the heap. With 4 KiB pages, a lower limit at offset 0x1800
  // rounds up to page 2, and an alignment of 0x4000 moves that to page 4.
  const u32 first = u32(
      round_up(round_up(u64{low - heap_base_}, page_size_) >> page_size_shift_, alignment_pages));
  // The upper limit is the last usable byte, while end is the page after the last. Adding 1 in 64
  // bits keeps a limit of 0xFFFFFFFF from becoming 0. A page that fits only in part is left out.
  const u32 end = u32((u64{high} + 1 - heap_base_) >> page_size_shift_);
  if (end <= first) {
    QEL_LOG_ERROR(log::sys, "BaseHeap::Alloc invalid requested page range");
    return false;
  }
  if (page_count > end - first) {
    QEL_LOG_ERROR(log::sys, "BaseHeap::Alloc page count too big for requested range");
    return false;
  }

  // This lock comes before heap_mutex_ here and in the other operations that take both; the
  // opposite order could deadlock.
  const HostPageLock host_page_lock = AcquireHostPageReconcileLock();
  std::lock_guard heap_lock(heap_mutex_);
  // Searching and taking happen under one lock, so no other thread can get the same pages in
  // between.
  const std::optional<u32> start = FindFreePages(first, end, page_count, alignment_pages, top_down);
  if (!start) {
    QEL_LOG_ERROR(log::sys, "BaseHeap::Alloc failed to find contiguous range");
    return false;
  }
  // The reserve bit is added even for a pure commit, because the pages were free and have to
  // become a region of their own.
  if (!TakePages({*start, page_count}, allocation_type | kMemoryAllocationReserve, protect)) {
    QEL_LOG_ERROR(log::sys, "BaseHeap::Alloc failed to alloc range from host");
    return false;
  }
  *out_address = heap_base_ + (*start << page_size_shift_);
  return true;
}

// Returns the first page of a free run of count pages within [first, end), or nothing. A blocked
// attempt jumps past the used pages in one go and does not retry page by page.
std::optional<u32> BaseHeap::FindFreePages(u32 first, u32 end, u32 count, u32 alignment,
                                           bool top_down) const {
  const auto is_free = [](const PageEntry& page) { return page.state == 0; };
  const auto table = page_table_.begin();
  if (!top_down) {
    u64 start = first;
    while (start + count <= end) {
      const auto used = std::find_if_not(table + start, table + start + count, is_free);
      if (used == table + start + count) return u32(start);
      // Goes on at the first free page behind the obstacle. With count 3 and page 2 in use, the
      // attempt at page 0 fails and the next one is at page 3. If none is free, start moves to the
      // end and the loop stops.
      start = round_up(std::find_if(used, table + end, is_free) - table, alignment);
    }
    return std::nullopt;
  }
  // The same from above: the end moves down to the last free page below what is in the way.
  while (end >= first + count) {
    const u32 start = u32(AlignDown(end - count, alignment));
    if (start < first) break;
    const auto used = std::find_if_not(table + start, table + start + count, is_free);
    if (used == table + start + count) return start;
    // With pages 0-7, count 3 and page 6 in use, the first attempt is 5-7. It hits page 6, so the
    // end becomes 6 and the next attempt, 3-5, succeeds.
    end = u32(used - table);
    while (end > first && !is_free(table[end - 1])) --end;
  }
  return std::nullopt;
}

bool BaseHeap::TakeFixed(u32 base_address, u64 size, u64 alignment, u32 allocation_type,
                         u32 protect) {
  u64 aligned_to = RoundToPages(alignment);
  // A base that does not fit the requested alignment is accepted as long as it fits the page size,
  // and the alignment is then lowered to that. Only a base inside a page fails.
  if (base_address % aligned_to != 0) {
    if (base_address % page_size_ != 0) {
      QEL_LOG_ERROR(log::sys,
                    "BaseHeap::AllocFixed invalid base alignment: base={:08X} page_size={:08X} "
                    "requested_alignment={:08X} heap={:08X}-{:08X}",
                    base_address, page_size_, aligned_to, heap_base_, heap_base_ + heap_size_ - 1);
      return false;
    }
    QEL_LOG_WARN(log::sys,
                 "BaseHeap::AllocFixed clamping alignment from {:08X} to page size {:08X} for "
                 "base={:08X}",
                 aligned_to, page_size_, base_address);
    aligned_to = page_size_;
  }
  // The size is rounded to the alignment, so the region can be larger than requested: 0x1000 bytes
  // with an alignment of 0x4000 take four pages of 4 KiB.
  const std::optional<Pages> pages = FindPages(base_address, round_up(u64{size}, aligned_to));
  if (!pages) {
    QEL_LOG_ERROR(log::sys, "BaseHeap::AllocFixed passed out of range address range");
    return false;
  }

  const HostPageLock host_page_lock = AcquireHostPageReconcileLock();
  std::lock_guard heap_lock(heap_mutex_);
  const auto begin = page_table_.begin() + pages->first;
  const auto end = begin + pages->count;
  // The comparison is exact, so only a pure reserve is refused on pages in use. A reserve together
  // with a commit takes them over into a new region.
  if (allocation_type == kMemoryAllocationReserve &&
      std::any_of(begin, end, [](const PageEntry& page) { return page.state != 0; })) {
    QEL_LOG_ERROR(log::sys, "BaseHeap::AllocFixed attempting to reserve an already reserved range");
    return false;
  }
  if (allocation_type == kMemoryAllocationCommit &&
      std::any_of(begin, end, [](const PageEntry& page) { return page.state == 0; })) {
    QEL_LOG_WARN(log::sys, "BaseHeap::AllocFixed attempting commit on unreserved page");
    // The whole range becomes one new region, including pages that were already reserved.
    allocation_type |= kMemoryAllocationReserve;
  }
  if (!TakePages(*pages, allocation_type, protect)) {
    QEL_LOG_ERROR(log::sys, "BaseHeap::AllocFixed failed to alloc range from host");
    return false;
  }
  return true;
}

// Enters an allocation in the table, once the host has the memory for it.
bool BaseHeap::TakePages(Pages pages, u32 allocation_type, u32 protect) {
  // The host comes first, so if it has no memory the table is still unchanged. Where guest pages
  // share host pages, this step is left to SyncHostPageAccess, which knows the needs of the
  // neighbours.
  if (allocation_type & kMemoryAllocationCommit && !SharesHostPages() &&
      !memory::AllocFixed(HostAddress(pages.first), u64{pages.count} << page_size_shift_,
                          AllocationType::kCommit, ToHostAccess(*this, protect))) {
    return false;
  }
  for (PageEntry& page : std::span(page_table_).subspan(pages.first, pages.count)) {
    // Only a reserve starts a new region. A commit inside a region keeps its base page and length,
    // so that Release still frees the whole.
    if (allocation_type & kMemoryAllocationReserve) {
      // Pages that are taken over were counted before and must not be subtracted twice.
      if (page.state == 0) --unreserved_page_count_;
      page.base_page = pages.first;
      page.region_page_count = pages.count;
    }
    page.allocation_protect = protect;
    page.current_protect = protect;
    page.state = allocation_type | kMemoryAllocationReserve;
  }
  return SyncHostPageAccess(pages);
}

void BaseHeap::Scribble(u32 address, u32 size, u32 allocation_type, u32 protect) {
  // Skips memory that the guest may not write, since filling it could fault.
  if (!FLAGS_scribble_heap_storage_() || !(allocation_type & kMemoryAllocationCommit) ||
      ToPageAccess(protect) != PageAccess::kReadWrite) {
    return;
  }
  std::memset(TranslateRelative(address - heap_base_), 0xCD, RoundToPages(size));
}

// Keeps the reservation and the region; the pages only lose their commit bit. If they do not share
// host pages, the host's memory and access stay unchanged.
bool BaseHeap::Decommit(u32 address, u32 size) {
  const std::optional<Pages> pages = FindPages(address, size);
  if (!pages) {
    QEL_LOG_ERROR(log::sys, "BaseHeap::Decommit passed out of range address range");
    return false;
  }
  const HostPageLock host_page_lock = AcquireHostPageReconcileLock();
  std::lock_guard heap_lock(heap_mutex_);
  for (PageEntry& page : std::span(page_table_).subspan(pages->first, pages->count)) {
    page.state = page.state & ~kMemoryAllocationCommit;
  }
  return SyncHostPageAccess(*pages);
}

bool BaseHeap::Release(u32 base_address, u32* out_region_size) {
  const HostPageLock host_page_lock = AcquireHostPageReconcileLock();
  std::lock_guard heap_lock(heap_mutex_);
  const PageEntry* const entry = FindPage(base_address);
  const u32 first = u32(entry - page_table_.data());
  // Frees only whole regions, named by their first page. An address in the middle is refused.
  if (!entry || entry->state == 0 || entry->base_page != first) {
    QEL_LOG_ERROR(log::sys, "BaseHeap::Release failed because address is not a region start");
    return false;
  }
  // The first page of a heap at address 0 is never freed.
  if (heap_base_ == 0 && first == 0) {
    QEL_LOG_ERROR(log::sys, "BaseHeap::Release: Attempt to free 0!");
    return false;
  }
  // Copied before the loop, which clears the entries that these values come from.
  const Pages region{first, entry->region_page_count};
  const u64 region_size = u64{region.count} << page_size_shift_;
  if (out_region_size) *out_region_size = u32(region_size);
  // A failure here only loses the extra protection, so the release goes on.
  if (FLAGS_protect_on_release_storage_() && !SharesHostPages() &&
      !memory::Protect(HostAddress(first), region_size, PageAccess::kNoAccess)) {
    QEL_LOG_WARN(log::sys, "BaseHeap::Release failed due to host VirtualProtect failure");
  }
  for (PageEntry& page : std::span(page_table_).subspan(region.first, region.count)) {
    // A later fixed allocation may have taken pages over.
    if (page.base_page != first) continue;
    page = {};
    ++unreserved_page_count_;
  }
  return SyncHostPageAccess(region);
}

bool BaseHeap::Protect(u32 address, u32 size, u32 protect, u32* out_old_protect) {
  if (size == 0) {
    QEL_LOG_ERROR(log::sys, "BaseHeap::Protect failed due to zero size");
    return false;
  }
  if (!FindPage(address)) {
    QEL_LOG_ERROR(log::sys, "BaseHeap::Protect failed due to out-of-bounds base address {:08X}",
                  address);
    return false;
  }
  const std::optional<Pages> pages = FindPages(address, size);
  if (!pages) {
    QEL_LOG_ERROR(log::sys,
                  "BaseHeap::Protect failed due to out-of-bounds range ({:08X} bytes from {:08x})",
                  size, address);
    return false;
  }

  const HostPageLock host_page_lock = AcquireHostPageReconcileLock();
  std::lock_guard heap_lock(heap_mutex_);
  const std::span<PageEntry> entries = std::span(page_table_).subspan(pages->first, pages->count);
  // Tests every page before changing any. The range has to lie in a single region and be committed
  // throughout, or nothing happens.
  for (const PageEntry& page : entries) {
    if (page.base_page != entries[0].base_page) {
      QEL_LOG_ERROR(log::sys, "BaseHeap::Protect failed due to request spanning regions");
      return false;
    }
    if (!(page.state & kMemoryAllocationCommit)) {
      QEL_LOG_ERROR(log::sys, "BaseHeap::Protect failed due to uncommitted page");
      return false;
    }
  }
  // The table's value serves as the old protection where host pages are shared, because the host's
  // access there also reflects other guest pages.
  u32 old_protect = entries[0].current_protect;
  if (!SharesHostPages()) {
    PageAccess old_access;
    if (!memory::Protect(HostAddress(pages->first), u64{pages->count} << page_size_shift_,
                         ToHostAccess(*this, protect), &old_access)) {
      QEL_LOG_ERROR(log::sys, "BaseHeap::Protect failed due to host VirtualProtect failure");
      return false;
    }
    // The host view for devices is always open for writing, so its old access says nothing about
    // the guest. The table's value is used there, reduced to the same read and write bits.
    old_protect = FromPageAccess(IsDeviceView(*this) ? ToPageAccess(old_protect) : old_access);
  }
  if (out_old_protect) *out_old_protect = old_protect;
  for (PageEntry& page : entries) page.current_protect = protect;
  return SyncHostPageAccess(*pages);
}

// An address outside the heap gives protection 0 as well as false.
bool BaseHeap::QueryProtect(u32 address, u32* out_protect) const {
  std::lock_guard heap_lock(heap_mutex_);
  const PageEntry* const page = FindPage(address);
  if (!page) QEL_LOG_ERROR(log::sys, "BaseHeap::QueryProtect base page out of range");
  *out_protect = page ? page->current_protect : 0;
  return page != nullptr;
}

bool BaseHeap::QuerySize(u32 address, u32* out_size) const {
  return QueryBaseAndSize(&address, out_size);
}

// Replaces any address inside a region with the region's start and gives the size of the whole
// region, not what remains after the address.
bool BaseHeap::QueryBaseAndSize(u32* in_out_address, u32* out_size) const {
  std::lock_guard heap_lock(heap_mutex_);
  const PageEntry* const page = FindPage(*in_out_address);
  if (!page) {
    QEL_LOG_ERROR(log::sys, "BaseHeap::QuerySize base page out of range");
    *out_size = 0;
    return false;
  }
  *in_out_address = heap_base_ + (page->base_page << page_size_shift_);
  *out_size = page->region_page_count << page_size_shift_;
  return true;
}

bool BaseHeap::QueryRegionInfo(u32 address, HeapAllocationInfo* out_info) const {
  std::lock_guard heap_lock(heap_mutex_);
  const PageEntry* const page = FindPage(address);
  if (!page) {
    QEL_LOG_ERROR(log::sys, "BaseHeap::QueryRegionInfo base page out of range");
    return false;
  }
  *out_info = {.base_address = address};
  const PageEntry* end = page_table_.data() + page_table_.size();
  // For a free page the allocation fields stay zero, and the run below may reach to the end of the
  // heap.
  if (page->state != 0) {
    end = page_table_.data() + page->base_page + page->region_page_count;
    out_info->allocation_base = heap_base_ + (page->base_page << page_size_shift_);
    out_info->allocation_protect = page->allocation_protect;
    out_info->allocation_size = page->region_page_count << page_size_shift_;
    out_info->state = page->state;
    out_info->protect = page->current_protect;
  }
  // The run is counted from the page asked for, not from the start of its region. In a region of
  // four 4 KiB pages whose third is read-only, asking for the first gives 0x2000.
  const PageEntry* const run_end = std::find_if(page, end, [page](const PageEntry& other) {
    return other.base_page != page->base_page || other.state != page->state ||
           other.current_protect != page->current_protect;
  });
  out_info->region_size = u32(run_end - page) << page_size_shift_;
  return true;
}

// Gives the weakest access in the range, which includes high_address. One closed page closes the
// whole, and so does an end outside the heap. The minimum depends on PageAccess being ordered from
// none to read and write.
PageAccess BaseHeap::QueryRangeAccess(u32 low_address, u32 high_address) const {
  std::lock_guard heap_lock(heap_mutex_);
  const PageEntry* page = FindPage(low_address);
  const PageEntry* const last = FindPage(high_address);
  if (high_address < low_address || !page || !last) return PageAccess::kNoAccess;
  PageAccess access = PageAccess::kReadWrite;
  for (; page <= last; ++page) access = std::min(access, ToPageAccess(page->current_protect));
  return access;
}

void BaseHeap::DumpMap(MapLineWriter write_line) const {
  constexpr std::string_view kRule =
      "------------------------------------------------------------------";
  const auto write = [write_line]<typename... Args>(fmt::format_string<Args...> format,
                                                    Args&&... args) {
    write_line(fmt::format(format, std::forward<Args>(args)...));
  };
  // Held for the whole dump, so write_line runs under the lock.
  std::lock_guard heap_lock(heap_mutex_);
  write_line(kRule);
  write("Heap: {:08X}-{:08X}", heap_base_, heap_base_ + heap_size_ - 1);
  write_line(kRule);
  write("            Heap Base: {:08X}", heap_base_);
  write("            Heap Size: {0} ({0:08X})", heap_size_);
  write("            Page Size: {0} ({0:08X})", page_size_);
  write("           Page Count: {}", page_table_.size());
  write("  Host Address Offset: {0} ({0:08X})", host_address_offset_);

  for (auto page = page_table_.begin(); page != page_table_.end();) {
    // One line covers one region, or one run of free pages. Its state and protection are those of
    // the first page, even if later pages differ.
    const auto end = std::find_if(page, page_table_.end(), [page](const PageEntry& other) {
      return other.base_page != page->base_page || (other.state == 0) != (page->state == 0);
    });
    const u32 address = heap_base_ + (u32(page - page_table_.begin()) << page_size_shift_);
    const u32 count = u32(end - page);
    const u32 size = count << page_size_shift_;
    if (page->state != 0) {
      write("  {:08X}-{:08X} {:6d}p {:10d}b {} {}{}", address, address + size, count, size,
            page->state & kMemoryAllocationCommit ? "COM" : "RES",
            page->current_protect & kMemoryProtectRead ? "R" : " ",
            page->current_protect & kMemoryProtectWrite ? "W" : " ");
    } else if (end != page_table_.end()) {
      write("  {:08X}-{:08X} {:6d}p {:10d}b unreserved", address, address + size, count, size);
    } else {
      write("  {:08X}-{:08X} - {} unreserved pages)", address, heap_base_ + heap_size_ - 1, count);
    }
    page = end;
  }
}

// Writes each page's entry, followed by its bytes if it is committed. Restore reads in the same
// order. The number of pages is not stored, so both heaps need the same layout.
bool BaseHeap::Save(stream::ByteStream* stream) {
  QEL_LOG_DEBUG(log::sys, "Heap {:08X}-{:08X}", heap_base_, heap_base_ + heap_size_ - 1);
  for (u32 page = 0; page < page_table_.size(); ++page) {
    stream->Write(page_table_[page]);
    if (!(page_table_[page].state & kMemoryAllocationCommit)) continue;
    u8* const memory = HostAddress(page);
    PageAccess access;
    memory::QueryProtect(memory, &access);
    const bool unreadable = access == PageAccess::kNoAccess;
    // A committed page may be closed to the host as well. It is opened just for the copy and then
    // gets its old access back.
    if (unreadable) memory::Protect(memory, page_size_, PageAccess::kReadOnly);
    stream->Write(std::span<const u8>(memory, page_size_));
    if (unreadable) memory::Protect(memory, page_size_, access);
  }
  return true;
}

bool BaseHeap::Restore(stream::ByteStream* stream) {
  QEL_LOG_DEBUG(log::sys, "Heap {:08X}-{:08X}", heap_base_, heap_base_ + heap_size_ - 1);
  const HostPageLock host_page_lock = AcquireHostPageReconcileLock();
  // Counted again from the entries that are read, since the old number belongs to the table being
  // replaced.
  unreserved_page_count_ = 0;
  for (u32 page = 0; page < page_table_.size(); ++page) {
    page_table_[page] = stream->Read<PageEntry>();
    if (page_table_[page].state == 0) ++unreserved_page_count_;
    if (page_table_[page].state & kMemoryAllocationCommit && !RestorePage(page, stream)) {
      return false;
    }
  }
  // Sets the access of shared host pages only now, when all their guest pages have been filled.
  return SyncHostPageAccess({0, total_page_count()});
}

// Opens the page for writing whatever its protection, fills it and then applies the protection. A
// shared host page stays open, because the next guest page on it may still have to be filled.
bool BaseHeap::RestorePage(u32 page, stream::ByteStream* stream) {
  u8* const memory = HostAddress(page);
  if (!memory::AllocFixed(memory, page_size_, AllocationType::kCommit, PageAccess::kReadWrite)) {
    QEL_LOG_ERROR(
        log::sys, "BaseHeap::Restore failed to make host page {} writable",
        ((u64{page} << page_size_shift_) + host_address_offset_) / memory_->system_page_size());
    return false;
  }
  stream->Read(std::span(memory, page_size_));
  return SharesHostPages() ||
         memory::Protect(memory, page_size_,
                         ToHostAccess(*this, page_table_[page].current_protect));
}

// True for example with guest pages of 4 KiB on a host with pages of 16 KiB, where four entries
// decide over one host page.
bool BaseHeap::SharesHostPages() const { return page_size_ < memory_->system_page_size(); }

// Returns an empty lock if no host page is shared, so such heaps do not wait for the global one.
BaseHeap::HostPageLock BaseHeap::AcquireHostPageReconcileLock() const {
  return SharesHostPages() ? thread::global_critical_region::Acquire() : HostPageLock();
}

// Nothing is watched here. An answer of true makes DeriveHostPageAccess withhold write access from
// the page.
bool BaseHeap::IsHostPageWriteWatched(u32 host_page) const { return false; }

// Brings the host pages under a range in line with the table. The range is widened to whole host
// pages: guest pages 3 and 4 of 4 KiB, with no address offset, touch host pages 0 and 1 of 16 KiB.
// The caller has to update the table first.
bool BaseHeap::SyncHostPageAccess(Pages pages) {
  if (!SharesHostPages()) return true;
  const u32 host_page_size = memory_->system_page_size();
  const u64 begin = (u64{pages.first} << page_size_shift_) + host_address_offset_;
  const u64 end = begin + (u64{pages.count} << page_size_shift_);
  const u32 last = u32((end - 1) / host_page_size);
  for (u32 page = u32(begin / host_page_size); page <= last;) {
    const u32 run = page;
    const PageAccess access = DeriveHostPageAccess(run);
    // Joins neighbours with equal access into one call to the host. The condition itself moves
    // page on, so the body is empty.
    while (++page <= last && DeriveHostPageAccess(page) == access) {
    }
    if (!memory::AllocFixed(membase_ + heap_base_ + u64{run} * host_page_size,
                            u64{page - run} * host_page_size, AllocationType::kCommit, access)) {
      QEL_LOG_ERROR(log::sys,
                    "BaseHeap::SyncHostPageAccess failed for heap {:08X} host pages {}-{}",
                    heap_base_, run, page - 1);
      return false;
    }
  }
  return true;
}

// Finds the guest pages that lie on a host page and combines their needs. With an address offset
// of 0x1000, 4 KiB guest pages and 16 KiB host pages, host page 0 holds only guest pages 0-2, and
// host page 1 holds 3-6.
PageAccess BaseHeap::DeriveHostPageAccess(u32 host_page) const {
  const u64 begin = u64{host_page} * memory_->system_page_size();
  const u64 end = begin + memory_->system_page_size() - host_address_offset_;
  const u64 first =
      (std::max<u64>(begin, host_address_offset_) - host_address_offset_) >> page_size_shift_;
  // The last host page may reach beyond the heap, where there are no entries.
  const u64 last = std::min<u64>((end - 1) >> page_size_shift_, page_table_.size() - 1);

  bool committed = false;
  PageAccess access = PageAccess::kNoAccess;
  for (const PageEntry& page : std::span(page_table_).subspan(first, last - first + 1)) {
    if (!(page.state & kMemoryAllocationCommit)) continue;
    committed = true;
    // A host page has a single access, so it takes the widest that any committed page needs. A
    // read-only guest page next to a writable one is therefore writable for the host.
    access = std::max(access, ToHostAccess(*this, page.current_protect));
  }
  // Physical memory stays open when nobody holds it: devices use it by address.
  if (!committed && heap_type_ == HeapType::kPhysical && !FLAGS_protect_on_release_storage_()) {
    access = PageAccess::kReadWrite;
  }
  // A watched page loses write access so that the next write faults and can be noticed. Pages that
  // are not writable need no change.
  const bool watched = access == PageAccess::kReadWrite && IsHostPageWriteWatched(host_page);
  return watched ? PageAccess::kReadOnly : access;
}

}  // namespace qel::memory
