#pragma once

#include <string_view>

namespace qel::ui {

// The category of the console's own replies.
inline constexpr std::string_view kConsoleCategory = "console";

inline std::string_view TrimSpaces(std::string_view text) {
  const size_t first = text.find_first_not_of(' ');
  return first == text.npos ? "" : text.substr(first, text.find_last_not_of(' ') + 1 - first);
}

}  // namespace qel::ui
