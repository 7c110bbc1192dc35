/*
 * Scans generated C++ text for suspicious vector code and counts the findings per instruction
 * mnemonic. Each source is cut into blocks at the comments that name a guest instruction.
 * AliasingScanner walks a block line by line, keeping a byte mask of what has been written to each
 * register and comparing later reads with it. The work is done on views into the source text,
 * which must stay alive until its last block is scanned.
 */
#include "codecheck.h"

#include <fmt/core.h>
#include <glib.h>

#include <algorithm>
#include <charconv>
#include <map>

#include "error.h"
#include "file.h"
#include "pattern.h"
#include "text.h"

namespace orrun {
namespace {

struct Patterns {
  // Must stay the first member: members are initialized in order of declaration, and two of the
  // patterns below are built from this string.
  const std::string types = "u8|s8|u16|s16|u32|s32|f32|u64|s64|f64";

  const Pattern header{R"(^// [a-z][\w.]*( |$))"};
  // Calls and host-to-guest conversions. The scanner forgets the recorded writes when it meets
  // one.
  const Pattern boundary{
      R"(\b(sub_[0-9A-F]+|ppc_setjmp|ppc_longjmp|QEL_CALL_INDIRECT_FUNC)\s*\(|\bHostToGuest)"};
  // Group 1 is the whole element reference, such as "ctx.v5.u32[1]". A comparison with "=="
  // matches too, up to its first "=", so users must check what follows.
  const Pattern element_assignment{R"(^\s*(ctx\.v\d+\.(?:)" + types +
                                   R"()\[\d+\])\s*(=|\|=|&=|\^=|\+=|-=))"};
  const Pattern element_access{R"(ctx\.(v\d+)\.()" + types + R"()\[(\d+)\])"};
  const Pattern vector_store{R"(simde_mm_store\w*\(\(simde__m128i?\*\)ctx\.(v\d+)\.u8)"};
  const Pattern whole_assignment{R"(^\s*ctx\.(v\d+)\s*=)"};
  const Pattern register_reference{R"(ctx\.(v\d+)(\.u8)?)"};
};

const Patterns& patterns() {
  static const Patterns compiled;
  return compiled;
}

// Bit b represents byte b of a register.
using ByteMask = std::uint32_t;
// One bit for each of the 16 bytes of a vector register.
constexpr ByteMask kWholeRegister = 0xFFFF;

using KindTotals = std::map<std::string, std::uint64_t>;

// The code of one guest instruction, which follows a comment with its mnemonic and operands.
struct Block {
  std::string_view name;
  std::vector<std::string_view> lines;
};

// Gives the bytes that one element covers. For "u16" and index 3 the width is 2 and the start is
// 6, so the mask is 0b11 << 6, or 0xC0.
ByteMask element_mask(std::string_view type, std::string_view index_text) {
  std::uint32_t index = 0;  // stays 0 if the number does not fit
  std::from_chars(index_text.begin(), index_text.end(), index);
  const std::string_view bits = type.substr(1);
  const std::uint64_t width = bits == "8" ? 1 : bits == "16" ? 2 : bits == "32" ? 4 : 8;
  const std::uint64_t start = index * width;
  // A shift by 32 or more would be undefined, so an index that far out gives an empty mask.
  return start < 32 ? static_cast<ByteMask>(((1u << width) - 1) << start) : 0;
}

// Tells "==" from "=".
bool followed_by_equals(const Pattern::Match& match) { return match.rest.starts_with('='); }

// Whether a register's name that is followed by `rest` is only the start of an element reference.
bool continues_reference(std::string_view rest) {
  // After "ctx.v5" in "ctx.v5.u32[1]" the rest begins with ".", so this is not a use of the whole
  // register. In "ctx.v5, x" it begins with a comma, so it is.
  return !rest.empty() && (std::string_view(".[_").contains(rest.front()) ||
                           g_unichar_isalnum(g_utf8_get_char(rest.data())));
}

// Follows the lines of one block, and counts reads of bytes that an earlier line wrote.
class AliasingScanner {
 public:
  std::uint64_t count_hazards(const Block& block) {
    written_.clear();
    std::uint64_t hazards = 0;
    for (const std::string_view line : block.lines) {
      // Cuts off a trailing comment, so that registers named there do not count. If there is none,
      // find returns npos and the whole line is kept.
      hazards += scan_line(line.substr(0, line.find("//")));
    }
    return hazards;
  }

 private:
  struct Write {
    std::string_view vector_register;
    ByteMask mask;
  };

  std::uint64_t scan_line(std::string_view code) {
    // A boundary line discards earlier writes, and the next check makes it return before its own
    // reads and writes are looked at.
    if (!written_.empty() && patterns().boundary.search(code)) written_.clear();
    // Most lines name no vector register.
    if (!code.contains("ctx.v") || patterns().boundary.search(code)) return 0;
    // Reads are compared before this line's writes are recorded. "ctx.v1.u32[0] = ctx.v1.u32[0]"
    // is thus no hazard by itself, but a later line in the block that reads ctx.v1.u32[0] is one.
    const std::uint64_t hazards = count_stale_reads(collect_writes(code));
    for (const Write& write : line_writes_) written_[write.vector_register] |= write.mask;
    return hazards;
  }

  // Fills line_writes_, and returns the part of the line that can read registers.
  std::string_view collect_writes(std::string_view code) {
    line_writes_.clear();
    std::string_view rest = code;
    if (const auto match = patterns().element_assignment.search(code);
        match && !followed_by_equals(*match)) {
      // This search cannot fail, because group 1 has just matched the same form.
      const auto [_, name, type, index] =
          patterns().element_access.search(match->groups[1])->groups;
      line_writes_.push_back({name, element_mask(type, index)});
      // Going on after the operator keeps the destination from being counted as a read, also for
      // "|=" and the other compound forms.
      rest = match->rest;
    }
    if (const auto match = patterns().vector_store.search(code)) {
      line_writes_.push_back({match->groups[1], kWholeRegister});
      rest = match->rest;
    }
    if (const auto match = patterns().whole_assignment.search(code);
        match && !followed_by_equals(*match)) {
      line_writes_.push_back({match->groups[1], kWholeRegister});
      rest = match->rest;
    }
    return rest;
  }

  // Counts references, not lines, so one line can add several. The first pass compares single
  // elements byte by byte; the second takes uses of a whole register, where one written byte is
  // enough.
  std::uint64_t count_stale_reads(std::string_view code) const {
    if (written_.empty()) return 0;
    std::uint64_t count = 0;
    const Pattern& element = patterns().element_access;
    for (auto match = element.search(code); match; match = element.search(match->rest)) {
      const auto [_, name, type, index] = match->groups;
      if (written_bytes(name) & element_mask(type, index)) ++count;
    }
    const Pattern& whole = patterns().register_reference;
    for (auto match = whole.search(code); match; match = whole.search(match->rest)) {
      if (!continues_reference(match->rest) && written_bytes(match->groups[1])) ++count;
    }
    return count;
  }

  ByteMask written_bytes(std::string_view vector_register) const {
    const auto found = written_.find(vector_register);
    return found == written_.end() ? 0 : found->second;
  }

  // The keys are views into the lines of the current block, which is why count_hazards clears the
  // map before each block.
  std::map<std::string_view, ByteMask> written_;
  std::vector<Write> line_writes_;
};

bool lacks_unordered_comparison(const Block& block) {
  return block.name.starts_with("vexptefp") &&
         std::ranges::none_of(block.lines,
                              [](std::string_view line) { return line.contains("cmpunord"); });
}

void scan_block(KindTotals& totals, AliasingScanner& scanner, const Block& block) {
  // The text before the first header has no name, and a header directly followed by another has no
  // lines.
  if (block.name.empty() || block.lines.empty()) return;
  const std::uint64_t hazards = scanner.count_hazards(block) + lacks_unordered_comparison(block);
  // The lack of an unordered comparison counts as one more hazard. The key is the first word of
  // the name, so "vaddfp v1,v2,v3" is counted under "vaddfp".
  if (hazards > 0) totals[std::string(block.name.substr(0, block.name.find(' ')))] += hazards;
}

void scan_source(KindTotals& totals, std::string_view source) {
  AliasingScanner scanner;
  Block block;
  while (!source.empty()) {
    const std::string_view line = take_until(source, '\n');
    const std::string_view trimmed = trim(line);
    // The cheap prefix test spares most lines the regular expression.
    if (trimmed.starts_with("// ") && patterns().header.search(trimmed)) {
      scan_block(totals, scanner, block);
      block.name = trimmed.substr(3);
      block.lines.clear();
    } else {
      block.lines.push_back(line);
    }
  }
  // A block is scanned when the next header appears, so the last one has to be scanned here.
  scan_block(totals, scanner, block);
}

bool is_valid_utf8(const std::string& text) {
  return g_utf8_validate_len(text.data(), text.size(), nullptr);
}

bool is_generated_source(const fs::path& path) {
  const std::string name = path.filename();
  return name.contains("_recomp.") && name.ends_with(".cpp") && is_valid_utf8(name);
}

std::string read_source(const fs::path& path) {
  return with_error_prefix("Could not read " + path.string() + ": ", [&] {
    std::string source = read_file(path);
    // continues_reference decodes a character with g_utf8_get_char, which requires valid UTF-8.
    if (!is_valid_utf8(source)) throw Error("The file is not valid UTF-8 text");
    return source;
  });
}

}  // namespace

std::vector<HazardCount> scan_generated(const fs::path& folder) {
  auto entries = with_error_prefix("Could not read " + folder.string() + ": ",
                                   [&] { return list_folder(folder); });
  std::ranges::sort(entries);
  KindTotals totals;
  for (const fs::path& path : entries) {
    // The temporary string lives until scan_source returns, which is as long as the views need it;
    // the totals hold copies of the names.
    if (is_generated_source(path)) scan_source(totals, read_source(path));
  }
  std::vector<HazardCount> rows;
  for (const auto& [kind, count] : totals) rows.push_back({kind, count});
  // The sort is not stable, so kinds with equal counts have no fixed order.
  std::ranges::sort(rows, std::greater(), &HazardCount::count);
  return rows;
}

std::string format_hazard(const HazardCount& hazard) {
  return fmt::format("{:6} {}", hazard.count, hazard.kind);
}

}  // namespace orrun
