#pragma once

#include <qel/types.h>

#include <span>
#include <vector>

#include "mkxma/bit_string.h"

// A minimal XMA encoder, for tests and sample programs: one full-length subframe per frame, flat
// scale factors, and every spectral line written as an escape code.
namespace qel::mkxma {

using Samples = std::vector<float>;  // one channel; full scale is 1

// A sine of amplitude `amplitude` that starts at phase 0.
Samples Tone(double frequency, u32 sample_rate, size_t count, double amplitude = 0.5);

// Encodes one or two channels of equal length. A silent frame is prepended, because the first frame
// has nothing to overlap with, and one appended, because a context holds back the last frame's
// tail. A context's output therefore starts with 320 samples of silence.
//
// `quantizer` goes from -31 (about 65 dB signal to noise) to 30; 0 gives about 40 dB. It is raised
// for a frame that would not fit in a packet.
std::vector<BitString> EncodeFrames(std::span<const Samples> channels, u32 sample_rate,
                                    int quantizer = 0);

}  // namespace qel::mkxma
