/*
 * Takes encoded frames from the guest's input buffers and hands decoded samples to the output
 * stage, at most one frame per call. Decode finds the frame at the read offset, AssembleFrame
 * joins its bits across packets or buffers, and DecodeFrame decodes and trims it. The read offset
 * then moves to the next frame, to the loop start or into the other buffer. All progress is kept
 * in the caller's copy of the record, except for the pending loop jump and the decoder's format,
 * which live in the context.
 */
#include <qel/logging.h>
#include <qel/perf/counter.h>
#include <qel/stream/bit_stream.h>
#include <qel/system/xmemory.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "audio/xma/xma_context.h"

namespace qel::audio {
namespace {

using namespace xma;

// An offset inside the first packet header means the first bit after it.
u32 AfterHeader(u32 read_offset) { return std::max(read_offset, kHeaderBits); }

// Both offsets are moved past the header before the comparison, so the read offset must already
// have been through AfterHeader, as Decode does. The match is exact: an offset beyond the loop's
// last frame does not jump.
bool IsAtLoopEnd(const XMA_CONTEXT_DATA& data) {
  return data.loop_count != 0 && data.input_buffer_read_offset == AfterHeader(data.loop_end);
}

}  // namespace

void XmaContext::Decode(XMA_CONTEXT_DATA& data) {
  if (!data.IsAnyInputBufferValid()) return;
  // One of the two is valid, so after this swap the current buffer is the valid one, read from its
  // start.
  if (!data.IsCurrentInputBufferValid()) data.SwapInputBuffer();
  data.input_buffer_read_offset = AfterHeader(data.input_buffer_read_offset);

  const u32 index = data.input_buffer_read_offset / kPacketBits;
  // This also rejects a buffer of zero packets, before any packet memory is read.
  if (index >= data.GetCurrentInputBufferPacketCount()) {
    QEL_LOG_ERROR(log::apu, "XmaContext {}: Invalid packet index. Input read offset: {}", id_,
                  u32{data.input_buffer_read_offset});
    return;
  }
  const u8* packet = GetPacket(data, data.current_buffer, index);
  const PacketHeader header = GetPacketHeader(packet);
  const u32 first_frame = header.first_frame_offset + kHeaderBits;
  const u32 next_index = GetNextPacketIndex(packet, index);
  // No frame begins in this packet, so the call only moves the offset.
  if (header.skip_count == PacketHeader::kSkipPacket || first_frame >= kPacketBits) {
    return SeekToPacket(data, next_index);
  }
  // An offset short of the first frame points into the tail of a frame begun in an earlier packet,
  // which cannot be decoded from here.
  data.input_buffer_read_offset =
      std::max<u32>(data.input_buffer_read_offset, index * kPacketBits + first_frame);

  PacketPair pair;
  const std::optional<Frame> frame = AssembleFrame(data, packet, next_index, pair);
  if (!frame) return;
  // This has to be worked out before the read offset moves below.
  const bool ends_loop = IsAtLoopEnd(data);
  DecodeFrame(data, pair, *frame, ends_loop);

  // A loop jump takes precedence over the end of the packet. In all three cases the offset moves
  // on even if decoding failed, so a bad frame is skipped and not retried.
  if (ends_loop) {
    UpdateLoopStatus(data);
  } else if (frame->is_last_in_packet) {
    SeekToPacket(data, next_index);
  } else {
    data.input_buffer_read_offset += frame->size_bits;
  }
}

// Without a frame to return, `data` records where to continue.
std::optional<XmaContext::Frame> XmaContext::AssembleFrame(XMA_CONTEXT_DATA& data, const u8* packet,
                                                           u32 next_index, PacketPair& pair) const {
  // The pair leaves out packet headers, hence the subtraction below. It cannot wrap, because
  // Decode has placed the offset at or after the first frame.
  const u32 offset = data.input_buffer_read_offset % kPacketBits;
  const u32 bits_in_packet = kPacketBits - offset;
  const PacketInfo info = GetPacketInfo(packet, offset);
  const bool length_known = info.current_frame_size != 0;
  Frame frame = {.first_bit = offset - kHeaderBits, .size_bits = info.current_frame_size};

  std::memcpy(pair.data(), packet + kHeaderBytes, kPayloadBytes);
  // With the length unknown, its own bits may straddle the packets. A frame of known size that
  // fits never touches the second half of the pair, which then stays unfilled.
  if (!length_known || frame.size_bits > bits_in_packet) {
    const u8* next = GetNextPacket(data, next_index);
    if (!next) {
      // If an XMA2 header does not count a frame here, these bits are the padding after the last
      // one.
      const bool length_is_split =
          bits_in_packet < kFrameLengthBits &&
          (!IsPacketXma2Type(packet) || GetPacketFrameCount(packet) == info.frame_count);
      // The read offset stays on the unfinished frame, so decoding can pick it up again once the
      // guest supplies the rest.
      if (length_known || length_is_split) {
        data.error_status = XMA_CONTEXT_DATA::kErrorMissingInput;
      } else {
        data.SwapInputBuffer();
      }
      return std::nullopt;
    }
    std::memcpy(pair.data() + kPayloadBytes, next + kHeaderBytes, kPayloadBytes);
  }

  if (!length_known) {
    stream::BitStream bits(pair.data(), pair.size() * 8);
    bits.SetOffset(frame.first_bit);
    frame.size_bits = static_cast<u32>(bits.Peek(kFrameLengthBits));
    if (frame.size_bits == kNoFrame) {
      data.error_status = XMA_CONTEXT_DATA::kErrorMissingInput;
      return std::nullopt;
    }
    // A frame of zero bits would never advance the read offset, so the whole buffer is given up.
    if (frame.size_bits == 0) {
      QEL_LOG_ERROR(log::apu, "XmaContext {}: There are no bits to copy!", id_);
      data.SwapInputBuffer();
      return std::nullopt;
    }
  }
  // A frame that reaches the packet's end is its last, whatever the header claims.
  frame.is_last_in_packet = info.IsLastFrameInPacket() || frame.size_bits >= bits_in_packet;
  return frame;
}

void XmaContext::DecodeFrame(const XMA_CONTEXT_DATA& data, const PacketPair& pair, Frame frame,
                             bool ends_loop) {
  if (!decoder_) return;
  PrepareDecoder(XMA_CONTEXT_DATA::kSampleRates[data.sample_rate], data.is_stereo ? 2 : 1);
  // A frame too long for two payloads keeps this error and is never read. The decoder is then
  // reset here, as its own Decode does on failure, so that the next frame is not overlapped with
  // an older one.
  int result = XmaFrameDecoder::InvalidDataError();
  if (frame.first_bit + frame.size_bits <= pair.size() * 8) {
    result = decoder_->Decode(&pair[frame.first_bit / 8], frame.first_bit % 8, frame.size_bits);
  } else {
    decoder_->Reset();
  }
  // A failure leaves loop_jumped_ set, so the subframe skip applies to the first frame that does
  // decode after a jump.
  if (result < 0) {
    QEL_LOG_ERROR(log::apu, "XmaContext {}: Error sending packet for decoding: {} ({})", id_,
                  decoder_->ErrorText(result), result);
    output_.BreakStream();
    return;
  }
  XmaOutputStage::Trim trim;
  if (std::exchange(loop_jumped_, false)) trim.begin = data.loop_start_subframe_skip;
  // The end is exclusive: a loop_end_subframe of 1 gives 2, which keeps subframes 0 and 1.
  if (ends_loop) trim.end = data.loop_end_subframe + 1;
  output_.PushFrame(decoder_->plane(0), data.is_stereo ? decoder_->plane(1) : nullptr, trim);
  perf::IncrementCounter(perf::CounterId::kXmaFramesDecoded);
}

// Reopening is costly, so it happens only on a change of format. The decoder starts with a rate
// and channel count of 0, so the first frame opens it.
void XmaContext::PrepareDecoder(u32 sample_rate, u32 channels) {
  if (decoder_->sample_rate() == sample_rate && decoder_->channels() == channels) return;
  QEL_LOG_NOISY_DEBUG(log::apu, "XmaContext {}: Codec reinit: rate {} -> {}, channels {} -> {}",
                      id_, decoder_->sample_rate(), sample_rate, decoder_->channels(), channels);
  output_.BreakStream();
  // Open records the format even when it fails, so the next frame of the same format does not try
  // again; its Decode returns an error instead.
  if (!decoder_->Open(sample_rate, channels)) {
    QEL_LOG_ERROR(log::apu, "XmaContext: Failed to reopen FFmpeg context");
  }
}

// The jump stays within the current buffer. A loop_count of 2 jumps twice, going to 1 and then 0,
// and the third arrival at the loop's end plays on. A count of 255 is never lowered.
void XmaContext::UpdateLoopStatus(XMA_CONTEXT_DATA& data) {
  data.input_buffer_read_offset = AfterHeader(data.loop_start);
  loop_jumped_ = true;
  if (data.loop_count != XMA_CONTEXT_DATA::kLoopForever) --data.loop_count;
}

const u8* XmaContext::GetPacket(const XMA_CONTEXT_DATA& data, u32 buffer, u32 index) const {
  return memory_->TranslatePhysical(data.GetInputBufferAddress(buffer)) + index * kPacketBytes;
}

// The stream runs on from the last packet of one buffer to packet 0 of the other. This only looks
// ahead and does not swap the buffers.
const u8* XmaContext::GetNextPacket(const XMA_CONTEXT_DATA& data, u32 next_index) const {
  if (next_index < data.GetCurrentInputBufferPacketCount()) {
    return GetPacket(data, data.current_buffer, next_index);
  }
  const u32 other = data.current_buffer ^ 1;
  if (!data.IsInputBufferValid(other)) return nullptr;
  if (data.GetInputBufferAddress(other) == 0) {
    QEL_LOG_ERROR(log::apu, "XmaContext {}: Buffer marked valid but has null pointer!", id_);
    return nullptr;
  }
  return GetPacket(data, other, 0);
}

// Each swap also returns a buffer to the guest. If the other buffer is not valid yet, the offset
// waits at its start; if it is valid but no frame begins in it, the second swap returns it too,
// and neither is valid.
void XmaContext::SeekToPacket(XMA_CONTEXT_DATA& data, u32 index) const {
  if (SeekInCurrentBuffer(data, index)) return;
  data.SwapInputBuffer();
  if (!data.IsCurrentInputBufferValid() || SeekInCurrentBuffer(data, 0)) return;
  // The buffer holds only the end of the stream's last frame.
  data.SwapInputBuffer();
}

// Leaves `data` unchanged on failure, so that the caller can swap buffers or try the other one.
bool XmaContext::SeekInCurrentBuffer(XMA_CONTEXT_DATA& data, u32 index) const {
  while (index < data.GetCurrentInputBufferPacketCount()) {
    const u8* packet = GetPacket(data, data.current_buffer, index);
    if (HasFrameStart(packet)) {
      data.input_buffer_read_offset = index * kPacketBits + GetPacketFrameOffset(packet);
      return true;
    }
    index = GetNextPacketIndex(packet, index);
  }
  return false;
}

}  // namespace qel::audio
