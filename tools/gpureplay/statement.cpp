/*
 * Splits scene text into statements and reads their words as numbers, names and register fields.
 * Split sorts the words of each statement into plain values, read from the front, and KEY=VALUE
 * options, taken by key in any order. Both are views into the scene text, which must outlive the
 * statements. Each read removes what it used, so Finish can refuse whatever is left.
 */
#include "gpureplay/statement.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <ranges>

namespace qel::gpureplay {
namespace {

constexpr std::string_view kSpace = " \t\r";

template <typename T, typename... Base>
std::optional<T> ParseWhole(std::string_view text, Base... base) {
  T value;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, base...);
  // Trailing characters make the parse fail, so "12x" is no number rather than 12.
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return value;
}

// "zyx1" as three bits a component.
std::optional<u32> ParseSwizzle(std::string_view text) {
  if (text.size() != 4) return std::nullopt;
  u32 swizzle = 0;
  // Going backwards puts the first letter into the lowest bits: "zyx1" collects 5, 0, 1 and 2,
  // which gives 0xA0A.
  for (const char letter : std::views::reverse(text)) {
    const size_t component = std::string_view("xyzw01").find(letter);
    if (component == std::string_view::npos) return std::nullopt;
    swizzle = swizzle << 3 | static_cast<u32>(component);
  }
  return swizzle;
}

}  // namespace

std::vector<Statement> Statement::Split(std::string_view text, std::string_view source_name,
                                        const Definitions& definitions) {
  std::vector<Statement> statements;
  // No indent exceeds npos, so the first line with text starts a statement however far it is
  // indented, and back() below has one to return.
  size_t statement_indent = std::string_view::npos;
  u32 line_number = 0;
  for (const auto characters : std::views::split(text, '\n')) {
    ++line_number;
    std::string_view line(characters);
    line = line.substr(0, line.find('#'));
    const size_t indent = line.find_first_not_of(kSpace);
    if (indent == line.npos) continue;
    if (indent <= statement_indent) {
      statements.push_back({fmt::format("{}:{}", source_name, line_number), definitions});
      statement_indent = indent;
    } else {
      // The body loses comments and blank lines. Its words are also added as values and options
      // below, which lets data run over several lines.
      statements.back().body_.append(line).push_back('\n');
    }
    statements.back().AddLine(line);
  }
  return statements;
}

void Statement::AddLine(std::string_view line) {
  for (size_t start; (start = line.find_first_not_of(kSpace)) != line.npos;) {
    const std::string_view word = line.substr(start, line.find_first_of(kSpace, start) - start);
    line.remove_prefix(start + word.size());
    if (const size_t equals = word.find('='); equals != word.npos) {
      options_.emplace_back(word.substr(0, equals), word.substr(equals + 1));
    } else {
      values_.push_back(word);
    }
  }
}

void Statement::Fail(std::string_view message) const {
  throw SceneError(fmt::format("{}: {}", location_, message));
}

std::string_view Statement::Word(std::string_view expected) {
  if (!HasValue()) Fail(fmt::format("expected {}", expected));
  const std::string_view word = values_.front();
  values_.pop_front();
  return word;
}

i64 Statement::ParseInteger(std::string_view text) const {
  // Sums are split before names are looked up, so "base+0x10" works but a name containing '+' is
  // never found. The range check covers each part, not the sum.
  if (const size_t plus = text.find('+'); plus != text.npos) {
    return ParseInteger(text.substr(0, plus)) + ParseInteger(text.substr(plus + 1));
  }
  if (const auto defined = definitions_->find(text); defined != definitions_->end()) {
    return defined->second;
  }
  const auto value =
      text.starts_with("0x") ? ParseWhole<i64>(text.substr(2), 16) : ParseWhole<i64>(text);
  // The range joins signed and unsigned 32-bit numbers, so -1 and 0xFFFFFFFF end up as the same
  // bits.
  if (!value || *value > 0xFFFFFFFF || *value < INT32_MIN) {
    Fail(fmt::format("'{}' is neither a 32-bit number nor a known name", text));
  }
  return *value;
}

u32 Statement::Bits(bool is_float) {
  const std::string_view text = Word("a value");
  if (is_float || text.contains('.')) {
    // Hexadecimal text stops this parse at the 'x', and most names fail it as well. Both then go
    // on to ParseInteger, so 0x3F800000 gives the bits of 1.0.
    if (const auto value = ParseWhole<float>(text)) return std::bit_cast<u32>(*value);
  }
  return static_cast<u32>(ParseInteger(text));
}

u32 Statement::Numbered(std::string_view prefix, u32 count) {
  const std::string expected = fmt::format("{0}0 to {0}{1}", prefix, count - 1);
  const std::string_view word = Word(expected);
  const auto number =
      word.starts_with(prefix) ? ParseWhole<u32>(word.substr(prefix.size())) : std::nullopt;
  if (!number || *number >= count) Fail(fmt::format("expected {}, not '{}'", expected, word));
  return *number;
}

std::vector<u32> Statement::ParseList(std::string_view text, char separator, size_t min,
                                      size_t max) const {
  std::vector<u32> numbers;
  // The text is split before its numbers are parsed, so sizes separated by 'x' must be decimal:
  // "0x40" would become 0 and 40.
  for (const auto item : std::views::split(text, separator)) {
    numbers.push_back(static_cast<u32>(ParseInteger(std::string_view(item))));
  }
  if (numbers.size() < min || numbers.size() > max) {
    Fail(fmt::format("'{}' must be {} to {} numbers with '{}' between them", text, min, max,
                     separator));
  }
  return numbers;
}

i64 Statement::ParseField(const Field& field, std::string_view text) const {
  // A number is always a value, although some enumerators look like one without their prefix.
  if (!ParseWhole<i64>(text)) {
    if (const auto value = field.FindEnumerator(text)) return *value;
  }
  // For this field a swizzle wins over a number, so "0101" is read as four components.
  if (const auto swizzle = field.name == "swizzle" ? ParseSwizzle(text) : std::nullopt)
    return *swizzle;
  return ParseInteger(text);
}

std::optional<std::string_view> Statement::TakeOption(std::string_view key) {
  const auto found =
      std::ranges::find(options_, key, [](const auto& option) { return option.first; });
  if (found == options_.end()) return std::nullopt;
  const std::string_view value = found->second;
  options_.erase(found);
  return value;
}

void Statement::TakeFields(Layout layout, std::span<u32> words) {
  for (const Field& field : layout) {
    // The loop uses up repeated keys, so the last one wins. Keys that the layout lacks stay for
    // the next call or for Finish.
    while (const auto text = TakeOption(field.name)) {
      if (field.Store(words, ParseField(field, *text))) continue;
      Fail(fmt::format("{} does not fit the {} bits of {}", *text, field.width, field.name));
    }
  }
}

std::string_view Statement::TakeBody() {
  // The words of the body were also collected as values and options, and Finish would reject them
  // if they stayed.
  values_.clear();
  options_.clear();
  return body_;
}

void Statement::Finish() const {
  if (HasValue()) Fail(fmt::format("unexpected '{}'", Peek()));
  if (!options_.empty()) Fail(fmt::format("there is no field '{}' here", options_.front().first));
}

}  // namespace qel::gpureplay
