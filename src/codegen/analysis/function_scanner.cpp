#include "codegen/analysis/function_scanner.h"

#include <qel/logging.h>
#include <qel/memory/byte_order.h>

#include <algorithm>
#include <set>
#include <string_view>
#include <utility>
#include <vector>

#include "codegen/analysis/binary_view.h"
#include "codegen/analysis/stack_stores.h"
#include "codegen/config/limits.h"
#include "codegen/instructions/instruction_fields.h"
#include "codegen/log.h"

namespace qel::codegen {
namespace {

using enum InstructionId;

u32 MaskBegin(const DecodedInstruction& rlwinm) { return rlwinm.word >> 6 & 31; }
u32 MaskEnd(const DecodedInstruction& rlwinm) { return rlwinm.word >> 1 & 31; }

// Bounds on the number of a table's entries, derived from the code before the jump.
struct TableLength {
  u32 expected = 0;  // Targets outside the function do not end the table before this.
  u32 limit = FLAGS_max_jump_table_entries_storage_();
  bool is_exact = false;
};

// A mask on the case number that begins at a lower bit allows too many cases to be a limit.
constexpr u32 kMinMaskBegin = 24;

TableLength LengthByMask(u32 mask_begin) {
  if (mask_begin < kMinMaskBegin) return {};
  const u32 count = 1u << (32 - mask_begin);
  // This one only converts to a byte, which tells little about the cases.
  if (mask_begin == kMinMaskBegin) return {.limit = count};
  return {.expected = count, .limit = count};
}

// Why the code before an instruction belongs to another function; empty when it need not.
std::string_view Boundary(const DecodedInstruction& insn) {
  if (insn.word == 0) return "zero padding - function boundary";
  if (insn.isReturn()) return "blr - function boundary";
  switch (insn.id) {
    case kB:
    case kBa:
      return "unconditional branch (b) - function boundary";
    case kMflr:
      return "mflr - function prologue";
    case kStwu:
      return Rt(insn) == 1 && Ra(insn) == 1 ? "stwu r1 (stack frame) - function prologue" : "";
    default:
      return "";
  }
}

// The instructions before a jump, read backwards along one path that reaches it. The result is a
// heuristic; reading the table verifies it.
class CodeBefore {
 public:
  // Without the function's start, the search ends where another function seems to end.
  CodeBefore(const BinaryView& view, u32 jump_address, CodeRegion function)
      : view_(view),
        is_start_known_(function.start != 0),
        start_(is_start_known_ ? function.start
                               : jump_address - 4 * FLAGS_backward_scan_limit_storage_()),
        end_(std::min(function.end, jump_address + kBranchReach)) {}

  // The last instruction before the address for which `matches` holds.
  template <typename Matches>
  std::optional<DecodedInstruction> Find(u32 address, Matches matches) const {
    while (address != start_) {
      address -= 4;
      const std::optional<u32> word = view_.readWord(address);
      if (!word) break;
      const DecodedInstruction insn = DecodeInstruction(address, *word);
      if (matches(insn)) return insn;
      if (is_start_known_) continue;
      if (const std::string_view boundary = Boundary(insn); !boundary.empty()) {
        QEL_LOG_TRACE(log::codegen, "  [0x{:08X}] Hit {}", address, boundary);
        break;
      }
    }
    return std::nullopt;
  }

  // The last instruction that set the register, which may have loaded it from the stack.
  std::optional<DecodedInstruction> FindDirectSetter(u32 number, u32 address) const {
    return FindOnPath(address, [=](const DecodedInstruction& insn) { return insn.sets(number); });
  }

  // The instruction that computed what the register holds at the address. The value may have been
  // on the stack in between.
  std::optional<DecodedInstruction> FindSetter(u32 number, u32 address) const {
    auto setter = FindDirectSetter(number, address);
    while (setter && LoadsFromStack(*setter)) {
      const u32 origin = FindOrigin(*setter);
      if (origin == setter->address) break;
      // A function restores what its caller had before it returns, so not on the way to the jump.
      setter = origin == kCaller ? FindDirectSetter(number, setter->address) : Read(origin);
      if (setter) number = Rt(*setter);
    }
    return setter;
  }

  // The last branch, at the jump or before it, to the code between the jump and the address.
  std::optional<DecodedInstruction> FindBranchPast(u32 jump, u32 address) const {
    return Find(jump + 4, [=](const DecodedInstruction& insn) {
      return !insn.InBranchIdSet() && insn.branch_target > jump && insn.branch_target <= address;
    });
  }

  // Whether an instruction from `first` on sets the register before the address is reached.
  bool IsSetSince(u32 number, u32 first, u32 address) const {
    const auto last = FindOnPath(address, [=](const DecodedInstruction& insn) {
      return insn.address < first || insn.sets(number);
    });
    return last && last->address >= first;
  }

  // What the register holds at the address, if that is a constant.
  std::optional<u32> FindConstant(u32 number, u32 address) const {
    u32 value = 0;
    while (const auto setter = FindSetter(number, address)) {
      address = setter->address;
      switch (setter->id) {
        case kLi:
          return value + SignedImmediate(*setter);
        case kLis:
          return value + (Immediate(*setter) << 16);
        case kAddi:
          value += SignedImmediate(*setter);
          number = Ra(*setter);
          break;
        case kAddis:
          value += Immediate(*setter) << 16;
          number = Ra(*setter);
          break;
        case kOri:
          value += Immediate(*setter);
          number = Rt(*setter);
          break;
        case kMr:
          number = Rt(*setter);
          break;
        default:
          return std::nullopt;
      }
    }
    return std::nullopt;
  }

 private:
  // How far a conditional branch reaches. Loops around the jump seldom end further behind it, and
  // reading on into the next function does no harm.
  static constexpr u32 kBranchReach = 0x8000;
  // Stands for the instruction that set a register before the function was called.
  static constexpr u32 kCaller = 0;

  bool LoadsFromStack(const DecodedInstruction& insn) const {
    if (insn.id != kLwz && insn.id != kLd) return false;
    return Ra(insn) == 1 || (Ra(insn) == 31 && HasFramePointer(insn.address));
  }

  // A function whose frame changes its size, or that handles exceptions, keeps the frame's address
  // in r31.
  bool HasFramePointer(u32 address) const {
    return Find(address,
                [](const DecodedInstruction& insn) {
                  return (insn.id == kMr && Ra(insn) == 31 && Rt(insn) == 1) ||
                         (insn.id == kAddi && Rt(insn) == 31 && Ra(insn) == 1);
                })
        .has_value();
  }

  // The address of the instruction that computed what this one loads from the stack, or the load's
  // own if that is not clear on every path.
  u32 FindOrigin(const DecodedInstruction& load) const {
    std::optional<u32> origin;
    for (const DecodedInstruction& store : FindStackStores(view_, {start_, end_}, load)) {
      if (store.id != kStw && store.id != kStd) return load.address;
      const auto setter = FindDirectSetter(Rt(store), store.address);
      if (!setter && Rt(store) != Rt(load)) return load.address;
      const u32 address = setter ? setter->address : kCaller;
      if (address >= load.address || origin.value_or(address) != address) return load.address;
      origin = address;
    }
    // Without a store, a helper function has saved the caller's register. It uses r1, while r31 may
    // point to a variable that others write.
    return origin.value_or(Ra(load) == 1 ? kCaller : load.address);
  }

  DecodedInstruction Read(u32 address) const {
    return DecodeInstruction(address, view_.readWord(address).value_or(0));
  }

  // Like Find, but control does not fall through an unconditional jump: the search continues at the
  // earlier branch that passes it, or else at the last `bctr`, because this may be one of its
  // cases.
  template <typename Matches>
  std::optional<DecodedInstruction> FindOnPath(u32 address, Matches matches) const {
    if (!is_start_known_) return Find(address, matches);
    while (true) {
      const auto stop = Find(address, [&](const DecodedInstruction& insn) {
        return matches(insn) || insn.isUnconditionalJump();
      });
      if (!stop || matches(*stop)) return stop;
      auto source = FindBranchPast(stop->address, address);
      if (!source) {
        source = Find(stop->address + 4, [](const DecodedInstruction& insn) {
          return insn.id == kBcctr && insn.isUnconditionalJump();
        });
      }
      if (!source) return Find(stop->address, matches);
      address = source->address;
    }
  }

  const BinaryView& view_;
  const bool is_start_known_;
  const u32 start_;
  const u32 end_;
};

// Looks for the comparison or the mask that limits the case number of a switch, from the switch
// backwards.
class BoundsSearch {
 public:
  BoundsSearch(const CodeBefore& code, u32 index) : code_(code), index_(index) {}

  // Starts before the address.
  TableLength Run(u32 address) {
    path_.insert(address);
    const auto read = [this](const DecodedInstruction& insn) { return Read(insn); };
    // The comparison may be in another block, whose branch to the switch passes what is in between.
    while (const auto stop = code_.Find(address, read)) {
      if (!stop->isUnconditionalJump() || path_.size() > kScanLimit) break;
      const auto branch = code_.FindBranchPast(stop->address, address);
      if (!branch) break;
      address = branch->address + (branch->isConditionalBranch() ? 4 : 0);
    }
    return length_;
  }

 private:
  static constexpr u32 kScanLimit = 64;
  static constexpr u32 kNoRegister = 32;

  // These return whether the search, or at a jump its current block, ends with the instruction.
  bool Read(const DecodedInstruction& insn) {
    if (path_.size() > kScanLimit || insn.word == 0 || insn.InBranchIdSet() ||
        insn.isUnconditionalJump()) {
      return true;
    }
    path_.insert(insn.address);
    // The case number is loaded from another table, whose length is compared before.
    if ((insn.id == kLbzx || insn.id == kLhzx) && Rt(insn) == index_) return true;
    if (insn.id == kCmpi || insn.id == kCmpli) return ReadComparison(insn);
    if (insn.id >= kBc && insn.id <= kBclrl) {
      ReadBranch(insn);
      return false;
    }
    return insn.sets(index_) && ReadSetter(insn);
  }

  bool ReadComparison(const DecodedInstruction& insn) {
    const u32 field = insn.word >> 23 & 7;
    const bool guards_switch = default_field_ == field;
    const bool guards_case = !guards_switch && tested_otherwise_ >> field & 1;
    const bool may_exclude_last = tested_for_less_ >> field & 1;
    tested_otherwise_ &= ~(1u << field);
    tested_for_less_ &= ~(1u << field);
    const u32 cases = Immediate(insn) + 1;
    QEL_LOG_TRACE(log::codegen, "scanForBounds: found {} at 0x{:08X} RA=r{} {}={} (expecting r{})",
                  insn.id == kCmpli ? "cmpli" : "cmpi", insn.address, Ra(insn),
                  insn.id == kCmpli ? "UIMM" : "SIMM", Immediate(insn), index_);
    if (guards_case) return false;
    // Most comparisons with 0 and 1 have nothing to do with the switch.
    if (cases < 2 || (cases == 2 && !guards_switch)) {
      QEL_LOG_TRACE(log::codegen,
                    "  [0x{:08X}] Skipping cmpli r{}, {} (immediate too small for switch bounds)",
                    insn.address, Ra(insn), Immediate(insn));
      return false;
    }
    if (Ra(insn) == index_ && (guards_switch || !default_field_)) {
      QEL_LOG_TRACE(log::codegen, "scanForBounds: MATCHED! maxEntries={}", cases);
      length_ = {
          .expected = cases - may_exclude_last, .limit = cases, .is_exact = !may_exclude_last};
      return true;
    }
    // This may compare a copy of the case number, or something else.
    if (guards_switch && length_.expected == 0) {
      length_ = {.expected = cases, .limit = std::max(cases, length_.limit)};
    }
    return false;
  }

  bool ReadSetter(const DecodedInstruction& insn) {
    const bool is_mask = insn.id == kRlwinm && MaskEnd(insn) == 31;
    if (is_mask && MaskBegin(insn) >= kMinMaskBegin) {
      length_ = LengthByMask(MaskBegin(insn));
      QEL_LOG_TRACE(log::codegen, "scanForBounds: found clrlwi at 0x{:08X} MB={} maxEntries={}",
                    insn.address, MaskBegin(insn), length_.limit);
      return true;
    }
    // What is compared or masked before is another value, unless this copies it.
    const bool is_copy = insn.id == kMr || (is_mask && Rb(insn) == 0);
    index_ = is_copy ? Rt(insn) : kNoRegister;
    return false;
  }

  void ReadBranch(const DecodedInstruction& insn) {
    const u32 field = Ra(insn) / 4;
    if (!KeepsGreaterOut(insn)) {
      tested_otherwise_ |= 1u << field;
      if (Ra(insn) % 4 == 0) tested_for_less_ |= 1u << field;
    } else if (!default_field_) {
      default_field_ = field;
    }
  }

  // Whether greater numbers than the one compared take the way that does not lead to the switch.
  bool KeepsGreaterOut(const DecodedInstruction& branch) const {
    if (Ra(branch) % 4 != 1) return false;
    const bool jumps_if_greater = Rt(branch) & 8;
    return !path_.contains(jumps_if_greater ? branch.branch_target.value_or(0)
                                            : branch.address + 4);
  }

  const CodeBefore& code_;
  u32 index_;           // The register with the case number.
  std::set<u32> path_;  // The instructions that were read.
  // The condition field whose "greater than" branches to the default case.
  std::optional<u32> default_field_;
  u32 tested_otherwise_ = 0;  // Fields with a branch on something else.
  u32 tested_for_less_ = 0;   // Those of them where it is "less than".
  TableLength length_;
};

// Follows the instructions that compute the target of a `bctr`, from the last to the first:
//
//   rlwinm             the case number times the size of an entry
//   lwzx, lhzx, lbzx   the entry
//   rlwinm             the entry shifted     (only entries that are offsets)
//   add                base + offset         (the same)
//   mtctr
//
// Either operand of the load and of the `add` may hold the address, which is a constant.
class TablePattern {
 public:
  TablePattern(const BinaryView& view, u32 bctr_address, CodeRegion function)
      : view_(view), code_(view, bctr_address, function), bctr_address_(bctr_address) {}

  bool Find() {
    const auto move = code_.Find(bctr_address_, [](const DecodedInstruction& insn) {
      return insn.id == kMtctr || insn.id == kBcctr;
    });
    if (!move || move->id != kMtctr) return false;
    QEL_LOG_TRACE(log::codegen, "  [0x{:08X}] Found mtctr r{}", move->address, Rt(*move));
    const auto target = code_.FindDirectSetter(Rt(*move), move->address);
    if (!target) return false;
    if (target->id == kLwzx) {
      QEL_LOG_TRACE(
          log::codegen, "  [0x{:08X}] Found lwzx r{}, r{}, r{} (tentative table=r{}, index=r{})",
          target->address, Rt(*target), Ra(*target), Rb(*target), Ra(*target), Rb(*target));
      return FindTable(*target, 4);
    }
    return target->id == kAdd && FindOffset(*target);
  }

  u32 table_address() const { return table_; }
  u32 entry_size() const { return entry_size_; }
  u32 Target(u32 entry) const { return base_ + (entry << shift_); }
  // For the log: 0 is a table of addresses, 1 one of shifted offsets, 2 of bytes, 3 of halfwords.
  u32 type() const { return entry_size_ == 4 ? 0 : shift_ != 0 ? 1 : entry_size_ + 1; }
  const TableLength& length() const { return length_; }

 private:
  bool FindOffset(const DecodedInstruction& add) {
    QEL_LOG_TRACE(log::codegen, "  [0x{:08X}] Found add r{}, r{}, r{}", add.address, Rt(add),
                  Ra(add), Rb(add));
    for (const auto& [base, offset] : {std::pair(Ra(add), Rb(add)), std::pair(Rb(add), Ra(add))}) {
      auto load = code_.FindSetter(offset, add.address);
      shift_ = 0;
      if (load && load->id == kRlwinm) {
        shift_ = Rb(*load);
        QEL_LOG_TRACE(log::codegen,
                      "  [0x{:08X}] Found rlwinm (shift) r{}, r{}, {} -> COMPUTED type",
                      load->address, Ra(*load), Rt(*load), shift_);
        load = code_.FindSetter(Rt(*load), load->address);
      }
      if (!load || (load->id != kLbzx && load->id != kLhzx)) continue;
      QEL_LOG_TRACE(log::codegen, "  [0x{:08X}] Found {} r{}, r{}, r{}", load->address,
                    load->mnemonic(), Rt(*load), Ra(*load), Rb(*load));
      const std::optional<u32> address = code_.FindConstant(base, add.address);
      base_ = address.value_or(0);
      if (address && FindTable(*load, load->id == kLbzx ? 1 : 2)) return true;
      QEL_LOG_ERROR(log::codegen,
                    "Jump table detection failed at bctr 0x{:08X}: its {} address is unknown",
                    bctr_address_, address ? "table" : "base");
      return false;
    }
    return false;
  }

  bool FindTable(const DecodedInstruction& load, u32 entry_size) {
    entry_size_ = entry_size;
    for (const auto& [table, index] :
         {std::pair(Ra(load), Rb(load)), std::pair(Rb(load), Ra(load))}) {
      const std::optional<u32> address = code_.FindConstant(table, load.address);
      if (!address) continue;
      if (!view_.readBytes(*address, entry_size)) {
        QEL_LOG_TRACE(log::codegen, "  Invalid table address 0x{:08X} - not in mapped memory",
                      *address);
        continue;
      }
      // The index can look like a constant as well, when another path sets its register to one.
      if (entry_size == 4 && !view_.readWord(*view_.readWord(*address))) continue;
      table_ = *address;
      FindIndex(load, index);
      return true;
    }
    return false;
  }

  void FindIndex(DecodedInstruction reader, u32 number) {
    if (entry_size_ != 1) {
      const u32 shift = entry_size_ / 2;  // 4 bytes are 2 bits, 2 bytes are 1.
      const auto scale = code_.FindSetter(number, reader.address);
      if (!scale || scale->id != kRlwinm || MaskEnd(*scale) != 31 - shift ||
          MaskBegin(*scale) > MaskEnd(*scale)) {
        return;
      }
      QEL_LOG_TRACE(log::codegen, "  [0x{:08X}] Found rlwinm (index scale) r{}, r{}, {}",
                    scale->address, Ra(*scale), Rt(*scale), shift);
      if (MaskBegin(*scale) != 0) {  // It also takes the case number out of a larger one.
        length_ = LengthByMask(MaskBegin(*scale) + shift);
        QEL_LOG_TRACE(log::codegen,
                      "  [0x{:08X}] Found clrlwi/rlwinm r{}, ..., {} -> {} entries (implicit mask)",
                      scale->address, Ra(*scale), MaskBegin(*scale), length_.expected);
        return;
      }
      if (Rb(*scale) != shift) return;
      reader = *scale;
      number = Rt(*scale);
    }
    const bool is_set_again = code_.IsSetSince(number, reader.address, bctr_address_);
    length_ = BoundsSearch(code_, number).Run(is_set_again ? reader.address : bctr_address_);
    if (length_.expected == 0) ReadCaseNumbers(number, reader.address);
    if (length_.expected == 0) {
      QEL_LOG_TRACE(log::codegen, "scanForBounds: no bounds found for bctr=0x{:08X}",
                    bctr_address_);
    }
  }

  // The case number that the register holds at the address may come out of a table of bytes, which
  // the compiler places near this one. The greatest of them is that of a case, but not always of
  // the last: the number can come from elsewhere on another path.
  void ReadCaseNumbers(u32 number, u32 address) {
    const auto load = code_.FindSetter(number, address);
    if (!load || load->id != kLbzx) return;
    for (const auto& [table, index] :
         {std::pair(Ra(*load), Rb(*load)), std::pair(Rb(*load), Ra(*load))}) {
      const std::optional<u32> numbers = code_.FindConstant(table, load->address);
      // Bytes in another section can be variables, whose values will change.
      if (!numbers || !view_.findSectionContaining(table_)->contains(*numbers)) continue;
      const TableLength length = BoundsSearch(code_, index).Run(load->address);
      const u8* const bytes =
          length.expected == length.limit ? view_.readBytes(*numbers, length.expected) : nullptr;
      const u32 count = bytes ? *std::max_element(bytes, bytes + length.expected) + 1u : 0;
      const u32 distance = (*numbers - table_) / 4;
      if (count != 0 && count <= length.expected) {  // Otherwise some of the bytes are no numbers.
        length_.expected = count;
      } else if (entry_size_ == 4 && *numbers > table_ && distance <= 256) {
        length_.expected = distance;  // The numbers follow the addresses.
      }
      return;
    }
  }

  const BinaryView& view_;
  const CodeBefore code_;
  const u32 bctr_address_;
  u32 table_ = 0;
  u32 entry_size_ = 0;
  u32 base_ = 0;
  u32 shift_ = 0;
  TableLength length_;
};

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

// Whether the code from `address` to `end` branches out of the code before it stops: then it is
// data.
bool LeadsOutOfCode(const BinaryView& view, u32 address, u32 end) {
  for (; address < end; address += 4) {
    const std::optional<u32> word = view.readWord(address);
    if (!word) return false;
    const DecodedInstruction insn = DecodeInstruction(address, *word);
    if (insn.branch_target && !view.isExecutable(*insn.branch_target)) return true;
    if (insn.endsCode() || insn.isUnconditionalJump()) return false;
  }
  return false;
}

// Reads the table's entries. Those that can only be decided when all tables are known are stored in
// outside_targets.
void ReadTargets(const BinaryView& view, const TablePattern& pattern, CodeRegion function,
                 JumpTable& table) {
  const TableLength& length = pattern.length();
  const u32 size = pattern.entry_size();
  std::vector<u32>& targets = table.targets;
  std::size_t sure_count = 0;
  QEL_LOG_TRACE(log::codegen,
                "detectJumpTable: bctr=0x{:08X} reading {} entries from table=0x{:08X} "
                "base=0x{:08X} type={}",
                table.bctr_address, length.limit, table.table_address, pattern.Target(0),
                pattern.type());
  // In the code, the cases follow their table, so that it needs no other bounds.
  const bool is_in_code =
      size == 4 && table.bctr_address < table.table_address && table.table_address < function.end;
  u32 end = 0xFFFFFFFF;
  while (targets.size() < length.limit && table.entry_address(targets.size()) < end) {
    const u32 address = table.entry_address(targets.size());
    const u8* bytes = view.readBytes(address, size);
    if (!bytes) {
      QEL_LOG_TRACE(log::codegen,
                    "detectJumpTable: bctr=0x{:08X} entry[{}] read failed at 0x{:08X}",
                    table.bctr_address, targets.size(), address);
      break;
    }
    const u32 target = pattern.Target(ReadEntry(bytes, size));
    if (target % 4 != 0) {
      QEL_LOG_TRACE(log::codegen,
                    "detectJumpTable: bctr=0x{:08X} entry[{}] target=0x{:08X} not 4-byte aligned",
                    table.bctr_address, targets.size(), target);
      break;
    }
    const std::optional<u32> word = view.readWord(target);
    const bool executable = view.isExecutable(target);
    const bool is_inside = function.start <= target && target < function.end;
    // Compilers point cases that cannot occur at the function's very end.
    const bool is_impossible = targets.size() >= length.expected && target == function.end;
    const bool is_padding = word == 0 || word == 0xFFFFFFFF;
    if (is_padding) {
      QEL_LOG_TRACE(log::codegen,
                    "detectJumpTable: bctr=0x{:08X} entry[{}] target=0x{:08X} points to "
                    "null/padding (0x{:08X})",
                    table.bctr_address, targets.size(), target, *word);
    }
    if (is_padding || (!executable && size != 4) || is_impossible) {
      targets.push_back(0);  // Keeps the later cases at their numbers.
    } else if (executable && (targets.size() < length.expected || is_in_code ||
                              (is_inside && !LeadsOutOfCode(view, target, function.end)))) {
      targets.push_back(target);
      if (is_inside) sure_count = targets.size();
      if (target > table.table_address) end = std::min(end, target);
    } else {
      QEL_LOG_TRACE(log::codegen,
                    "detectJumpTable: bctr=0x{:08X} entry[{}] target=0x{:08X} invalid (region "
                    "0x{:08X}-0x{:08X})",
                    table.bctr_address, targets.size(), target, function.start, function.end);
      break;
    }
  }
  table.is_length_compared = length.is_exact;
  if (length.is_exact) return;
  table.outside_targets.assign(targets.begin() + sure_count, targets.end());
  targets.resize(sure_count);
  if (!table.outside_targets.empty()) {
    QEL_LOG_TRACE(log::codegen,
                  "detectJumpTable: bctr=0x{:08X} entry[{}] and the {} after it lead out of the "
                  "function: they may belong to the next table",
                  table.bctr_address, sure_count, table.outside_targets.size() - 1);
  }
}

}  // namespace

std::optional<JumpTable> FunctionScanner::detect_jump_table(u32 bctr_address,
                                                            CodeRegion function) const {
  QEL_LOG_TRACE(log::codegen, "detect_jump_table: scanning backward from bctr at 0x{:08X}",
                bctr_address);
  TablePattern pattern(view_, bctr_address, function);
  if (!pattern.Find()) {
    QEL_LOG_TRACE(log::codegen, "bctr 0x{:08X}: {} - treating as vtable/indirect call",
                  bctr_address,
                  pattern.entry_size() == 0 ? "no table" : "indexed load without lis");
    return std::nullopt;
  }
  const u32 low = pattern.table_address() & 0xFFFF;
  QEL_LOG_TRACE(log::codegen, "  Table address: 0x{:08X} (high=0x{:08X}, low=0x{:04X})",
                pattern.table_address(),
                pattern.table_address() - static_cast<u32>(static_cast<i16>(low)), low);
  JumpTable table{.bctr_address = bctr_address,
                  .table_address = pattern.table_address(),
                  .index_register = JumpTable::kNoIndexRegister,
                  .entry_size = static_cast<u8>(pattern.entry_size()),
                  .base_address = pattern.Target(0)};
  ReadTargets(view_, pattern, function, table);
  const auto count = [](const std::vector<u32>& targets) {
    return std::ranges::count_if(targets, [](u32 target) { return target != 0; });
  };
  const auto cases = count(table.targets) + count(table.outside_targets);
  if (cases == 0) {
    QEL_LOG_TRACE(log::codegen,
                  "detectJumpTable: bctr=0x{:08X} table=0x{:08X} NO VALID TARGETS "
                  "(funcStart=0x{:08X} funcEnd=0x{:08X})",
                  bctr_address, table.table_address, function.start, function.end);
  }
  if (cases < 2) {
    QEL_LOG_TRACE(log::codegen, "  Insufficient entries: {} (need at least 2)", cases);
    return std::nullopt;
  }
  QEL_LOG_TRACE(log::codegen,
                "detectJumpTable: bctr=0x{:08X} table=0x{:08X} entries={} funcEnd=0x{:08X}",
                bctr_address, table.table_address, table.targets.size(), function.end);
  return table;
}

}  // namespace qel::codegen
