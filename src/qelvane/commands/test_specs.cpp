/*
 * Reads the expected register and memory states of tests from comments in an assembly file.
 * LineReader supplies cleaned lines, and ParseTestSpecs goes through them label by label: comments
 * right after a label give the inputs, then the code is passed over, and the comments that follow
 * give the outputs. ParseDirective picks out the annotated comments and hands them to the register
 * or memory parser, which adds to the state or returns a problem. A problem ends the parsing with
 * the file and line number.
 */
#include "qelvane/commands/test_specs.h"

#include <fmt/format.h>
#include <qel/filesystem/host_file.h>
#include <qel/logging.h>
#include <qel/path.h>

#include <algorithm>
#include <charconv>
#include <optional>
#include <sstream>
#include <string_view>
#include <utility>

namespace qelvane::cli {
namespace {

// For blank text, the first search gives npos, which min limits to the size, so everything is
// removed. The second then gives npos as well, and npos + 1 wraps to 0, which leaves an empty
// view.
std::string_view Trim(std::string_view text) {
  constexpr std::string_view kBlank = " \t\r\n";
  text.remove_prefix(std::min(text.find_first_not_of(kBlank), text.size()));
  return text.substr(0, text.find_last_not_of(kBlank) + 1);
}

// Gives the lines of an assembly file, trimmed and without block comments. A line that held nothing
// but comment is left out, while an empty one counts.
class LineReader {
 public:
  explicit LineReader(const std::string& text) : text_(text) {}

  // False at the end of the file; the line is then empty.
  bool Next() {
    // An empty line is returned because it ends a run of directives. A line that becomes empty
    // only by cutting a comment is passed over, so it does not separate the directives around it.
    // Both still count for the line number.
    for (std::string line; std::getline(text_, line);) {
      ++number_;
      line_ = Trim(line);
      if (line_.empty() && !in_comment_) return true;
      CutComment();
      if (!line_.empty()) return true;
    }
    line_.clear();
    return false;
  }

  const std::string& line() const { return line_; }
  int number() const { return number_; }
  bool IsComment() const { return line_.starts_with('#'); }

 private:
  // An open comment from an earlier line is closed first, since its end may be followed by code or
  // by a new comment. If no end is found, the rest of the line goes and in_comment_ carries over
  // to the next line.
  void CutComment() {
    if (in_comment_) {
      const std::size_t end = line_.find("*/");
      in_comment_ = end == line_.npos;
      line_.erase(0, in_comment_ ? end : end + 2);
    }
    if (const std::size_t start = line_.find("/*"); start != line_.npos) {
      const std::size_t end = line_.find("*/", start + 2);
      in_comment_ = end == line_.npos;
      line_.erase(start, in_comment_ ? end : end + 2 - start);
    }
    line_ = Trim(line_);
  }

  std::istringstream text_;
  std::string line_;
  int number_ = 0;
  bool in_comment_ = false;
};

// What follows the directive's word: a name and, after one more space, the rest of the line.
std::optional<std::pair<std::string, std::string>> SplitFields(std::string_view directive) {
  // "REGISTER_IN v1 [0, 1, 2, 3]" gives "v1" and "[0, 1, 2, 3]", whose inner spaces stay. A second
  // space after the word gives an empty name, which the callers reject.
  const std::size_t name = directive.find(' ');
  if (name == directive.npos) return std::nullopt;
  const std::size_t value = directive.find(' ', name + 1);
  if (value == directive.npos) return std::nullopt;
  return std::pair(std::string(directive.substr(name + 1, value - name - 1)),
                   std::string(directive.substr(value + 1)));
}

// Whether the register context has a numeric or vector member of that name. "cr" means its eight
// fields.
bool IsRegister(std::string_view name) {
  if (name == "cr" || name == "ctr" || name == "reserved") return true;
  if (name.empty()) return false;
  const int count = name[0] == 'v' ? 128 : name[0] == 'r' || name[0] == 'f' ? 32 : 0;
  int number = 0;
  std::from_chars(name.data() + 1, name.data() + name.size(), number);
  // The name is built again from the number to catch other spellings: "r03" gives 3, but "r3"
  // differs from it. "r31" passes, while "r32" is beyond the count.
  return number < count && name == fmt::format("{}{}", name[0], number);
}

// An empty result keeps a character that is no digit apart from the digit 0.
std::optional<int> HexDigit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  return std::nullopt;
}

// Pairs of digits, with or without a space between them.
std::vector<unsigned char> ParseBytes(std::string_view text) {
  std::vector<unsigned char> bytes;
  for (std::size_t i = 0; i + 1 < text.size();) {
    if (text[i] == ' ') {
      ++i;
      continue;
    }
    // "A5" gives 10 << 4 | 5, which is 165. Only spaces before a pair are skipped. A pair that
    // does not start with a digit gives 0, and "4G" gives 4.
    const std::optional<int> high = HexDigit(text[i]);
    const std::optional<int> low = HexDigit(text[i + 1]);
    bytes.push_back(!high ? 0 : !low ? *high : *high << 4 | *low);
    i += 2;
  }
  return bytes;
}

// Empty text is refused explicitly, as all_of would accept it. A "0x" prefix is refused too, since
// x is no digit.
bool IsHex(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char c) { return HexDigit(c).has_value(); });
}

// "[1, 2, 3, 4]"
std::optional<std::array<std::string, 4>> ParseWords(std::string_view text) {
  std::array<std::string, 4> words;
  std::size_t start = text.find('[');
  if (start == text.npos) return std::nullopt;
  for (std::string& word : words) {
    // Steps over the bracket or the comma at which the previous word ended. With fewer than four
    // words, as in "[1, 2]", the search after the closing bracket finds no further end and the
    // text is refused.
    ++start;
    const std::size_t end = text.find_first_of(",]", start);
    if (end == text.npos) return std::nullopt;
    word = Trim(text.substr(start, end - start));
    if (!IsHex(word)) return std::nullopt;
    start = end;
  }
  return words;
}

// Why a directive is invalid. Without a problem, its values have been added to the state.
using Problem = std::optional<std::string>;

// The value is added after all checks, so a problem leaves the state unchanged. A vector's text
// must parse into words here, while other values are taken over as written.
Problem ParseRegister(std::string_view directive, MachineState& state) {
  auto fields = SplitFields(directive);
  if (!fields) return "a register and a value belong here";
  RegisterValue value{std::move(fields->first), std::move(fields->second)};
  if (!IsRegister(value.name)) return fmt::format("there is no register '{}'", value.name);
  if (value.is_vector()) {
    const auto words = ParseWords(value.value);
    if (!words) return "a vector is four words in hexadecimal, as in [0, 1, 2, 3]";
    value.words = *words;
  }
  state.registers.push_back(std::move(value));
  return {};
}

// The address stays text and must be hexadecimal without a prefix: "10001000" is accepted,
// "0x1000" is not.
Problem ParseMemory(std::string_view directive, MachineState& state) {
  auto fields = SplitFields(directive);
  if (!fields || !IsHex(fields->first)) return "an address and bytes in hexadecimal belong here";
  state.memory.push_back({std::move(fields->first), ParseBytes(fields->second)});
  return {};
}

// A line with neither word is a plain comment.
Problem ParseDirective(std::string_view line, std::string_view register_word,
                       std::string_view memory_word, MachineState& state) {
  // Only comments that begin with "#_" can be directives. The callers pass lines that start with
  // "#", so substr(1) is within range. Text between this mark and the word is ignored.
  if (!line.substr(1).starts_with('_')) return {};
  if (const std::size_t start = line.find(register_word); start != line.npos) {
    return ParseRegister(line.substr(start), state);
  }
  if (const std::size_t start = line.find(memory_word); start != line.npos) {
    return ParseMemory(line.substr(start), state);
  }
  return {};
}

}  // namespace

std::expected<std::vector<TestSpec>, qel::Error> ParseTestSpecs(
    const std::filesystem::path& path,
    const std::unordered_map<std::string, std::string>& functions) {
  std::vector<TestSpec> specs;
  const std::optional<std::string> text = qel::filesystem::ReadFileBytes(path);
  // A missing file is not an error: the binary's functions are still generated, just without
  // tests.
  if (!text) {
    QEL_LOG_WARN(qel::log::core, "Unable to open assembly file: {}", qel::path_to_utf8(path));
    return specs;
  }

  LineReader reader(*text);
  // The number is that of the line read last, so a problem must be reported before reading on.
  const auto fail = [&](const std::string& problem) {
    return qel::Fail(qel::Error::kBadInput, "{}:{}: {}", qel::path_to_utf8(path), reader.number(),
                     problem);
  };
  while (reader.Next()) {
    const std::size_t colon = reader.line().find(':');
    if (reader.IsComment() || colon == std::string::npos) continue;
    // The label is the text before the first colon. Labels without a recompiled function, such as
    // those for jumps inside a test, are passed over.
    const auto function = functions.find(reader.line().substr(0, colon));
    if (function == functions.end()) continue;

    TestSpec spec{function->first, function->second};
    // The inputs end at the first line that is not a comment, even an empty one.
    while (reader.Next() && reader.IsComment()) {
      if (const Problem problem =
              ParseDirective(reader.line(), "REGISTER_IN", "MEMORY_IN", spec.inputs)) {
        return fail(*problem);
      }
    }
    // Passes over the test's code up to the next comment. At the end of the file, Next returns
    // false and stops the loop.
    while (!reader.IsComment() && reader.Next()) {
    }
    while (reader.IsComment()) {
      if (const Problem problem =
              ParseDirective(reader.line(), "REGISTER_OUT", "MEMORY_OUT", spec.outputs)) {
        return fail(*problem);
      }
      // At the end of the file, Next clears the line, which is then no comment, so this loop ends
      // as well.
      reader.Next();
    }
    // A label without any directive has nothing to set or to compare and gives no test.
    if (!spec.inputs.empty() || !spec.outputs.empty()) specs.push_back(std::move(spec));
  }
  return specs;
}

}  // namespace qelvane::cli
