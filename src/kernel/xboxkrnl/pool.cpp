/*
 * Serves requests of up to half a page from pages that are split into equal blocks, and passes
 * larger ones to the system heap. Allocate and Free keep two maps in step: pages_ has every split
 * page, pages_with_room_ those with a free block. GetPool reaches the pool through the kernel
 * module that owns it.
 */
#include "kernel/xboxkrnl/pool.h"

#include <qel/system/kernel_state.h>
#include <qel/system/xmemory.h>
#include <qel/thread/mutex.h>

#include <algorithm>
#include <bit>

#include "kernel/xboxkrnl/module.h"

namespace qel::kernel::xboxkrnl {

u32 Pool::Allocate(u32 size) {
  if (size > kPageSize / 2) return memory_->SystemHeapAlloc(size);
  // Sizes 0 to 16 give 16, and 20 gives 32.
  const u32 block_size = std::bit_ceil(std::max(size, kSmallestBlock));
  const auto lock = thread::global_critical_region::Acquire();
  std::set<u32>& with_room = pages_with_room_[block_size];
  if (with_room.empty()) {
    const u32 address = memory_->SystemHeapAlloc(kPageSize);
    if (!address) return 0;
    pages_[address] = {.block_size = block_size};
    with_room.insert(address);
  }
  const u32 page_address = *with_room.begin();
  Page& page = pages_.at(page_address);
  // A page in the set has a free block, so the search ends.
  u32 index = 0;
  while (page.used[index]) ++index;
  page.used[index] = true;
  if (page.used.count() == kPageSize / block_size) with_room.erase(page_address);
  const u32 address = page_address + index * block_size;
  // The system heap is never watched, so it may be written under the lock.
  memory_->Zero(address, block_size);
  return address;
}

void Pool::Free(u32 address) {
  const auto lock = thread::global_critical_region::Acquire();
  const auto found = pages_.find(address & ~(kPageSize - 1));
  if (found == pages_.end()) return memory_->SystemHeapFree(address);
  auto& [page_address, page] = *found;
  page.used[(address - page_address) / page.block_size] = false;
  std::set<u32>& with_room = pages_with_room_[page.block_size];
  if (page.used.any()) {
    with_room.insert(page_address);
    return;
  }
  with_room.erase(page_address);
  memory_->SystemHeapFree(page_address);
  // Comes last because page_address and page refer into this entry.
  pages_.erase(found);
}

Pool& GetPool() {
  return static_cast<XboxkrnlModule&>(*system::kernel_state()->GetKernelModule("xboxkrnl.exe"))
      .pool();
}

}  // namespace qel::kernel::xboxkrnl
