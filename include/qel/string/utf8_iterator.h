#pragma once

#include <utf8.h>

#include <string_view>
#include <utility>

namespace qel::string {

// Walks valid UTF-8 by code points; text that is not raises utf8::exception.
using utf8_iterator = utf8::iterator<std::string_view::const_iterator>;

inline std::pair<utf8_iterator, utf8_iterator> make_citer(std::string_view text) {
  return {utf8_iterator(text.begin(), text.begin(), text.end()),
          utf8_iterator(text.end(), text.begin(), text.end())};
}

// The part between two iterators. Throws std::out_of_range when they are the wrong way round.
inline std::pair<utf8_iterator, utf8_iterator> make_citer(const utf8_iterator& first,
                                                          const utf8_iterator& last) {
  return {utf8_iterator(first.base(), first.base(), last.base()),
          utf8_iterator(last.base(), first.base(), last.base())};
}

inline std::size_t byte_length(const utf8_iterator& first, const utf8_iterator& last) {
  return static_cast<std::size_t>(last.base() - first.base());
}

}  // namespace qel::string
