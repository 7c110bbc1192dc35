#include "audio/xma/xma_frame_decoder.h"

#include <qel/bits.h>
#include <qel/stream/bit_stream.h>

#include <algorithm>
#include <cstring>

#include "audio/xma/ffmpeg.h"
#include "audio/xma/xma_packet.h"

namespace qel::audio {
namespace {

// The decoder derives the width of the frame length field from the packet size; this gives 15 bits.
constexpr int kPacketBytes = 4095;
constexpr u32 kSequenceNumberBits = 4;
constexpr u32 kPacketHeaderBits = 21;
constexpr u32 kMinFrameBits = 31;
constexpr u32 kMaxFrameBits = kPacketBytes * 8 - kPacketHeaderBits;
constexpr int kPlaneBytes = xma::kSamplesPerFrame * sizeof(float);

// 16 bits per sample, no channel mask, and the decode flags that XMA implies (0x10D6).
constexpr u8 kExtraData[18] = {16, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xD6, 0x10, 0, 0};

constexpr struct {
  u32 size_bits;
  u8 data[5];
} kSilentFrames[] = {{31, {0x00, 0x3F, 0x00, 0x00}}, {36, {0x00, 0x49, 0x00, 0x02, 0x00}}};

stream::BitStream ReadBits(const u8* data, u32 first_bit, u32 size_bits) {
  stream::BitStream bits(const_cast<u8*>(data), first_bit + size_bits);
  bits.SetOffset(first_bit);
  return bits;
}

}  // namespace

std::expected<std::unique_ptr<XmaFrameDecoder>, const char*> XmaFrameDecoder::Create() {
  const Ffmpeg* av = Ffmpeg::Get();
  const AVCodec* codec = av ? av->avcodec_find_decoder(AV_CODEC_ID_WMAPRO) : nullptr;
  if (!codec) return std::unexpected("Codec not found");
  std::unique_ptr<XmaFrameDecoder> decoder(new XmaFrameDecoder(*av, codec));
  if (!decoder->AllocateBuffers()) return std::unexpected("Couldn't allocate frame");
  return decoder;
}

bool XmaFrameDecoder::AllocateBuffers() {
  packet_ = av_.av_packet_alloc();
  frame_ = av_.av_frame_alloc();
  for (AVBufferRef*& plane : planes_) plane = av_.av_buffer_allocz(kPlaneBytes);
  return packet_ && frame_ && planes_[0] && planes_[1] &&
         av_.av_new_packet(packet_, kPacketBytes) == 0;
}

XmaFrameDecoder::~XmaFrameDecoder() {
  av_.avcodec_free_context(&context_);
  av_.av_packet_free(&packet_);
  av_.av_frame_free(&frame_);
  for (AVBufferRef*& plane : planes_) av_.av_buffer_unref(&plane);
}

bool XmaFrameDecoder::Open(u32 sample_rate, u32 channels) {
  sample_rate_ = sample_rate;
  channels_ = channels;
  av_.avcodec_free_context(&context_);
  context_ = av_.avcodec_alloc_context3(codec_);
  if (!context_) return false;
  context_->sample_rate = static_cast<int>(sample_rate);
  av_.av_channel_layout_default(&context_->ch_layout, static_cast<int>(channels));
  context_->block_align = kPacketBytes;
  context_->thread_type = 0;  // or FFmpeg warns that GetOutputBuffers may not be thread-safe
  context_->opaque = this;
  context_->get_buffer2 = GetOutputBuffers;
  context_->extradata =
      static_cast<u8*>(av_.av_mallocz(sizeof(kExtraData) + AV_INPUT_BUFFER_PADDING_SIZE));
  if (context_->extradata) {
    std::ranges::copy(kExtraData, context_->extradata);
    context_->extradata_size = sizeof(kExtraData);
    if (av_.avcodec_open2(context_, codec_, nullptr) == 0) return true;
  }
  av_.avcodec_free_context(&context_);
  return false;
}

// The decoder trims the frames it returns, and withholds the first. It still writes all 512 samples
// into the buffers it is given, so we supply those and never look at the returned frames.
int XmaFrameDecoder::GetOutputBuffers(AVCodecContext* context, AVFrame* frame, int) {
  const auto& decoder = *static_cast<XmaFrameDecoder*>(context->opaque);
  if (frame->nb_samples != xma::kSamplesPerFrame) return AVERROR(EINVAL);
  for (u32 channel = 0; channel < decoder.channels_; ++channel) {
    frame->buf[channel] = decoder.av_.av_buffer_ref(decoder.planes_[channel]);
    if (!frame->buf[channel]) return AVERROR(ENOMEM);
    frame->data[channel] = frame->buf[channel]->data;
  }
  frame->extended_data = frame->data;
  frame->linesize[0] = kPlaneBytes;
  return 0;
}

// A flush keeps the window shape of the last block; decoding a silent frame resets that too.
void XmaFrameDecoder::Reset() {
  if (!context_) return;
  av_.avcodec_flush_buffers(context_);
  const auto& silence = kSilentFrames[channels_ - 1];
  PreparePacket(silence.data, 0, silence.size_bits);
  SendPacket();
}

int XmaFrameDecoder::Decode(const u8* data, u32 first_bit, u32 size_bits) {
  if (!context_) return AVERROR(EINVAL);
  int result = AVERROR_INVALIDDATA;
  // Given a wrong length, the decoder can report success without decoding anything.
  if (size_bits >= kMinFrameBits && size_bits <= kMaxFrameBits &&
      ReadBits(data, first_bit, size_bits).Peek(xma::kFrameLengthBits) == size_bits) {
    PreparePacket(data, first_bit, size_bits);
    result = SendPacket();
  }
  // Otherwise the next frame would be overlapped with the remains of this one.
  if (result < 0) Reset();
  return result;
}

void XmaFrameDecoder::PreparePacket(const u8* data, u32 first_bit, u32 size_bits) {
  std::memset(packet_->data, 0, kPacketBytes);
  stream::BitStream packet(packet_->data, kPacketBytes * 8);
  packet.Write(sequence_number_++ % (1 << kSequenceNumberBits), kSequenceNumberBits);
  packet.SetOffset(kPacketHeaderBits);
  // The last bit is left 0: no other frame follows in this packet.
  stream::BitStream frame = ReadBits(data, first_bit, size_bits - 1);
  while (const size_t count = std::min<size_t>(frame.BitsRemaining(), 56)) {
    packet.Write(frame.Read(count), count);
  }
}

// Decoding errors come from the send. It needs draining even after one: a stale frame would stay
// queued, and every later send would be refused.
int XmaFrameDecoder::SendPacket() {
  const int result = av_.avcodec_send_packet(context_, packet_);
  while (av_.avcodec_receive_frame(context_, frame_) >= 0) {
  }
  return result;
}

const float* XmaFrameDecoder::plane(u32 channel) const {
  return reinterpret_cast<const float*>(planes_[channel]->data);
}

int XmaFrameDecoder::InvalidDataError() { return AVERROR_INVALIDDATA; }

std::string XmaFrameDecoder::ErrorText(int code) const {
  char text[AV_ERROR_MAX_STRING_SIZE];
  av_.av_strerror(code, text, sizeof(text));
  return text;
}

}  // namespace qel::audio
