/*
 * Reads, writes and copies runs of bits, highest bit of a byte first, at an offset that moves
 * forward. Peek and Write load up to 8 bytes as one big-endian number, so a run plus its offset
 * within the first byte must fit in 64 bits. Copy goes through Read for partial bytes at either
 * end and through memcpy between them.
 */
#include <qel/memory/byte_order.h>
#include <qel/stream/bit_stream.h>

#include <cstring>

namespace qel::stream {
namespace {

// The window is the 8 bytes from the current one on, as far as the buffer has them.
std::size_t WindowBytes(const BitStream& stream) {
  return std::min<std::size_t>((stream.size_bits() + 7) / 8 - stream.offset_bits() / 8, 8);
}

u64 LoadWindow(const u8* place, std::size_t bytes) {
  if (bytes == 8) return memory::load_and_swap<u64>(place);
  u64 window = 0;
  std::memcpy(&window, place, bytes);
  // Puts the bytes present on top and zeros below: 12 34 becomes 0x1234000000000000.
  return byte_swap(window);
}

void StoreWindow(u8* place, std::size_t bytes, u64 window) {
  if (bytes == 8) return memory::store_and_swap<u64>(place, window);
  window = byte_swap(window);
  std::memcpy(place, &window, bytes);
}

}  // namespace

u64 BitStream::Peek(std::size_t bits) const {
  // A shift by 64 would be undefined.
  if (bits == 0) return 0;
  const u64 window = LoadWindow(buffer_ + offset_bits_ / 8, WindowBytes(*this));
  return window << (offset_bits_ % 8) >> (64 - bits);
}

u64 BitStream::Read(std::size_t bits) {
  const u64 value = Peek(bits);
  Advance(bits);
  return value;
}

bool BitStream::Write(u64 value, std::size_t bits) {
  if (bits == 0) return true;
  u8* place = buffer_ + offset_bits_ / 8;
  // For 5 bits at offset 3 this is 56, so the mask covers the low 5 bits of the first byte.
  const std::size_t below = 64 - bits - offset_bits_ % 8;
  const u64 mask = ~u64{0} >> (64 - bits) << below;
  const std::size_t bytes = WindowBytes(*this);
  // The value is not masked: bits beyond the given count would spill into those before the run.
  StoreWindow(place, bytes, (LoadWindow(place, bytes) & ~mask) | (value << below));
  Advance(bits);
  return true;
}

std::size_t BitStream::Copy(u8* dest, std::size_t bits) {
  bits = std::min(bits, BitsRemaining());
  const std::size_t start = offset_bits_ % 8;
  if (start != 0) {
    // Completes the current byte, so that memcpy starts on a whole one. Offset 3 and 10 bits give
    // a head of 5 and a tail of 5.
    const std::size_t head = std::min(8 - start, bits);
    const std::size_t below = 8 - start - head;
    const u32 mask = ((1u << head) - 1) << below;
    *dest = static_cast<u8>((*dest & ~mask) | Read(head) << below);
    ++dest;
    bits -= head;
  }
  std::memcpy(dest, buffer_ + offset_bits_ / 8, bits / 8);
  Advance(bits / 8 * 8);
  if (const std::size_t tail = bits % 8) {
    u8& last = dest[bits / 8];
    last = static_cast<u8>((last & (0xFF >> tail)) | Read(tail) << (8 - tail));
  }
  return start;
}

}  // namespace qel::stream
