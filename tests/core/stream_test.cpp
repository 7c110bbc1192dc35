/*
 * Checks a byte stream and a bit stream that work on arrays owned by the test. The byte stream
 * writes a fixed layout, which is read back in the order of writing because the bytes carry no
 * type marks. The bit stream moves an offset through its buffer, and reads, writes and copies
 * start from there, including requests that run past the end.
 */
#include <qel/stream/bit_stream.h>
#include <qel/stream/byte_stream.h>

#include <array>
#include <catch2/catch_test_macros.hpp>

namespace {

using qel::stream::BitStream;
using qel::stream::ByteStream;

TEST_CASE("a byte stream reads back what it wrote, in a fixed form") {
  std::array<u8, 64> buffer{};
  ByteStream out(buffer.data(), buffer.size());
  out.Write(std::string("abc"));
  out.Write<u16>(0x0102);
  out.Write(std::u16string(u"\u20AC"));
  out.Write(std::array<u8, 2>{7, 8});
  // A string is a four-byte length, low byte first, and then its characters; an array has no
  // length. That makes 4 + 3 + 2 + 4 + 2 + 2 = 17 bytes.
  const std::array<u8, 17> expected = {3, 0, 0, 0, 'a',  'b',  'c', 2, 1,
                                       1, 0, 0, 0, 0xAC, 0x20, 7,   8};
  CHECK(out.offset() == expected.size());
  CHECK(std::equal(expected.begin(), expected.end(), buffer.begin()));

  ByteStream in(buffer.data(), buffer.size());
  CHECK(in.Read<std::string>() == "abc");
  CHECK(in.Read<u16>() == 0x0102);
  CHECK(in.Read<std::u16string>() == u"\u20AC");
  std::array<u8, 2> bytes;
  in.Read(bytes);
  CHECK(bytes == std::array<u8, 2>{7, 8});
}

TEST_CASE("a bit stream counts from the top bit of each byte") {
  std::array<u8, 16> buffer = {0xA5, 0xF0};
  BitStream stream(buffer.data(), 16);
  CHECK(stream.Peek(4) == 0xA);
  CHECK(stream.Read(3) == 5);
  CHECK(stream.Read(5) == 5);
  stream.SetOffset(1000);
  CHECK(stream.offset_bits() == 16);
  CHECK(stream.BitsRemaining() == 0);

  stream.SetOffset(6);
  // The value straddles two bytes: 1010 0101 becomes 1010 0110, and 1111 0000 becomes 0111 0000.
  CHECK(stream.Write(0b1001, 4));
  CHECK(buffer[0] == 0xA6);
  CHECK(buffer[1] == 0x70);
  CHECK(stream.offset_bits() == 10);
}

TEST_CASE("a bit stream stays inside its buffer") {
  std::array<u8, 8> buffer = {0x12, 0x34, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
  BitStream stream(buffer.data(), 16);
  stream.SetOffset(12);
  // Four bits are left, so their 4 lands at the top and zeros fill the rest.
  CHECK(stream.Peek(16) == 0x4000);
  CHECK(stream.Write(0, 16));
  CHECK(buffer[2] == 0xFF);

  // Fewer bits than are left of the first byte, then more than are left of the stream.
  std::array<u8, 3> dest = {0xFF, 0xFF, 0xFF};
  stream.SetOffset(1);
  stream.Copy(dest.data(), 3);
  CHECK(dest[0] == 0x9F);
  stream.Copy(dest.data(), 1000);
  CHECK(dest == std::array<u8, 3>{0x92, 0x30, 0xFF});
}

TEST_CASE("copied bits keep their place in the byte and leave their neighbours alone") {
  std::array<u8, 16> source = {0x12, 0x34, 0x56, 0x78};
  BitStream stream(source.data(), 64);
  stream.SetOffset(12);
  std::array<u8, 3> dest = {0xFF, 0xFF, 0xFF};
  // The result is the bit of dest[0] at which the data starts, 12 % 8 = 4. The last two bits, 01,
  // go to the top of dest[2], whose other six stay set: 0x7F.
  CHECK(stream.Copy(dest.data(), 14) == 4);
  CHECK(dest == std::array<u8, 3>{0xF4, 0x56, 0x7F});
  CHECK(stream.offset_bits() == 26);

  stream.SetOffset(8);
  CHECK(stream.Copy(dest.data(), 8) == 0);
  CHECK(dest[0] == 0x34);
}

}  // namespace
