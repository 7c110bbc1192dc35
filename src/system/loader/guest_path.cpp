/*
 * Brings the spellings of a guest path to one lower-case form with forward slashes and without
 * device or leading slash, so that they can be compared as text.
 */
#include <qel/string/utf8.h>
#include <qel/system/user_module.h>

#include <algorithm>

namespace qel::system {

std::string NormalizeGuestPath(std::string_view path) {
  std::string normal = string::utf8_fix_path_separators(path, '/');
  const std::size_t colon = normal.find(':');
  // For D:\Media\A.BIN the colon is at 1, so the three characters D:/ go and the result is
  // media/a.bin.
  if (colon != normal.npos && normal.substr(colon).starts_with(":/")) normal.erase(0, colon + 2);
  normal = string::utf8_canonicalize_path(normal, '/');
  normal.erase(0, normal.find_first_not_of('/'));
  return string::utf8_lower_ascii(normal);
}

}  // namespace qel::system
