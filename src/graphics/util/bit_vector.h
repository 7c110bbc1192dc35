#pragma once

#include <qel/bits.h>

#include <algorithm>
#include <vector>

namespace qel::graphics {

// A bitmap that fills and searches ranges a word at a time. Ranges are [first, end).
class BitVector {
 public:
  static constexpr u32 kWordBits = 64;

  BitVector() = default;
  explicit BitVector(u32 bit_count) : words_((bit_count + kWordBits - 1) / kWordBits) {}

  bool empty() const { return words_.empty(); }
  bool Test(u32 bit) const { return words_[bit / kWordBits] >> bit % kWordBits & 1; }
  void Clear() { std::ranges::fill(words_, 0); }

  void Fill(u32 first, u32 end, bool value) {
    while (first < end) {
      const u32 shift = first % kWordBits;
      const u32 count = std::min(end - first, kWordBits - shift);
      const u64 mask = ~u64{0} >> (kWordBits - count) << shift;
      u64& word = words_[first / kWordBits];
      word = value ? word | mask : word & ~mask;
      first += count;
    }
  }

  // The first bit of the range with that value, or `end`.
  u32 Find(u32 first, u32 end, bool value) const {
    while (first < end) {
      const u32 shift = first % kWordBits;
      const u64 word = words_[first / kWordBits];
      if (const u64 matches = (value ? word : ~word) >> shift) {
        return std::min(first + tzcnt(matches), end);
      }
      first += kWordBits - shift;
    }
    return end;
  }

 private:
  std::vector<u64> words_;
};

}  // namespace qel::graphics
