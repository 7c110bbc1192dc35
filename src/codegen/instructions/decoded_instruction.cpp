#include "codegen/instructions/decoded_instruction.h"

#include "codegen/instructions/opcode_table.h"

namespace qel::codegen {
namespace {

using enum InstructionId;

constexpr u32 kReturnWord = 0x4E800020;  // blr
constexpr u32 kNopWord = 0x60000000;
constexpr u32 kTrapWord = 0x7FE00008;

constexpr u32 RegisterField(u32 word, int low_bit) { return word >> low_bit & 31; }

// The signed displacement in the branch field of `width` bits that ends at bit 0. The two lowest
// bits are the AA and LK flags.
constexpr u32 Displacement(u32 word, int width) {
  const int unused = 32 - width;
  return static_cast<u32>(static_cast<i32>(word << unused) >> unused) & ~3u;
}

std::optional<u32> BranchTarget(u32 address, u32 word, InstructionForm form) {
  constexpr u32 kAbsolute = 2;
  const u32 from = word & kAbsolute ? 0 : address;
  if (form == InstructionForm::I) return from + Displacement(word, 26);
  if (form == InstructionForm::B) return from + Displacement(word, 16);
  return std::nullopt;
}

// The id of the word's simplified mnemonic, if it has one.
InstructionId Simplify(InstructionId id, u32 word) {
  constexpr u32 kLr = 8;
  constexpr u32 kCtr = 9;
  const u32 ra = RegisterField(word, 16);
  const u32 rb = RegisterField(word, 11);
  const u32 special_register = ra | rb << 5;
  switch (id) {
    case kOri:
      return word == kNopWord ? kNop : id;
    case kAddi:
      return ra == 0 ? kLi : id;
    case kAddis:
      return ra == 0 ? kLis : id;
    case kOr:
      return RegisterField(word, 21) == rb ? kMr : id;
    case kMfspr:
      return special_register == kLr ? kMflr : special_register == kCtr ? kMfctr : id;
    case kMtspr:
      return special_register == kLr ? kMtlr : special_register == kCtr ? kMtctr : id;
    default:
      return id;
  }
}

}  // namespace

DecodedInstruction DecodeInstruction(u32 address, u32 word) {
  const InstructionId id = DecodeInstructionId(word);
  const InstructionForm form = GetOpcodeInfo(id).form;
  return {.address = address,
          .word = word,
          .id = Simplify(id, word),
          .form = form,
          .branch_target = BranchTarget(address, word, form)};
}

std::string_view DecodedInstruction::mnemonic() const {
  const Opcode* opcode = FindOpcode(word);
  return opcode ? opcode->name : "unknown";
}

bool DecodedInstruction::InBranchIdSet() const {
  return id == kBl || id == kBla || id == kBcl || id == kBcla || id == kBclrl || id == kBcctrl;
}

bool DecodedInstruction::isReturn() const { return word == kReturnWord; }

bool DecodedInstruction::isConditionalBranch() const {
  constexpr u32 kAlways = 20;
  if (id >= kBc && id <= kBcla) return true;
  return id >= kBclr && id <= kBcctrl && RegisterField(word, 21) != kAlways;
}

bool DecodedInstruction::isUnconditionalJump() const {
  return isBranch() && !InBranchIdSet() && !isConditionalBranch();
}

bool DecodedInstruction::endsCode() const {
  return word == kTrapWord || word == 0 || word == 0xFFFFFFFF;
}

bool DecodedInstruction::runsOn() const {
  return !endsCode() && (!isBranch() || (isConditionalBranch() && !InBranchIdSet()));
}

bool DecodedInstruction::sets(u32 number) const {
  if (InBranchIdSet()) return number == 0 || (number >= 3 && number <= 12);
  const auto is_among = [this](InstructionId first, InstructionId last) {
    return first <= id && id <= last;
  };
  if (is_among(kLbz, kLdx) || is_among(kAdd, kNeg) || is_among(kMulli, kDivwu) ||
      is_among(kLi, kLis) || id == kMfspr || id == kMfcr || id == kMfctr) {
    return RegisterField(word, 21) == number;
  }
  const u32 primary = word >> 26;
  const bool is_other_rotate = id == kNone && (primary == 20 || primary == 30);
  return (is_among(kOri, kAndis) || is_among(kAnd, kExtsh) || id == kMr || is_other_rotate) &&
         RegisterField(word, 16) == number;
}

InstructionSummary SummarizeInstruction(const DecodedInstruction& insn) {
  InstructionSummary summary;
  const u8 rt = RegisterField(insn.word, 21);
  const u8 ra = RegisterField(insn.word, 16);
  const u8 rb = RegisterField(insn.word, 11);
  switch (insn.form) {
    case InstructionForm::D:
      if (ra) summary.reads.push_back(ra);
      summary.writes.push_back(rt);
      break;
    case InstructionForm::X:
    case InstructionForm::XO:
      if (ra) summary.reads.push_back(ra);
      if (rb) summary.reads.push_back(rb);
      summary.writes.push_back(rt);
      break;
    case InstructionForm::M:
      summary.reads.push_back(rt);
      summary.writes.push_back(ra);
      break;
    default:
      break;
  }
  summary.is_branch = insn.isBranch();
  summary.is_call = insn.InBranchIdSet();
  summary.is_return = insn.isReturn();
  switch (insn.id) {
    case kLbz:
    case kLbzu:
    case kLhz:
    case kLhzu:
    case kLwz:
    case kLwzu:
    case kLd:
    case kLdu:
      summary.is_load = true;
      break;
    case kStb:
    case kStbu:
    case kSth:
    case kSthu:
    case kStw:
    case kStwu:
    case kStd:
    case kStdu:
      summary.is_store = true;
      break;
    case kMflr:
    case kBclr:
    case kBclrl:
      summary.reads_lr = true;
      break;
    case kMtlr:
      summary.writes_lr = true;
      break;
    case kMfctr:
    case kBcctr:
    case kBcctrl:
      summary.reads_ctr = true;
      break;
    case kMtctr:
      summary.writes_ctr = true;
      break;
    case kCmp:
    case kCmpi:
    case kCmpl:
    case kCmpli:
      summary.writes_cr = true;
      break;
    default:
      break;
  }
  return summary;
}

}  // namespace qel::codegen
