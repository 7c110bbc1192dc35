#pragma once

#include <qel/types.h>

#include <bit>
#include <concepts>
#include <cstddef>
#include <cstring>
#include <string>
#include <type_traits>

// Conversions between the big-endian guest and the little-endian host.
namespace qel {

template <typename T>
  requires std::is_arithmetic_v<T> || std::is_enum_v<T>
constexpr T byte_swap(T value) {
  if constexpr (sizeof(T) == 1) {
    return value;
  } else if constexpr (sizeof(T) == 2) {
    return std::bit_cast<T>(__builtin_bswap16(std::bit_cast<u16>(value)));
  } else if constexpr (sizeof(T) == 4) {
    return std::bit_cast<T>(__builtin_bswap32(std::bit_cast<u32>(value)));
  } else {
    static_assert(sizeof(T) == 8);
    return std::bit_cast<T>(__builtin_bswap64(std::bit_cast<u64>(value)));
  }
}

// A number in the byte order of guest memory or a file: big-endian, or little-endian when the
// second argument is false. It converts to and from a plain T, has the same size, and may be
// overlaid on raw bytes.
template <typename T, bool kBigEndian = true>
class endian_store {
 public:
  endian_store() = default;
  constexpr endian_store(T value) : stored_(Convert(value)) {}
  constexpr endian_store& operator=(T value) {
    stored_ = Convert(value);
    return *this;
  }

  constexpr T get() const { return Convert(stored_); }
  constexpr void set(T value) { *this = value; }
  constexpr operator T() const { return get(); }

  constexpr endian_store& operator+=(T value) { return *this = static_cast<T>(get() + value); }
  constexpr endian_store& operator-=(T value) { return *this = static_cast<T>(get() - value); }
  constexpr endian_store& operator++() { return *this += 1; }
  constexpr endian_store& operator--() { return *this -= 1; }
  constexpr T operator++(int) {
    const T before = get();
    ++*this;
    return before;
  }
  constexpr T operator--(int) {
    const T before = get();
    --*this;
    return before;
  }

 private:
  static constexpr T Convert(T value) { return kBigEndian ? byte_swap(value) : value; }

  T stored_;
};

using be_u16 = endian_store<u16>;
using be_u32 = endian_store<u32>;
using be_u64 = endian_store<u64>;
using le_u16 = endian_store<u16, false>;
using le_u32 = endian_store<u32, false>;

namespace memory {

// Reads a big-endian value from any address. For std::u16string: text up to its terminating zero.
template <typename T>
T load_and_swap(const void* source) {
  T value;
  std::memcpy(&value, source, sizeof(value));
  return byte_swap(value);
}
template <>
std::u16string load_and_swap<std::u16string>(const void* source);

// Writes a value big-endian to any address.
template <typename T>
void store_and_swap(void* dest, std::type_identity_t<T> value) {
  value = byte_swap(value);
  std::memcpy(dest, &value, sizeof(value));
}

// Copies of `count` elements that reverse the bytes of each one. `16_in_32` exchanges the halves of
// a 32-bit element and keeps the bytes of a half in order. Source and destination do not overlap.
void copy_and_swap_16_unaligned(void* dest, const void* source, std::size_t count);
void copy_and_swap_32_unaligned(void* dest, const void* source, std::size_t count);
void copy_and_swap_64_unaligned(void* dest, const void* source, std::size_t count);
void copy_and_swap_16_in_32_unaligned(void* dest, const void* source, std::size_t count);

// For pointers with an alignment of 16 bytes. On current processors this has no advantage.
inline void copy_and_swap_16_aligned(void* dest, const void* source, std::size_t count) {
  copy_and_swap_16_unaligned(dest, source, count);
}
inline void copy_and_swap_32_aligned(void* dest, const void* source, std::size_t count) {
  copy_and_swap_32_unaligned(dest, source, count);
}
inline void copy_and_swap_64_aligned(void* dest, const void* source, std::size_t count) {
  copy_and_swap_64_unaligned(dest, source, count);
}
inline void copy_and_swap_16_in_32_aligned(void* dest, const void* source, std::size_t count) {
  copy_and_swap_16_in_32_unaligned(dest, source, count);
}

// Copies `count` elements of 16 bytes as they are.
inline void copy_128_aligned(void* dest, const void* source, std::size_t count) {
  std::memcpy(dest, source, count * 16);
}

}  // namespace memory
}  // namespace qel
