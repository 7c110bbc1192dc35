#pragma once

#include <qel/types.h>

#include <initializer_list>
#include <random>

namespace qel::ucode_tool {

// Avoids the standard distributions, whose results differ between libraries, so that a seed means
// the same everywhere.
class Random {
 public:
  explicit Random(u64 seed) : engine_(seed) {}

  u32 Bits() { return static_cast<u32>(engine_()); }
  u32 Below(std::size_t limit) { return static_cast<u32>(engine_() % limit); }
  // Both ends included.
  i32 Between(i32 min, i32 max) { return min + static_cast<i32>(Below(max - min + 1)); }
  bool Percent(u32 chance) { return Below(100) < chance; }
  template <typename T>
  T Pick(std::initializer_list<T> choices) {
    return choices.begin()[Below(choices.size())];
  }

 private:
  std::mt19937_64 engine_;
};

}  // namespace qel::ucode_tool
