/*
 * Joins the frames into one run of payload bits, cuts it at packet boundaries and puts a header
 * before each piece. A frame may thus continue in the next packet, but it is counted in the header
 * of the packet where it begins.
 */
#include "mkxma/packet_writer.h"

#include <algorithm>

#include "audio/xma/xma_packet.h"

namespace qel::mkxma {
namespace {

using namespace audio::xma;

constexpr u32 kMaxFramesPerPacket = 63;

// A frame length of all ones means "no frame".
void PadToPacketEnd(BitString& payloads) {
  while (payloads.size() % kPayloadBits) payloads.Append("1");
}

}  // namespace

Stream PackFrames(std::span<const BitString> frames) {
  constexpr PacketHeader kEmpty = {.metadata = PacketHeader::kXma2, .first_frame_offset = kNoFrame};
  Stream stream;
  BitString payloads;
  std::vector<PacketHeader> headers;
  for (const BitString& frame : frames) {
    const auto index = static_cast<u32>(payloads.size() / kPayloadBits);
    const auto offset = static_cast<u32>(payloads.size() % kPayloadBits);
    // Packets that hold only a later part of a frame keep the empty header.
    headers.resize(index + 1, kEmpty);
    PacketHeader& header = headers[index];
    if (header.frame_count++ == 0) {
      header.first_frame_offset = offset;
    } else {
      // The first frame to begin in a packet leaves its predecessor's bit at 0.
      payloads.Set(payloads.size() - 1, 1, 1);  // the previous frame's "another follows"
    }
    stream.frame_offsets.push_back(index * kPacketBits + kHeaderBits + offset);
    for (size_t i = 0; i < frame.size(); ++i) payloads.Append(frame[i], 1);
    // Padding moves the next frame to a new packet. It is needless when this frame has already
    // reached or crossed the boundary.
    if (header.frame_count == kMaxFramesPerPacket && payloads.size() / kPayloadBits == index) {
      PadToPacketEnd(payloads);
    }
  }
  PadToPacketEnd(payloads);
  headers.resize(payloads.size() / kPayloadBits, kEmpty);

  stream.packets.resize(headers.size() * kPacketBytes);
  for (size_t i = 0; i < headers.size(); ++i) {
    u8* packet = &stream.packets[i * kPacketBytes];
    memory::store_and_swap<u32>(packet, std::bit_cast<u32>(headers[i]));
    std::copy_n(&payloads.bytes()[i * kPayloadBytes], kPayloadBytes, packet + kHeaderBytes);
  }
  return stream;
}

}  // namespace qel::mkxma
