/*
 * Checks the heap behind the guest's RtlAllocateHeap and its relatives: sizes, resizing, growth by
 * segments, foreign addresses and use by several threads. The fixture calls the routines as guest
 * code does, while GetHeap() shows the same heap's capacity and allocated bytes from the host's
 * side. Each test calls InitHeap before its first call of these routines.
 */
#include <qel/kernel/crt_heap.h>

#include <algorithm>
#include <atomic>
#include <random>
#include <span>
#include <vector>

#include "captured_log.h"
#include "kernel/crt/crt_fixture.h"

namespace {

using namespace qel;
using kernel::crt::GetHeap;

constexpr u32 kNoBlock = 0xFFFFFFFF;
constexpr u32 kZeroMemory = 8;
constexpr u32 kMegabyte = 1 << 20;

struct Fixture : test::CrtFixture {
  u32 Allocate(u32 size, u32 flags = 0) { return u32(Crt("RtlAllocateHeap", 77, flags, size)); }
  u32 Reallocate(u32 address, u32 size, u32 flags = 0) {
    return u32(Crt("RtlReAllocateHeap", 77, flags, address, size));
  }
  u64 Free(u32 address) { return Crt("RtlFreeHeap", 77, 0, address); }
  u32 Size(u32 address) { return u32(Crt("RtlSizeHeap", 77, 0, address)); }

  std::span<u8> Bytes(u32 address, u32 size) {
    return {memory.TranslateVirtual<u8*>(address), size};
  }
  bool IsFilled(u32 address, u32 size, u8 value) {
    // Holds for a size of 0 too, which the first test relies on.
    return std::ranges::all_of(Bytes(address, size), [&](u8 byte) { return byte == value; });
  }
};

TEST_CASE_METHOD(Fixture, "blocks of the guest heap have the size that was asked for") {
  OnThread([&] {
    kernel::crt::QelHeap not_started;
    CHECK(not_started.Alloc(1, false) == 0);
    REQUIRE(kernel::crt::InitHeap(1, &memory));
    // The first segment is 4 MB even though InitHeap was given 1, and 576 bytes of it do not count
    // as capacity.
    CHECK(GetHeap().GetDiagnostics().capacity == 4 * kMegabyte - 576);
    for (const u32 size : {0u, 1u, 31u, 100u, 5000u}) {
      CAPTURE(size);
      const u32 block = Allocate(size);
      REQUIRE(block != 0);
      CHECK(block % 32 == 0);
      CHECK(block < 0x40000000);
      CHECK(Size(block) == std::max(size, 1u));
      // Leaves a pattern behind, so that the zeroed block, which must come from the same address,
      // proves that it was cleared.
      std::ranges::fill(Bytes(block, size), 0xAA);
      CHECK(Free(block) == 1);
      CHECK(Size(block) == kNoBlock);
      const u32 zeroed = Allocate(size, kZeroMemory);
      CHECK(zeroed == block);
      CHECK(IsFilled(zeroed, size, 0));
    }
  });
}

TEST_CASE_METHOD(Fixture, "a resized block keeps its content") {
  OnThread([&] {
    REQUIRE(kernel::crt::InitHeap(1, &memory));
    // Resizing the address 0 allocates a new block.
    u32 block = Reallocate(0, 40);
    std::ranges::fill(Bytes(block, 40), 0xAA);
    // The last one fits into a new segment only.
    for (const u32 size : {90u, 100'000u, 50 * kMegabyte}) {
      CAPTURE(size);
      block = Reallocate(block, size, kZeroMemory);
      REQUIRE(Size(block) == size);
      CHECK(IsFilled(block, 40, 0xAA));
      // What is added must be zero even though the first block was made without the flag.
      CHECK(IsFilled(block + 40, size - 40, 0));
    }
    // A size of 0 does not free the block but shrinks it to one byte, so it still has to be freed.
    block = Reallocate(block, 0);
    CHECK(Size(block) == 1);
    CHECK(IsFilled(block, 1, 0xAA));
    Free(block);
    CHECK(GetHeap().GetDiagnostics().allocated == 0);
  });
}

TEST_CASE_METHOD(Fixture, "a block that must stay in place grows there or not at all") {
  constexpr u32 kInPlace = 0x10;
  OnThread([&] {
    REQUIRE(kernel::crt::InitHeap(1, &memory));
    const u32 block = Allocate(40);
    std::ranges::fill(Bytes(block, 40), 0xAA);
    const u32 neighbour = Allocate(40);
    // The neighbour is in the way, and the refusal must leave size and content as they were.
    CHECK(Reallocate(block, 10'000, kInPlace) == 0);
    CHECK((Size(block) == 40 && IsFilled(block, 40, 0xAA)));
    // The last block has the rest of the segment behind it and can grow there, but 50 MB is more
    // than the 4 MB segment holds.
    CHECK(Reallocate(neighbour, 10'000, kInPlace) == neighbour);
    CHECK(Reallocate(neighbour, 50 * kMegabyte, kInPlace) == 0);
    CHECK(Reallocate(block, 20, kInPlace) == block);
    CHECK(Reallocate(block + 4, 20, kInPlace) == 0);
  });
}

TEST_CASE_METHOD(Fixture, "addresses that are no block of the heap do no harm") {
  OnThread([&] {
    REQUIRE(kernel::crt::InitHeap(1, &memory));
    const u32 block = Allocate(100);
    const u32 freed = Allocate(100);
    const u32 neighbour = Allocate(100);
    Free(freed);
    // Moves into the room before it.
    const u32 room = Allocate(100'000);
    const u32 moved = Allocate(1000);
    // Keeps moved from growing where it is, so that it has to go into the freed room.
    Allocate(1000);
    Free(room);
    REQUIRE(Reallocate(moved, 3000) == room);
    const u32 outside = memory.SystemHeapAlloc(64);
    const u64 allocated = GetHeap().GetDiagnostics().allocated;
    CHECK(Free(0) == 1);
    // Outside the heap, in front of a block, inside one, freed already, left behind by a move, and
    // the highest address. Freeing any of them reports success, logs one message and changes no
    // count.
    for (const u32 address : {outside, block - 4096, block + 4, freed, moved, 0xFFFFFFFFu}) {
      CAPTURE(address);
      const test::CapturedLog log;
      CHECK(Free(address) == 1);
      CHECK(log.Messages().size() == 1);
      CHECK(Size(address) == kNoBlock);
    }
    CHECK(GetHeap().GetDiagnostics().allocated == allocated);
    // Resizing a foreign address gives a fresh block and leaves the foreign one alone.
    CHECK(Size(Reallocate(outside, 50)) == 50);
    CHECK(Size(neighbour) == 100);
  });
}

TEST_CASE_METHOD(Fixture, "the heap grows by segments that hold what they were made for") {
  OnThread([&] {
    REQUIRE(kernel::crt::InitHeap(256, &memory));
    CHECK(Allocate(100 * kMegabyte) != 0);
    const u32 large = Allocate(200 * kMegabyte);
    REQUIRE(large != 0);
    // The last byte must be usable as well, not just reserved.
    Bytes(large, 200 * kMegabyte).back() = 1;
    CHECK(GetHeap().GetDiagnostics().capacity == 512 * kMegabyte - 576);
    // The last three are so close to 4 GB that rounding up or adding a header can wrap: 0xFFFFFFFF
    // + 31 is 30 in 32 bits. They must fail like the 600 MB, and a failed resize keeps the old
    // block.
    for (const u32 size : {600 * kMegabyte, 0u - 47, 0u - 16, 0u - 1}) {
      CAPTURE(size);
      CHECK(Allocate(size, kZeroMemory) == 0);
      CHECK(Reallocate(large, size, kZeroMemory) == 0);
    }
    CHECK(Size(large) == 200 * kMegabyte);
    CHECK(GetHeap().GetDiagnostics().capacity == 512 * kMegabyte - 576);
  });
}

TEST_CASE_METHOD(Fixture, "the heap takes what the guest's memory has left, in smaller segments") {
  OnThread([&] {
    REQUIRE(kernel::crt::InitHeap(256, &memory));
    const test::CapturedLog log;
    u32 count = 0;
    std::vector<std::string> messages;
    // Ends at the first refusal. Two segments of 256 MB and three of 64 MB give 510 + 189 = 699
    // blocks.
    while (Allocate(600'000)) {
      ++count;
      messages = log.Messages();
    }
    // A block takes 1 MB. Each segment has its header, and room for one block less.
    CHECK(count == 2 * 255 + 3 * 63);
    // The messages were last copied after a block that succeeded, so falling back to a smaller
    // segment must not be logged as a failure. Only the final refusal adds to the log.
    CHECK(std::ranges::none_of(
        messages, [](const std::string& message) { return message.contains("fail"); }));
    CHECK(log.Messages().size() > messages.size());
  });
}

TEST_CASE_METHOD(Fixture, "small blocks that were freed make room for a large one") {
  OnThread([&] {
    REQUIRE(kernel::crt::InitHeap(1, &memory));
    std::vector<u32> blocks(3000);
    for (u32& block : blocks) block = Allocate(900);
    // Those in the middle first, which stay at hand for requests of their size.
    std::ranges::rotate(blocks, blocks.begin() + 1950);
    for (const u32 block : blocks) Free(block);
    // The 3000 blocks took at least 2.7 MB of the 4 MB, so this fits only if freed neighbours are
    // joined. The unchanged capacity shows that no segment was added instead.
    CHECK(Allocate(2 * kMegabyte - 32) != 0);
    CHECK(GetHeap().GetDiagnostics().capacity == 4 * kMegabyte - 576);
  });
}

TEST_CASE_METHOD(Fixture, "several threads use the heap at once") {
  REQUIRE(kernel::crt::InitHeap(16, &memory));
  std::atomic<int> damaged = 0;
  const auto churn = [&](u32 seed) {
    std::mt19937 random(seed);
    std::vector<u32> blocks(50);
    for (int step = 0; step < 20'000; ++step) {
      u32& block = blocks[random() % blocks.size()];
      if (block) {
        // Each thread fills its blocks with its own seed, so a byte written by another thread
        // shows up here.
        if (!IsFilled(block, Size(block), u8(seed))) ++damaged;
        Free(block);
      }
      const u32 size = 1 + u32(random() % 200);
      block = Allocate(size);
      std::ranges::fill(Bytes(block, size), u8(seed));
    }
    // Slots that were not used still hold 0, which Free accepts.
    for (const u32 block : blocks) Free(block);
  };
  std::vector<system::object_ref<system::XHostThread>> threads;
  for (u32 seed = 1; seed <= 4; ++seed) {
    // The seed is copied because it changes with the loop; churn is only referred to, so the
    // threads must end before it does.
    threads.push_back(system::make_object<system::XHostThread>(kernel, 0, 0, [&churn, seed] {
      churn(seed);
      return 0;
    }));
    REQUIRE(threads.back()->Create() == 0);
  }
  for (const auto& thread : threads) thread->Wait(0, 0, 0, nullptr);
  CHECK(damaged == 0);
  CHECK(GetHeap().GetDiagnostics().allocated == 0);
}

}  // namespace
