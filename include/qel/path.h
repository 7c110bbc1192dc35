#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace qel {

std::filesystem::path to_path(std::string_view utf8);
std::filesystem::path to_path(std::u16string_view utf16);

// Always valid text, also for a host file whose name is none. Open files by their path, not by
// this.
std::string path_to_utf8(const std::filesystem::path& path);
std::u16string path_to_utf16(const std::filesystem::path& path);

}  // namespace qel
