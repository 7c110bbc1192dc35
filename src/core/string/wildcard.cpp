/*
 * Matches names against patterns with * and ?, ignoring ASCII case. SetRule cuts a pattern into
 * literal pieces and runs of question marks, and Match applies these rules in order. They share an
 * offset, which each successful Check moves past what it matched.
 */
#include <qel/filesystem/wildcard.h>
#include <qel/string/utf8.h>

namespace qel::filesystem {

WildcardRule::WildcardRule(std::string_view text, const WildcardFlags& flags)
    : match_(string::utf8_lower_ascii(text)), flags_(flags) {}

bool WildcardRule::Check(std::string_view name, std::size_t* offset) const {
  // The offset does not pass the end of the name, so the subtraction below cannot wrap.
  if (match_.empty()) return true;
  if (name.size() - *offset < match_.size()) return false;
  if (flags_.any_chars) {
    *offset += match_.size();
    return true;
  }
  // Text skipped by this search is what a * stands for, unless the rule is anchored to the offset.
  const std::size_t found = name.find(match_, *offset);
  if (found == name.npos) return false;
  const std::size_t end = found + match_.size();
  if (flags_.anchored_start && found != *offset) return false;
  if (flags_.anchored_end && end != name.size()) return false;
  *offset = end;
  return true;
}

void WildcardEngine::SetRule(std::string_view pattern) {
  rules_.clear();
  WildcardFlags flags = WildcardFlags::FIRST;
  std::size_t position = 0;
  while (position < pattern.size()) {
    const std::size_t wildcard = pattern.find_first_of("*?", position);
    if (wildcard == pattern.npos) {
      rules_.emplace_back(pattern.substr(position),
                          position > 0 ? WildcardFlags::LAST : WildcardFlags::FIRST_AND_LAST);
      return;
    }
    if (wildcard > position) {
      rules_.emplace_back(pattern.substr(position, wildcard - position), flags);
    }
    position = wildcard + 1;
    if (pattern[wildcard] == '?') {
      // The minimum handles question marks that run to the end of the pattern.
      position = std::min(pattern.find_first_not_of('?', wildcard), pattern.size());
      rules_.emplace_back(pattern.substr(wildcard, position - wildcard), WildcardFlags::ANY);
    }
    flags = WildcardFlags();
  }
}

bool WildcardEngine::Match(std::string_view name) const {
  // The rules hold lowered text, so the name must be lowered too.
  const std::string lower = string::utf8_lower_ascii(name);
  std::size_t offset = 0;
  for (const WildcardRule& rule : rules_) {
    if (!rule.Check(lower, &offset)) return false;
  }
  return true;
}

}  // namespace qel::filesystem
