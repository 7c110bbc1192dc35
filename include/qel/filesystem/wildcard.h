#pragma once

#include <qel/types.h>

#include <string>
#include <string_view>
#include <vector>

namespace qel::filesystem {

struct WildcardFlags {
  bool anchored_start : 1 = false;
  bool anchored_end : 1 = false;
  bool any_chars : 1 = false;

  constexpr WildcardFlags() = default;
  constexpr WildcardFlags(bool anchored_start, bool anchored_end, bool any_chars)
      : anchored_start(anchored_start), anchored_end(anchored_end), any_chars(any_chars) {}

  static const WildcardFlags FIRST;
  static const WildcardFlags LAST;
  static const WildcardFlags ANY;
  static const WildcardFlags FIRST_AND_LAST;
};

inline constexpr WildcardFlags WildcardFlags::FIRST{true, false, false};
inline constexpr WildcardFlags WildcardFlags::LAST{false, true, false};
inline constexpr WildcardFlags WildcardFlags::ANY{false, false, true};
inline constexpr WildcardFlags WildcardFlags::FIRST_AND_LAST{true, true, false};

// One piece of a pattern: text to be found, or a run of any characters as long as the text.
class WildcardRule {
 public:
  WildcardRule(std::string_view text, const WildcardFlags& flags);

  // Tests the lower-case name from *offset on, and moves *offset after the matched part.
  bool Check(std::string_view name, std::size_t* offset) const;

 private:
  std::string match_;
  WildcardFlags flags_;
};

// Matches names against a pattern of "*" and "?" as guest folder queries do: without regard to
// ASCII case, from left to right, each piece at its first occurrence. Nothing is tried again, so
// "*.xex" does not match "a.xex.xex", and
// "?" takes one byte.
class WildcardEngine {
 public:
  void SetRule(std::string_view pattern);
  bool Match(std::string_view name) const;

 private:
  std::vector<WildcardRule> rules_;
};

}  // namespace qel::filesystem
