#pragma once

#include <filesystem>
#include <string_view>
#include <system_error>

namespace qel::filesystem {

// Gives the file this content, or leaves it as it was: the text is written to a file beside it,
// which takes its place once it is safely on the disk. Creates the file when there is none.
[[nodiscard]] std::error_code ReplaceFile(const std::filesystem::path& path,
                                          std::string_view content);

}  // namespace qel::filesystem
