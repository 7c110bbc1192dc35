#pragma once

#include <qel/types.h>

#include <array>
#include <expected>
#include <memory>
#include <string>

struct AVBufferRef;
struct AVCodec;
struct AVCodecContext;
struct AVFrame;
struct AVPacket;

namespace qel::audio {

struct Ffmpeg;

// Decodes single XMA frames. They are WMA Pro frames, so each is wrapped in a packet of its own for
// FFmpeg's WMA Pro decoder. There is no delay: each input frame produces one output frame,
// overlapped with the previous one.
class XmaFrameDecoder {
 public:
  // Loads FFmpeg if necessary. The error says which step failed.
  static std::expected<std::unique_ptr<XmaFrameDecoder>, const char*> Create();
  ~XmaFrameDecoder();
  XmaFrameDecoder(const XmaFrameDecoder&) = delete;
  XmaFrameDecoder& operator=(const XmaFrameDecoder&) = delete;

  // After a failure the format is still recorded, and Decode fails until the next Open.
  [[nodiscard]] bool Open(u32 sample_rate, u32 channels);
  // Forgets the previous frame. Hundreds of times faster than Open.
  void Reset();
  // The frame starts `first_bit` bits into `data`. Returns 0, or a negative FFmpeg error code.
  int Decode(const u8* data, u32 first_bit, u32 size_bits);

  // The 512 samples of the last decoded frame. A hostile frame can make them Inf or NaN.
  const float* plane(u32 channel) const;
  // Both 0 before the first Open.
  u32 sample_rate() const { return sample_rate_; }
  u32 channels() const { return channels_; }

  static int InvalidDataError();
  std::string ErrorText(int code) const;

 private:
  XmaFrameDecoder(const Ffmpeg& av, const AVCodec* codec) : av_(av), codec_(codec) {}

  bool AllocateBuffers();
  static int GetOutputBuffers(AVCodecContext* context, AVFrame* frame, int flags);
  void PreparePacket(const u8* data, u32 first_bit, u32 size_bits);
  int SendPacket();

  const Ffmpeg& av_;
  const AVCodec* const codec_;
  AVCodecContext* context_ = nullptr;  // null unless open
  AVPacket* packet_ = nullptr;
  AVFrame* frame_ = nullptr;
  std::array<AVBufferRef*, 2> planes_{};
  u32 sample_rate_ = 0;
  u32 channels_ = 0;
  u32 sequence_number_ = 0;
};

}  // namespace qel::audio
