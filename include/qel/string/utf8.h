#pragma once

#include <qel/types.h>

#include <string>
#include <string_view>
#include <vector>

// All text of the runtime is UTF-8. These functions compare, search and split text by code points;
// the ones whose names end in _case ignore the case of ASCII letters. Offsets are in bytes, npos is
// "not found".
//
// Names from disc images and text from the guest need not be UTF-8: convert them with
// utf8_from_bytes on input. The functions here do not fail on invalid text.
namespace qel::string {

// Unpaired surrogates become U+FFFD.
std::string to_utf8(std::u16string_view text);
std::u16string to_utf16(std::string_view text);
// Throws utf8::invalid_code_point for what is none.
std::string to_string(char32_t code_point);

// The text itself when it is valid UTF-8, else its bytes converted from ISO-8859-1. So a file can
// be looked up by the name shown to the guest and by its original bytes. Each name of a path is
// converted by itself.
std::string utf8_from_bytes(std::string_view bytes);

constexpr char32_t lower_ascii(char32_t c) { return c >= U'A' && c <= U'Z' ? c + 32 : c; }
constexpr char32_t upper_ascii(char32_t c) { return c >= U'a' && c <= U'z' ? c - 32 : c; }
constexpr bool equal_ascii_case(char32_t a, char32_t b) { return lower_ascii(a) == lower_ascii(b); }

std::size_t utf8_count(std::string_view text);
std::string utf8_lower_ascii(std::string_view text);
std::string utf8_upper_ascii(std::string_view text);

// FNV-1a over the code points, four bytes each.
u64 utf8_hash_fnv1a(std::string_view text);
u64 utf8_hash_fnv1a_case(std::string_view text);

// The pieces between the delimiters, each of which is one code point. A delimiter at the end starts
// no further piece.
std::vector<std::string_view> utf8_split(std::string_view text, std::string_view delimiters,
                                         bool remove_empty = false);

bool utf8_equal_case(std::string_view a, std::string_view b);
// Compare up to the first zero, like C strings in fixed buffers.
bool utf8_equal_z(std::string_view a, std::string_view b);
bool utf8_equal_case_z(std::string_view a, std::string_view b);

// Finds the first code point that is one of `set`; an empty set is found at 0.
std::size_t utf8_find_any_of(std::string_view text, std::string_view set);
std::size_t utf8_find_any_of_case(std::string_view text, std::string_view set);
// Finds the whole needle.
std::size_t utf8_find_first_of(std::string_view text, std::string_view needle);
std::size_t utf8_find_first_of_case(std::string_view text, std::string_view needle);

bool utf8_starts_with(std::string_view text, char32_t code_point);
bool utf8_starts_with(std::string_view text, std::string_view prefix);
bool utf8_starts_with_case(std::string_view text, std::string_view prefix);
bool utf8_ends_with(std::string_view text, std::string_view suffix);
bool utf8_ends_with_case(std::string_view text, std::string_view suffix);

// Paths. Where a function takes the separator, only that one counts, save that splitting, fixing
// and canonicalising read both the slash and the backslash.

std::vector<std::string_view> utf8_split_path(std::string_view path);

// Puts one separator between the pieces unless the left one ends with it.
std::string utf8_join_paths(std::string_view left, std::string_view right, char32_t separator);
std::string utf8_join_paths(const std::vector<std::string>& pieces, char32_t separator);
std::string utf8_join_paths(const std::vector<std::string_view>& pieces, char32_t separator);

// Every run of separators becomes one `separator`.
std::string utf8_fix_path_separators(std::string_view path, char32_t separator);

// The last component; the same without its extension; and the parent path, which keeps its
// separator when it is the root of a device ("game:/").
std::string utf8_find_name_from_path(std::string_view path, char32_t separator);
std::string utf8_find_base_name_from_path(std::string_view path, char32_t separator);
std::string utf8_find_base_path(std::string_view path, char32_t separator);

// Resolves "." and "..", which never climbs above the start of the path or its device.
std::string utf8_canonicalize_path(std::string_view path, char32_t separator);

}  // namespace qel::string
