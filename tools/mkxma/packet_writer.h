#pragma once

#include <span>
#include <vector>

#include "mkxma/bit_string.h"

namespace qel::mkxma {

struct Stream {
  std::vector<u8> packets;         // a whole number of them
  std::vector<u32> frame_offsets;  // as a context's read offset and loop points count them
};

// Packs the frames back to back into the packets of a single XMA2 stream.
Stream PackFrames(std::span<const BitString> frames);

}  // namespace qel::mkxma
