/*
 * Serves the guest's calls that reserve, commit, free, protect and query memory, hand out pool
 * blocks, and create and delete kernel stacks. The calls for virtual memory translate the guest's
 * protection flags into the heaps' flags, find the heap by address or page size, round the request
 * to whole pages, let the heap do the work and write the rounded range back on success.
 * Committing, freeing and protecting virtual memory go through a lock on the affected range,
 * because a commit takes several steps that others must not see half done. Physical allocations
 * need no such lock, as their address is returned only after they were cleared. Pool calls pass
 * straight on to one shared pool.
 */
#include <qel/ppc/export.h>
#include <qel/status.h>

#include <algorithm>
#include <bit>
#include <condition_variable>
#include <iterator>
#include <mutex>
#include <optional>
#include <vector>

#include "kernel/xboxkrnl/guest_types.h"
#include "kernel/xboxkrnl/pool.h"

// The guest's virtual and physical memory, and the kernel's pool.

namespace qel::kernel::xboxkrnl {
namespace {

using memory::BaseHeap;
using memory::HeapType;
using memory::kMemoryAllocationCommit;
using memory::kMemoryAllocationReserve;
using memory::kMemoryProtectNoCache;
using memory::kMemoryProtectRead;
using memory::kMemoryProtectWrite;
using memory::kMemoryProtectWriteCombine;

constexpr u32 kPageSize = 0x1000;
// The alignment of reservations.
constexpr u32 kReservationUnit = 0x10000;

// The guest's flags. A page size is part of the allocation type for virtual memory, and of the
// protection for physical memory.
enum AllocationType : u32 {
  kMemCommit = 0x1000,
  kMemReserve = 0x2000,
  kMemDecommit = 0x4000,
  kMemRelease = 0x8000,
  kMemFree = 0x10000,
  kMemPrivate = 0x20000,
  kMemReset = 0x80000,
  kMemTopDown = 0x100000,
  kMemLargePages = 0x20000000,
  kMem16MbPages = 0x80000000,
};
// The low byte selects the access, and exactly one of its bits must be set. The flags above it
// only modify that access.
enum PageProtection : u32 {
  kPageNoAccess = 0x01,
  kPageReadOnly = 0x02,
  kPageReadWrite = 0x04,
  kPageWriteCopy = 0x08,
  kPageExecute = 0x10,
  kPageExecuteRead = 0x20,
  kPageExecuteReadWrite = 0x40,
  kPageExecuteWriteCopy = 0x80,
  kPageNoCache = 0x200,
  kPageWriteCombine = 0x400,
};

constexpr u32 kReadWrite = kMemoryProtectRead | kMemoryProtectWrite;

// The heaps' flags for a protection, or nothing for an invalid one.
std::optional<u32> ToHeapProtection(u32 protect) {
  // Copy-on-write has no counterpart in the heaps' flags, so those pages become plainly writable.
  constexpr u32 kWritable =
      kPageReadWrite | kPageWriteCopy | kPageExecuteReadWrite | kPageExecuteWriteCopy;
  const u32 access = protect & 0xFF;
  // Rejects no access bit as well as several. 0x204 passes, since its low byte is 0x04, and gives
  // read, write and no-cache; 0x06 has two bits and fails.
  if (!std::has_single_bit(access)) return std::nullopt;
  // A valid result of 0, so callers must test the optional and not its value. Cache flags are
  // dropped here.
  if (access == kPageNoAccess) return 0;
  u32 result = kMemoryProtectRead;
  if (access & kWritable) result |= kMemoryProtectWrite;
  if (protect & kPageNoCache) result |= kMemoryProtectNoCache;
  if (protect & kPageWriteCombine) result |= kMemoryProtectWriteCombine;
  return result;
}

// Not an exact inverse of ToHeapProtection: execution and copy-on-write are lost on the way.
// kPageExecuteRead, 0x20, comes back as kPageReadOnly, 0x02.
u32 FromHeapProtection(u32 protect) {
  if (!(protect & kMemoryProtectRead)) return kPageNoAccess;
  u32 result = protect & kMemoryProtectWrite ? kPageReadWrite : kPageReadOnly;
  if (protect & kMemoryProtectNoCache) result |= kPageNoCache;
  if (protect & kMemoryProtectWriteCombine) result |= kPageWriteCombine;
  return result;
}

struct Range {
  u32 address;
  u32 size;
};

// The whole units that hold the bytes; nothing when they do not fit into the heap.
std::optional<Range> RoundToUnits(const BaseHeap& heap, u32 address, u32 size, u32 unit) {
  // The mask requires a unit that is a power of two. Only the start is aligned to the unit; the
  // end is aligned to the heap's page. With a unit of 0x10000 and pages of 0x1000, 0x100 bytes at
  // 0x12345 give 0x10000 to 0x13000, a size of 0x3000.
  const u32 start = address & ~(unit - 1);
  const u64 page = heap.page_size();
  // In 64 bits, because address plus size may pass 4 GB, and a wrapped end would slip through the
  // check below. A size of 0 gives an empty range at the start of a page, but one page for an
  // address inside it.
  const u64 end = (u64{address} + size + page - 1) / page * page;
  if (end > u64{heap.heap_base()} + heap.heap_size()) return std::nullopt;
  return Range{start, u32(end - start)};
}

// Keeps other calls off a range of virtual memory, but not off what is outside it. Two threads may
// commit a page at the same moment: the second must neither clear it again nor return before the
// first has cleared it.
class RangeLock {
 public:
  // Waits until no locked range overlaps this one. A thread must not lock a range that overlaps
  // one it holds already, or it waits for itself forever.
  explicit RangeLock(Range range) : range_(range) {
    std::unique_lock lock(mutex_);
    unlocked_.wait(lock, [this] {
      return std::ranges::none_of(locked_, [this](Range other) { return Overlap(range_, other); });
    });
    locked_.push_back(range_);
  }
  ~RangeLock() {
    const std::lock_guard lock(mutex_);
    // The start is enough to identify the entry: ranges in the list are not empty and do not
    // overlap, so no two begin at the same address.
    locked_.erase(std::ranges::find(locked_, range_.address, &Range::address));
    // Wakes all, since the waiting threads want different ranges and only they can tell whether
    // theirs is free now.
    unlocked_.notify_all();
  }
  RangeLock(const RangeLock&) = delete;
  RangeLock& operator=(const RangeLock&) = delete;

 private:
  // The ends are exclusive, so neighbours do not block each other: 0x10000 to 0x11000 and 0x11000
  // to 0x12000 may be locked at once.
  static bool Overlap(Range a, Range b) {
    return a.address < b.address + b.size && b.address < a.address + a.size;
  }

  // Shared by all heaps. Guest addresses already tell the heaps apart.
  static inline std::mutex mutex_;
  static inline std::condition_variable unlocked_;
  static inline std::vector<Range> locked_;  // do not overlap
  const Range range_;
};

// Commits pages, and clears those that were not committed before: the heaps leave memory as its
// last owner left it.
bool CommitCleared(BaseHeap& heap, Range range, u32 protect) {
  // Held until the function returns, so that the query, the commit, the clearing and the final
  // protection are one step for other holders of a RangeLock.
  const RangeLock range_lock(range);
  const u32 end = range.address + range.size;
  // Each round handles one region of uniform state, cut to what is left of the range, so the
  // address meets the end exactly. Three pages of which only the middle one is committed take
  // three rounds, and the middle one keeps its content.
  for (u32 address = range.address; address != end;) {
    memory::HeapAllocationInfo info;
    if (!heap.QueryRegionInfo(address, &info)) return false;
    const u32 size = std::min(info.region_size, end - address);
    const bool fresh = !(info.state & kMemoryAllocationCommit);
    if (fresh) {
      // Writable at first whatever was asked for, because clearing would fail on a read-only page.
      // The call further down then sets the requested protection.
      if (!heap.AllocFixed(address, size, 0, kMemoryAllocationCommit, kReadWrite)) return false;
      GuestMemory().Zero(address, size);
    }
    // Pages that were committed before always get the second call: they are not cleared, but they
    // do take on the new protection.
    const bool done = fresh && protect == kReadWrite;
    if (!done && !heap.AllocFixed(address, size, 0, kMemoryAllocationCommit, protect)) return false;
    address += size;
  }
  return true;
}

// The heap that virtual memory at the address belongs to, or null.
BaseHeap* FindVirtualHeap(u32 address) {
  BaseHeap* const heap = GuestMemory().LookupHeap(address);
  return heap && heap->heap_type() == HeapType::kVirtual ? heap : nullptr;
}

}  // namespace

// Reserves, commits, or does both. The base and size are read as the request and overwritten with
// the rounded range, but only on success.
X_STATUS NtAllocateVirtualMemory_entry(MappedPtr<be_u32> base_address,
                                       MappedPtr<be_u32> region_size, u32 allocation_type,
                                       u32 protect, u32 debug_memory) {
  const std::optional<u32> access = ToHeapProtection(protect);
  if (!access) return status::kInvalidPageProtection;
  // The pages may lose their content, but need not.
  if (allocation_type & kMemReset) return status::kSuccess;
  if (!(allocation_type & (kMemCommit | kMemReserve)) || *region_size == 0) {
    return status::kInvalidParameter;
  }

  // A base of 0 leaves the choice of the address to the heap.
  const bool anywhere = *base_address == 0;
  // Matters only when the heap chooses the address. A given address already determines the heap,
  // and with it the page size.
  const u32 page_size = allocation_type & kMemLargePages ? 0x10000 : kPageSize;
  BaseHeap* const heap =
      anywhere ? GuestMemory().LookupHeapByType(false, page_size) : FindVirtualHeap(*base_address);
  if (!heap) return status::kInvalidParameter;
  // Without an address there is no earlier reservation to commit into, so even a plain commit must
  // reserve first.
  const bool reserve = anywhere || allocation_type & kMemReserve;
  // The heap's base only stands in here, so that the size can be rounded and checked; Alloc then
  // replaces the address.
  const u32 start = anywhere ? heap->heap_base() : u32{*base_address};
  // A reservation starts at a multiple of 64 KB, a commit at any page. With 4 KB pages, committing
  // 0x100 bytes at 0x12345 affects just 0x12000 to 0x13000.
  std::optional<Range> range =
      RoundToUnits(*heap, start, *region_size, reserve ? kReservationUnit : heap->page_size());
  if (!range) return anywhere ? status::kNoMemory : status::kInvalidParameter;

  if (anywhere) {
    if (!heap->Alloc(range->size, kReservationUnit, kMemoryAllocationReserve, *access,
                     allocation_type & kMemTopDown, &range->address)) {
      return status::kNoMemory;
    }
  } else if (reserve &&
             !heap->AllocFixed(range->address, range->size, 0, kMemoryAllocationReserve, *access)) {
    return status::kConflictingAddresses;
  }
  if (allocation_type & kMemCommit && !CommitCleared(*heap, *range, *access)) {
    // Undoes only a reservation made by this very call. One that existed before belongs to the
    // guest and stays.
    if (reserve) heap->Release(range->address);
    return status::kNoMemory;
  }
  *base_address = range->address;
  *region_size = range->size;
  return status::kSuccess;
}
QEL_EXPORT(NtAllocateVirtualMemory)

X_STATUS NtFreeVirtualMemory_entry(MappedPtr<be_u32> base_address, MappedPtr<be_u32> region_size,
                                   u32 free_type, u32 debug_memory) {
  // Exactly one of the two; a combination of both is invalid.
  if (free_type != kMemDecommit && free_type != kMemRelease) return status::kInvalidParameter;
  BaseHeap* const heap = FindVirtualHeap(*base_address);
  memory::HeapAllocationInfo info;
  if (!heap || !heap->QueryRegionInfo(*base_address, &info) || info.state == 0) {
    return status::kMemoryNotAllocated;
  }
  std::optional<Range> range = RoundToUnits(*heap, *base_address, *region_size, heap->page_size());
  if (!range) return status::kUnableToFreeMemory;
  // A size of 0 means the whole reservation, which must then begin at this address.
  const bool whole = *region_size == 0;
  if (whole) range->size = info.allocation_size;
  // For a reservation of 0x20000 bytes at 0x10000, decommitting 0x1000 bytes at 0x18000 is fine,
  // but releasing there fails here. Releasing 0x1000 bytes at 0x10000 passes this check and fails
  // at the one for the full size.
  if ((whole || free_type == kMemRelease) && range->address != info.allocation_base) {
    return status::kFreeNotAtBase;
  }
  // The range must not reach into the reservation that follows.
  if (range->address + range->size > info.allocation_base + info.allocation_size) {
    return status::kUnableToFreeMemory;
  }
  // Reservations are released as a whole.
  if (free_type == kMemRelease && range->size != info.allocation_size) {
    return status::kUnableToFreeMemory;
  }
  // Waits for a commit of these pages that is still under way. Otherwise it could be clearing
  // pages that were just taken from it.
  const RangeLock range_lock(*range);
  const bool freed = free_type == kMemRelease ? heap->Release(range->address)
                                              : heap->Decommit(range->address, range->size);
  if (!freed) return status::kUnableToFreeMemory;
  *base_address = range->address;
  *region_size = range->size;
  return status::kSuccess;
}
QEL_EXPORT(NtFreeVirtualMemory)

X_STATUS NtProtectVirtualMemory_entry(MappedPtr<be_u32> base_address, MappedPtr<be_u32> region_size,
                                      u32 protect, MappedPtr<be_u32> old_protect,
                                      u32 debug_memory) {
  const std::optional<u32> access = ToHeapProtection(protect);
  if (!access) return status::kInvalidPageProtection;
  BaseHeap* const heap = FindVirtualHeap(*base_address);
  if (!heap) return status::kInvalidParameter;
  const std::optional<Range> range =
      RoundToUnits(*heap, *base_address, *region_size, heap->page_size());
  if (!range || range->size == 0) return status::kInvalidParameter;
  // Without the lock, the change could fall between the steps of CommitCleared, which would then
  // fail to clear the pages or overwrite the new protection.
  const RangeLock range_lock(*range);
  u32 old_access;
  if (!heap->Protect(range->address, range->size, *access, &old_access)) {
    return status::kNotCommitted;
  }
  *base_address = range->address;
  *region_size = range->size;
  StoreResult(old_protect, FromHeapProtection(old_access));
  return status::kSuccess;
}
QEL_EXPORT(NtProtectVirtualMemory)

struct X_MEMORY_BASIC_INFORMATION {
  be_u32 base_address;
  be_u32 allocation_base;
  be_u32 allocation_protect;
  be_u32 region_size;
  be_u32 state;
  be_u32 protect;
  be_u32 type;
};

// Accepts addresses of any heap, not only of virtual ones. The record first describes a free
// region and is then completed if the region is reserved or committed.
X_STATUS NtQueryVirtualMemory_entry(u32 address, MappedPtr<X_MEMORY_BASIC_INFORMATION> out,
                                    u32 debug_memory) {
  const BaseHeap* const heap = GuestMemory().LookupHeap(address);
  if (!heap) return status::kInvalidParameter;
  const u32 page = address & ~(heap->page_size() - 1);
  memory::HeapAllocationInfo info;
  heap->QueryRegionInfo(page, &info);
  *out = {.base_address = page,
          .region_size = info.region_size,
          .state = kMemFree,
          .protect = kPageNoAccess};
  if (info.state == 0) return status::kSuccess;
  const bool committed = info.state & kMemoryAllocationCommit;
  out->allocation_base = info.allocation_base;
  out->allocation_protect = FromHeapProtection(info.allocation_protect);
  out->state = committed ? kMemCommit : kMemReserve;
  // Pages that are only reserved have no current protection and report 0, whereas free ones report
  // kPageNoAccess.
  out->protect = committed ? FromHeapProtection(info.protect) : 0;
  out->type = kMemPrivate;
  return status::kSuccess;
}
QEL_EXPORT(NtQueryVirtualMemory)

// Memory for devices. The two limits restrict its physical address.
u32 MmAllocatePhysicalMemoryEx_entry(u32 flags, u32 size, u32 protect, u32 lowest_address,
                                     u32 highest_address, u32 alignment) {
  const std::optional<u32> access = ToHeapProtection(protect);
  if (!access || size == 0 || lowest_address > highest_address) return 0;
  // ToHeapProtection ignores the page size bits, so they are evaluated here. If both are set, the
  // 16 MB pages win.
  u32 page_size = kPageSize;
  if (protect & kMemLargePages) page_size = 0x10000;
  if (protect & kMem16MbPages) page_size = 0x1000000;
  memory::Memory& memory = GuestMemory();
  BaseHeap* const heap = memory.LookupHeapByType(true, page_size);
  // Through the heap's window on physical memory.
  const u32 window_start = memory.GetPhysicalAddress(heap->heap_base());
  const u32 last = heap->heap_size() - 1;
  // Turns a physical limit into an address within the heap, clamped to its first and last byte.
  // For a heap of 0x20000000 bytes at 0xA0000000 whose window starts at 0, the limit 0xFFFFFFFF
  // becomes 0xBFFFFFFF. The comparison comes first because the subtraction would wrap for lower
  // limits.
  const auto to_window = [&](u32 physical) {
    return heap->heap_base() +
           (physical < window_start ? 0 : std::min(physical - window_start, last));
  };
  u32 address;
  if (!heap->AllocRange(to_window(lowest_address), to_window(highest_address), size, alignment,
                        kMemoryAllocationReserve | kMemoryAllocationCommit, *access, true,
                        &address)) {
    return 0;
  }
  // From here on, the size is the one the heap recorded, so that clearing and protecting cover the
  // allocation and not just the bytes requested.
  heap->QuerySize(address, &size);
  // Allocated with its final protection, because the fault handler lets the guest write to any page
  // that was allocated writable.
  if (*access != kReadWrite) heap->Protect(address, size, kReadWrite);
  memory.Zero(address, size);
  if (*access != kReadWrite) heap->Protect(address, size, *access);
  return address;
}
QEL_EXPORT(MmAllocatePhysicalMemoryEx)

u32 MmAllocatePhysicalMemory_entry(u32 flags, u32 size, u32 protect) {
  // The limits admit every physical address.
  return MmAllocatePhysicalMemoryEx_entry(flags, size, protect, 0, 0xFFFFFFFF, 0);
}
QEL_EXPORT(MmAllocatePhysicalMemory)

void MmFreePhysicalMemory_entry(u32 flags, u32 address) {
  BaseHeap* const heap = GuestMemory().LookupHeap(address);
  // Addresses outside the physical heaps are ignored, as there is no result to report an error
  // with.
  if (heap && heap->heap_type() == HeapType::kPhysical) heap->Release(address);
}
QEL_EXPORT(MmFreePhysicalMemory)

// 0 for memory that devices cannot use.
u32 MmGetPhysicalAddress_entry(u32 address) {
  constexpr u32 kNone = 0xFFFFFFFF;
  const u32 physical = GuestMemory().GetPhysicalAddress(address);
  return physical == kNone ? 0 : physical;
}
QEL_EXPORT(MmGetPhysicalAddress)

u32 MmIsAddressValid_entry(u32 address) {
  const BaseHeap* const heap = GuestMemory().LookupHeap(address);
  memory::HeapAllocationInfo info;
  // Valid means committed and readable. The order matters: the record is meaningful only after the
  // query succeeded.
  return heap && heap->QueryRegionInfo(address, &info) && info.state & kMemoryAllocationCommit &&
         info.protect & kMemoryProtectRead;
}
QEL_EXPORT(MmIsAddressValid)

u32 MmQueryAddressProtect_entry(u32 address) {
  const BaseHeap* const heap = GuestMemory().LookupHeap(address);
  u32 access = 0;
  if (heap) heap->QueryProtect(address, &access);
  // Inaccessible pages and unknown addresses both give 0, not the kPageNoAccess that the
  // conversion would return.
  return access ? FromHeapProtection(access) : 0;
}
QEL_EXPORT(MmQueryAddressProtect)

void MmSetAddressProtect_entry(u32 address, u32 size, u32 protect) {
  const std::optional<u32> access = ToHeapProtection(protect);
  BaseHeap* const heap = GuestMemory().LookupHeap(address);
  // An invalid protection or an address without a heap leaves everything as it was.
  if (heap && access) heap->Protect(address, size, *access);
}
QEL_EXPORT(MmSetAddressProtect)

u32 MmQueryAllocationSize_entry(u32 address) {
  const BaseHeap* const heap = GuestMemory().LookupHeap(address);
  u32 size = 0;
  if (heap) heap->QuerySize(address, &size);
  return size;
}
QEL_EXPORT(MmQueryAllocationSize)

// Counted in pages of 4 KB, whatever page sizes the heaps use.
struct X_MM_STATISTICS {
  struct Process {
    be_u32 available_pages;
    be_u32 total_virtual_bytes;
    be_u32 reserved_virtual_bytes;
    be_u32 physical_pages;
    be_u32 pool_pages;
    be_u32 stack_pages;
    be_u32 image_pages;
    be_u32 heap_pages;
    be_u32 virtual_pages;
    be_u32 page_table_pages;
    be_u32 cache_pages;
  };

  be_u32 size;
  be_u32 total_physical_pages;
  be_u32 kernel_pages;
  Process title;
  // MmQueryStatistics fills in nothing here and attributes all usage to the title.
  Process system;
  be_u32 highest_physical_page;
};
// Three fields, two blocks of eleven and a last field, at 4 bytes each: 12 + 88 + 4 = 104. The
// guest must store this size in the record before it asks.
static_assert(sizeof(X_MM_STATISTICS) == 104);

X_STATUS MmQueryStatistics_entry(MappedPtr<X_MM_STATISTICS> out) {
  if (!out) return status::kInvalidParameter;
  if (out->size != sizeof(X_MM_STATISTICS)) return status::kBufferTooSmall;

  struct Usage {
    u32 unreserved_pages = 0;
    u32 reserved_pages = 0;
    u32 used_pages = 0;
    u32 reserved_bytes = 0;
  };
  memory::Memory& memory = GuestMemory();
  const auto sum = [&memory](std::initializer_list<const BaseHeap*> heaps) {
    Usage usage;
    memory.GetHeapsPageStatsSummary(heaps.begin(), heaps.size(), usage.unreserved_pages,
                                    usage.reserved_pages, usage.used_pages, usage.reserved_bytes);
    return usage;
  };
  const BaseHeap* const small_pages = memory.LookupHeapByType(false, kPageSize);
  const BaseHeap* const large_pages = memory.LookupHeapByType(false, kReservationUnit);
  const Usage virtual_usage = sum({small_pages, large_pages});
  // The heaps at these two addresses are the ones counted as image pages.
  const Usage image_usage = sum({memory.LookupHeap(0x80000000), memory.LookupHeap(0x90000000)});
  const Usage physical_usage = sum({memory.GetPhysicalHeap()});

  // The sum of used pages below may exceed this total, since virtual pages are counted along with
  // physical ones. It is therefore capped before the subtraction, which would otherwise wrap to a
  // huge number of available pages.
  const u32 total = memory.GetPhysicalHeap()->total_page_count();
  // The console's virtual memory takes physical pages too.
  const u32 used = virtual_usage.used_pages + image_usage.used_pages + physical_usage.used_pages;
  *out = {
      .size = sizeof(X_MM_STATISTICS),
      .total_physical_pages = total,
      .title =
          {
              .available_pages = total - std::min(used, total),
              .total_virtual_bytes = small_pages->heap_size() + large_pages->heap_size(),
              .reserved_virtual_bytes = virtual_usage.reserved_bytes,
              .physical_pages = physical_usage.used_pages,
              .image_pages = image_usage.used_pages,
              .virtual_pages = virtual_usage.used_pages,
          },
      .highest_physical_page = total - 1,
  };
  return status::kSuccess;
}
QEL_EXPORT(MmQueryStatistics)

u32 ExAllocatePoolTypeWithTag_entry(u32 size, u32 tag, u32 type) {
  // The tag and type have no influence. All variants draw from the same pool, so ExFreePool needs
  // nothing but the address.
  return GetPool().Allocate(size);
}
QEL_EXPORT(ExAllocatePoolTypeWithTag)

u32 ExAllocatePoolWithTag_entry(u32 size, u32 tag) { return GetPool().Allocate(size); }
QEL_EXPORT(ExAllocatePoolWithTag)

u32 ExAllocatePool_entry(u32 size) { return GetPool().Allocate(size); }
QEL_EXPORT(ExAllocatePool)

void ExFreePool_entry(u32 address) { GetPool().Free(address); }
QEL_EXPORT(ExFreePool)

// The address of a stack is its upper end.
u32 MmCreateKernelStack_entry(u32 size, u32 debug_memory) {
  BaseHeap* const heap = GuestMemory().LookupHeapByType(false, kReservationUnit);
  u32 address;
  if (!heap->Alloc(size, 0, kMemoryAllocationReserve | kMemoryAllocationCommit, kReadWrite, false,
                   &address)) {
    return 0;
  }
  // The heap may have rounded the size up, and the upper end must be that of the whole allocation.
  // If 0x4000 became 0x10000 at 0x50000, the result is 0x60000.
  heap->QuerySize(address, &size);
  return address + size;
}
QEL_EXPORT(MmCreateKernelStack)

void MmDeleteKernelStack_entry(u32 stack_base, u32 stack_limit) {
  // The upper end is the first byte after the stack and may belong to another allocation, so the
  // lookup uses the byte before it.
  BaseHeap* const heap = GuestMemory().LookupHeap(stack_base - 1);
  u32 address = stack_base - 1;
  u32 size;
  // The query replaces the address inside the stack by the start of its allocation, which is what
  // gets released. The limit passed by the guest is not needed.
  if (heap && heap->QueryBaseAndSize(&address, &size)) heap->Release(address);
}
QEL_EXPORT(MmDeleteKernelStack)

}  // namespace qel::kernel::xboxkrnl
