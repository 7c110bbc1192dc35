#pragma once

#include <qel/audio/output_mix.h>

#include <cstddef>

// From six big-endian channels of `ch_sample_count` floats each to interleaved host floats, clamped
// to [-1, 1]. The buffers must not overlap.
namespace qel::audio::conversion {

void sequential_6_BE_to_interleaved_6_LE(float* out, const float* in, std::size_t ch_sample_count,
                                         const SurroundMix& mix, float gain);
void sequential_6_BE_to_interleaved_2_LE(float* out, const float* in, std::size_t ch_sample_count,
                                         const StereoFold& fold, float gain);

}  // namespace qel::audio::conversion
