/*
 * Cuts one line of text into tokens from the front. The readers skip leading spaces and shrink
 * rest_, so there is no going back; Accept tests for one alternative and lets the caller try
 * another, while the Expect functions throw. Options then takes the tail of the line as pairs of
 * key and value, hands each out once, and its ExpectEnd reports a key that nobody asked for. Words
 * and option values are views into the caller's text, which must outlive them.
 */
#include "ucode/line_reader.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <cctype>
#include <cmath>

namespace qel::ucode_tool {
namespace {

using namespace graphics;
using AddressingMode = InstructionStorageAddressingMode;

// The cast matters here and below: these C functions are undefined for a negative char.
bool IsSpace(char c) { return std::isspace(static_cast<u8>(c)); }
bool IsDigit(char c) { return std::isdigit(static_cast<u8>(c)); }
bool IsWordCharacter(char c) { return std::isalnum(static_cast<u8>(c)) || c == '_'; }

}  // namespace

std::string_view LineReader::TakeWhile(bool (*matches)(char)) {
  const std::string_view taken(rest_.begin(), std::ranges::find_if_not(rest_, matches));
  rest_.remove_prefix(taken.size());
  return taken;
}

void LineReader::FailExpecting(std::string_view expected) {
  if (AtEnd()) throw SyntaxError("expected {} at the end of the line", expected);
  throw SyntaxError("expected {} at '{}'", expected, rest_);
}

bool LineReader::AtEnd() {
  TakeWhile(IsSpace);
  return rest_.empty();
}

void LineReader::ExpectEnd() {
  if (!AtEnd()) FailExpecting("the end of the line");
}

// Matches a bare prefix, not a whole word: on "c12", Accept("c") succeeds and leaves "12". Empty
// text always matches, which ReadAddress uses for an index without a prefix.
bool LineReader::Accept(std::string_view text) {
  TakeWhile(IsSpace);
  if (!rest_.starts_with(text)) return false;
  rest_.remove_prefix(text.size());
  return true;
}

void LineReader::Expect(std::string_view text) {
  if (!Accept(text)) FailExpecting(fmt::format("'{}'", text));
}

std::string_view LineReader::Word() {
  TakeWhile(IsSpace);
  const std::string_view word = TakeWhile(IsWordCharacter);
  if (word.empty()) FailExpecting("a name");
  return word;
}

std::string_view LineReader::Value() {
  TakeWhile(IsSpace);
  return TakeWhile([](char c) { return c != ',' && !IsSpace(c); });
}

// The digits must touch the prefix. With the prefix "tf" and a limit of 32, "tf31" gives 31, while
// "tf 3" and "tf32" throw.
u32 LineReader::Index(std::string_view prefix, u32 limit) {
  Expect(prefix);
  const std::optional<u32> index = ParseNumber<u32>(TakeWhile(IsDigit));
  if (!index) FailExpecting("a number");
  if (*index >= limit)
    throw SyntaxError("{}{} is out of range (0 to {})", prefix, *index, limit - 1);
  return *index;
}

// A line without a predicate gives {false, false}, and "(!p0)" gives {true, false}.
Predicate LineReader::ReadPredicate() {
  if (Accept("(p0)")) return {true, true};
  return {Accept("(!p0)"), false};
}

LineReader::Address LineReader::ReadAddress(u32 limit) {
  const bool has_brackets = Accept("[");
  Address address{Index("", limit), AddressingMode::kAbsolute};
  if (!has_brackets) return address;
  if (Accept("+")) {
    address.mode = AddressingMode::kAddressRegisterRelative;
    if (!Accept("a0")) {
      Expect("aL");
      address.mode = AddressingMode::kLoopRelative;
    }
  }
  Expect("]");
  return address;
}

LineReader::Address LineReader::ReadTempAddress() {
  const Address address = ReadAddress(xenos::kMaxShaderTempRegisters);
  if (address.mode == AddressingMode::kAddressRegisterRelative) {
    throw SyntaxError("a register can be relative to aL, but not to a0");
  }
  return address;
}

std::string_view LineReader::ReadComponents() { return Accept(".") ? Word() : ""; }

// Reads the parts in a fixed order: minus, "c" or "r", "_abs", address, swizzle, as in
// "-c_abs[5+aL].xy".
InstructionOperand LineReader::ReadOperand(u32 component_count) {
  InstructionOperand operand{.is_negated = Accept("-"), .component_count = component_count};
  const bool is_constant = Accept("c");
  if (!is_constant && !Accept("r")) FailExpecting("a register or a constant");
  if (is_constant) operand.storage_source = InstructionStorageSource::kFloatConstant;
  operand.is_absolute_value = Accept("_abs");
  const Address address =
      is_constant ? ReadAddress(ucode::kStageFloatConstantCount) : ReadTempAddress();
  operand.storage_index = address.index;
  operand.addressing_mode = address.mode;

  const std::string_view names = ReadComponents();
  if (component_count == 4 ? names.size() > 4 : names.size() != component_count) {
    throw SyntaxError("this operand takes {} component(s), not '.{}'", component_count, names);
  }
  // Only a four-component operand gets here without names; it keeps the default swizzle.
  if (names.empty()) return operand;
  for (std::size_t i = 0; i < component_count; ++i) {
    // The last name repeats, so ".xy" reads as x, y, y, y. The position in "xyzw" becomes the
    // SwizzleSource value.
    const auto component = std::string_view("xyzw").find(names[std::min(i, names.size() - 1)]);
    if (component == std::string_view::npos) throw SyntaxError("'.{}' is not a swizzle", names);
    operand.components[i] = static_cast<SwizzleSource>(component);
  }
  return operand;
}

Options::Options(LineReader& reader) {
  while (!reader.AtEnd()) {
    // The comma is optional, so "A=1, B=2" and "A=1 B=2" read the same.
    reader.Accept(",");
    const std::string_view key = reader.Word();
    reader.Expect("=");
    if (!values_.emplace(key, reader.Value()).second) throw SyntaxError("{} is given twice", key);
  }
}

std::optional<std::string_view> Options::Take(std::string_view key) {
  // Removing the entry is what lets ExpectEnd find the keys that were not taken.
  const auto node = values_.extract(key);
  if (!node) return std::nullopt;
  return node.mapped();
}

bool Options::Flag(std::string_view key, bool default_value) {
  constexpr const char* kNames[] = {"false", "true"};
  return Choice(key, kNames, default_value);
}

i32 Options::Integer(std::string_view key, i32 min, i32 max, i32 default_value) {
  const auto text = Take(key);
  if (!text) return default_value;
  const auto value = ParseNumber<i32>(*text);
  if (!value || *value < min || *value > max) {
    throw SyntaxError("{} must be an integer from {} to {}", key, min, max);
  }
  return *value;
}

i32 Options::FixedPoint(std::string_view key, u32 steps, u32 bits) {
  const auto text = Take(key);
  if (!text) return 0;
  const double limit = 1 << (bits - 1);
  // With 16 steps and 5 bits, "0.5" becomes 8 and "-1" becomes -16, but "1" would be 16 and is
  // refused. Text that is no number becomes NaN, which differs from its own floor and so fails the
  // same check.
  const double value = ParseNumber<double>(*text).value_or(NAN) * steps;
  if (value != std::floor(value) || value < -limit || value >= limit) {
    throw SyntaxError("{} must be a multiple of 1/{} from {} to {}", key, steps, -limit / steps,
                      (limit - 1) / steps);
  }
  return static_cast<i32>(value);
}

u32 Options::Choice(std::string_view key, std::span<const char* const> names, u32 default_value) {
  const auto text = Take(key);
  if (!text) return default_value;
  const auto name = std::find(names.begin(), names.end(), *text);
  if (name == names.end()) throw SyntaxError("{} must be one of {}", key, fmt::join(names, ", "));
  return static_cast<u32>(name - names.begin());
}

void Options::ExpectEnd() const {
  if (!values_.empty()) throw SyntaxError("this instruction has no {}", values_.begin()->first);
}

}  // namespace qel::ucode_tool
