#pragma once

#include <qel/types.h>

#include <span>

namespace qel::runtime {

// Fills `output` from an LZX stream. The stream may refer back to the bytes of `reference` as if
// they stood in front of the output. False when the stream is damaged.
bool DecompressLzx(std::span<const u8> stream, u32 window_size, std::span<const u8> reference,
                   std::span<u8> output);

}  // namespace qel::runtime
