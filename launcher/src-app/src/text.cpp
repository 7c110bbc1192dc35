/*
 * Helpers for trimming, comparing, splitting, parsing and printing text. Case and white space
 * follow ASCII rules whatever the locale. The functions that return a string_view point into the
 * caller's text, which must outlive the result.
 */
#include "text.h"

#include <glib.h>

#include <algorithm>
#include <charconv>
#include <cmath>

namespace orrun {

std::string_view trim(std::string_view text) {
  while (!text.empty() && g_ascii_isspace(text.front())) text.remove_prefix(1);
  while (!text.empty() && g_ascii_isspace(text.back())) text.remove_suffix(1);
  return text;
}

std::string to_ascii_lower(std::string text) {
  std::ranges::transform(text, text.begin(), g_ascii_tolower);
  return text;
}

bool equals_ignoring_ascii_case(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, g_ascii_tolower, g_ascii_tolower);
}

std::string to_valid_utf8(std::string_view bytes) {
  // An empty view may have a null data(), which must not reach GLib.
  if (bytes.empty()) return {};
  const g_autofree char* text = g_utf8_make_valid(bytes.data(), static_cast<gssize>(bytes.size()));
  return text;
}

std::optional<double> parse_number(std::string_view text) {
  double value = 0;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), value);
  // The whole text has to be a finite number: "12.5" passes, while "12x", " 12", "inf" and an
  // empty text do not.
  if (error != std::errc() || end != text.end() || !std::isfinite(value)) return std::nullopt;
  return value;
}

std::string_view take_until(std::string_view& text, char separator) {
  const std::string_view head = text.substr(0, text.find(separator));
  // Removes the separator too, but never more than there is: "a,b" yields "a" and leaves "b", and
  // the next call yields "b" and leaves nothing.
  text.remove_prefix(std::min(head.size() + 1, text.size()));
  return head;
}

std::string_view after_last_slash(std::string_view path) {
  // Without a slash, rfind gives npos, and npos + 1 wraps to 0, so the whole text is returned.
  return path.substr(path.rfind('/') + 1);
}

void print_line(std::FILE* stream, std::string_view line) {
  // Text and newline go out in one write, so that lines from several threads do not mix.
  const std::string whole = std::string(line) + '\n';
  std::fwrite(whole.data(), 1, whole.size(), stream);
  std::fflush(stream);
}

}  // namespace orrun
