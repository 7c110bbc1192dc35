#pragma once

#include <qel/types.h>

#include <algorithm>
#include <cstddef>

namespace qel::stream {

// Reads and writes runs of bits in a buffer that the caller owns, the top bit of each byte first.
// Only bytes that hold bits of the stream are touched; bytes beyond them read as 0.
class BitStream {
 public:
  BitStream(u8* buffer, std::size_t size_bits) : buffer_(buffer), size_bits_(size_bits) {}

  const u8* buffer() const { return buffer_; }
  std::size_t size_bits() const { return size_bits_; }
  std::size_t offset_bits() const { return offset_bits_; }
  std::size_t BitsRemaining() const { return size_bits_ - offset_bits_; }
  // Both stop at the end.
  void SetOffset(std::size_t bits) { offset_bits_ = std::min(bits, size_bits_); }
  void Advance(std::size_t bits) { SetOffset(offset_bits_ + bits); }

  // The next bits as a number; together with those already used of the current byte they are at
  // most 64.
  u64 Peek(std::size_t bits) const;
  u64 Read(std::size_t bits);
  // Replaces the next bits by the low ones of `value`, which has no others.
  bool Write(u64 value, std::size_t bits);

  // Copies bits to `dest` without changing their position within a byte: the first bit has the same
  // offset in its byte as here, and that offset is returned. The other bits of the first and last
  // byte are preserved.
  std::size_t Copy(u8* dest, std::size_t bits);

 private:
  u8* const buffer_;
  const std::size_t size_bits_;
  std::size_t offset_bits_ = 0;
};

}  // namespace qel::stream
