#include "audio/xma/xma_packet.h"

#include <qel/stream/bit_stream.h>

namespace qel::audio::xma {

PacketInfo GetPacketInfo(const u8* packet, u32 frame_offset) {
  PacketInfo info;
  stream::BitStream bits(const_cast<u8*>(packet), kPacketBits);
  bits.SetOffset(GetPacketFrameOffset(packet));
  while (bits.BitsRemaining() >= kFrameLengthBits) {
    const auto length = static_cast<u32>(bits.Peek(kFrameLengthBits));
    if (length == 0 || length == kNoFrame) break;
    if (bits.offset_bits() == frame_offset) {
      info.current_frame = info.frame_count;
      info.current_frame_size = length;
    }
    ++info.frame_count;
    if (bits.BitsRemaining() < length) break;
    bits.Advance(length - 1);
    if (!bits.Read(1)) break;
    // The next frame begins here although its length field runs into the next packet.
    if (bits.BitsRemaining() > 0 && bits.BitsRemaining() < kFrameLengthBits) ++info.frame_count;
  }
  if (IsPacketXma2Type(packet) && info.frame_count < GetPacketFrameCount(packet)) {
    if (info.current_frame_size == 0) info.current_frame = info.frame_count;
    info.frame_count = GetPacketFrameCount(packet);
  }
  return info;
}

}  // namespace qel::audio::xma
