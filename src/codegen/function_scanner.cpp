#include "codegen/function_scanner.h"

#include <qel/logging.h>
#include <qel/memory/byte_order.h>

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

#include "codegen/binary_view.h"
#include "codegen/decoded_instruction.h"
#include "codegen/limits.h"
#include "codegen/log.h"

namespace qel::codegen {
namespace {

using enum InstructionId;

u32 Rt(const DecodedInstruction& insn) { return insn.word >> 21 & 31; }
u32 Ra(const DecodedInstruction& insn) { return insn.word >> 16 & 31; }
u32 Rb(const DecodedInstruction& insn) { return insn.word >> 11 & 31; }
u32 Immediate(const DecodedInstruction& insn) { return insn.word & 0xFFFF; }
u32 SignedImmediate(const DecodedInstruction& insn) {
  return static_cast<u32>(static_cast<i16>(Immediate(insn)));
}

// A set of the one general-purpose register that the instruction writes, of those that take part in
// finding a table entry.
u32 WrittenRegister(const DecodedInstruction& insn) {
  switch (insn.id) {
    case kLbz:
    case kLbzx:
    case kLhz:
    case kLhzx:
    case kLwz:
    case kLwzx:
    case kAdd:
    case kAddi:
    case kSubf:
    case kLi:
    case kLis:
      return 1u << Rt(insn);
    case kAnd:
    case kOr:
    case kOri:
    case kXor:
    case kSlw:
    case kSrw:
    case kSraw:
    case kSrawi:
    case kMr:
    case kRlwinm:
      return 1u << Ra(insn);
    default:
      return 0;
  }
}

// An address that guest code builds from its two halves.
struct Address {
  std::optional<u32> high;
  std::optional<u32> low;  // Extended to 32 bits as the instruction does that adds it.

  bool complete() const { return high && low; }
  u32 value() const { return *high + *low; }
};

// The instructions that compute the target of a `bctr`, met from the last to the first:
//
//   lis, addi          the table's address
//   rlwinm             the case number times the size of an entry
//   lwzx, lhzx, lbzx   the entry
//   rlwinm             the entry shifted     (only entries that are offsets)
//   lis, addi          the base address      (the same)
//   add                base + offset         (the same)
//   mtctr
//
// Which operand of an indexed load or of the `add` holds an address shows only when the address is
// built, so the two are exchanged then if need be.
class TablePattern {
 public:
  // Takes an instruction that belongs to the pattern.
  bool Take(const DecodedInstruction& insn) {
    written_ |= WrittenRegister(insn);
    if (!ctr_) {  // Nothing counts before it is known where the jump takes its target from.
      if (insn.id != kMtctr) return false;
      ctr_ = Rt(insn);
      return true;
    }
    return TakeEntry(insn) || TakeIndexScale(insn) || TakeAddressHalf(insn);
  }

  bool complete() const {
    return entry_size_ && table_.complete() && (!has_base_ || base_.complete()) && index_register();
  }
  // The table's address may be built before an earlier switch that shares it.
  bool MayLieBeforeSwitch() const { return entry_size_ && !table_.high; }

  u32 entry_size() const { return entry_size_; }
  u32 table_address() const { return table_.value(); }
  u32 Target(u32 entry) const { return has_base_ ? base_.value() + (entry << shift_) : entry; }
  // Holds the case number when the jump runs. There is none when the index is never scaled to the
  // size of an entry, or when something else has taken its register by then.
  std::optional<u32> index_register() const {
    if (entry_size_ != 1 && scaled_ != index_) return std::nullopt;
    const u32 index = entry_size_ == 1 ? index_ : scaled_from_;
    return overwritten_ >> index & 1 ? std::nullopt : std::optional(index);
  }

  void ReportIncomplete(u32 bctr_address) const {
    if (!entry_size_ || !(table_.high || base_.high)) {
      QEL_LOG_TRACE(log::codegen,
                    "bctr 0x{:08X}: no table address - treating as vtable/indirect call",
                    bctr_address);
      return;
    }
    QEL_LOG_ERROR(log::codegen,
                  "Jump table detection failed at bctr 0x{:08X}: table_lis={}, table_addi={}, "
                  "table_reg=r{}, base_lis={}, base_addi={}, index={}",
                  bctr_address, table_.high.has_value(), table_.low.has_value(), table_register_,
                  base_.high.has_value(), base_.low.has_value(), index_register().has_value());
  }

 private:
  bool TakeEntry(const DecodedInstruction& insn) {
    if (entry_size_) return false;
    if (!has_base_) {
      if (Rt(insn) != *ctr_) return false;
      if (insn.id == kLwzx) return TakeLoad(insn, 4);
      if (insn.id != kAdd) return false;
      has_base_ = true;
      base_register_ = Ra(insn);
      offset_register_ = Rb(insn);
      return true;
    }
    if (insn.id == kLhzx && Rt(insn) == offset_register_) return TakeLoad(insn, 2);
    if (insn.id == kLbzx && Rt(insn) == offset_register_) return TakeLoad(insn, 1);
    if (insn.id == kRlwinm && Ra(insn) == offset_register_ && shift_ == 0) {
      shift_ = Rb(insn);
      offset_register_ = Rt(insn);
      return true;
    }
    return false;
  }

  bool TakeLoad(const DecodedInstruction& insn, u32 entry_size) {
    entry_size_ = entry_size;
    table_register_ = Ra(insn);
    index_ = Rb(insn);
    overwritten_ = written_;
    return true;
  }

  bool TakeIndexScale(const DecodedInstruction& insn) {
    const u32 shift = entry_size_ / 2;  // 4 bytes are 2 bits, 2 bytes are 1.
    const u32 shift_only = shift << 11 | (31 - shift) << 1;
    if (shift == 0 || scaled_ || insn.id != kRlwinm || (insn.word & 0xFFFE) != shift_only) {
      return false;
    }
    if (Ra(insn) != index_ && Ra(insn) != table_register_) return false;
    scaled_ = Ra(insn);
    scaled_from_ = Rt(insn);
    overwritten_ = written_;
    return true;
  }

  bool TakeAddressHalf(const DecodedInstruction& insn) {
    switch (insn.id) {
      case kLis:
        return TakeHalf(&Address::high, Rt(insn), Immediate(insn) << 16);
      case kAddi:
        return TakeHalf(&Address::low, Rt(insn), SignedImmediate(insn));
      case kOri:
        return TakeHalf(&Address::low, Ra(insn), Immediate(insn));
      default:
        return false;
    }
  }

  bool TakeHalf(std::optional<u32> Address::* half, u32 destination, u32 value) {
    // One register may hold first the table's address and then the base, which is met first.
    const bool shared = has_base_ && table_register_ == base_register_;
    if (entry_size_ && !(table_.*half) && !(shared && !(base_.*half))) {
      if (destination == index_) std::swap(index_, table_register_);
      if (destination == table_register_) {
        table_.*half = value;
        return true;
      }
    }
    if (has_base_ && !(base_.*half)) {
      if (destination == offset_register_) std::swap(offset_register_, base_register_);
      if (destination == base_register_) {
        base_.*half = value;
        return true;
      }
    }
    return false;
  }

  std::optional<u32> ctr_;
  u32 written_ = 0;      // The registers written between here and the jump.
  u32 overwritten_ = 0;  // The same where the index was read.

  bool has_base_ = false;  // The entries are offsets.
  u32 base_register_ = 0;
  u32 offset_register_ = 0;
  u32 shift_ = 0;
  Address base_;

  u32 entry_size_ = 0;  // 0 until the load is found.
  u32 table_register_ = 0;
  u32 index_ = 0;
  std::optional<u32> scaled_;
  u32 scaled_from_ = 0;
  Address table_;
};

// Why the code before an instruction belongs to another function or to another switch; empty when
// it does not.
std::string_view Boundary(const DecodedInstruction& insn) {
  if (insn.word == 0) return "zero padding";
  if (insn.isReturn()) return "blr";
  switch (insn.id) {
    case kBcctr:
    case kBcctrl:
      return "bctr/bctrl";
    case kB:
    case kBa:
      return "unconditional branch (b)";
    case kMflr:
      return "mflr - function prologue";
    case kStwu:
      return Rt(insn) == 1 && Ra(insn) == 1 ? "stwu r1 (stack frame) - function prologue" : "";
    default:
      return "";
  }
}

TablePattern ScanBackward(const BinaryView& view, u32 bctr_address, u32 function_start) {
  TablePattern pattern;
  u32 address = bctr_address;
  for (u32 k = 0; k < FLAGS_backward_scan_limit_storage_() && !pattern.complete(); ++k) {
    if (address == function_start) break;
    address -= 4;
    const std::optional<u32> word = view.readWord(address);
    if (!word) break;
    const DecodedInstruction insn = DecodeInstruction(address, *word);
    if (const std::string_view boundary = Boundary(insn); !boundary.empty()) {
      if (insn.id == kBcctr && pattern.MayLieBeforeSwitch()) continue;
      QEL_LOG_TRACE(log::codegen, "  [0x{:08X}] Hit {}", address, boundary);
      break;
    }
    if (pattern.Take(insn)) {
      QEL_LOG_TRACE(log::codegen, "  [0x{:08X}] Found {}", address, insn.mnemonic());
    }
  }
  return pattern;
}

// The number of cases, from the comparison before the jump or from a mask on the case number.
std::optional<u32> ScanForBounds(const BinaryView& view, u32 bctr_address, u32 function_start,
                                 u32 index_register) {
  constexpr u32 kScanLimit = 64;
  constexpr u32 kMaxMaskedEntries = 256;
  std::optional<u32>
      default_field;  // The condition field whose "greater than" leads to the default case.
  std::optional<u32> count_by_field;
  u32 address = bctr_address;
  for (u32 k = 0; k < kScanLimit && address != function_start; ++k) {
    address -= 4;
    const std::optional<u32> word = view.readWord(address);
    if (!word || *word == 0) break;
    const DecodedInstruction insn = DecodeInstruction(address, *word);
    if (insn.isBranch() && !insn.InBranchIdSet() && !insn.isConditionalBranch()) break;
    const u32 mask_begin = insn.word >> 6 & 31;
    const u32 mask_end = insn.word >> 1 & 31;
    if (insn.id >= kBc && insn.id <= kBclrl && Ra(insn) % 4 == 1) {
      if (!default_field) default_field = Ra(insn) / 4;
    } else if (insn.id == kRlwinm && Ra(insn) == index_register && Rb(insn) == 0 &&
               mask_begin != 0 && mask_end == 31) {
      const u32 count = 1u << (32 - mask_begin);
      if (count <= kMaxMaskedEntries) return count;
    } else if (insn.id == kCmpi || insn.id == kCmpli) {
      const bool guards_switch = default_field == (insn.word >> 23 & 7);
      const u32 count = Immediate(insn) + 1;
      // Most comparisons with 0 and 1 have nothing to do with the switch.
      if (count < 2 || (count == 2 && !guards_switch)) continue;
      if (Ra(insn) == index_register) return count;
      if (guards_switch && !count_by_field) count_by_field = count;
    }
  }
  return count_by_field;
}

u32 ReadEntry(const u8* bytes, u32 size) {
  switch (size) {
    case 1:
      return *bytes;
    case 2:
      return memory::load_and_swap<u16>(bytes);
    default:
      return memory::load_and_swap<u32>(bytes);
  }
}

// Without a count the table ends before the first case outside the function.
std::vector<u32> ReadTargets(const BinaryView& view, const TablePattern& pattern,
                             std::optional<u32> count, CodeRegion function) {
  const u32 size = pattern.entry_size();
  const u32 limit = count.value_or(FLAGS_max_jump_table_entries_storage_());
  std::vector<u32> targets;
  while (targets.size() < limit) {
    const u8* bytes =
        view.readBytes(pattern.table_address() + static_cast<u32>(targets.size()) * size, size);
    if (!bytes) break;
    const u32 target = pattern.Target(ReadEntry(bytes, size));
    if (target % 4 != 0) break;
    const std::optional<u32> word = view.readWord(target);
    const bool executable = view.isExecutable(target);
    if (word == 0 || word == 0xFFFFFFFF || (!executable && size != 4)) {
      targets.push_back(0);  // Keeps the later cases at their numbers.
    } else if (!executable) {
      break;
    } else if (count || (function.start <= target && target < function.end)) {
      targets.push_back(target);
    } else {
      break;
    }
  }
  return targets;
}

}  // namespace

std::optional<JumpTable> FunctionScanner::detect_jump_table(u32 bctr_address,
                                                            CodeRegion function) const {
  QEL_LOG_TRACE(log::codegen, "detect_jump_table: scanning backward from bctr at 0x{:08X}",
                bctr_address);
  const TablePattern pattern = ScanBackward(view_, bctr_address, function.start);
  if (!pattern.complete()) {
    pattern.ReportIncomplete(bctr_address);
    return std::nullopt;
  }
  const u32 index_register = *pattern.index_register();
  const std::optional<u32> count =
      ScanForBounds(view_, bctr_address, function.start, index_register);
  QEL_LOG_TRACE(log::codegen, "  Table address: 0x{:08X}, {} entries by its bounds, index in r{}",
                pattern.table_address(), count.value_or(0), index_register);

  JumpTable table{.bctr_address = bctr_address,
                  .table_address = pattern.table_address(),
                  .index_register = static_cast<u8>(index_register),
                  .targets = ReadTargets(view_, pattern, count, function)};
  const auto cases = std::ranges::count_if(table.targets, [](u32 target) { return target != 0; });
  if (cases < 2) {
    QEL_LOG_TRACE(log::codegen, "  Insufficient entries: {} (need at least 2)", cases);
    return std::nullopt;
  }
  return table;
}

}  // namespace qel::codegen
