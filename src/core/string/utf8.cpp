/*
 * Converts text between UTF-8 and UTF-16 and counts, hashes, splits, compares and searches UTF-8.
 * What needs whole characters steps through the text with FirstOf, which gets past malformed bytes
 * one at a time. Case is ignored for ASCII letters only, by lowering bytes in place, so offsets
 * found in a lowered copy also hold for the original.
 */
#include <qel/string/utf8.h>
#include <utf8.h>

#include <algorithm>

// Valid UTF-8 has the same order and the same parts whether it is read by bytes or by code points,
// and no byte of a longer character is an ASCII letter. So most functions here work on the bytes.

namespace qel::string {
namespace {

struct CodePoint {
  char32_t value;
  std::size_t size;
};

// The first code point of a non-empty text. A byte that starts no valid sequence is its own code
// point.
CodePoint FirstOf(std::string_view text) {
  // Without the cast, bytes from 0x80 up could be negative and pass as ASCII.
  const auto byte = static_cast<u8>(text.front());
  if (byte < 0x80) return {byte, 1};
  try {
    const char* next = text.data();
    const char32_t value = utf8::next(next, text.data() + text.size());
    return {value, static_cast<std::size_t>(next - text.data())};
  } catch (const utf8::exception&) {
    // A size of 1 keeps the callers' loops moving. A stray 0xFF is returned as U+00FF.
    return {byte, 1};
  }
}

char LowerByte(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }
char UpperByte(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; }
bool EqualBytesCase(char a, char b) { return LowerByte(a) == LowerByte(b); }

template <typename Convert>
std::string ConvertBytes(std::string_view text, Convert convert) {
  std::string result(text);
  std::ranges::transform(result, result.begin(), convert);
  return result;
}

// FNV-1a over the four bytes of each code point, lowest first. "a" is hashed as 61 00 00 00, so
// the result differs from a hash of the UTF-8 bytes.
template <typename Convert>
u64 HashCodePoints(std::string_view text, Convert convert) {
  u64 hash = 0xCBF29CE484222325;
  while (!text.empty()) {
    const auto [value, size] = FirstOf(text);
    const char32_t c = convert(value);
    for (int shift = 0; shift < 32; shift += 8) {
      hash = (hash ^ (c >> shift & 0xFF)) * 0x100000001B3;
    }
    text.remove_prefix(size);
  }
  return hash;
}

bool IsLeadSurrogate(char32_t c) { return (c & 0xFFFFFC00) == 0xD800; }
bool IsTrailSurrogate(char32_t c) { return (c & 0xFFFFFC00) == 0xDC00; }

std::string_view UpToZero(std::string_view text) { return text.substr(0, text.find('\0')); }

}  // namespace

std::string to_utf8(std::u16string_view text) {
  std::string result;
  for (std::size_t i = 0; i < text.size(); ++i) {
    char32_t c = text[i];
    if (IsLeadSurrogate(c) && i + 1 < text.size() && IsTrailSurrogate(text[i + 1])) {
      // Each half carries 10 bits: D83D DE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600. The
      // increment skips the second half.
      c = 0x10000 + ((c & 0x3FF) << 10) + (text[++i] & 0x3FF);
    } else if (IsLeadSurrogate(c) || IsTrailSurrogate(c)) {
      // A lone half has no UTF-8 form, and utf8::append would throw on it.
      c = 0xFFFD;
    }
    utf8::append(c, std::back_inserter(result));
  }
  return result;
}

std::u16string to_utf16(std::string_view text) {
  std::u16string result;
  while (!text.empty()) {
    const auto [value, size] = FirstOf(text);
    if (value < 0x10000) {
      result += static_cast<char16_t>(value);
    } else {
      // 0xD7C0 is 0xD800 less 0x40, which takes off the 0x10000 in the same step: 0x1F600 gives
      // D83D DE00.
      result += static_cast<char16_t>(0xD7C0 + (value >> 10));
      result += static_cast<char16_t>(0xDC00 + (value & 0x3FF));
    }
    text.remove_prefix(size);
  }
  return result;
}

std::string to_string(char32_t code_point) {
  std::string result;
  utf8::append(code_point, std::back_inserter(result));
  return result;
}

// Works on one name at a time, together with the separator after it, so that a malformed name
// leaves the others as they are.
std::string utf8_from_bytes(std::string_view bytes) {
  std::string result;
  for (std::size_t start = 0; start < bytes.size();) {
    // Without another separator the search gives npos. Taking the minimum before adding 1 keeps
    // that from wrapping to 0.
    const std::size_t end = std::min(bytes.find_first_of("\\/", start), bytes.size() - 1) + 1;
    const std::string_view name = bytes.substr(start, end - start);
    if (utf8::is_valid(name)) {
      result += name;
    } else {
      // Reads each byte as a code point of its own: a lone E9 becomes C3 A9.
      for (const char byte : name) result += to_string(static_cast<u8>(byte));
    }
    start = end;
  }
  return result;
}

std::size_t utf8_count(std::string_view text) {
  std::size_t count = 0;
  for (; !text.empty(); ++count) text.remove_prefix(FirstOf(text).size);
  return count;
}

std::string utf8_lower_ascii(std::string_view text) { return ConvertBytes(text, LowerByte); }
std::string utf8_upper_ascii(std::string_view text) { return ConvertBytes(text, UpperByte); }

u64 utf8_hash_fnv1a(std::string_view text) {
  return HashCodePoints(text, [](char32_t c) { return c; });
}

u64 utf8_hash_fnv1a_case(std::string_view text) { return HashCodePoints(text, lower_ascii); }

// The pieces are views into the text, which must outlive them. A delimiter at the very end adds no
// empty piece: "a,," split at commas gives "a" and "", or just "a" with remove_empty.
std::vector<std::string_view> utf8_split(std::string_view text, std::string_view delimiters,
                                         bool remove_empty) {
  std::vector<std::string_view> pieces;
  while (!text.empty()) {
    // An empty set would be found at 0 and cut the text at every character. Here it means a single
    // piece.
    const std::size_t end = delimiters.empty() ? text.npos : utf8_find_any_of(text, delimiters);
    if (end != 0 || !remove_empty) pieces.push_back(text.substr(0, end));
    if (end == text.npos) break;
    text.remove_prefix(end);
    // A delimiter may be longer than one byte.
    text.remove_prefix(FirstOf(text).size);
  }
  return pieces;
}

bool utf8_equal_case(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, EqualBytesCase);
}

// Compares up to the first zero byte. An empty text equals only another empty one, not one that
// starts with a zero.
bool utf8_equal_z(std::string_view a, std::string_view b) {
  return a.empty() == b.empty() && UpToZero(a) == UpToZero(b);
}

bool utf8_equal_case_z(std::string_view a, std::string_view b) {
  return a.empty() == b.empty() && utf8_equal_case(UpToZero(a), UpToZero(b));
}

std::size_t utf8_find_any_of(std::string_view text, std::string_view set) {
  if (set.empty()) return 0;
  for (std::size_t i = 0; i < text.size();) {
    const std::size_t size = FirstOf(text.substr(i)).size;
    // Looks for the bytes of the whole character, so é does not match another character that
    // shares its first byte.
    if (set.find(text.substr(i, size)) != set.npos) return i;
    i += size;
  }
  return text.npos;
}

std::size_t utf8_find_any_of_case(std::string_view text, std::string_view set) {
  return utf8_find_any_of(utf8_lower_ascii(text), utf8_lower_ascii(set));
}

std::size_t utf8_find_first_of(std::string_view text, std::string_view needle) {
  return text.find(needle);
}

std::size_t utf8_find_first_of_case(std::string_view text, std::string_view needle) {
  return utf8_lower_ascii(text).find(utf8_lower_ascii(needle));
}

bool utf8_starts_with(std::string_view text, char32_t code_point) {
  return !text.empty() && FirstOf(text).value == code_point;
}

bool utf8_starts_with(std::string_view text, std::string_view prefix) {
  return text.starts_with(prefix);
}

bool utf8_starts_with_case(std::string_view text, std::string_view prefix) {
  // A text shorter than the prefix is compared whole and fails on its length.
  return utf8_equal_case(text.substr(0, prefix.size()), prefix);
}

bool utf8_ends_with(std::string_view text, std::string_view suffix) {
  return text.ends_with(suffix);
}

bool utf8_ends_with_case(std::string_view text, std::string_view suffix) {
  // Checked first, because the subtraction below would wrap around.
  return text.size() >= suffix.size() &&
         utf8_equal_case(text.substr(text.size() - suffix.size()), suffix);
}

}  // namespace qel::string
