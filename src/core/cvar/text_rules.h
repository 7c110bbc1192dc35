#pragma once

#include <qel/cvar.h>

#include <charconv>
#include <concepts>
#include <string>
#include <string_view>

// How the values of flags are written as text. A function that returns false has stored nothing.

namespace qel::cvar {

inline bool ParseText(std::string_view text, bool& out) {
  out = text == "1" || text == "yes" || text == "true";
  return true;
}

// Reads up to the first character that is no digit.
template <std::integral T>
bool ParseText(std::string_view text, T& out) {
  return std::from_chars(text.data(), text.data() + text.size(), out).ec == std::errc();
}

inline bool ParseText(std::string_view text, double& out) {
  double number = 0;
  if (!ParseDouble(text, number)) return false;
  out = number;
  return true;
}

inline bool ParseText(std::string_view text, std::string& out) {
  out = text;
  return true;
}

}  // namespace qel::cvar
