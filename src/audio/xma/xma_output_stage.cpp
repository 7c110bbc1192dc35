#include "audio/xma/xma_output_stage.h"

#include <smmintrin.h>

#include <algorithm>
#include <cstring>

namespace qel::audio {
namespace {

constexpr u32 kBlockBytes = XMA_CONTEXT_DATA::kBlockBytes;

__m128i ConvertFour(const float* samples) {
  __m128 scaled = _mm_mul_ps(_mm_loadu_ps(samples), _mm_set1_ps(INT16_MAX));
  scaled = _mm_and_ps(scaled, _mm_cmpord_ps(scaled, scaled));
  scaled = _mm_min_ps(_mm_max_ps(scaled, _mm_set1_ps(INT16_MIN)), _mm_set1_ps(INT16_MAX));
  // Passes run on guest threads, so the current rounding mode could be any.
  return _mm_cvttps_epi32(_mm_round_ps(scaled, _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC));
}

}  // namespace

void ConvertFrame(const float* left, const float* right, size_t count, u8* out) {
  const __m128i swap = _mm_setr_epi8(1, 0, 3, 2, 5, 4, 7, 6, 9, 8, 11, 10, 13, 12, 15, 14);
  const __m128i swap_and_interleave =
      _mm_setr_epi8(1, 0, 9, 8, 3, 2, 11, 10, 5, 4, 13, 12, 7, 6, 15, 14);
  const auto store = [&](const float* first, const float* second, __m128i shuffle) {
    const __m128i packed = _mm_packs_epi32(ConvertFour(first), ConvertFour(second));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_shuffle_epi8(packed, shuffle));
    out += sizeof(__m128i);
  };
  if (right) {
    for (size_t i = 0; i < count; i += 4) store(left + i, right + i, swap_and_interleave);
  } else {
    for (size_t i = 0; i < count; i += 8) store(left + i, left + i + 4, swap);
  }
}

XmaOutputRing::XmaOutputRing(u8* buffer, const XMA_CONTEXT_DATA& data)
    : bytes(buffer, data.output_buffer_block_count * kBlockBytes) {
  const int blocks = data.output_buffer_block_count;
  const int read = data.output_buffer_read_offset % blocks;
  const int write = data.output_buffer_write_offset % blocks;
  bytes.set_read_offset(read * kBlockBytes);
  bytes.set_write_offset(write * kBlockBytes);
  free_blocks = read > write ? read - write : blocks + read - write;
}

void XmaOutputStage::PushFrame(const float* left, const float* right, Trim trim) {
  const u32 channels = right ? 2 : 1;
  if (has_tail_) {
    const size_t tail_bytes = kTailSamples * sizeof(i16) * channels;
    std::memcpy(staged_.data(), tail_.data(), tail_bytes);
    ConvertFrame(left, right, kHeadSamples, staged_.data() + tail_bytes);
    // A subframe is one block per channel.
    frame_blocks_ = Trim::kSubframes * channels;
    next_block_ = std::min(tail_trim_.begin * channels, frame_blocks_);
    end_block_ = tail_trim_.end * channels;
  }
  ConvertFrame(left + kHeadSamples, right ? right + kHeadSamples : nullptr, kTailSamples,
               tail_.data());
  has_tail_ = true;
  tail_trim_ = trim;
}

void XmaOutputStage::Consume(XmaOutputRing& ring, const XMA_CONTEXT_DATA& data) {
  if (pending_blocks() == 0) return;
  if (next_block_ < end_block_) {
    const u32 step = std::max<u32>(data.subframe_decode_count, 1);
    const u32 count = std::min(step, end_block_ - next_block_);
    ring.bytes.Write(&staged_[next_block_ * kBlockBytes], count * kBlockBytes);
    ring.written = true;
    ring.free_blocks -= static_cast<int>(count);
    next_block_ += count;
  } else {
    next_block_ = frame_blocks_;
  }
  if (pending_blocks() == 0) ring.free_blocks -= data.output_buffer_padding;
}

}  // namespace qel::audio
