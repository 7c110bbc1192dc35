/*
 * Checks the text helpers: comparing, hashing, searching, splitting, path handling, conversion
 * between encodings, the growing string buffer and the wildcard matcher. The common rule is that
 * text is handled by code points, not bytes, and that case folding touches ASCII letters only.
 * Bytes that are not valid UTF-8 are tolerated and read one by one. The tests are independent of
 * each other; those for paths and wildcards run through tables, whose rows hold the less obvious
 * rules.
 */
#include <qel/filesystem/wildcard.h>
#include <qel/path.h>
#include <qel/string/string_buffer.h>
#include <qel/string/string_key.h>
#include <qel/string/utf8.h>
#include <qel/string/utf8_iterator.h>
#include <qel/vec128.h>

#include <catch2/catch_test_macros.hpp>
#include <sstream>
#include <unordered_map>

using namespace qel::string;
using namespace std::literals;
using Pieces = std::vector<std::string_view>;

namespace {

TEST_CASE("text compares and hashes by code points, with ASCII case folded on demand") {
  // Empty text leaves the 64-bit FNV-1a offset basis unchanged. A code point enters the hash as
  // four bytes, so the result differs from that of hashing the UTF-8 bytes.
  CHECK(utf8_hash_fnv1a("") == 0xCBF29CE484222325);
  CHECK(utf8_hash_fnv1a("\u00E4") == 0xC9E64B94268CFC51);  // The bytes E4 00 00 00.
  CHECK(utf8_hash_fnv1a_case("Default.XEX") == utf8_hash_fnv1a("default.xex"));
  CHECK(utf8_equal_case("\u00C4B", "\u00C4b"));
  CHECK_FALSE(utf8_equal_case("\u00C4", "\u00E4"));
  CHECK(utf8_equal_z("ab", "ab\0x"s));
  // The comparison ends at a zero, yet an empty text does not equal one that begins with a zero.
  CHECK_FALSE(utf8_equal_z("", "\0"s));
  CHECK_FALSE(utf8_equal_z("ab", "Ab"));
  CHECK(utf8_equal_case_z("ab\0x"s, "AB\0y"s));
  CHECK(utf8_ends_with_case("README.txt", ".TXT"));
  CHECK_FALSE(utf8_ends_with_case("txt", ".TXT"));
  CHECK(utf8_starts_with_case("README", "read"));
  CHECK(utf8_starts_with("\u00E4b", U'\u00E4'));
  CHECK(utf8_count("a\u00E4\U0001F600") == 3);
}

TEST_CASE("text is searched and split at whole code points") {
  // The second text is searched for as a whole, not as a set of characters: "llo" starts at 2, and
  // "lox" is not found although l and o occur. The any_of functions below take a set.
  CHECK(utf8_find_first_of("hello", "llo") == 2);
  CHECK(utf8_find_first_of("hello", "lox") == std::string_view::npos);
  CHECK(utf8_find_first_of_case("hello", "LLO") == 2);
  CHECK(utf8_find_any_of("hello", "ol") == 2);
  CHECK(utf8_find_any_of_case("hello", "OL") == 2);
  // The text is the bytes C3 A4, and the set holds the code points C3 and A4. A search by bytes
  // would wrongly find a match here.
  CHECK(utf8_find_any_of("\u00E4", "\u00C3\u00A4") == std::string_view::npos);
  CHECK(utf8_find_any_of("hello", "") == 0);
  // A separator ends a piece, so the empty piece between two separators is kept, but nothing
  // follows the last one. The third argument drops empty pieces.
  CHECK(utf8_split("a//b/", "/") == Pieces{"a", "", "b"});
  CHECK(utf8_split("a//b/", "/", true) == Pieces{"a", "b"});
  CHECK(utf8_split("/a\u00E4b", "/\u00E4") == Pieces{"", "a", "b"});
  CHECK(utf8_split("", "/").empty());
}

TEST_CASE("paths are joined, taken apart and resolved") {
  CHECK(utf8_join_paths("a/", "b", '/') == "a/b");
  // Only a separator at the end of the left part is taken into account, so one at the start of the
  // right part is doubled.
  CHECK(utf8_join_paths("a", "/b", '/') == "a//b");
  CHECK(utf8_join_paths(Pieces{"", "a", "b"}, '\\') == "a\\b");
  CHECK(utf8_fix_path_separators("//a\\b/", '/') == "/a/b/");

  const struct {
    const char* path;
    const char* name;
    const char* base_name;
    const char* base;
    const char* canonical;
  } kCases[] = {
      {"a/b//", "b", "b", "a", "a/b"},
      {"a//b", "b", "b", "a", "a/b"},
      {"/a", "a", "a", "", "/a"},
      {"//", "", "", "", "/"},
      {"x/.profile", ".profile", ".profile", "x", "x/.profile"},
      {"a.tar.gz", "a.tar.gz", "a.tar", "", "a.tar.gz"},
      {"game:/b", "b", "b", "game:/", "game:/b"},
      {"game:/a/../../b", "b", "b", "game:/a/../..", "game:/b"},
      {"../a\\.\\b", "a\\.\\b", "a\\", "..", "a/b"},
  };
  // Names and bases are cut from the text as it stands, at the given separator only, so "a\.\b" is
  // one name and "game:/a/../.." stays unresolved. Canonical paths accept both separators and
  // resolve the dots; a ".." that would climb above the start or above "game:/" is dropped. A dot
  // at the start of a name begins no extension.
  for (const auto& [path, name, base_name, base, canonical] : kCases) {
    INFO(path);
    CHECK(utf8_find_name_from_path(path, '/') == name);
    CHECK(utf8_find_base_name_from_path(path, '/') == base_name);
    CHECK(utf8_find_base_path(path, '/') == base);
    CHECK(utf8_canonicalize_path(path, '/') == canonical);
  }
  // The leading separator survives when '/' is asked for, as in the table, but not with a
  // backslash.
  CHECK(utf8_canonicalize_path("/a", '\\') == "a");
}

TEST_CASE("text that is not UTF-8 is read as ISO-8859-1 and stops nothing") {
  CHECK(utf8_from_bytes("caf\xE9") == "caf\u00E9");
  CHECK(utf8_from_bytes("caf\u00E9") == "caf\u00E9");
  // The choice is made for each stretch, not for the whole text: the lone E9 bytes are converted,
  // while the valid sequence between them is kept.
  CHECK(utf8_from_bytes("game:\\caf\xE9\\caf\u00E9/\xE9") == "game:\\caf\u00E9\\caf\u00E9/\u00E9");
  CHECK(to_utf16("caf\xE9") == u"caf\u00E9");
  // A surrogate without its partner has no UTF-8 form and becomes U+FFFD.
  CHECK(to_utf8(u"\xD800x\xDC00"s) == "\uFFFDx\uFFFD");
  CHECK(utf8_split("a\xE9/\xFF", "/") == Pieces{"a\xE9", "\xFF"});
  CHECK(utf8_count("\xE9\xFF") == 2);
  CHECK(qel::path_to_utf8("\xE9") == "\u00E9");
}

TEST_CASE("iterators walk the code points of a part of the text") {
  const auto [begin, end] = make_citer("a\u00E4b");
  const auto second = std::next(begin);
  // A range may start inside the text. The two-byte character and the b give a length of 3 bytes;
  // a range whose end comes before its start throws.
  const auto [first, last] = make_citer(second, end);
  CHECK(std::u32string(first, last) == U"\u00E4b");
  CHECK(byte_length(first, last) == 3);
  CHECK_THROWS_AS(make_citer(end, second), std::out_of_range);
}

TEST_CASE("a vector prints as numbers and as bits") {
  const qel::vec128_s value = {{0x3F800000, 0x3F000000, 0, 0xC0400000}};
  std::ostringstream bits;
  bits << value;
  CHECK(to_string(value) == "(1, 0.5, 0, -3)");
  CHECK(bits.str() == "[3F800000 3F000000 00000000 C0400000]");
}

TEST_CASE("UTF-16 and UTF-8 carry every character over") {
  const std::u16string text = u"a\0\u00E4\uFFFF\U0001F600\U0010FFFF"s;
  CHECK(to_utf16(to_utf8(text)) == text);
  CHECK(to_utf8(u"\U0001F600") == "\U0001F600");
  CHECK(qel::path_to_utf16(qel::to_path(u"a/\u00E4")) == u"a/\u00E4");
}

TEST_CASE("a key finds its entry in any ASCII case, also by borrowed text") {
  std::unordered_map<string_key_case, int> map;
  map.emplace(string_key_case::create("Event"), 1);
  // The lookup works only if the hash folds case just as the comparison does; otherwise the two
  // spellings could fall into different buckets.
  CHECK(map.contains(string_key_case("eVENT"sv)));
  CHECK_FALSE(map.contains(string_key_case("Events"sv)));
}

TEST_CASE("a string buffer grows in steps and always ends with a zero") {
  StringBuffer buffer;
  CHECK(buffer.capacity() == 16384);
  // 16383 characters and the closing zero fill the capacity exactly. Two more need 16386 bytes,
  // which takes the next step of 16384.
  buffer.Append('x', 16383);
  CHECK(buffer.capacity() == 16384);
  buffer.Append("yz");
  CHECK(buffer.capacity() == 32768);
  CHECK(buffer.to_string() == std::string(16383, 'x') + "yz");
  buffer.Reset();
  // Formatted text is cut at a zero inside an argument, so the b is lost.
  buffer.AppendFormat("{:02}{}", 7, "a\0b"sv);
  CHECK(buffer.to_string_view() == "07a");
  CHECK(buffer.to_string_view().data()[buffer.length()] == '\0');
}

void AppendPrintf(StringBuffer& buffer, const char* format, ...) {
  va_list args;
  va_start(args, format);
  // After this call the value of args is indeterminate, so it may only be passed to va_end.
  buffer.AppendVarargs(format, args);
  va_end(args);
}

TEST_CASE("a string buffer formats as printf does") {
  StringBuffer buffer;
  buffer.Append("> ");
  AppendPrintf(buffer, "%s", "");
  // The output is 1 + 20000 characters long and exceeds the buffer's initial capacity, so
  // formatting has to make room for it.
  AppendPrintf(buffer, "%d%20000s", 5, "x");
  CHECK(buffer.to_string() == "> 5" + std::string(19999, ' ') + "x");
}

TEST_CASE("wildcards match from left to right, each piece at its first place") {
  const struct {
    const char* pattern;
    const char* name;
    bool matches;
  } kCases[] = {
      {"", "any", true},
      {"*", "any", true},
      {"readme", "README", true},
      {"readme", "readme2", false},
      {"*.xex", "default.XEX", true},
      {"*.xex", "a.xex.xex", false},
      {"a*", "Abc", true},
      {"a*", "ba", false},
      {"a?", "ab", true},
      {"a?", "abc", true},
      {"a?", "a", false},
      {"???", "ab", false},
      {"?", "\u00E4", true},
      {"a??d", "abcd", true},
      {"a*b*c", "abc", true},
      {"a*b*c", "aXbYc", true},
      {"a*b*c", "aXbYcZ", false},
  };
  // A star takes the first place where the next piece fits and never tries a later one: in
  // "a.xex.xex" the piece ".xex" matches at 1, the second ".xex" is left over, and the match
  // fails. Left-over text is accepted after a final star or question mark, so "a?" matches "abc".
  // A question mark stands for one code point, of whatever length in bytes.
  for (const auto& [pattern, name, matches] : kCases) {
    INFO(pattern << " and " << name);
    qel::filesystem::WildcardEngine engine;
    engine.SetRule(pattern);
    CHECK(engine.Match(name) == matches);
  }
}

}  // namespace
