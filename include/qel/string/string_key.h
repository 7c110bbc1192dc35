#pragma once

#include <qel/string/utf8.h>

#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>

namespace qel::string {

namespace detail {

// Text that a map key owns, or borrows for a look-up without a copy.
class string_key_base {
 public:
  explicit string_key_base(std::string text) : text_(std::move(text)) {}
  explicit string_key_base(std::string_view text) : text_(text) {}

  std::string_view view() const {
    const auto* owned = std::get_if<std::string>(&text_);
    return owned ? std::string_view(*owned) : std::get<std::string_view>(text_);
  }

 private:
  std::variant<std::string, std::string_view> text_;
};

}  // namespace detail

// A map key that takes ASCII letters of either case for the same. Made of a string_view it refers
// to that text: store only keys made of a std::string or by create().
class string_key_case : public detail::string_key_base {
 public:
  using string_key_base::string_key_base;
  static string_key_case create(std::string_view text) {
    return string_key_case(std::string(text));
  }

  std::size_t hash() const { return utf8_hash_fnv1a_case(view()); }
  bool operator==(const string_key_case& other) const {
    return utf8_equal_case(view(), other.view());
  }

  struct Hash {
    std::size_t operator()(const string_key_case& key) const { return key.hash(); }
  };
};

}  // namespace qel::string

template <>
struct std::hash<qel::string::string_key_case> : qel::string::string_key_case::Hash {};
