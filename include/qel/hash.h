#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace qel {

// The XXH3 128-bit hash of the bytes as 32 lower-case hexadecimal digits. Stamp files keep the
// text, so it is the same on every machine.
std::string hash_bytes(std::string_view data);

// The hash of a file's whole content, or an empty text when it cannot be read.
std::string hash_file(const std::filesystem::path& path);

}  // namespace qel
