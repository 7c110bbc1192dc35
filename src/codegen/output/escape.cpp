#include "codegen/output/escape.h"

#include <fmt/format.h>
#include <qel/types.h>

#include <algorithm>

namespace qel::codegen {

bool IsIdentifier(std::string_view text) {
  const auto is_letter = [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
  };
  return !text.empty() && is_letter(text.front()) &&
         std::ranges::all_of(text, [&](char c) { return is_letter(c) || (c >= '0' && c <= '9'); });
}

std::string EscapeForCpp(std::string_view text) {
  std::string escaped;
  for (const char c : text) {
    if (c == '"' || c == '\\') {
      escaped += '\\';
      escaped += c;
    } else if (static_cast<u8>(c) < 0x20 || c == 0x7F) {
      // Always three digits, so that a following digit is not part of the escape sequence.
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
