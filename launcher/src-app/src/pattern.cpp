/*
 * Compiles expressions with PCRE2 and returns matches as views into the searched text, so a Match
 * is valid only as long as that text.
 */
#include "pattern.h"

// Must come before the include: it maps PCRE2's unsuffixed names to the 8-bit library.
#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

#include <stdexcept>

namespace orrun {

Pattern::Pattern(const std::string& expression) : code_(nullptr, pcre2_code_free) {
  int error;
  PCRE2_SIZE error_offset;
  code_.reset(pcre2_compile(reinterpret_cast<PCRE2_SPTR>(expression.data()), expression.size(), 0,
                            &error, &error_offset, nullptr));
  if (!code_) throw std::invalid_argument("bad regular expression: " + expression);
  // If this fails, the expression is interpreted.
  pcre2_jit_compile(code_.get(), PCRE2_JIT_COMPLETE);
}

std::optional<Pattern::Match> Pattern::search(std::string_view text) const {
  Match match;
  // A search writes to this, so each thread has its own, which all patterns share and reuse. That
  // is what lets several threads search with one const Pattern.
  thread_local const std::unique_ptr<pcre2_match_data, decltype(&pcre2_match_data_free)> data(
      pcre2_match_data_create(match.groups.size(), nullptr), pcre2_match_data_free);
  const int count = pcre2_match(code_.get(), reinterpret_cast<PCRE2_SPTR>(text.data()), text.size(),
                                0, 0, data.get(), nullptr);
  // Negative for no match or an error, and 0 when the expression has more groups than the four
  // slots hold.
  if (count <= 0) return std::nullopt;
  const PCRE2_SIZE* offsets = pcre2_get_ovector_pointer(data.get());
  for (int group = 0; group < count; ++group) {
    const PCRE2_SIZE begin = offsets[2 * group];
    const PCRE2_SIZE end = offsets[2 * group + 1];
    // A group that took no part in the match, as in the other branch of an alternation, keeps its
    // empty view.
    if (begin != PCRE2_UNSET) match.groups[group] = text.substr(begin, end - begin);
  }
  match.rest = text.substr(offsets[1]);
  return match;
}

}  // namespace orrun
