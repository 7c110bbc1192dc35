#pragma once

#include <qel/types.h>

#include <span>
#include <vector>

namespace qel::runtime {

// An LZX stream that holds the data as it is. Decoders of every window size read it.
std::vector<u8> StoreAsLzx(std::span<const u8> data);

}  // namespace qel::runtime
