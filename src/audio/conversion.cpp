/*
 * Turns a frame of six byte-swapped channels, stored one after another, into interleaved samples,
 * either six wide or folded down to two. Both loops find sample i of a channel at channel *
 * ch_sample_count + i, and clamp only after the mix and the gain, so neither can push the output
 * past full scale. The output must not overlap the input.
 */
#include <qel/audio/conversion.h>
#include <qel/memory/byte_order.h>

// The compiler vectorises these loops. The order of the operations is part of the result.
namespace qel::audio::conversion {
namespace {

enum Channel { kFrontLeft, kFrontRight, kCenter, kLfe, kSurroundLeft, kSurroundRight, kChannels };

// Unlike std::clamp, this does not let a NaN through to the device.
float Clamp(float value) {
  // Every comparison with NaN is false, so a NaN takes the -1.0f branch here. Testing value <
  // -1.0f instead would pass it on.
  const float raised = value > -1.0f ? value : -1.0f;
  return raised < 1.0f ? raised : 1.0f;
}

}  // namespace

void sequential_6_BE_to_interleaved_6_LE(float* __restrict out, const float* in,
                                         size_t ch_sample_count, const SurroundMix& mix,
                                         float gain) {
  const float weights[kChannels] = {
      gain, gain, mix.center * gain, mix.lfe * gain, mix.surround * gain, mix.surround * gain};
  for (size_t i = 0; i < ch_sample_count; ++i) {
    for (size_t channel = 0; channel < kChannels; ++channel) {
      // With 256 samples per channel, sample 3 of channel 2 is read from index 515 and written to
      // index 20.
      const float sample = memory::load_and_swap<float>(in + channel * ch_sample_count + i);
      out[i * kChannels + channel] = Clamp(sample * weights[channel]);
    }
  }
}

void sequential_6_BE_to_interleaved_2_LE(float* __restrict out, const float* in,
                                         size_t ch_sample_count, const StereoFold& fold,
                                         float gain) {
  const float scale = fold.scale * gain;
  for (size_t i = 0; i < ch_sample_count; ++i) {
    const auto sample = [&](Channel channel) {
      return memory::load_and_swap<float>(in + channel * ch_sample_count + i);
    };
    // The center and the LFE go into both sides alike, so they are folded once.
    const float middle = sample(kCenter) * fold.center + sample(kLfe) * fold.lfe;
    const float left = sample(kFrontLeft) + middle + sample(kSurroundLeft) * fold.surround;
    const float right = sample(kFrontRight) + middle + sample(kSurroundRight) * fold.surround;
    out[2 * i] = Clamp(left * scale);
    out[2 * i + 1] = Clamp(right * scale);
  }
}

}  // namespace qel::audio::conversion
