#include "codegen/escape.h"

#include <fmt/format.h>
#include <qel/types.h>

namespace qel::codegen {

std::string EscapeForCpp(std::string_view text) {
  std::string escaped;
  for (const char c : text) {
    if (c == '"' || c == '\\') {
      escaped += '\\';
      escaped += c;
    } else if (static_cast<u8>(c) < 0x20 || c == 0x7F) {
      // Always three digits, so that a digit behind it is not taken for one of them.
      escaped += fmt::format("\\{:03o}", c);
    } else {
      escaped += c;
    }
  }
  return escaped;
}

std::string EscapeForCMake(std::string_view text) {
  std::string escaped;
  for (const char c : text) {
    if (c == '"' || c == '\\' || c == '$') escaped += '\\';
    escaped += c;
  }
  return escaped;
}

}  // namespace qel::codegen
