#pragma once

#include <qel/types.h>

#include <string_view>
#include <vector>

namespace qel::mkxma {

// A growing string of bits, most significant first.
class BitString {
 public:
  size_t size() const { return size_; }
  // The last byte is padded with zeros.
  const std::vector<u8>& bytes() const { return bytes_; }
  bool operator[](size_t index) const { return bytes_[index / 8] & Mask(index); }

  // Overwrites `width` bits with the low bits of `value`.
  void Set(size_t index, u32 value, u32 width) {
    for (; width--; ++index) {
      u8& byte = bytes_[index / 8];
      byte = value >> width & 1 ? byte | Mask(index) : byte & ~Mask(index);
    }
  }
  void Append(u32 value, u32 width) {
    size_ += width;
    bytes_.resize((size_ + 7) / 8);
    Set(size_ - width, value, width);
  }
  // Takes a code such as "0110".
  void Append(std::string_view code) {
    for (const char digit : code) Append(digit == '1', 1);
  }

 private:
  static u8 Mask(size_t index) { return 0x80 >> index % 8; }

  std::vector<u8> bytes_;
  size_t size_ = 0;
};

}  // namespace qel::mkxma
