#include "codegen/analysis/stack_stores.h"

#include <algorithm>
#include <span>
#include <utility>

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
        branches_.emplace_back(*insn.branch_target, address);
      }
      if (insn.id == kBcctr) switches_.push_back(address);
    }
    std::ranges::sort(branches_);
  }

  DecodedInstruction Read(u32 address) const {
    return DecodeInstruction(address, view_.readWord(address).value_or(0));
  }

  // Visits the addresses from which control certainly gets here. Returns false if there are none,
  // because this is a case of a switch.
  template <typename Visit>
  bool VisitBefore(u32 address, Visit visit) const {
    if (address == start_) return true;  // From here on, branches are calls of the function.
    const auto branches = std::ranges::equal_range(branches_, address, {}, &Branch::first);
    for (const Branch& branch : branches) visit(branch.second);
    const bool falls_through = !Read(address - 4).isUnconditionalJump();
    if (falls_through) visit(address - 4);
    return falls_through || !branches.empty();
  }

  std::span<const u32> SwitchesBefore(u32 address) const {
    return {switches_.begin(), std::ranges::lower_bound(switches_, address)};
  }

 private:
  using Branch = std::pair<u32, u32>;  // Its target and its address.

  const BinaryView& view_;
  const u32 start_;
  std::vector<Branch> branches_;  // In order.
  std::vector<u32> switches_;
};

}  // namespace

std::vector<DecodedInstruction> FindStackStores(const BinaryView& view, CodeRegion function,
                                                const DecodedInstruction& load) {
  const ControlFlow flow(view, function);
  std::vector<DecodedInstruction> stores;
  std::vector<bool> is_read((function.end - function.start + 3) / 4);
  std::vector<u32> pending = {load.address};
  u32 last_case = 0;
  const auto read = [&](u32 address) {
    const u32 number = (address - function.start) / 4;
    if (is_read[number]) return;
    is_read[number] = true;
    const DecodedInstruction insn = flow.Read(address);
    if (MayWrite(insn, load)) {
      stores.push_back(insn);
    } else {
      pending.push_back(address);
    }
  };
  while (!pending.empty()) {
    const u32 address = pending.back();
    pending.pop_back();
    if (!flow.VisitBefore(address, read)) last_case = std::max(last_case, address);
    // To which switch a case belongs is a guess, so it counts only if nothing else leads to a
    // store.
    if (pending.empty() && stores.empty()) {
      std::ranges::for_each(flow.SwitchesBefore(std::exchange(last_case, 0)), read);
    }
  }
  return stores;
}

}  // namespace qel::codegen
