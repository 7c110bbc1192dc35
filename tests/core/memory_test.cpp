/*
 * Tests the containers that hand out memory or numbers, and the bit counting helpers. The arena
 * and the ring buffer are checked through the addresses and offsets they return, the bitmap
 * through the order of its numbers and with several threads at once. Requests that the arena
 * refuses abort the program, so these run in RunToDeath.
 */
#include <qel/bits.h>
#include <qel/memory/arena.h>
#include <qel/memory/bitmap.h>
#include <qel/memory/ring_buffer.h>

#include <array>
#include <catch2/catch_test_macros.hpp>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "death.h"

namespace {

using qel::bit::BitMap;
using qel::memory::Arena;
using qel::memory::RingBuffer;

TEST_CASE("an arena moves on to further chunks and reuses them") {
  Arena arena(8192);
  auto* first = static_cast<char*>(arena.Alloc(5000, 1));
  // After the first 5000 bytes only 3192 of 8192 are left, so this block needs another chunk.
  auto* second = static_cast<char*>(arena.Alloc(5000, 1));
  std::memset(first, 'a', 5000);
  std::memset(second, 'b', 5000);
  // Takes back the last 4998 bytes, which leaves two of the second block and 5002 in all.
  arena.Rewind(4998);
  std::string content(5002, ' ');
  arena.CloneContents(content.data(), content.size());
  CHECK(content == std::string(5000, 'a') + "bb");

  arena.Reset();
  CHECK(arena.Alloc(1, 1) == first);
  // One byte is in use, and offset 1 is rounded up to 4 for the alignment.
  CHECK(arena.Alloc(3, 4) == first + 4);
  CHECK(arena.Alloc(5000, 1) == second);
}

TEST_CASE("an arena ends the program rather than hand out what it does not have") {
  // An alignment has to be a power of two, which 3 is not; 32 is refused as well, and so is a
  // block as large as the whole chunk.
  for (auto [size, align] : {std::pair{10, 3}, {10, 32}, {8192, 1}}) {
    const auto death = qel::test::RunToDeath([&] { std::ignore = Arena(8192).Alloc(size, align); });
    CHECK(death.signal == SIGABRT);
    CHECK(death.errors.starts_with("Assertion failed: "));
  }
}

TEST_CASE("a bitmap hands out the lowest free number") {
  BitMap map(128);
  CHECK(map.Acquire() == 0);
  CHECK(map.Acquire() == 1);
  map.Release(0);
  CHECK(map.Acquire() == 0);
  for (std::size_t i = 2; i < 128; ++i) CHECK(map.Acquire() == i);
  CHECK(map.Acquire() == BitMap::kNone);
  // The numbers in use stay taken when the map grows, so the first new one is 128.
  map.Resize(192);
  CHECK(map.Acquire() == 128);
  CHECK(BitMap(63).Acquire() == BitMap::kNone);
}

TEST_CASE("threads never get the same number of a bitmap") {
  // Four threads hold at most one number each, so 256 cannot run out, and kNone never becomes an
  // index below.
  BitMap map(256);
  std::vector<std::thread> threads;
  std::array<int, 256> owners{};
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < 20'000; ++round) {
        const std::size_t number = map.Acquire();
        // The counters are plain integers on purpose: only the ownership of the number protects
        // them. If two threads held the same one, increments could get lost and the total fall
        // below 4 * 20000.
        ++owners[number];
        map.Release(number);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  int total = 0;
  for (int count : owners) total += count;
  CHECK(total == 80'000);
}

TEST_CASE("a ring buffer reads in two pieces over its end") {
  std::array<u8, 16> buffer{};
  RingBuffer ring(buffer.data(), buffer.size());
  ring.set_read_offset(12);
  // Four bytes are left before the end at 16, and the other four come from the start. The offset
  // after that is 12 + 8 - 16 = 4.
  const auto range = ring.BeginRead(8);
  CHECK(range.first == buffer.data() + 12);
  CHECK(range.second == buffer.data());
  CHECK(range.first_length == 4);
  CHECK(range.second_length == 4);
  ring.EndRead(range);
  CHECK(ring.read_offset() == 4);

  ring.set_read_offset(12);
  // This read stops exactly at the end, so there is no second piece, and the offset becomes 0 and
  // not 16.
  const auto to_end = ring.BeginRead(4);
  CHECK(to_end.second_length == 0);
  ring.EndRead(to_end);
  CHECK(ring.read_offset() == 0);
  CHECK(ring.BeginRead(0).first == nullptr);
}

TEST_CASE("a ring buffer gives back what was written") {
  // Steps of 5 in a buffer of 7 bytes start at each of the seven offsets in turn, so many rounds
  // are split over the end.
  std::array<u8, 7> buffer{};
  RingBuffer ring(buffer.data(), buffer.size());
  u8 next_in = 0;
  u8 next_out = 0;
  for (int round = 0; round < 20; ++round) {
    std::array<u8, 5> bytes;
    for (u8& byte : bytes) byte = next_in++;
    CHECK(ring.Write(bytes.data(), bytes.size()) == 5);
    CHECK(ring.read_count() == 5);
    CHECK(ring.Read(bytes.data(), bytes.size()) == 5);
    for (u8 byte : bytes) CHECK(byte == next_out++);
  }
}

TEST_CASE("zero bits are counted to the width of the type") {
  CHECK(qel::lzcnt(u8{0}) == 8);
  // The answer is 15 and not 31, although C++ would widen the value to 32 bits in arithmetic.
  CHECK(qel::lzcnt(u16{1}) == 15);
  CHECK(qel::tzcnt(u32{0}) == 32);
  u32 index = 99;
  // Without a set bit the index is left as it was.
  CHECK_FALSE(qel::bit_scan_forward(u64{0}, &index));
  CHECK(index == 99);
  CHECK(qel::bit_scan_forward(u32{0x80}, &index));
  CHECK(index == 7);
}

}  // namespace
