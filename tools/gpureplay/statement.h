#pragma once

#include <qel/types.h>

#include <deque>
#include <map>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "gpureplay/fields.h"

namespace qel::gpureplay {

// Its text starts with the file and the line.
struct SceneError : std::runtime_error {
  using runtime_error::runtime_error;
};

using Definitions = std::map<std::string, i64, std::less<>>;

// A line of a scene and the more deeply indented lines below it. Reading takes its words from the
// front; whatever does not fit throws a SceneError.
class Statement {
 public:
  static std::vector<Statement> Split(std::string_view text, std::string_view source_name,
                                      const Definitions& definitions);

  [[noreturn]] void Fail(std::string_view message) const;

  // Whether a word is left that is no KEY=VALUE pair.
  bool HasValue() const { return !values_.empty(); }
  std::string_view Peek() const { return HasValue() ? values_.front() : std::string_view(); }
  std::string_view Word(std::string_view expected);
  u32 Number(std::string_view expected) { return static_cast<u32>(ParseInteger(Word(expected))); }
  // A float if it has a decimal point or `is_float` says so and it is not hexadecimal.
  u32 Bits(bool is_float);
  // The number of a name such as "tf3".
  u32 Numbered(std::string_view prefix, u32 count);
  u32 Enumerator(const Field& field) {
    return static_cast<u32>(ParseField(field, Word(field.name)));
  }

  // The numbers of "64x32" or "0,0,8,8".
  std::vector<u32> ParseList(std::string_view text, char separator, size_t min, size_t max) const;
  std::optional<std::string_view> TakeOption(std::string_view key);
  // Stores the pairs whose keys name fields of the layout.
  void TakeFields(Layout layout, std::span<u32> words);
  // The lines below the first, as they are.
  std::string_view TakeBody();
  // Fails if anything is left.
  void Finish() const;

 private:
  Statement(std::string location, const Definitions& definitions)
      : location_(std::move(location)), definitions_(&definitions) {}

  void AddLine(std::string_view line);
  i64 ParseInteger(std::string_view text) const;
  i64 ParseField(const Field& field, std::string_view text) const;

  std::string location_;
  const Definitions* definitions_;
  std::deque<std::string_view> values_;
  std::vector<std::pair<std::string_view, std::string_view>> options_;
  std::string body_;
};

}  // namespace qel::gpureplay
