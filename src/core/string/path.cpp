/*
 * Converts between filesystem paths and UTF-8 or UTF-16 text, with UTF-8 as the step between.
 */
#include <qel/path.h>
#include <qel/string/utf8.h>

namespace qel {

std::filesystem::path to_path(std::string_view utf8) { return std::filesystem::path(utf8); }

std::filesystem::path to_path(std::u16string_view utf16) { return to_path(string::to_utf8(utf16)); }

std::string path_to_utf8(const std::filesystem::path& path) {
  // Names that are not valid UTF-8 are re-encoded, so they do not convert back to the same path.
  return string::utf8_from_bytes(path.native());
}

std::u16string path_to_utf16(const std::filesystem::path& path) {
  return string::to_utf16(path_to_utf8(path));
}

}  // namespace qel
