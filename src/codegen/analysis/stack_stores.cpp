#include "codegen/analysis/stack_stores.h"

#include <algorithm>
#include <map>
#include <unordered_set>

#include "codegen/instructions/instruction_fields.h"

namespace qel::codegen {
namespace {

using enum InstructionId;

// Where the lower half of the register is in memory.
u32 WordOffset(const DecodedInstruction& insn) {
  return SignedImmediate(insn) + (insn.id == kLd || insn.id == kStd ? 4 : 0);
}

// Besides a store, this may be an `addi` that takes the address, for a callee to write there.
bool MayWrite(const DecodedInstruction& insn, const DecodedInstruction& load) {
  if (Ra(insn) != Ra(load)) return false;
  switch (insn.id) {
    case kStw:
    case kStd:
      return WordOffset(insn) == WordOffset(load);
    case kStfd:
      return WordOffset(load) - SignedImmediate(insn) < 8;
    case kStfs:
    case kAddi:
      return WordOffset(load) == SignedImmediate(insn);
    default:
      return false;
  }
}

// A function's instructions and what can be executed right before each.
class ControlFlow {
 public:
  ControlFlow(const BinaryView& view, CodeRegion function) : view_(view), start_(function.start) {
    for (u32 address = start_; address < function.end; address += 4) {
      const DecodedInstruction insn = Read(address);
      if (insn.branch_target && !insn.InBranchIdSet()) {
        branches_.emplace(*insn.branch_target, address);
      }
      if (insn.id == kBcctr) switches_.push_back(address);
    }
  }

  DecodedInstruction Read(u32 address) const {
    return DecodeInstruction(address, view_.readWord(address).value_or(0));
  }

  std::vector<u32> Before(u32 address) const {
    std::vector<u32> before;
    const auto [first, last] = branches_.equal_range(address);
    for (auto branch = first; branch != last; ++branch) before.push_back(branch->second);
    if (address == start_) return before;
    if (!Read(address - 4).isUnconditionalJump()) {
      before.push_back(address - 4);
    } else if (before.empty()) {
      // This is a case of an earlier switch.
      before.assign(switches_.begin(), std::ranges::lower_bound(switches_, address));
    }
    return before;
  }

 private:
  const BinaryView& view_;
  const u32 start_;
  std::multimap<u32, u32> branches_;  // Their addresses by their targets.
  std::vector<u32> switches_;
};

}  // namespace

std::vector<DecodedInstruction> FindStackStores(const BinaryView& view, CodeRegion function,
                                                const DecodedInstruction& load) {
  const ControlFlow flow(view, function);
  std::vector<DecodedInstruction> stores;
  std::unordered_set<u32> seen;
  std::vector<u32> pending = {load.address};
  while (!pending.empty()) {
    const u32 address = pending.back();
    pending.pop_back();
    for (u32 before : flow.Before(address)) {
      if (!seen.insert(before).second) continue;
      const DecodedInstruction insn = flow.Read(before);
      if (MayWrite(insn, load)) {
        stores.push_back(insn);
      } else {
        pending.push_back(before);
      }
    }
  }
  return stores;
}

}  // namespace qel::codegen
