#pragma once

#include <qel/memory/byte_order.h>
#include <qel/types.h>

#include <bit>

// An XMA stream is a run of packets. Their payloads form one bit string of frames, most significant
// bit first, and a frame may continue in the next packet. A frame starts with its length in bits,
// and its last bit says whether another frame follows in the packet.
namespace qel::audio::xma {

inline constexpr u32 kPacketBytes = 2048;
inline constexpr u32 kPacketBits = kPacketBytes * 8;
inline constexpr u32 kHeaderBytes = 4;
inline constexpr u32 kHeaderBits = kHeaderBytes * 8;
inline constexpr u32 kPayloadBytes = kPacketBytes - kHeaderBytes;
inline constexpr u32 kPayloadBits = kPayloadBytes * 8;

inline constexpr u32 kFrameLengthBits = 15;
// As a frame's length or a packet's first frame offset: there is no such frame.
inline constexpr u32 kNoFrame = 0x7FFF;
inline constexpr u32 kSamplesPerFrame = 512;

// The first word of a packet, read big-endian.
struct PacketHeader {
  static constexpr u32 kXma2 = 1;          // metadata: the frame count is reliable
  static constexpr u32 kSkipPacket = 255;  // skip count: nothing is decoded from this packet

  u32 skip_count : 8;  // packets of other streams that follow
  u32 metadata : 3;
  u32 first_frame_offset : 15;  // in bits, from the end of the header
  u32 frame_count : 6;          // frames that begin in this packet
};

inline PacketHeader GetPacketHeader(const u8* packet) {
  return std::bit_cast<PacketHeader>(memory::load_and_swap<u32>(packet));
}
inline u32 GetPacketFrameCount(const u8* packet) { return GetPacketHeader(packet).frame_count; }
inline u32 GetPacketSkipCount(const u8* packet) { return GetPacketHeader(packet).skip_count; }
inline u32 GetPacketMetadata(const u8* packet) { return GetPacketHeader(packet).metadata; }
inline bool IsPacketXma2Type(const u8* packet) {
  return GetPacketMetadata(packet) == PacketHeader::kXma2;
}
// In bits from the start of the packet.
inline u32 GetPacketFrameOffset(const u8* packet) {
  return GetPacketHeader(packet).first_frame_offset + kHeaderBits;
}
inline bool HasFrameStart(const u8* packet) { return GetPacketFrameOffset(packet) <= kPayloadBits; }
// Packets of other streams may be between those of one stream.
inline u32 GetNextPacketIndex(const u8* packet, u32 index) {
  const u32 skipped = GetPacketSkipCount(packet);
  return index + 1 + (skipped == PacketHeader::kSkipPacket ? 0 : skipped);
}

struct PacketInfo {
  u32 frame_count = 0;
  u32 current_frame = 0;
  // 0 if no frame of the packet has its whole length field at the offset.
  u32 current_frame_size = 0;

  bool IsLastFrameInPacket() const { return frame_count == 0 || current_frame == frame_count - 1; }
};

// Walks the packet's frames, looking for the one at `frame_offset` bits from the packet's start.
PacketInfo GetPacketInfo(const u8* packet, u32 frame_offset);

}  // namespace qel::audio::xma
