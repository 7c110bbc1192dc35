#pragma once

#include <qel/types.h>

#include <bit>
#include <concepts>

namespace qel {

// Leading and trailing zero bits; the width of the type for 0.
template <std::unsigned_integral T>
constexpr u8 lzcnt(T value) {
  return static_cast<u8>(std::countl_zero(value));
}
template <std::unsigned_integral T>
constexpr u8 tzcnt(T value) {
  return static_cast<u8>(std::countr_zero(value));
}

// Finds the lowest set bit. False, and no index, for 0.
template <std::unsigned_integral T>
constexpr bool bit_scan_forward(T value, u32* out_index) {
  if (value == 0) return false;
  *out_index = tzcnt(value);
  return true;
}

template <std::unsigned_integral T>
constexpr bool is_pow2(T value) {
  return std::has_single_bit(value);
}

// `value` must not be 0.
constexpr u32 log2_floor(u32 value) { return std::bit_width(value) - 1; }
constexpr u32 log2_ceil(u32 value) { return std::bit_width(value - 1); }

// The smallest multiple of `unit` that is not below `value`, in the wider of the two types.
template <std::integral T, std::integral U>
constexpr std::common_type_t<T, U> round_up(T value, U unit) {
  const std::common_type_t<T, U> step = unit;
  return (value + step - 1) / step * step;
}

// How many units it takes to cover `value`.
template <std::integral T, std::integral U>
constexpr std::common_type_t<T, U> divide_round_up(T value, U unit) {
  const std::common_type_t<T, U> step = unit;
  return (value + step - 1) / step;
}

}  // namespace qel
