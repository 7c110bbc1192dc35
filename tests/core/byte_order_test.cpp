/*
 * Checks byte order at three levels: single values kept swapped in memory, a string read from
 * guest bytes, and bulk copies. The expected bytes are spelled out by hand or built by a slow
 * byte-by-byte model, so they do not depend on the functions under test.
 */
#include <qel/memory/byte_order.h>

#include <catch2/catch_test_macros.hpp>
#include <cstring>
#include <numeric>
#include <vector>

namespace {

using namespace qel;

TEST_CASE("a stored value lies big-endian and counts like a number") {
  endian_store<u32> value = 0x01020304;
  const u8 bytes[] = {1, 2, 3, 4};
  CHECK(std::memcmp(&value, bytes, 4) == 0);
  value += 0xFF;
  CHECK(value-- == 0x01020403);
  CHECK(value == 0x01020402);

  const endian_store<u16, false> little = 0x0102;
  CHECK(std::memcmp(&little, "\x02\x01", 2) == 0);
  endian_store<float> real = 1.0f;
  real -= 0.5f;
  CHECK(std::memcmp(&real, "\x3F\x00\x00\x00", 4) == 0);
}

TEST_CASE("guest text is read up to its terminating zero") {
  // The bytes pair up as 0x0041, 0x20AC, 0x0000 and 0x0042, so reading ends before the B.
  CHECK(memory::load_and_swap<std::u16string>("\0A\x20\xAC\0\0\0B") == u"A\u20AC");
}

TEST_CASE("swapping copies treat every element alike, whatever the count and the alignment") {
  using Copy = void (*)(void*, const void*, std::size_t);
  struct Case {
    Copy copy;
    std::size_t size;
    std::vector<int> order;  // Where each byte of an element comes from.
  };
  const Case cases[] = {
      {memory::copy_and_swap_16_unaligned, 2, {1, 0}},
      {memory::copy_and_swap_32_unaligned, 4, {3, 2, 1, 0}},
      {memory::copy_and_swap_64_unaligned, 8, {7, 6, 5, 4, 3, 2, 1, 0}},
      {memory::copy_and_swap_16_in_32_unaligned, 4, {2, 3, 0, 1}},
  };
  std::vector<u8> source(256);
  std::iota(source.begin(), source.end(), 0);
  for (const Case& test : cases) {
    for (std::size_t count : {0, 1, 11, 30}) {
      CAPTURE(test.size, count);
      std::vector<u8> result(256, 0xEE);
      // Offsets 3 and 1 misalign both sides by different amounts. The longest copy, 30 elements of
      // 8 bytes, ends at 243 and so stays within the 256.
      test.copy(result.data() + 3, source.data() + 1, count);
      std::vector<u8> expected(256, 0xEE);
      for (std::size_t i = 0; i < count * test.size; ++i) {
        // With size 4 and i = 6, element is 4 and order[2] is 1, so expected[9] is source[6].
        const std::size_t element = i / test.size * test.size;
        expected[3 + i] = source[1 + element + test.order[i % test.size]];
      }
      CHECK(result == expected);
    }
  }
}

}  // namespace
