#pragma once

#include <cstdio>
#include <optional>
#include <string>
#include <string_view>

namespace orrun {

std::string_view trim(std::string_view text);
std::string to_ascii_lower(std::string text);
bool equals_ignoring_ascii_case(std::string_view a, std::string_view b);
// Replaces invalid sequences with U+FFFD.
std::string to_valid_utf8(std::string_view bytes);
// The whole text as a finite number, independent of the locale.
std::optional<double> parse_number(std::string_view text);

// Removes and returns what precedes the first `separator`, or all of `text` if there is none.
std::string_view take_until(std::string_view& text, char separator);
std::string_view after_last_slash(std::string_view path);

// Writes the line and flushes it, because scripts read the launcher's output through a pipe.
void print_line(std::FILE* stream, std::string_view line);

}  // namespace orrun
