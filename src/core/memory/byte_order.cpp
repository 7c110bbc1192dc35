/*
 * Copies arrays while reversing the byte order of their elements, and reads big-endian strings.
 * The copy functions share one loop, differ only in the operation per element, and count elements,
 * not bytes.
 */
#include <qel/memory/byte_order.h>

namespace qel::memory {
namespace {

// Swaps the 16-bit halves and keeps the order inside them: 0x11223344 becomes 0x33441122.
constexpr u32 SwapHalves(u32 value) { return std::rotl(value, 16); }

// The compiler turns this into shuffles of whole vectors: textures and vertices pass through here.
template <typename T, T (*kOperation)(T)>
void Transform(void* __restrict dest, const void* __restrict source, std::size_t count) {
  auto* to = static_cast<u8*>(dest);
  auto* from = static_cast<const u8*>(source);
  for (std::size_t i = 0; i < count * sizeof(T); i += sizeof(T)) {
    // Copied through a local value, because neither pointer has to be aligned. The two ranges must
    // not overlap.
    T value;
    std::memcpy(&value, from + i, sizeof(T));
    value = kOperation(value);
    std::memcpy(to + i, &value, sizeof(T));
  }
}

}  // namespace

template <>
std::u16string load_and_swap<std::u16string>(const void* source) {
  std::u16string text;
  auto* bytes = static_cast<const u8*>(source);
  // Stops at a zero unit, which the source must contain; it is not part of the result.
  while (char16_t unit = load_and_swap<u16>(bytes)) {
    text.push_back(unit);
    bytes += sizeof(unit);
  }
  return text;
}

void copy_and_swap_16_unaligned(void* dest, const void* source, std::size_t count) {
  Transform<u16, byte_swap<u16>>(dest, source, count);
}

void copy_and_swap_32_unaligned(void* dest, const void* source, std::size_t count) {
  Transform<u32, byte_swap<u32>>(dest, source, count);
}

void copy_and_swap_64_unaligned(void* dest, const void* source, std::size_t count) {
  Transform<u64, byte_swap<u64>>(dest, source, count);
}

void copy_and_swap_16_in_32_unaligned(void* dest, const void* source, std::size_t count) {
  Transform<u32, SwapHalves>(dest, source, count);
}

}  // namespace qel::memory
