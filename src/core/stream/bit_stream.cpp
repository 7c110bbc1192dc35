#include <qel/memory/byte_order.h>
#include <qel/stream/bit_stream.h>

#include <cstring>

namespace qel::stream {

u64 BitStream::Peek(std::size_t bits) const {
  if (bits == 0) return 0;
  const u64 window = memory::load_and_swap<u64>(buffer_ + offset_bits_ / 8);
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
  const std::size_t below = 64 - bits - offset_bits_ % 8;
  const u64 mask = ~u64{0} >> (64 - bits) << below;
  const u64 window = memory::load_and_swap<u64>(place);
  memory::store_and_swap<u64>(place, (window & ~mask) | (value << below));
  Advance(bits);
  return true;
}

std::size_t BitStream::Copy(u8* dest, std::size_t bits) {
  const std::size_t start = offset_bits_ % 8;
  if (start != 0) {
    const std::size_t head = 8 - start;
    const u8 mask = static_cast<u8>(0xFF >> start);
    *dest = static_cast<u8>((*dest & ~mask) | Read(head));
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
