/*
 * Times two services of guest memory: allocating and releasing a page, and noticing a write to a
 * watched physical page. The allocation is measured before and after the heap is filled with
 * 20,000 others, so the order of those steps must stay. The watched write is set against two plain
 * changes of the page's protection.
 */
#include <qel/system/xmemory.h>

#include <stdexcept>
#include <utility>

#include "bench.h"

namespace qel::bench {

void guest_memory() {
  memory::Memory memory;
  if (!memory.Initialize()) throw std::runtime_error("guest memory cannot be set up");

  constexpr u32 kReserveCommit = memory::kMemoryAllocationReserve | memory::kMemoryAllocationCommit;
  constexpr u32 kReadWrite = memory::kMemoryProtectRead | memory::kMemoryProtectWrite;
  memory::BaseHeap& heap = *memory.LookupHeap(0);
  const auto allocate = [&] {
    u32 address;
    std::ignore = heap.Alloc(0x1000, 0, kReserveCommit, kReadWrite, false, &address);
    return address;
  };
  // Each run releases its own page, so the heap is equally full in every run.
  const double first_page = Measure([&] { heap.Release(allocate()); });
  // A game holds thousands of allocations, which every search must pass.
  for (int i = 0; i < 20000; ++i) allocate();
  const double later_page = Measure([&] { heap.Release(allocate()); });
  Print("a guest page allocated and released", first_page);
  Print("the same behind 20,000 others", later_page, "behind none", first_page);

  const u32 address = memory.SystemHeapAlloc(0x1000, 0, memory::kSystemHeapPhysical);
  const u32 physical_address = memory.GetPhysicalAddress(address);
  volatile u8* const byte = memory.TranslateVirtual(address);
  // The callback only hands back the range it is given, so that its own work adds next to nothing
  // to the time.
  memory.RegisterPhysicalMemoryInvalidationCallback(
      [](void*, u32 start, u32 length, bool) { return std::pair(start, length); }, nullptr);
  const auto watch = [&] {
    memory.EnablePhysicalMemoryAccessCallbacks(physical_address, 0x1000, true, false);
  };
  const double watch_and_write = Measure([&] {
    // The watch is requested anew in each run, so that no write depends on the watch of an earlier
    // one.
    watch();
    *byte = 1;
  });
  const double protect = Measure([&] {
    // Protection applies to whole pages, so one byte is enough to name the page. The second call
    // leaves it writable for the next run.
    memory::Protect(const_cast<u8*>(byte), 1, memory::PageAccess::kReadOnly);
    memory::Protect(const_cast<u8*>(byte), 1, memory::PageAccess::kReadWrite);
  });
  Print("a page watched and written", watch_and_write, "protecting it and back", protect);
}

}  // namespace qel::bench
