/*
 * Splits, joins and normalizes path text without touching the file system. Splitting and fixing
 * accept both slashes, while joining and the find functions know only the separator they are
 * given. Canonicalizing splits a path, resolves its dots on a list of components and joins what is
 * left.
 */
#include <qel/string/utf8.h>

#include <algorithm>

namespace qel::string {
namespace {

constexpr std::string_view kSeparators = "\\/";

template <typename Piece>
std::string JoinAll(const std::vector<Piece>& pieces, char32_t separator) {
  std::string path;
  // The first piece is joined to an empty path and so gets no separator before it.
  for (const Piece& piece : pieces) path = utf8_join_paths(path, piece, separator);
  return path;
}

std::string_view WithoutTrailing(std::string_view text, std::string_view separator) {
  while (text.ends_with(separator)) text.remove_suffix(separator.size());
  return text;
}

}  // namespace

std::vector<std::string_view> utf8_split_path(std::string_view path) {
  // Empty pieces are dropped, and with them any sign of a leading or trailing separator.
  return utf8_split(path, kSeparators, true);
}

std::string utf8_join_paths(std::string_view left, std::string_view right, char32_t separator) {
  if (left.empty()) return std::string(right);
  std::string path(left);
  if (right.empty()) return path;
  const std::string text = to_string(separator);
  // Only the left side is checked: "a/" and "b" give "a/b", but "a" and "/b" give "a//b".
  if (!path.ends_with(text)) path += text;
  return path.append(right);
}

std::string utf8_join_paths(const std::vector<std::string>& pieces, char32_t separator) {
  return JoinAll(pieces, separator);
}

std::string utf8_join_paths(const std::vector<std::string_view>& pieces, char32_t separator) {
  return JoinAll(pieces, separator);
}

std::string utf8_fix_path_separators(std::string_view path, char32_t separator) {
  const std::string text = to_string(separator);
  std::string fixed;
  bool in_run = false;
  for (const char c : path) {
    const bool is_separator = kSeparators.find(c) != kSeparators.npos;
    if (!is_separator) {
      fixed += c;
    } else if (!in_run) {
      // Only the first separator of a run is written, so "a\\/b" gets a single one.
      fixed += text;
    }
    in_run = is_separator;
  }
  return fixed;
}

std::string utf8_find_name_from_path(std::string_view path, char32_t separator) {
  const std::string text = to_string(separator);
  // Otherwise "a/b/" would give an empty name instead of "b".
  path = WithoutTrailing(path, text);
  const std::size_t last = path.rfind(text);
  return std::string(last == path.npos ? path : path.substr(last + text.size()));
}

std::string utf8_find_base_name_from_path(std::string_view path, char32_t separator) {
  std::string name = utf8_find_name_from_path(path, separator);
  const std::size_t dot = name.rfind('.');
  // A dot in front starts a hidden name, not an extension: ".profile" stays whole, "a.tar.gz"
  // becomes "a.tar".
  if (dot != 0 && dot != name.npos) name.resize(dot);
  return name;
}

std::string utf8_find_base_path(std::string_view path, char32_t separator) {
  const std::string text = to_string(separator);
  path = WithoutTrailing(path, text);
  const std::size_t last = path.rfind(text);
  if (last == path.npos) return {};
  const std::string_view with_separator = path.substr(0, last + text.size());
  const std::string_view base = WithoutTrailing(with_separator, text);
  // A drive keeps its separator: for '\', "C:\a" gives "C:\", while "C:\a\b" gives "C:\a". The
  // base of "/a" is empty.
  return std::string(base.ends_with(':') ? with_separator : base);
}

std::string utf8_canonicalize_path(std::string_view path, char32_t separator) {
  std::vector<std::string_view> kept;
  for (const std::string_view component : utf8_split_path(path)) {
    if (component == ".") continue;
    if (component != "..") {
      // A ".." with nothing before it is dropped, and a drive is not removed: "C:\a\..\..\b"
      // becomes "C:\b".
      kept.push_back(component);
    } else if (!kept.empty() && !kept.back().ends_with(':')) {
      kept.pop_back();
    }
  }
  const std::string joined = utf8_join_paths(kept, separator);
  // The split lost the leading separator, so it is put back here.
  return utf8_starts_with(path, separator) ? to_string(separator) + joined : joined;
}

}  // namespace qel::string
