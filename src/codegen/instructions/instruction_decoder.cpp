/*
 * Gives the analysis the id of a word, and the form and category of an id, both by table lookup.
 * The first call of DecodeInstructionId builds a table from the opcode rows, with ids reduced by
 * AnalysisId; later calls just index it. GetOpcodeInfo instead searches ranges of ids, so it
 * depends on the order of the enumeration.
 */
#include "codegen/instructions/instruction_decoder.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <memory>

#include "codegen/instructions/opcode_table.h"

namespace qel::codegen {
namespace {

using enum InstructionId;
using enum InstructionForm;
using enum InstructionCategory;

constexpr InstructionId kLastAnalysisId = kMtvscr;

// Every extended opcode is within the low eleven bits of the word, so these and the primary opcode
// determine the id.
constexpr u32 kLowBits = 0x7FF;
using IdTable = std::array<std::array<InstructionId, kLowBits + 1>, 64>;

// A special form whose id lies past the limit needs a case here to keep a meaning for the
// analysis; without one it becomes kNone, as kAddc does.
InstructionId AnalysisId(InstructionId id) {
  switch (id) {
    case kCmpw:
    case kCmpd:
      return kCmp;
    case kCmpwi:
    case kCmpdi:
      return kCmpi;
    case kCmplw:
    case kCmpld:
      return kCmpl;
    case kCmplwi:
    case kCmpldi:
      return kCmpli;
    case kVrlimi128:
      return kVpermwi128;
    default:
      return id <= kLastAnalysisId ? id : kNone;
  }
}

// The table holds 64 * 2048 two-byte ids, 256 KiB, hence the heap. make_unique zeroes it, so slots
// that no row matches stay kNone.
std::unique_ptr<const IdTable> MakeIdTable() {
  auto table = std::make_unique<IdTable>();
  for (const Opcode& opcode : AllOpcodes()) {
    auto& ids = (*table)[opcode.value >> 26];
    // Mask bits 11 to 25 play no part here, so rows that differ just in those share slots, and the
    // last one wins.
    for (u32 low = 0; low <= kLowBits; ++low) {
      // The general instruction comes after its special forms, so it overwrites them.
      if (((low ^ opcode.value) & opcode.mask & kLowBits) == 0) ids[low] = AnalysisId(opcode.id);
    }
  }
  return table;
}

// What the ids from `first` up to the next group have in common.
struct Group {
  InstructionId first;
  OpcodeInfo info;
};

// clang-format off
constexpr Group kGroups[] = {
    {kNone, {kUnknown, kInteger}},
    {kB, {I, kBranch}}, {kBc, {B, kBranch}}, {kBclr, {XL, kBranch}},
    {kLbz, {D, kLoadStore}}, {kLbzx, {X, kLoadStore}}, {kLhz, {D, kLoadStore}},
    {kLhzx, {X, kLoadStore}}, {kLha, {D, kLoadStore}}, {kLhax, {X, kLoadStore}},
    {kLwz, {D, kLoadStore}}, {kLwzx, {X, kLoadStore}}, {kLd, {DS, kLoadStore}},
    {kLdx, {X, kLoadStore}}, {kStb, {D, kLoadStore}}, {kStbx, {X, kLoadStore}},
    {kSth, {D, kLoadStore}}, {kSthx, {X, kLoadStore}}, {kStw, {D, kLoadStore}},
    {kStwx, {X, kLoadStore}}, {kStd, {DS, kLoadStore}}, {kStdx, {X, kLoadStore}},
    {kAdd, {XO, kInteger}}, {kAddi, {D, kInteger}}, {kSubf, {XO, kInteger}},
    {kSubfic, {D, kInteger}}, {kNeg, {XO, kInteger}}, {kOri, {D, kInteger}},
    {kMullw, {XO, kInteger}}, {kAnd, {X, kInteger}}, {kRlwinm, {M, kInteger}},
    {kCntlzw, {X, kInteger}}, {kCmpi, {D, kInteger}}, {kCmpl, {X, kInteger}},
    {kCmpli, {D, kInteger}},
    {kMfspr, {XFX, kRegisterMove}}, {kMfcr, {X, kRegisterMove}}, {kMtcrf, {XFX, kRegisterMove}},
    {kSync, {X, kSynchronisation}}, {kIsync, {XL, kSynchronisation}},
    {kSc, {X, kTrap}}, {kTwi, {D, kTrap}},
    {kMr, {X, kInteger}}, {kNop, {D, kInteger}},
    {kLfs, {D, kFloat}}, {kLfsx, {X, kFloat}}, {kLfd, {D, kFloat}}, {kLfdx, {X, kFloat}},
    {kStfs, {D, kFloat}}, {kStfsx, {X, kFloat}}, {kStfd, {D, kFloat}}, {kStfdx, {X, kFloat}},
    {kLvx, {X, kVector}},
    {static_cast<InstructionId>(static_cast<u16>(kLastAnalysisId) + 1), {kUnknown, kInteger}},
};
// clang-format on

}  // namespace

// Both indices are in range for any word: `blr`, 0x4E800020, reads row 19, slot 0x20.
InstructionId DecodeInstructionId(u32 word) {
  static const std::unique_ptr<const IdTable> table = MakeIdTable();
  return (*table)[word >> 26][word & kLowBits];
}

// Takes the last group that starts at or before the id, so kGroups must stay sorted. kLbzu lies
// between kLbz and kLbzx and gets the D form of kLbz. The first group starts at 0, so there is
// always a previous one.
OpcodeInfo GetOpcodeInfo(InstructionId id) {
  const auto next = std::ranges::upper_bound(kGroups, id, {}, &Group::first);
  return std::prev(next)->info;
}

}  // namespace qel::codegen
