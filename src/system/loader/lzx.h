#pragma once

#include <qel/types.h>

#include <span>

namespace qel::runtime {

// Decompresses an LZX stream into `output`. The bytes of `reference` precede the output in the
// decoder's window, so the stream may refer to them. Returns false when the stream is damaged.
bool DecompressLzx(std::span<const u8> stream, u32 window_size, std::span<const u8> reference,
                   std::span<u8> output);

}  // namespace qel::runtime
