/*
 * Puts the input into guest memory with its words swapped to big-endian, calls the recompiled
 * function through Call, and compares the swapped-back result with that of the host build, bit for
 * bit. The last test has no native counterpart: it checks that a waiting guest loop notices a
 * store by another thread. All tests share the guest memory and one random generator with the
 * default seed, so the numbers a test gets depend on which tests ran before it.
 */
#include "programs.h"

#include <qel/memory/byte_order.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <catch2/catch_test_macros.hpp>
#include <random>
#include <thread>
#include <vector>

#include "guest.h"

// Each program runs twice on the same random numbers: recompiled, and as built for the host.

namespace {

using Words = std::vector<u32>;

void Store(u32 address, const Words& words) {
  qel::memory::copy_and_swap_32_aligned(guest_memory + address, words.data(), words.size());
}

Words Load(u32 address, std::size_t count) {
  Words words(count);
  qel::memory::copy_and_swap_32_aligned(words.data(), guest_memory + address, count);
  return words;
}

std::mt19937 random_word;

Words RandomWords(std::size_t count) {
  Words words(count);
  std::ranges::generate(words, std::ref(random_word));
  return words;
}

// Keeps the floats as their bits, so that Store can swap them like other words and results are
// compared exactly, without a tolerance.
Words RandomFloats(std::size_t count) {
  std::uniform_real_distribution<float> distribution(-100, 100);
  Words words(count);
  std::ranges::generate(words, [&] { return std::bit_cast<u32>(distribution(random_word)); });
  return words;
}

const Vector* AsVectors(const Words& words) {
  return reinterpret_cast<const Vector*>(words.data());
}

// The areas are 0x20000 bytes apart; the longest input here, 5000 words, takes 20000 bytes.
constexpr u32 kA = 0x20000;
constexpr u32 kB = 0x40000;
constexpr u32 kResult = 0x60000;

}  // namespace

TEST_CASE("a recompiled checksum is the native one") {
  Store(kA, RandomWords(5000));
  unsigned crc;
  // The native code reads guest memory directly, since single bytes need no swapping. 19999 leaves
  // out the last stored byte, so the length is not a multiple of four.
  test_crc32(guest_memory + kA, 19999, &crc);
  Call(crc32_82010000, kA, 19999, kResult);
  CHECK(Load(kResult, 1)[0] == crc);
}

TEST_CASE("a recompiled program sorts like the native one") {
  Words values = RandomWords(5000);
  Store(kA, values);
  test_sort(values.data(), 5000);
  Call(sort_82010000, kA, 5000);
  CHECK(Load(kA, 5000) == values);
}

TEST_CASE("a recompiled long multiplication gives the native product") {
  const Words a = RandomWords(300);
  const Words b = RandomWords(300);
  Store(kA, a);
  Store(kB, b);
  Words product(600);
  test_multiply(a.data(), b.data(), 300, product.data());
  Call(multiply_82010000, kA, kB, 300, kResult);
  CHECK(Load(kResult, 600) == product);
}

TEST_CASE("recompiled vector code multiplies matrices like native code") {
  const Words a = RandomFloats(16 * 100);
  const Words b = RandomFloats(16);
  Store(kA, a);
  Store(kB, b);
  std::vector<Vector> product(4 * 100);
  test_matrix(AsVectors(a), AsVectors(b), 100, product.data());
  Call(matrix_82010000, kA, kB, 100, kResult);
  const auto* words = reinterpret_cast<const u32*>(product.data());
  CHECK(Load(kResult, a.size()) == Words(words, words + a.size()));
}

TEST_CASE("recompiled loops see what another thread changes") {
  for (PPCFunc* wait : {waits_82010000, waits_82010040}) {
    // Clears the words at kA to kA + 16: the guest reports at the last that it is running, and
    // waits on the first.
    Store(kA, Words(5));
    std::thread guest([&] { Call(*wait, kA, 0); });
    const auto word = [](u32 address) {
      return std::atomic_ref(reinterpret_cast<u32&>(guest_memory[address]));
    };
    while (word(kA + 16) == 0) std::this_thread::yield();
    // A loop that had read this word just once would never end, and the join would hang.
    word(kA) = 1;
    guest.join();
  }
}
