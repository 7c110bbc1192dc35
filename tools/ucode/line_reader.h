#pragma once

#include <fmt/format.h>

#include <charconv>
#include <map>
#include <optional>
#include <span>
#include <stdexcept>
#include <string_view>

#include "graphics/pipeline/shader/parsed_instruction.h"

namespace qel::ucode_tool {

// Never leaves Assemble, which adds the line number.
struct SyntaxError : std::runtime_error {
  template <typename... Args>
  explicit SyntaxError(fmt::format_string<Args...> format, Args&&... args)
      : runtime_error(fmt::format(format, std::forward<Args>(args)...)) {}
};

struct Predicate {
  bool is_predicated = false;
  bool condition = false;

  bool operator==(const Predicate&) const = default;
};

// Reads the tokens of one line without comments. Throws SyntaxError.
class LineReader {
 public:
  explicit LineReader(std::string_view line) : rest_(line) {}

  bool AtEnd();
  void ExpectEnd();
  // Consumes `text` if it comes next.
  bool Accept(std::string_view text);
  void Expect(std::string_view text);

  // Letters, digits and underscores; never empty.
  std::string_view Word();
  // Everything up to the next comma or space.
  std::string_view Value();
  // A number below `limit` that follows a prefix, as in "tf3".
  u32 Index(std::string_view prefix, u32 limit);

  Predicate ReadPredicate();

  struct Address {
    u32 index;
    graphics::InstructionStorageAddressingMode mode;
  };
  // "5", "[5]", "[5+aL]" or "[5+a0]".
  Address ReadAddress(u32 limit);
  // The same after an "r", without a0.
  Address ReadTempAddress();
  // The characters after a ".", or nothing.
  std::string_view ReadComponents();
  // A vector operand may name fewer than four components; the last one is repeated.
  graphics::InstructionOperand ReadOperand(u32 component_count);

 private:
  [[noreturn]] void FailExpecting(std::string_view expected);
  std::string_view TakeWhile(bool (*matches)(char));

  std::string_view rest_;
};

// The "Key=value" list that ends a line. Throws SyntaxError.
class Options {
 public:
  explicit Options(LineReader& reader);

  std::optional<std::string_view> Take(std::string_view key);
  bool Flag(std::string_view key, bool default_value = false);
  i32 Integer(std::string_view key, i32 min, i32 max, i32 default_value = 0);
  // A multiple of 1 / `steps`, as the value of a signed field of `bits` bits.
  i32 FixedPoint(std::string_view key, u32 steps, u32 bits);
  // The position of the value among the names.
  u32 Choice(std::string_view key, std::span<const char* const> names, u32 default_value);
  // Fails when a key was not taken.
  void ExpectEnd() const;

 private:
  std::map<std::string_view, std::string_view> values_;
};

// Nothing unless all of the text is the number.
template <typename T>
std::optional<T> ParseNumber(std::string_view text) {
  T value;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return value;
}

}  // namespace qel::ucode_tool
