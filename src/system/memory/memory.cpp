/*
 * Builds the guest's 32-bit address space inside one host mapping and manages what is allocated in
 * it. Initialize creates a section, maps its views at a common base, sets up the heaps, makes the
 * console's own allocations and then installs the MMIO handler. After that, guest addresses are
 * resolved to a heap through LookupHeap or to a host pointer through TranslateVirtual. Several
 * address ranges show the same memory, so the physical windows share the parent heap physical_,
 * and an image reservation also checks the image's second address.
 */
#include <fmt/format.h>
#include <qel/bits.h>
#include <qel/chrono/clock.h>
#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/system/mmio_handler.h>
#include <qel/system/xmemory.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>
#include <string>
#include <utility>

// Needs a restart because AllocateConsoleMemory reads the value once, when it allocates the first
// 0x10000 bytes.
QEL_DEFINE_FLAG(bool, protect_zero, true, "Memory", "Protect the zero page from reads and writes")
    .lifecycle(qel::cvar::Lifecycle::RequiresRestart);

namespace qel::memory {
namespace {

// Just past the highest 32-bit address, so physical memory collides with no guest address. The
// value serves both as an offset from the host base and as an offset in the section.
constexpr u64 kPhysicalOffset = 0x100000000;

constexpr u32 kReserveCommit = kMemoryAllocationReserve | kMemoryAllocationCommit;
constexpr u32 kReadWrite = kMemoryProtectRead | kMemoryProtectWrite;

// The host's views of the address space. In the section, physical memory follows virtual memory.
struct View {
  // Relative to the base given to MapViews. Below 4 GB it equals the guest address, so translation
  // is an addition.
  u64 offset;
  u32 length;
  u64 section_offset;
};
constexpr View kViews[] = {
    {0x00000000, 0x40000000, 0x00000000},
    {0x40000000, 0x3F000000, 0x40000000},
    // Device registers; addresses without a device show the start of physical memory.
    {0x7F000000, 0x01000000, kPhysicalOffset},
    // Images, mapped twice.
    {0x80000000, 0x10000000, 0x80000000},
    {0x90000000, 0x10000000, 0x80000000},
    // The windows on physical memory.
    {0xA0000000, kPhysicalMemorySize, kPhysicalOffset},
    {0xC0000000, kPhysicalMemorySize, kPhysicalOffset},
    {0xE0000000, kPhysicalMemorySize, kPhysicalOffset + 0x1000},
    {kPhysicalOffset, kPhysicalMemorySize, kPhysicalOffset},
};
// The last window looks one page past physical memory.
constexpr u64 kSectionSize = kPhysicalOffset + kPhysicalMemorySize + 0x1000;

// The two addresses of the same image memory differ in this bit.
constexpr u32 kOtherImageAddress = 0x10000000;
// What the console's own system holds of that memory.
constexpr u32 kSystemImage = 0x80000000;
constexpr u32 kSystemImageSize = 0x40000;

// The object CrashDump prints. There is one slot, so the Memory constructed last takes it.
std::atomic<Memory*> active_memory = nullptr;

// The line goes in as an argument, not as the format string, so braces in it are printed as they
// are.
void LogMapLine(std::string_view line) { QEL_LOG_ERROR(log::sys, "{}", line); }

}  // namespace

Memory::Memory(u32 system_page_size) : system_page_size_(system_page_size) { active_memory = this; }

// Teardown runs against the order of Initialize. The handler goes first because it holds this
// object and the base addresses; the views go before the section they were mapped from. It also
// cleans up after an Initialize that failed halfway.
Memory::~Memory() {
  active_memory = nullptr;
  mmio_handler_.reset();
  UnmapViews();
  if (section_ != kInvalidFileMapping) CloseFileMappingHandle(section_);
}

bool Memory::Initialize() {
  section_ = CreateFileMappingHandle(
      fmt::format("pellandra_memory_{}", chrono::Clock::QueryHostTickCount()), kSectionSize, false);
  if (section_ == kInvalidFileMapping) {
    QEL_LOG_ERROR(log::sys, "Unable to reserve the 4gb guest address space.");
    return false;
  }
  // A round base is cheap to add and easy to read in a debugger.
  for (u32 bit = 32; bit < 64 && !virtual_membase_; ++bit) {
    u8* const base = reinterpret_cast<u8*>(u64{1} << bit);
    if (MapViews(base)) virtual_membase_ = base;
  }
  if (!virtual_membase_) {
    QEL_LOG_ERROR(log::sys, "Unable to find a continuous block in the 64bit address space.");
    return false;
  }
  physical_membase_ = virtual_membase_ + kPhysicalOffset;
  QEL_LOG_INFO(log::sys,
               "Guest memory arena mapped: virtual base 0x{:016X}, physical base 0x{:016X}",
               u64(virtual_membase_), u64(physical_membase_));

  InitializeHeaps();
  if (!AllocateConsoleMemory()) return false;
  // The end of the physical range is inclusive, hence the -1. The handler keeps `this` as its
  // callback context, so the object must stay at its address while the handler is installed.
  mmio_handler_ = runtime::MMIOHandler::Install(
      virtual_membase_, physical_membase_, physical_membase_ + kPhysicalMemorySize - 1,
      HostToGuestVirtualThunk, this, AccessViolationCallbackThunk, this);
  if (!mmio_handler_) {
    QEL_LOG_ERROR(log::sys, "Unable to install MMIO handlers");
    return false;
  }
  QEL_LOG_DEBUG(log::sys, "Installed MMIO handler for physical address translation");
  return true;
}

// All or nothing: if one view fails, those already mapped are removed, so the next base starts
// with an empty views_.
bool Memory::MapViews(u8* base) {
  for (const View& view : kViews) {
    void* const memory = MapFileView(section_, base + view.offset, view.length,
                                     PageAccess::kReadWrite, view.section_offset);
    if (!memory) {
      UnmapViews();
      return false;
    }
    views_.push_back(memory);
  }
  return true;
}

void Memory::UnmapViews() {
  for (void* view : views_) UnmapFileView(view);
  views_.clear();
}

// Base and size must agree with the limits in LookupHeap and with kViews. For example, 0xE0000000
// + 0x1FD00000 gives 0xFFD00000, where LookupHeap stops. The last number is the page size, and the
// three windows get physical_ as their parent.
void Memory::InitializeHeaps() {
  v00000000_.Initialize(this, virtual_membase_, HeapType::kVirtual, 0x00000000, 0x40000000, 0x1000);
  v40000000_.Initialize(this, virtual_membase_, HeapType::kVirtual, 0x40000000, 0x3F000000,
                        0x10000);
  v80000000_.Initialize(this, virtual_membase_, HeapType::kImage, 0x80000000, 0x10000000, 0x10000);
  v90000000_.Initialize(this, virtual_membase_, HeapType::kImage, 0x90000000, 0x10000000, 0x1000);
  physical_.Initialize(this, physical_membase_, HeapType::kPhysical, 0x00000000,
                       kPhysicalMemorySize, 0x1000);
  vA0000000_.Initialize(this, virtual_membase_, HeapType::kPhysical, 0xA0000000,
                        kPhysicalMemorySize, 0x10000, &physical_);
  vC0000000_.Initialize(this, virtual_membase_, HeapType::kPhysical, 0xC0000000,
                        kPhysicalMemorySize, 0x1000000, &physical_);
  vE0000000_.Initialize(this, virtual_membase_, HeapType::kPhysical, 0xE0000000, 0x1FD00000, 0x1000,
                        &physical_);
}

// Allocates what the console's own system holds before a game starts.
bool Memory::AllocateConsoleMemory() {
  // A protection of 0 allows neither reads nor writes, so a guest access through a null pointer
  // faults instead of passing unnoticed.
  const u32 zero_page_protect = FLAGS_protect_zero_storage_() ? 0 : kReadWrite;
  u32 address;
  const bool allocated =
      v00000000_.AllocFixed(0x00000000, 0x10000, 0x10000, kReserveCommit, zero_page_protect) &&
      physical_.AllocFixed(0x1FFF0000, 0x10000, 0x10000, kMemoryAllocationReserve, 0) &&
      vC0000000_.AllocFixed(0xC0000000, 0x1000000, 32, kReserveCommit, kReadWrite) &&
      // Devices access physical memory by address, regardless of its allocation.
      memory::AllocFixed(physical_membase_, kPhysicalMemorySize, AllocationType::kCommit,
                         PageAccess::kReadWrite) &&
      vA0000000_.Alloc(0x340000, 0x10000, kMemoryAllocationReserve, 0, false, &address) &&
      v80000000_.Alloc(kSystemImageSize, 0x1000, kMemoryAllocationCommit, kReadWrite, false,
                       &address);
  if (!allocated) return false;
  // A word of the kernel's image that games look at.
  *TranslateVirtual<u32*>(0x8000001C) = 0x383F6E2A;
  return true;
}

// The address must belong to a heap, since the lookup result is dereferenced. The memory is
// reserved here but not committed.
bool Memory::ReserveForImage(u32 address, u32 size) {
  BaseHeap& heap = *LookupHeap(address);
  // Of two threads that want the same memory at its two addresses, one gets it.
  static std::mutex mutex;
  // Held across both the check and the allocation; otherwise two threads could each find the other
  // address free and both reserve.
  const std::lock_guard lock(mutex);
  // In whole pages, because `scribble_heap` fills an allocation's last page to its end.
  if (heap.heap_type() == HeapType::kImage &&
      !IsFreeForImage(address ^ kOtherImageAddress, round_up(size, heap.page_size()))) {
    return false;
  }
  return heap.AllocFixed(address, size, 0, kMemoryAllocationReserve, kReadWrite);
}

// Tells whether the heap at this address has nothing in [address, address + size). The caller
// passes the image's other address, so 0x90050000 is checked as 0x80050000.
bool Memory::IsFreeForImage(u32 address, u32 size) const {
  const u32 end = address + size;
  // A game at 0x90000000 may cover the system's image, which is empty but for one word.
  if (address - kSystemImage < kSystemImageSize) address = kSystemImage + kSystemImageSize;
  // The range was empty or lay wholly inside the system's image, so nothing is left to check.
  if (address >= end) return true;
  HeapAllocationInfo info;
  const BaseHeap* const heap = LookupHeap(address);
  // The region is measured from the start of the page that holds the address, so the offset into
  // that page is added. For 0x80051000 and 0x2000 bytes with 0x10000 pages, the region must have
  // at least 0x3000 bytes.
  return heap->QueryRegionInfo(address, &info) && info.state == 0 &&
         address % heap->page_size() + (end - address) <= info.region_size;
}

void Memory::Reset() {
  for (VirtualHeap* heap : {&v00000000_, &v40000000_, &v80000000_, &v90000000_, &physical_}) {
    heap->Reset();
  }
}

// Inverse of TranslateVirtual. The window at kOffsetWindowBase is shifted by
// kOffsetWindowHostOffset on the host, so that shift is taken off again; other offsets just keep
// their low 32 bits.
u32 Memory::HostToGuestVirtual(const void* host_address) const {
  const u64 offset = static_cast<const u8*>(host_address) - virtual_membase_;
  const u64 window = u64{kOffsetWindowBase} + kOffsetWindowHostOffset;
  const bool in_window = offset >= window && offset - window < vE0000000_.heap_size();
  return u32(in_window ? offset - kOffsetWindowHostOffset : offset);
}

// Returns 0xFFFFFFFF for an address outside the three physical windows.
u32 Memory::GetPhysicalAddress(u32 address) const {
  const PhysicalHeap* const window = LookupWindow(address);
  return window ? window->GetPhysicalAddress(address) : 0xFFFFFFFF;
}

// Returns null for the device range at 0x7F000000 and for addresses from 0xFFD00000 up. It never
// returns physical_, whose addresses start at 0 like those of v00000000_.
const BaseHeap* Memory::LookupHeap(u32 address) const {
  if (address < 0x40000000) return &v00000000_;
  if (address < 0x7F000000) return &v40000000_;
  if (address < 0x80000000) return nullptr;
  if (address < 0x90000000) return &v80000000_;
  if (address < 0xA0000000) return &v90000000_;
  if (address < 0xC0000000) return &vA0000000_;
  if (address < 0xE0000000) return &vC0000000_;
  if (address < 0xFFD00000) return &vE0000000_;
  return nullptr;
}

BaseHeap* Memory::LookupHeap(u32 address) {
  return const_cast<BaseHeap*>(std::as_const(*this).LookupHeap(address));
}

const PhysicalHeap* Memory::LookupWindow(u32 address) const {
  const BaseHeap* const heap = LookupHeap(address);
  // The cast below holds because LookupHeap yields only the windows with this type. physical_ has
  // the same type value but is a VirtualHeap.
  const bool is_window = heap && heap->heap_type() == HeapType::kPhysical;
  return is_window ? static_cast<const PhysicalHeap*>(heap) : nullptr;
}

PhysicalHeap* Memory::LookupWindow(u32 address) {
  return const_cast<PhysicalHeap*>(std::as_const(*this).LookupWindow(address));
}

// Picks the heap with the smallest sufficient page size, up to the largest on offer: a physical
// request for 0x4000 gets the 0x10000 pages of vA0000000_.
BaseHeap* Memory::LookupHeapByType(bool physical, u32 page_size) {
  if (!physical) return page_size <= 0x1000 ? &v00000000_ : &v40000000_;
  if (page_size <= 0x1000) return &vE0000000_;
  return page_size <= 0x10000 ? &vA0000000_ : &vC0000000_;
}

void Memory::Zero(u32 address, u32 size) { Fill(address, size, 0); }

void Memory::Fill(u32 address, u32 size, u8 value) {
  std::memset(TranslateVirtual(address), value, size);
}

// The ranges must not overlap, not even through two guest addresses that show the same memory.
void Memory::Copy(u32 destination, u32 source, u32 size) {
  std::memcpy(TranslateVirtual(destination), TranslateVirtual(source), size);
}

// Steps four bytes at a time from start and compares words as they lie in memory, without byte
// swapping. Returns 0 when nothing matches or the pattern is empty.
u32 Memory::SearchAligned(u32 start, u32 end, const u32* values, std::size_t value_count) {
  if (value_count == 0) return 0;
  const u32* const last = TranslateVirtual<const u32*>(end);
  for (const u32* word = TranslateVirtual<const u32*>(start); word < last; ++word) {
    if (std::equal(values, values + value_count, word)) return HostToGuestVirtual(word);
  }
  return 0;
}

// Returns zeroed memory, or 0 on failure. Address 0 can't be a real result, because
// AllocateConsoleMemory has already taken the start of v00000000_.
u32 Memory::SystemHeapAlloc(u32 size, u32 alignment, u32 system_heap_flags) {
  BaseHeap* const heap = LookupHeapByType(system_heap_flags & kSystemHeapPhysical, 0x1000);
  u32 address;
  if (!heap->AllocSystemHeap(size, alignment, kReserveCommit, kReadWrite, false, &address)) {
    return 0;
  }
  Zero(address, size);
  return address;
}

// Accepts the 0 of a failed SystemHeapAlloc. For 0 or an address without a heap, out_region_size
// is left untouched.
void Memory::SystemHeapFree(u32 address, u32* out_region_size) {
  if (address == 0) return;
  if (BaseHeap* const heap = LookupHeap(address)) heap->Release(address, out_region_size);
}

// Adds to the four totals, so the caller must set them to their starting values first.
void Memory::GetHeapsPageStatsSummary(const BaseHeap* const* heaps, std::size_t heap_count,
                                      u32& unreserved_pages, u32& reserved_pages, u32& used_pages,
                                      u32& reserved_bytes) const {
  for (std::size_t i = 0; i < heap_count; ++i) {
    const BaseHeap& heap = *heaps[i];
    const u32 unreserved = heap.unreserved_page_count();
    const u32 reserved = heap.total_page_count() - unreserved;
    unreserved_pages += unreserved;
    reserved_pages += reserved;
    // Counted in 4 KB units, unlike reserved_pages: three reserved pages of 0x10000 bytes add 3
    // there, but 48 here.
    used_pages += reserved * (heap.page_size() / 0x1000);
    reserved_bytes += reserved * heap.page_size();
  }
}

// Without a writer, the lines go to the error log.
void Memory::DumpMap(MapLineWriter write_line) const {
  if (!write_line) write_line = LogMapLine;
  const auto write_heading = [write_line](char rule, std::string_view heading) {
    write_line(std::string(66, rule));
    write_line(heading);
    write_line(std::string(66, rule));
  };
  write_heading('=', "Memory Dump");
  write_line(fmt::format("               System Page Size: {0} ({0:08X})", system_page_size_));
  write_line(
      fmt::format("  System Allocation Granularity: {0} ({0:08X})", allocation_granularity()));
  write_line(fmt::format("                Virtual Membase: {}", fmt::ptr(virtual_membase_)));
  write_line(fmt::format("               Physical Membase: {}", fmt::ptr(physical_membase_)));
  write_line("");
  write_heading('-', "Virtual Heaps");
  write_line("");
  for (const BaseHeap* heap : {&v00000000_, &v40000000_, &v80000000_, &v90000000_}) {
    heap->DumpMap(write_line);
  }
  write_line("");
  write_heading('-', "Physical Heaps");
  write_line("");
  physical_.DumpMap(write_line);
  for (const BaseHeap* heap : {&vA0000000_, &vC0000000_, &vE0000000_}) heap->DumpMap(write_line);
  write_line("");
}

void CrashDump() {
  static std::atomic<bool> dumping = false;
  // Keeps a second thread, or a crash during the dump itself, from starting another one.
  if (dumping.exchange(true)) return;
  if (const Memory* const memory = active_memory) memory->DumpMap();
  dumping = false;
}

// Restore must read the heaps in the order written here. Both stop at the first heap that fails.
bool Memory::Save(stream::ByteStream* stream) {
  QEL_LOG_DEBUG(log::sys, "Serializing memory...");
  return v00000000_.Save(stream) && v40000000_.Save(stream) && v80000000_.Save(stream) &&
         v90000000_.Save(stream) && physical_.Save(stream);
}

bool Memory::Restore(stream::ByteStream* stream) {
  QEL_LOG_DEBUG(log::sys, "Restoring memory...");
  return v00000000_.Restore(stream) && v40000000_.Restore(stream) && v80000000_.Restore(stream) &&
         v90000000_.Restore(stream) && physical_.Restore(stream);
}

}  // namespace qel::memory
