#pragma once

#include <qel/types.h>

#include <cstddef>
#include <vector>

namespace qel::bit {

// Hands out numbers from 0 up, the lowest free one first. Any thread may acquire and release;
// everything else needs the bitmap for itself. The size is rounded down to whole words of 64.
class BitMap {
 public:
  static constexpr std::size_t kNone = static_cast<std::size_t>(-1);

  BitMap() = default;
  explicit BitMap(std::size_t size_bits) { Resize(size_bits); }
  // Takes over a saved state, in the form that `data` has.
  BitMap(const u64* data, std::size_t size_bits) : words_(data, data + size_bits / 64) {}

  // Numbers that are added are free.
  void Resize(std::size_t size_bits) { words_.resize(size_bits / 64, ~u64{0}); }
  // Frees all numbers.
  void Reset() { words_.assign(words_.size(), ~u64{0}); }

  // The lowest free number, or `kNone`.
  std::size_t Acquire();
  void Release(std::size_t index);

  const std::vector<u64>& data() const { return words_; }

 private:
  // A set bit is a free number; the most significant bit of a word is its lowest number.
  std::vector<u64> words_;
};

}  // namespace qel::bit
