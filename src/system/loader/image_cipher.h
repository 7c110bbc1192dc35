#pragma once

#include <qel/types.h>

#include <array>
#include <optional>
#include <span>
#include <string_view>

namespace qel::runtime {

using ImageKey = std::array<u8, 16>;

// Reads 32 hexadecimal digits.
std::optional<ImageKey> ParseImageKey(std::string_view text);

// AES-128 in the form that images use: blocks are chained, and the first one starts from zeros, so
// a single block is plain AES. Only whole blocks are changed; the rest of the data stays.
void EncryptImage(const ImageKey& key, std::span<u8> data);
void DecryptImage(const ImageKey& key, std::span<u8> data);

}  // namespace qel::runtime
