/*
 * Exercises the heap on arenas of known size, so that the outcome of each call can be worked out
 * beforehand. The first cases check exact sizes and addresses, while the last one runs a long
 * repeatable mix of calls and verifies contents and invariants after each step. The sums rest on
 * two figures: 576 bytes of an arena go to the heap itself, and 16 bytes of a fragment to its
 * header.
 */
#include "kernel/crt/o1heap.h"

#include <catch2/catch_test_macros.hpp>
#include <cstring>
#include <random>
#include <vector>

namespace {

using namespace qel;
using namespace qel::kernel::crt;

struct Arena {
  // Dividing and adding one gives at least `size` bytes: 607 becomes 38 units, or 608 bytes. The
  // heap is still told the exact size.
  explicit Arena(std::size_t size) : memory(size / 16 + 1), heap(o1heapInit(memory.data(), size)) {}

  void* Allocate(std::size_t amount) { return o1heapAllocate(heap, amount); }
  u64 allocated() const { return o1heapReadDiagnostics(heap).allocated; }

  struct alignas(16) Unit {
    u8 bytes[16];
  };
  // Must stay before `heap`: members are initialised in this order, and `heap` is built inside
  // this memory.
  std::vector<Unit> memory;
  O1HeapInstance* const heap;
};

TEST_CASE("an arena must have room for one fragment and begin at a multiple of 16") {
  CHECK(Arena(607).heap == nullptr);
  CHECK(o1heapInit(Arena(2000).memory[0].bytes + 8, 1000) == nullptr);
  Arena smallest(608);
  REQUIRE(smallest.heap);
  CHECK(o1heapReadDiagnostics(smallest.heap).capacity == 32);
  CHECK(o1heapLargestAllocation(smallest.heap) == 16);
  CHECK(smallest.Allocate(17) == nullptr);
  CHECK(smallest.Allocate(16) != nullptr);
  CHECK(smallest.Allocate(1) == nullptr);
  // Counts the failed requests for 17 bytes and for 1 byte.
  CHECK(o1heapReadDiagnostics(smallest.heap).oom_count == 2);
  CHECK(o1heapCheckInvariants(smallest.heap));
}

TEST_CASE("used fragments are powers of two") {
  Arena arena(o1heapArenaSize(1000));
  arena.Allocate(1);
  CHECK(arena.allocated() == 32);
  // 17 bytes and the header make 33, which rounds up to 64.
  arena.Allocate(17);
  CHECK(arena.allocated() == 32 + 64);
  CHECK(arena.Allocate(0) == nullptr);
  CHECK(o1heapReadDiagnostics(arena.heap).oom_count == 0);
}

TEST_CASE("a block grows where there is room, forward first, and keeps its content") {
  // Room for exactly eight fragments of 128 bytes, each 112 bytes and a header, so nothing is free
  // after the loop.
  Arena arena(576 + 1024);
  u8* blocks[8];
  for (u8*& block : blocks) block = static_cast<u8*>(arena.Allocate(112));
  const auto resize = [&](u8* block, std::size_t amount) {
    std::memcpy(block, "0123456789abcdef", 16);
    auto* const resized = static_cast<u8*>(o1heapReallocate(arena.heap, block, amount));
    CHECK(std::memcmp(resized ? resized : block, "0123456789abcdef", 16) == 0);
    CHECK(o1heapCheckInvariants(arena.heap));
    return resized;
  };
  // Needs 256 bytes with both neighbours in use. The failure must leave the old block and its
  // content alone.
  CHECK(resize(blocks[1], 200) == nullptr);
  o1heapRelease(arena.heap, blocks[2]);
  CHECK(resize(blocks[1], 200) == blocks[1]);
  CHECK(resize(blocks[1], 100) == blocks[1]);
  CHECK(arena.allocated() == 7 * 128);
  o1heapRelease(arena.heap, blocks[3]);
  o1heapRelease(arena.heap, blocks[5]);
  // 400 bytes need a fragment of 512. Block 5 alone adds too little, so the free space of 2 and 3
  // is joined as well and the content moves down to block 2.
  CHECK(resize(blocks[4], 400) == blocks[2]);
  CHECK(arena.allocated() == 8 * 128);
}

TEST_CASE("the heap stays sound whatever is done with it") {
  Arena arena(1 << 20);
  struct Block {
    u8* data;
    u8 fill;
    std::size_t size;
  };
  std::vector<Block> blocks;
  std::mt19937 random(1);
  const auto is_intact = [](const Block& block, std::size_t size) {
    for (std::size_t i = 0; i < size; ++i) {
      if (block.data[i] != block.fill) return false;
    }
    return true;
  };
  for (int step = 0; step < 100'000; ++step) {
    const std::size_t size = random() % (random() % 16 == 0 ? 100'000 : 500);
    // The index one past the end means a new block; any other picks a block to release or resize.
    const std::size_t index = random() % (blocks.size() + 1);
    if (index == blocks.size()) {
      if (auto* const data = static_cast<u8*>(arena.Allocate(size)))
        blocks.push_back({data, 0, size});
    } else if (random() % 2 == 0) {
      REQUIRE(is_intact(blocks[index], blocks[index].size));
      o1heapRelease(arena.heap, blocks[index].data);
      // The last block fills the gap. If the released block was the last, `index` now equals the
      // size, which the check further down has to catch.
      blocks[index] = blocks.back();
      blocks.pop_back();
    } else if (size > 0) {
      if (void* const data = o1heapReallocate(arena.heap, blocks[index].data, size)) {
        blocks[index].data = static_cast<u8*>(data);
        // Only the bytes that both sizes share are kept by a resize.
        REQUIRE(is_intact(blocks[index], std::min(size, blocks[index].size)));
        blocks[index].size = size;
      }
    }
    REQUIRE(o1heapCheckInvariants(arena.heap));
    // New, resized or moved, the block at `index` gets a fresh fill, so a later overlap with
    // another block shows up as a wrong byte.
    if (index < blocks.size()) {
      Block& block = blocks[index];
      block.fill = static_cast<u8>(step);
      std::memset(block.data, block.fill, block.size);
    }
  }
  for (const Block& block : blocks) o1heapRelease(arena.heap, block.data);
  CHECK(arena.allocated() == 0);
  // Which takes all of the memory in one piece.
  CHECK(arena.Allocate(o1heapLargestAllocation(arena.heap)) != nullptr);
}

}  // namespace
