#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace qel {

std::filesystem::path to_path(std::string_view utf8);
std::filesystem::path to_path(std::u16string_view utf16);

// Returns valid UTF-8 even for a host file whose name is not. Open files by their path, not by this
// text.
std::string path_to_utf8(const std::filesystem::path& path);
std::u16string path_to_utf16(const std::filesystem::path& path);

}  // namespace qel
