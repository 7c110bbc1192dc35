/*
 * Compares the states that instructions leave, and turns changes of a state into text and back.
 * ForEachPart walks the table kParts for both DescribeChanges and FindDifferences, so their output
 * has the same order, and ApplyChanges reads the text that DescribeChanges writes. FindDifferences
 * reports a part when its bytes differ and IsAccepted does not allow this for the instruction, as
 * it may for a NaN, an estimate or an open upper half.
 */
#include "oracle/judgement.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstddef>
#include <stdexcept>

#include "oracle/fields.h"
#include "oracle/trials.h"

namespace qel::oracle {
namespace {

using codegen::Opcode;
using codegen::Operand;

// ---- The parts of a state

struct Part {
  std::string_view name;  // Followed by a number where there are several.
  std::size_t offset;
  std::size_t size;
  int count;
};
// Offsets and sizes must follow GuestState. ApplyChanges ends a name at its first digit, so no
// name may contain one.
constexpr Part kParts[] = {
    {"r", offsetof(GuestState, r), 8, 32},       {"f", offsetof(GuestState, f), 8, 32},
    {"v", offsetof(GuestState, v), 16, 128},     {"m", offsetof(GuestState, memory), 16, 8},
    {"cr", offsetof(GuestState, cr), 4, 1},      {"xer", offsetof(GuestState, xer), 4, 1},
    {"ctr", offsetof(GuestState, ctr), 8, 1},    {"lr", offsetof(GuestState, lr), 8, 1},
    {"fpscr", offsetof(GuestState, fpscr), 8, 1}};

std::string PartName(const Part& part, int index) {
  return part.count == 1 ? std::string(part.name) : fmt::format("{}{}", part.name, index);
}

// The highest byte comes first in the guest's order, so Hex gives digits that read as the number.
// The span points into the state and must not outlive it.
std::span<const u8> Bytes(const GuestState& state, const Part& part, int index) {
  return {reinterpret_cast<const u8*>(&state) + part.offset + part.size * index, part.size};
}

std::string Hex(std::span<const u8> bytes) { return fmt::format("{:02x}", fmt::join(bytes, "")); }

// Calls function(part, index) for every part of a state.
template <typename Function>
void ForEachPart(Function function) {
  for (const Part& part : kParts) {
    for (int i = 0; i < part.count; ++i) function(part, i);
  }
}

// ---- Results that may differ

template <typename T>
bool AreClose(T wanted, T found, bool is_estimate) {
  if (std::isnan(wanted) || std::isnan(found)) return std::isnan(wanted) && std::isnan(found);
  // AreAllClose has already let equal bytes pass, so a result that is no estimate fails here. An
  // estimate of 2.0 may be off by 2/4096.
  return is_estimate && std::fabs(wanted - found) <= std::fabs(wanted) * T{0x1p-12};
}

template <typename T>
bool AreAllClose(std::span<const u8> wanted, std::span<const u8> found, bool is_estimate) {
  for (std::size_t i = 0; i < wanted.size(); i += sizeof(T)) {
    if (std::ranges::equal(wanted.subspan(i, sizeof(T)), found.subspan(i, sizeof(T)))) continue;
    if (!AreClose(memory::load_and_swap<T>(&wanted[i]), memory::load_and_swap<T>(&found[i]),
                  is_estimate))
      return false;
  }
  return true;
}

bool IsEstimate(std::string_view name) {
  return name.starts_with("fre") || name.starts_with("frsqrte") || name.starts_with("vre") ||
         name.starts_with("vrsqrte") || name.starts_with("vexpte") || name.starts_with("vlog");
}

// The upper half of a register is open after a product or a quotient of words.
bool LeavesUpperHalfOpen(std::string_view name) {
  return name.starts_with("mulhw") || name.starts_with("divw");
}

// Only arithmetic may choose its NaN. Moves, comparisons and conversions to integers are exact,
// even where their result looks like a NaN.
bool IsFloatArithmetic(std::string_view name) {
  constexpr std::string_view kExact[] = {"fcti", "fmr",  "fabs", "fnabs",
                                         "fneg", "fsel", "vcmp", "vcfp"};
  // These are ruled out first because names such as fmr and vcmpbfp would pass the tests below.
  if (std::ranges::any_of(kExact, [&](auto prefix) { return name.starts_with(prefix); })) {
    return false;
  }
  return name.starts_with('f') || name.starts_with("vrfi") ||
         (name.starts_with('v') && name.contains("fp"));
}

bool IsAccepted(const Opcode& opcode, const Part& part, std::span<const u8> wanted,
                std::span<const u8> found) {
  const std::string_view name = BaseName(opcode);
  // Bytes 4 to 7 are the low word, which has to match exactly even here.
  if (part.name == "r")
    return LeavesUpperHalfOpen(name) && std::ranges::equal(wanted.subspan(4), found.subspan(4));
  if (!IsFloatArithmetic(name)) return false;
  if (part.name == "f") return AreAllClose<double>(wanted, found, IsEstimate(name));
  return part.name == "v" && AreAllClose<float>(wanted, found, IsEstimate(name));
}

}  // namespace

std::string DescribeChanges(const GuestState& before, const GuestState& after) {
  std::string text;
  ForEachPart([&](const Part& part, int i) {
    const auto bytes = Bytes(after, part, i);
    if (!std::ranges::equal(bytes, Bytes(before, part, i))) {
      // When r5 becomes 7, this adds a space and r5=0000000000000007. ApplyChanges relies on the
      // space before each change, the first one included.
      text += fmt::format(" {}={}", PartName(part, i), Hex(bytes));
    }
  });
  return text;
}

void ApplyChanges(std::string_view changes, GuestState& state) {
  while (!changes.empty()) {
    // For the last change find returns npos, and substr cuts the huge length to the end of the
    // text.
    const std::string_view change = changes.substr(1, changes.find(' ', 1) - 1);
    changes.remove_prefix(change.size() + 1);
    const std::size_t equals = change.find('=');
    const std::string_view name = change.substr(0, change.find_first_of("0123456789="));
    const auto part = std::ranges::find(kParts, name, &Part::name);
    // Stays 0 for a name without a number, where from_chars meets the equals sign and stores
    // nothing.
    int index = 0;
    std::from_chars(change.data() + name.size(), change.data() + change.size(), index);
    // A change of r5 has 2 + 1 + 16 characters. The length is checked first because the loop below
    // reads two digits for each byte of the part. Changes earlier in the text have been applied by
    // the time a bad one throws.
    if (part == std::end(kParts) || index >= part->count ||
        change.size() != equals + 1 + 2 * part->size) {
      throw std::runtime_error(fmt::format("'{}' is no change of a register", change));
    }
    u8* const bytes = reinterpret_cast<u8*>(&state) + part->offset + part->size * index;
    for (std::size_t i = 0; i < part->size; ++i) {
      const char* const digits = change.data() + equals + 1 + 2 * i;
      std::from_chars(digits, digits + 2, bytes[i], 16);
    }
  }
}

std::string FindDifferences(const Opcode& opcode, const GuestState& expected,
                            const GuestState& actual) {
  // Stays empty when the states agree in all that the instruction defines.
  std::string text;
  ForEachPart([&](const Part& part, int i) {
    const auto wanted = Bytes(expected, part, i);
    const auto found = Bytes(actual, part, i);
    if (std::ranges::equal(wanted, found) || IsAccepted(opcode, part, wanted, found)) return;
    text += fmt::format(" {}={} instead of {}", PartName(part, i), Hex(found), Hex(wanted));
  });
  return text;
}

}  // namespace qel::oracle
