#include "codegen/analysis/register_needs.h"

#include <algorithm>
#include <charconv>
#include <initializer_list>
#include <map>
#include <optional>
#include <set>
#include <string_view>

#include "codegen/analysis/codegen_context.h"
#include "codegen/instructions/disassembler.h"
#include "codegen/instructions/instruction_fields.h"

namespace qel::codegen {
namespace {

using enum InstructionId;
using enum Operand;

constexpr u32 kGeneral = 0;
constexpr u32 kFloat = 32;
constexpr u32 kVector = 64;
constexpr u32 kCondition = 192;
constexpr u32 kCount = 200;
constexpr u32 kCarry = 201;
constexpr u32 kReservation = 202;
constexpr u32 kStack = kGeneral + 1;

struct Range {
  u32 first;
  u32 last;
};

RegisterSet Set(std::initializer_list<Range> ranges) {
  RegisterSet set;
  for (const auto& [first, last] : ranges) {
    for (u32 number = first; number <= last; ++number) set.set(number);
  }
  return set;
}

// Those that a function returns as they were. r13 never changes.
const RegisterSet kPreserved = Set({{kStack, kStack},
                                    {kGeneral + 14, kGeneral + 31},
                                    {kFloat + 14, kFloat + 31},
                                    {kVector + 14, kVector + 31},
                                    {kVector + 64, kVector + 127},
                                    {kCondition + 2, kCondition + 4}});
// The others that pass no arguments.
const RegisterSet kScratch = Set({{kGeneral, kGeneral},
                                  {kGeneral + 2, kGeneral + 2},
                                  {kGeneral + 11, kGeneral + 12},
                                  {kFloat, kFloat},
                                  {kVector + 32, kVector + 63},
                                  {kCondition, kCondition + 1},
                                  {kCondition + 5, kReservation}});
const RegisterSet kFollowed = kPreserved | kScratch;

std::optional<u32> RegisterOf(Operand operand, u32 value) {
  switch (operand) {
    case RA0:
      if (value == 0) return std::nullopt;
      [[fallthrough]];
    case RT:
    case RA:
    case RB:
      return kGeneral + value;
    case FRT:
    case FRA:
    case FRB:
    case FRC:
      return kFloat + value;
    case VT:
    case VA:
    case VB:
    case VC:
    case VD128:
    case VA128:
    case VB128:
    case VC128:
      return kVector + value;
    case BF:
    case BF0:
    case BFA:
    case BFA0:
      return kCondition + value;
    case BI:
    case BA:
    case BB:
      return kCondition + value / 4;
    default:
      return std::nullopt;
  }
}

bool IsAmong(InstructionId id, std::initializer_list<InstructionId> ids) {
  return std::ranges::find(ids, id) != ids.end();
}

// The registers that an instruction uses.
struct Effects {
  RegisterSet reads;
  RegisterSet writes;
};

Effects FindEffects(const Instruction& insn) {
  const std::string_view name = insn.opcode->name;
  const InstructionId id = insn.opcode->id;
  const auto begins = [&](std::string_view prefix) { return name.starts_with(prefix); };
  const bool is_store = begins("st");
  // Branches, traps, moves to special registers and what works on caches have no result either.
  const bool has_result = !is_store && !begins("b") && !begins("t") && !begins("mt") &&
                          !begins("dc") && !begins("ds") && !begins("ic");
  const bool keeps_bits = IsAmong(id, {kRlwimi, kRldimi, kVrlimi128, kVpkd3d128});
  Effects effects;
  for (std::size_t i = 0; i < kMaxOperands; ++i) {
    const Operand operand = insn.opcode->operands[i];
    const std::optional<u32> number = RegisterOf(operand, insn.operands[i]);
    if (!number) continue;
    const bool is_result = i == 0 && has_result;
    // The assembler's syntax tells a base register that is updated from one that can be left out.
    const bool is_updated = operand == RA && (is_store || begins("l"));
    if (is_result || is_updated) effects.writes.set(*number);
    if (!is_result || keeps_bits) effects.reads.set(*number);
  }
  // Nothing is read to make a constant, or a mask from the carry.
  if (IsAmong(id, {kXor, kVxor, kVxor128, kCrxor, kCreqv, kSubfe}) &&
      insn.operands[1] == insn.operands[2]) {
    effects.reads.reset();
  }
  if (name.ends_with('.')) {
    effects.writes.set(kCondition + (begins("v") ? 6 : 0));
  }

  for (u32 field = 0; field < 8; ++field) {
    const bool is_selected = id == kMfocrf && (insn.operands[1] << field & 0x80) != 0;
    if (id == kMfcr || is_selected) effects.reads.set(kCondition + field);
  }
  if (IsAmong(id, {kMtcr, kMtcrf, kMtocrf})) {
    effects.writes |= Set({{kCondition + 2, kCondition + 4}});  // Only to restore these.
  }
  if (begins("bd") || IsAmong(id, {kMfctr, kBctr, kBctrl, kBnectr, kBcctr, kBcctrl})) {
    effects.reads.set(kCount);
  }
  if (id == kMtctr) effects.writes.set(kCount);
  if (IsAmong(id, {kAdde, kAddme, kAddze, kSubfe, kSubfme, kSubfze, kMfxer})) {
    effects.reads.set(kCarry);
  }
  if (IsAmong(id, {kAddc, kAddic, kSubfc, kSubfic, kSraw, kSrawi, kSrad, kSradi, kMtxer})) {
    effects.writes.set(kCarry);
  }
  if (IsAmong(id, {kLwarx, kLdarx})) effects.writes.set(kReservation);
  if (IsAmong(id, {kStwcx, kStdcx})) effects.reads.set(kReservation);
  return effects;
}

// The registers of one of the compiler's routines, such as "__savegprlr_29".
RegisterSet RegistersOfRoutine(std::string_view name) {
  const std::string_view digits = name.substr(name.rfind('_') + 1);
  u32 number = 0;
  std::from_chars(digits.data(), digits.data() + digits.size(), number);
  const u32 kind = name.contains("gpr") ? kGeneral : name.contains("fpr") ? kFloat : kVector;
  return Set({{kind + number, kind + (number < 32 ? 31u : 127u)}});
}

// Follows every path through a function from its entry.
class NeedsSearch {
 public:
  NeedsSearch(const CodegenContext& context, const FunctionNode& function)
      : context_(context), function_(function) {}

  RegisterNeeds Run() {
    Reach(function_.address, {kFollowed, {}});
    while (!pending_.empty()) {
      const u32 address = *pending_.begin();
      pending_.erase(pending_.begin());
      Follow(address, states_.at(address));
    }
    // What is stored and then left alone is not saved, but passed to another function.
    Need(stored_ & ~changed_ & ~own_);
    return std::move(needs_);
  }

 private:
  // What holds at one place, whichever way execution got there.
  struct State {
    RegisterSet inherited;  // Those that may still hold what they did at the start.
    // The preserved ones that have been saved. With the stack pointer, that is a frame.
    RegisterSet saved;
    bool operator==(const State&) const = default;
  };

  void Need(const RegisterSet& registers) { needs_.registers |= registers & kFollowed; }

  void Reach(u32 address, const State& state) {
    const auto [known, is_new] = states_.try_emplace(address, state);
    if (!is_new) {
      const State both = {known->second.inherited | state.inherited,
                          known->second.saved & state.saved};
      if (both == known->second) return;
      known->second = both;
    }
    pending_.insert(address);
  }

  // Without a frame of its own, the code may have put another function's registers onto the stack.
  // Those that it saved for its frame stay its own once it has removed that: compilers save each
  // register once, so a piece that makes a frame saves none that its function uses.
  void Leave(u32 target, const State& state) {
    const RegisterSet on_stack = state.saved[kStack] ? RegisterSet() : kPreserved & ~own_;
    needs_.jumps.push_back({target, state.inherited | on_stack});
  }

  void Jump(u32 target, const State& state) {
    const bool is_label =
        context_.graph.classifyBranchTarget(target, function_.address, BranchTarget::kLabel) ==
        BranchTarget::kLabel;
    if (is_label && FindBlock(target)) return Reach(target, state);
    Leave(target, state);
  }

  const Block* FindBlock(u32 address) const {
    const auto next = std::ranges::upper_bound(function_.blocks, address, {}, &Block::start);
    if (next == function_.blocks.begin()) return nullptr;
    const Block& block = *std::prev(next);
    return block.contains(address) ? &block : nullptr;
  }

  // Follows the code up to the next place that is jumped to.
  void Follow(u32 address, State state) {
    const auto label = function_.labels.upper_bound(address);
    const u32 next_label = label == function_.labels.end() ? 0xFFFFFFFF : *label;
    const DecodedInstruction* last = nullptr;
    for (const Block* block = FindBlock(address); block; block = FindBlock(address)) {
      for (; address < block->end(); address += 4) {
        if (address == next_label) return Reach(address, state);
        last = context_.instruction_table->findInstruction(address);
        if (!Execute(*last, state)) return;
      }
    }
    if (last && function_.runsOn(*last, context_.config)) Leave(address, state);
  }

  // Returns whether execution goes on behind the instruction.
  bool Execute(const DecodedInstruction& insn, State& state) {
    if (insn.endsCode()) return false;
    const Instruction text = DisassembleInstruction(insn.address, insn.word);
    const bool has_hook = context_.config.midasm_hooks.contains(insn.address);
    if (has_hook || !text.opcode || text.opcode->id == kNone || text.opcode->id == kStmw) {
      Need(kFollowed);  // It may do anything.
      return true;
    }
    Effects effects = FindEffects(text);
    if (text.opcode->id == kMfcr && IsSavedNext(insn)) {
      effects.reads.reset();
      state.saved |= Set({{kCondition + 2, kCondition + 4}});
    }
    LeaveOutSaving(text, state, effects);
    Apply(effects, insn, state);
    if (!insn.isBranch()) return true;
    if (insn.InBranchIdSet()) {
      Call(insn, state);
      return true;
    }
    if (insn.branch_target) {
      const FunctionNode* callee = context_.graph.getFunction(*insn.branch_target);
      if (callee && callee->authority == FunctionAuthority::helper) {
        CallRoutine(callee->name, state);
      } else {
        Jump(*insn.branch_target, state);
      }
    } else if (const JumpTable* table = function_.findJumpTable(insn.address)) {
      for (u32 target : table->targets) {
        if (target != 0) Jump(target, state);
      }
    }
    return insn.isConditionalBranch();
  }

  void Apply(const Effects& effects, const DecodedInstruction& insn, State& state) {
    RegisterSet reads = effects.reads & state.inherited;
    Need(reads.reset(kStack));
    Need(effects.writes & kPreserved & ~state.saved);
    state.inherited &= ~effects.writes;
    changed_ |= effects.writes;
    // What extends a frame for `alloca` stores the address of the caller's.
    const bool extends_frame = insn.id == kStwu || (insn.word & 0xFC0007FF) == 0x7C00016E;
    if (effects.writes[kStack] && !extends_frame) {
      state.saved.reset(kStack);
      state.inherited.set(kStack);
    }
  }

  void Call(const DecodedInstruction& insn, State& state) {
    const FunctionNode* callee =
        insn.branch_target ? context_.graph.getFunction(*insn.branch_target) : nullptr;
    if (callee && callee->authority == FunctionAuthority::helper) {
      return CallRoutine(callee->name, state);
    }
    if (callee && callee->share_registers) Leave(callee->address, state);
    state.inherited &= ~kScratch;
  }

  void CallRoutine(std::string_view name, State& state) {
    const RegisterSet registers = RegistersOfRoutine(name);
    if (name.starts_with("__save")) {
      state.saved |= registers;
    } else {
      Need(registers & ~state.saved);
      state.inherited |= registers;
    }
  }

  // Whether the first use of an instruction's result stores it on the stack.
  bool IsSavedNext(const DecodedInstruction& insn) const {
    for (u32 address = insn.address + 4;; address += 4) {
      const DecodedInstruction* next = context_.instruction_table->findInstruction(address);
      if (!next || next->isBranch()) return false;
      const Instruction text = DisassembleInstruction(address, next->word);
      if (!text.opcode) return false;
      if (FindEffects(text).reads[kGeneral + Rt(insn)]) return next->id == kStw && Ra(*next) == 1;
    }
  }

  // Saving a preserved register on the stack is no use of it, and restoring it no change. Only what
  // is below the stack pointer or in a frame of its own belongs to the function.
  void LeaveOutSaving(const Instruction& insn, State& state, Effects& effects) {
    const std::string_view name = insn.opcode->name;
    const auto& operands = insn.opcode->operands;
    const std::optional<u32> number = RegisterOf(operands[0], insn.operands[0]);
    const bool has_offset = operands[1] == D || operands[1] == DS;
    const bool has_index = operands[2] == RB;
    const bool is_on_stack = (has_offset && insn.operands[2] == 1) ||
                             (has_index && (insn.operands[1] == 1 || insn.operands[2] == 1));
    const bool is_store = name.starts_with("st");
    if (!number || !is_on_stack || (!is_store && !name.starts_with("l"))) return;

    // What an index adds is not followed, so each register has one place that is accessed with it.
    constexpr i32 kIndexed = 0x10000;
    const i32 place =
        has_offset ? static_cast<i32>(insn.operands[1]) : kIndexed + static_cast<i32>(*number);
    const auto saved = places_.find(place);
    if (is_store) {
      const bool is_own = place < 0 || has_index || state.saved[kStack];
      const bool is_free = saved == places_.end() || saved->second == *number;
      if (!is_own || !is_free || !kPreserved[*number] || state.saved[*number]) return;
      places_[place] = *number;
      state.saved.set(*number);
      stored_.set(*number);
      effects.reads.reset(*number);
      if (*number != kStack) return;
      // From here on, the registers that the function has saved are its own, even where no path has
      // set them. What it stores in the frame may as well be an argument of a call.
      state.inherited &= ~state.saved;
      own_ |= state.saved;
    } else if (saved != places_.end() && saved->second == *number && state.saved[*number]) {
      state.inherited.set(*number);
      changed_.set(*number);
      effects.writes.reset(*number);
    } else if (saved != places_.end()) {
      Need(RegisterSet().set(saved->second));
    } else if (place < 0 && (stored_[*number] || !state.saved[*number])) {
      // Another function has saved it there, not a routine that this one has called.
      Need(RegisterSet().set(*number) & kPreserved);
    }
  }

  const CodegenContext& context_;
  const FunctionNode& function_;
  RegisterNeeds needs_;
  std::map<u32, State> states_;  // By the addresses of labels.
  std::set<u32> pending_;
  std::map<i32, u32> places_;  // The saved registers by their offsets from the stack pointer.
  RegisterSet stored_;         // These registers.
  RegisterSet changed_;        // Or restored.
  RegisterSet own_;            // Those that it had saved when it made its frame.
};

}  // namespace

RegisterNeeds FindRegisterNeeds(const CodegenContext& context, const FunctionNode& function) {
  return NeedsSearch(context, function).Run();
}

}  // namespace qel::codegen
