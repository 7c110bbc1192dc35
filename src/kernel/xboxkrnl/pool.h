#pragma once

#include <qel/types.h>

#include <bitset>
#include <map>
#include <set>

namespace qel::memory {
class Memory;
}

namespace qel::kernel::xboxkrnl {

// The kernel's pool, on top of the system heap, which only has whole pages. Small blocks are
// rounded up to a power of two and share a page with others of their size. The bookkeeping is in
// host memory, where a guest's buffer overrun cannot damage it, under the global critical region.
class Pool {
 public:
  explicit Pool(memory::Memory* memory) : memory_(memory) {}

  // Returns a zeroed block that is aligned to 16 bytes, or 0.
  u32 Allocate(u32 size);
  // Also accepts a block that came directly from the system heap.
  void Free(u32 address);

 private:
  static constexpr u32 kPageSize = 0x1000;
  static constexpr u32 kSmallestBlock = 16;

  struct Page {
    u32 block_size;
    std::bitset<kPageSize / kSmallestBlock> used;
  };

  memory::Memory* const memory_;
  std::map<u32, Page> pages_;                     // by address
  std::map<u32, std::set<u32>> pages_with_room_;  // by block size
};

// The running kernel's pool.
Pool& GetPool();

}  // namespace qel::kernel::xboxkrnl
