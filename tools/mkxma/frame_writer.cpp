/*
 * Turns float samples into coded XMA frames, one BitString each. For every frame EncodeFrames
 * transforms each channel over a window two frames long, then WriteFrameThatFits quantizes and
 * writes the spectra, again with a coarser step if the result is too long. A finished frame ends
 * in a clear bit that PackFrames may set later. The order of the Append calls is the bit layout,
 * so none can be moved on its own.
 */
#include "mkxma/frame_writer.h"

#include <qel/bits.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <stdexcept>

#include "audio/xma/xma_packet.h"

namespace qel::mkxma {
namespace {

using audio::xma::kFrameLengthBits;
using std::numbers::pi;

constexpr size_t kHop = audio::xma::kSamplesPerFrame;
constexpr size_t kWindow = 2 * kHop;
constexpr size_t kLines = kHop - 1;  // the end-of-lines code needs the last one to be free
constexpr int kMaxQuantizer = 30;
// A longer frame could leave its successor no place to begin in the next packet.
constexpr size_t kMaxFrameBits = audio::xma::kPayloadBits - audio::xma::kHeaderBits;

using Spectrum = std::array<double, kLines>;
using Levels = std::array<int, kLines>;

// The MDCT, with a sine window, of the two frames' worth of samples that end at `end`.
Spectrum Transform(const Samples& samples, size_t end) {
  // The cosine's argument is 2 pi (2n + 1 + kHop)(2k + 1) / (8 kHop), so it repeats after 8 * kHop
  // and one table serves every n and k.
  constexpr size_t kPeriod = 8 * kHop;
  static const auto cosines = [] {
    std::array<double, kPeriod> table;
    for (size_t i = 0; i < kPeriod; ++i) table[i] = std::cos(2 * pi * i / kPeriod);
    return table;
  }();
  Spectrum spectrum{};
  for (size_t n = 0; n < kWindow; ++n) {
    // The window reaches before the first sample and past the last one; what lies there counts as
    // zero. The first test also keeps the unsigned index from wrapping.
    if (end + n < kWindow || end + n - kWindow >= samples.size()) continue;
    const double windowed = samples[end + n - kWindow] * std::sin(pi * (n + 0.5) / kWindow);
    for (size_t k = 0; k < kLines; ++k) {
      spectrum[k] += windowed * cosines[(2 * n + kHop + 1) * (2 * k + 1) % kPeriod];
    }
  }
  return spectrum;
}

Levels Quantize(const Spectrum& spectrum, int quantizer) {
  // Twenty quantizer steps make this ten times as large: 256 * step is about 0.965 at 0 and 9.65
  // at 20, so a line of 1.9 becomes level -2 or 0.
  const double step = std::pow(10, (90 + quantizer) / 20.0) / (1 << 23);
  Levels levels;
  std::ranges::transform(spectrum, levels.begin(), [&](double line) {
    // The clamp keeps the magnitude within the 16 bits that WriteLine has for it.
    return static_cast<int>(std::lround(std::clamp(-line / (256 * step), -65535.0, 65535.0)));
  });
  return levels;
}

bool HasCoefficients(const Levels& levels) {
  return std::ranges::any_of(levels, [](int level) { return level != 0; });
}

// Level 5 after 3 zeros becomes the escape, 0 00000101 for the magnitude, 10 10 for the run and 1
// for the sign: 22 bits.
void WriteLine(BitString& bits, int level, u32 zeros_before) {
  bits.Append("01001010");  // escape
  const u32 magnitude = std::abs(level);
  bits.Append(magnitude < 256 ? "0" : "10");
  bits.Append(magnitude, magnitude < 256 ? 8 : 16);
  if (zeros_before == 0) {
    bits.Append("0");
  } else if (zeros_before <= 4) {
    bits.Append("10");
    bits.Append(zeros_before - 1, 2);
  } else {
    bits.Append("110");
    bits.Append(zeros_before - 4, 9);
  }
  bits.Append(level > 0, 1);
}

void WriteCoefficients(BitString& bits, const Levels& levels) {
  bits.Append("0");  // code table
  u32 zeros = 0;
  for (const int level : levels) {
    if (level != 0) WriteLine(bits, level, zeros);
    // Zeros are only counted; a run after the last nonzero level is never written, as the end code
    // covers it.
    zeros = level != 0 ? 0 : zeros + 1;
  }
  bits.Append("0101011");  // end of lines
}

void WriteSpectra(BitString& bits, std::span<const Levels> channels, u32 sample_rate,
                  int quantizer) {
  const size_t count = channels.size();
  bits.Append("1");  // the number of vector-coded lines follows: none
  bits.Append(0, 8 * count);
  // A negative quantizer keeps its low six bits: -1 is written as 111111.
  bits.Append(quantizer, 6);
  if (count == 2) bits.Append("00000");  // the same quantizer for both channels
  const u32 bands = sample_rate == 32000 ? 24 : 23;
  for (size_t i = 0; i < count; ++i) {
    bits.Append("00");  // scale factors, all equal
    bits.Append(~0u, bands);
  }
  // Must skip the same channels whose flag WriteFrame wrote as 0.
  for (const Levels& levels : channels) {
    if (HasCoefficients(levels)) WriteCoefficients(bits, levels);
  }
}

BitString WriteFrame(std::span<const Spectrum> spectra, u32 sample_rate, int quantizer) {
  std::vector<Levels> channels;
  for (const Spectrum& spectrum : spectra) channels.push_back(Quantize(spectrum, quantizer));
  const bool stereo = channels.size() == 2;

  BitString bits;
  // Holds the place of the length, which is filled in at the end and counts these bits too.
  bits.Append(0, kFrameLengthBits);
  bits.Append("10");               // one full-length subframe
  if (stereo) bits.Append("0");    // no post-processing
  bits.Append(0, 8);               // dynamic range gain
  bits.Append("000");              // no skip information, no extension, reserved
  if (stereo) bits.Append("010");  // no channel transform
  for (const Levels& levels : channels) bits.Append(HasCoefficients(levels), 1);
  if (std::ranges::any_of(channels, HasCoefficients)) {
    WriteSpectra(bits, channels, sample_rate, quantizer);
  }
  bits.Append("00");  // the spare bit that decoders insist on, and "no frame follows"
  bits.Set(0, static_cast<u32>(bits.size()), kFrameLengthBits);
  return bits;
}

// The raised quantizer is local to one frame, so a loud frame does not coarsen the others.
BitString WriteFrameThatFits(std::span<const Spectrum> spectra, u32 sample_rate, int quantizer) {
  for (; quantizer <= kMaxQuantizer; ++quantizer) {
    BitString frame = WriteFrame(spectra, sample_rate, quantizer);
    if (frame.size() <= kMaxFrameBits) return frame;
  }
  throw std::range_error("the sound is too loud and noisy to fit a frame; lower its level");
}

}  // namespace

Samples Tone(double frequency, u32 sample_rate, size_t count, double amplitude) {
  Samples samples(count);
  for (size_t i = 0; i < count; ++i) {
    samples[i] = static_cast<float>(amplitude * std::sin(2 * pi * frequency * i / sample_rate));
  }
  return samples;
}

std::vector<BitString> EncodeFrames(std::span<const Samples> channels, u32 sample_rate,
                                    int quantizer) {
  // Frame i's window ends at (i + 1) * kHop. The last window lies wholly past the samples, so even
  // empty channels give two silent frames.
  std::vector<BitString> frames(divide_round_up(channels.front().size(), kHop) + 2);
  for (size_t i = 0; i < frames.size(); ++i) {
    std::vector<Spectrum> spectra;
    for (const Samples& samples : channels) spectra.push_back(Transform(samples, (i + 1) * kHop));
    frames[i] = WriteFrameThatFits(spectra, sample_rate, quantizer);
  }
  return frames;
}

}  // namespace qel::mkxma
