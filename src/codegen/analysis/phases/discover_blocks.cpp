/*
 * Finds the blocks of one function by following its control flow from the entry with a queue of
 * possible block starts. Reading a block records its calls, jumps and switch tables, and puts
 * targets inside the function back into the queue as labels. Targets outside it, or at another
 * known entry, are not read. The end of the function may move up while this runs, when a switch
 * has cases behind it. Once the queue is empty, the blocks and their instructions are written out
 * in order of address.
 */
#include "codegen/analysis/phases/discover_blocks.h"

#include <qel/logging.h>

#include <algorithm>
#include <deque>
#include <iterator>
#include <map>
#include <optional>
#include <utility>

#include "codegen/analysis/function_scanner.h"
#include "codegen/log.h"

namespace qel::codegen {
namespace {

// Caps the end of a function, so that stepping by 4 up to it cannot wrap around. An entry of
// 0xFFFFFF00 with size 0x200 would end at 0x100000100, which is 0x100 in 32 bits; it ends here
// instead.
constexpr u32 kLastWord = 0xFFFFFFFC;

// Follows the code of a function. Each block is read once: it ends at an instruction that never
// falls through, or at the start of a block that was read before.
class FunctionWalk {
 public:
  FunctionWalk(const DecodedImage& image, u32 entry, u32 whole_start, CodeRegion region,
               const std::unordered_set<u32>& known_entries, u32 size,
               const std::unordered_map<u32, JumpTable>& manual_tables,
               const std::unordered_map<u32, u32>& known_data)
      : image_(image),
        entry_(entry),
        whole_start_(whole_start),
        region_(region),
        known_entries_(known_entries),
        manual_tables_(manual_tables),
        known_data_(known_data),
        is_size_known_(size != 0),
        end_(size == 0 ? region.end
                       : static_cast<u32>(std::min<u64>(u64{entry} + size, kLastWord))),
        declared_end_(end_) {}

  DiscoveredBlocks Run() {
    QEL_LOG_TRACE(log::codegen,
                  "discoverBlocks: entry=0x{:08X} pdataSize={} funcEnd=0x{:08X} "
                  "region=[0x{:08X}-0x{:08X}]",
                  entry_, is_size_known_ ? end_ - entry_ : 0, end_, region_.start, region_.end);
    // The entry is queued directly and not through Schedule, so it becomes a label only if
    // something in the function jumps to it.
    for (pending_.push_back(entry_); !pending_.empty(); pending_.pop_front()) {
      ReadBlock(pending_.front());
    }
    for (const auto& [start, end] : blocks_) {
      result_.blocks.push_back({start, end - start});
      for (u32 address = start; address < end; address += 4) {
        // Never null, because ReadBlock extends a block only over words that have an instruction.
        result_.instructions.push_back(image_.findInstruction(address));
      }
    }
    QEL_LOG_TRACE(log::codegen,
                  "discoverBlocks: entry=0x{:08X} blocks={} instructions={} labels={}", entry_,
                  result_.blocks.size(), result_.instructions.size(), result_.labels.size());
    return std::move(result_);
  }

 private:
  bool IsInside(u32 address) const { return entry_ <= address && address < end_; }
  bool IsOtherFunction(u32 address) const {
    return address != entry_ && known_entries_.contains(address);
  }
  // A function of unknown size that runs on into another one ends there.
  bool IsNextFunction(u32 address) const { return !is_size_known_ && IsOtherFunction(address); }

  // Only the nearest block at or before the start can contain it. With a block 0x100-0x120, a
  // start of 0x110 is dropped, as it lies below 0x120: the block is not split, and only the label
  // marks the place. A start of 0x80 is read up to 0x100 at most, so that blocks touch but do not
  // overlap.
  void ReadBlock(u32 start) {
    if (!IsInside(start)) return;
    const auto next = blocks_.upper_bound(start);
    if (next != blocks_.begin() && start < std::prev(next)->second) return;
    const u32 limit = next == blocks_.end() ? end_ : std::min(end_, next->first);

    u32 address = start;
    bool runs_on = true;
    while (runs_on && address < limit && (address == start || !IsNextFunction(address))) {
      const DecodedInstruction* insn = image_.findInstruction(address);
      if (!insn || known_data_.contains(address)) {
        QEL_LOG_TRACE(log::codegen, "discoverBlocks: 0x{:08X} no instruction at addr, breaking",
                      entry_);
        break;
      }
      address += 4;
      // This may move end_, but only at a jump that ends the block, so the limit taken above still
      // holds for as long as the loop runs on.
      runs_on = Follow(*insn);
    }
    if (runs_on && address == end_) {
      QEL_LOG_TRACE(log::codegen,
                    "discoverBlocks: 0x{:08X} addr 0x{:08X} outside function (funcEnd=0x{:08X})",
                    entry_, address, end_);
    }
    // Nothing is recorded when the very first word is data or no instruction, so there are no
    // empty blocks.
    if (address != start) blocks_.emplace_hint(next, start, address);
  }

  // Records the instruction's targets. Returns whether it can fall through.
  bool Follow(const DecodedInstruction& insn) {
    if (!insn.isBranch()) {
      if (!insn.endsCode()) return true;
      QEL_LOG_TRACE(log::codegen, "discoverBlocks: 0x{:08X} block terminator at 0x{:08X}", entry_,
                    insn.address);
      return false;
    }
    // Tested before the conditional case, so that a conditional branch of this set is recorded as
    // a call too and not as a jump.
    if (insn.InBranchIdSet()) {
      if (insn.branch_target) AddCall(insn.address, *insn.branch_target);
      return true;
    }
    if (!insn.isConditionalBranch()) {
      if (insn.id == InstructionId::kBcctr) FollowJumpTable(insn.address);
      if (insn.branch_target) FollowJump(insn.address, *insn.branch_target, false);
      return false;
    }
    if (insn.branch_target) FollowJump(insn.address, *insn.branch_target, true);
    const u32 next = insn.address + 4;
    // Reading goes on into the next instruction anyway. Scheduling it makes it a label, and
    // ReadBlock drops it later if a block already covers it.
    if (IsInside(next) && !IsOtherFunction(next)) Schedule(next);
    return true;
  }

  void AddCall(u32 source, u32 target) {
    result_.unresolved_jumps.push_back({source, target, true, false});
    // Behind the declared end a function has only cases, so what it calls there is another one.
    const bool is_own = entry_ <= target && target < declared_end_;
    // A call to the function's own entry is not listed here, but one to a known entry within the
    // declared range is.
    if (!is_own || IsOtherFunction(target)) result_.call_targets.push_back(target);
  }

  void FollowJump(u32 source, u32 target, bool is_conditional) {
    if (IsInside(target) && !IsOtherFunction(target)) {
      Schedule(target);
    } else {
      result_.unresolved_jumps.push_back({source, target, false, is_conditional});
    }
  }

  void FollowJumpTable(u32 bctr_address) {
    QEL_LOG_TRACE(log::codegen,
                  "discoverBlocks: bctr at 0x{:08X} in func 0x{:08X}, funcEnd=0x{:08X}",
                  bctr_address, entry_, end_);
    const auto manual = manual_tables_.find(bctr_address);
    const bool is_manual = manual != manual_tables_.end();
    std::optional<JumpTable> table =
        is_manual ? manual->second
                  : FunctionScanner(image_.view())
                        .detect_jump_table(bctr_address, {whole_start_, EndAfter(bctr_address)});
    if (!table) return;
    if (is_manual) {
      QEL_LOG_TRACE(log::codegen,
                    "discoverBlocks: using manual jump table at bctr 0x{:08X} with {} targets",
                    bctr_address, table->targets.size());
    } else {
      QEL_LOG_TRACE(log::codegen,
                    "discoverBlocks: detected jump table at bctr 0x{:08X} with {} targets",
                    bctr_address, table->targets.size());
    }
    for (u32 target : table->targets) {
      if (target == 0) continue;
      if (!IsOtherFunction(target)) {
        if (GrowTo(target)) {
          Schedule(target);
        } else {
          // The case lies before the entry, or not before the next known function. It is kept as a
          // jump out of the function, from the address of the bctr.
          result_.unresolved_jumps.push_back({bctr_address, target, false, false});
        }
      } else if (is_manual) {
        QEL_LOG_WARN(log::codegen,
                     "discoverBlocks: manual jump table at bctr 0x{:08X} has target 0x{:08X} that "
                     "is registered as a known function entry; dropping it",
                     bctr_address, target);
      } else {
        QEL_LOG_TRACE(log::codegen,
                      "discoverBlocks: auto-detected jump table at bctr 0x{:08X} has target "
                      "0x{:08X} that is a known function entry; dropping it",
                      bctr_address, target);
      }
    }
    // The table keeps all its targets, also the zeros and those not followed, so that the index of
    // a case still leads to its target.
    result_.jump_tables.push_back(std::move(*table));
  }

  // A function of unknown size ends at the next known one at the latest. Otherwise a table without
  // a bounds check would run on into the tables of the following functions.
  u32 EndAfter(u32 address) const {
    if (is_size_known_) return end_;
    while (address < end_ && !IsOtherFunction(address)) address += 4;
    return address;
  }

  // A case after the end means that the function is longer than recorded: it extends to the next
  // one. Returns whether the case is in the function; after another function's entry it is not.
  bool GrowTo(u32 target) {
    if (target < end_) return entry_ <= target;
    // The search starts at the end itself, so a function that begins right there prevents any
    // growth. With an end of 0x1040 and the next known entry at 0x1080, a case at 0x1060 moves the
    // end to 0x1080, while one at 0x1090 is refused and leaves the end as it was.
    u32 next = end_;
    while (next < region_.end && !known_entries_.contains(next)) next += 4;
    if (target >= next) return false;
    end_ = next;
    return true;
  }

  // The labels also serve as the record of what was queued, so a loop cannot queue the same
  // address again and again. The queue therefore runs empty.
  void Schedule(u32 address) {
    if (result_.labels.insert(address).second) pending_.push_back(address);
  }

  const DecodedImage& image_;
  const u32 entry_;
  const u32 whole_start_;
  const CodeRegion region_;
  const std::unordered_set<u32>& known_entries_;
  const std::unordered_map<u32, JumpTable>& manual_tables_;
  const std::unordered_map<u32, u32>& known_data_;

  const bool is_size_known_;
  u32 end_;  // Exclusive.
  // Stays the same when end_ grows. It is initialized from end_ and so must be declared after it.
  const u32 declared_end_;
  std::map<u32, u32> blocks_;  // Their ends by their starts.
  std::deque<u32> pending_;    // Possible starts of blocks.
  DiscoveredBlocks result_;
};

}  // namespace

DiscoveredBlocks discoverBlocks(const DecodedImage& image, u32 entry, u32 whole_start,
                                CodeRegion region, const std::unordered_set<u32>& known_entries,
                                u32 size, const std::unordered_map<u32, JumpTable>& manual_tables,
                                const std::unordered_map<u32, u32>& known_data) {
  return FunctionWalk(image, entry, whole_start, region, known_entries, size, manual_tables,
                      known_data)
      .Run();
}

}  // namespace qel::codegen
