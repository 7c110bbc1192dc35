#pragma once

#include <qel/memory/ring_buffer.h>

#include <array>
#include <span>

#include "audio/xma/xma_context_data.h"

namespace qel::audio {

// Converts to interleaved big-endian 16-bit PCM, rounding to nearest and saturating; NaN becomes 0.
// `right` is null for mono. `count` is a multiple of 8.
void ConvertFrame(const float* left, const float* right, size_t count, u8* out);

// The guest's output buffer during one pass.
struct XmaOutputRing {
  XmaOutputRing(u8* buffer, const XMA_CONTEXT_DATA& data);

  // Equal offsets otherwise mean that the pass found the ring empty, and had no output for it.
  bool IsFull() const { return written && bytes.read_offset() == bytes.write_offset(); }

  memory::RingBuffer bytes;
  int free_blocks = 0;  // the pass's budget; padding can take it below 0
  bool written = false;
};

// Turns decoded frames into output blocks. As on the console, an output frame is the last 320
// samples of one decoded frame and the first 192 of the next, so the first frame yields nothing.
class XmaOutputStage {
 public:
  // The part that a loop plays of the output frame that starts in a decoded frame, in subframes.
  struct Trim {
    static constexpr u32 kSubframes = 4;
    u32 begin = 0;
    u32 end = kSubframes;
  };

  // Call only while no blocks are pending.
  void PushFrame(const float* left, const float* right, Trim trim);
  // The next frame does not continue the previous one.
  void BreakStream() { has_tail_ = false; }

  u32 pending_blocks() const { return frame_blocks_ - next_block_; }
  // Writes one step's worth of the pending blocks.
  void Consume(XmaOutputRing& ring, const XMA_CONTEXT_DATA& data);

 private:
  static constexpr size_t kHeadSamples = 192;
  static constexpr size_t kTailSamples = xma::kSamplesPerFrame - kHeadSamples;
  static constexpr size_t kStereoSampleBytes = 2 * sizeof(i16);

  std::array<u8, kTailSamples * kStereoSampleBytes> tail_{};
  bool has_tail_ = false;
  Trim tail_trim_;

  std::array<u8, xma::kSamplesPerFrame * kStereoSampleBytes> staged_{};
  u32 next_block_ = 0;
  u32 end_block_ = 0;  // blocks from here to frame_blocks_ are dropped
  u32 frame_blocks_ = 0;
};

}  // namespace qel::audio
