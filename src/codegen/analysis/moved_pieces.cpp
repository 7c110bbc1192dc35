#include "codegen/analysis/moved_pieces.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "codegen/analysis/codegen_context.h"
#include "codegen/analysis/register_needs.h"
#include "codegen/instructions/instruction_fields.h"

namespace qel::codegen {
namespace {

class PieceSearch {
 public:
  explicit PieceSearch(CodegenContext& context) : context_(context), graph_(context.graph) {}

  void Run() {
    for (const FunctionNode& node : graph_.functions()) AddCalled(node);
    for (const FunctionNode& node : graph_.functions()) AddTargets(node);
    PassNeedsOn();
    for (u32 address : undecided_) {
      if (needs_.at(address).any()) graph_.getFunction(address)->share_registers = true;
    }
  }

 private:
  // A jump to other code, seen from there.
  struct Jump {
    u32 source;  // The function that it is in.
    RegisterSet passed;
  };

  void AddCalled(const FunctionNode& node) {
    for (const ResolvedBranch& call : node.calls) called_.insert(call.target);
    for (const UnresolvedBranch& branch : node.pending_branches) {
      if (branch.is_call) called_.insert(branch.target);
    }
  }

  // The code that a function jumps to or runs on into.
  void AddTargets(const FunctionNode& node) {
    const auto add_jumps = [&](const auto& branches) {
      for (const auto& branch : branches) {
        const DecodedInstruction* insn = context_.instruction_table->findInstruction(branch.source);
        if (insn && !insn->InBranchIdSet()) AddTarget(node, branch.target);
      }
    };
    for (const JumpTable& table : node.jump_tables) {
      for (u32 target : table.targets) AddTarget(node, target);
    }
    for (const Block& block : node.blocks) {
      const DecodedInstruction* last = context_.instruction_table->findInstruction(block.end() - 4);
      if (last && node.runsOn(*last, context_.config)) AddTarget(node, block.end());
    }
    add_jumps(node.tail_calls);
    add_jumps(node.pending_branches);
  }

  void AddTarget(const FunctionNode& user, u32 target) {
    FunctionNode* code = graph_.getFunction(target);
    if (!code || code == &user || code->share_registers || !CanBePiece(*code)) return;
    if (code->authority == FunctionAuthority::gap_fill) {
      // Nothing but jumps has shown it to be code.
      code->share_registers = !user.contains(target);
    } else if (JumpsBack(*code, user)) {
      code->share_registers = true;
    } else {
      undecided_.push_back(target);
      Read(*code);
    }
  }

  // Whether the code goes on in the middle of what jumps to it. If it had registers of its own,
  // each pass of a loop through both would take room on the host's stack. What has a frame may be
  // a function that its own piece calls last.
  bool JumpsBack(const FunctionNode& code, const FunctionNode& user) const {
    if (MakesFrame(code)) return false;
    const auto is_inside = [&](const auto& branch) {
      return branch.target != user.address && user.contains(branch.target);
    };
    return std::ranges::any_of(code.tail_calls, is_inside) ||
           std::ranges::any_of(code.pending_branches, is_inside);
  }

  // Whether the code saves where to return to, or makes a frame, before it branches.
  bool MakesFrame(const FunctionNode& code) const {
    for (u32 address = code.address;; address += 4) {
      const DecodedInstruction* insn = context_.instruction_table->findInstruction(address);
      if (!insn || insn->isBranch() || insn->endsCode()) return false;
      const bool makes_frame = insn->id == InstructionId::kStwu && Rt(*insn) == 1;
      if (makes_frame || insn->id == InstructionId::kMflr) return true;
    }
  }

  // Whether the code saves where to return to before anything else. A piece that is called may do
  // so once it has read its function's registers.
  bool BeginsFrame(const FunctionNode& code) const {
    const DecodedInstruction* first = context_.instruction_table->findInstruction(code.address);
    return first && first->id == InstructionId::kMflr;
  }

  // Whether nothing has shown that the code is a function. The exception directory and the
  // configuration may list pieces of functions, too. Only pieces for exceptions are called.
  bool CanBePiece(const FunctionNode& code) const {
    if (code.share_registers || code.authority == FunctionAuthority::gap_fill) return true;
    if (called_.contains(code.address) && BeginsFrame(code)) return false;
    return code.authority == FunctionAuthority::pdata ||
           code.authority == FunctionAuthority::config ||
           context_.config.indirect_calls.contains(code.address);
  }

  // Finds what the code needs, and all that it jumps to. Each function is read once, however many
  // end with a call of it.
  void Read(const FunctionNode& first) {
    std::vector<const FunctionNode*> pending = {&first};
    while (!pending.empty()) {
      const FunctionNode& code = *pending.back();
      pending.pop_back();
      if (needs_.contains(code.address)) continue;
      const RegisterNeeds found = FindRegisterNeeds(context_, code);
      needs_.emplace(code.address, found.registers);
      for (const auto& [target, passed] : found.jumps) {
        const FunctionNode* next = graph_.getFunction(target);
        if (!next || !CanBePiece(*next)) continue;
        jumps_[target].push_back({code.address, passed});
        pending.push_back(next);
      }
    }
  }

  // Code that jumps to a piece needs those of the piece's registers that it has not set itself.
  void PassNeedsOn() {
    std::vector<u32> pending;
    for (const auto& [address, registers] : needs_) {
      if (registers.any()) pending.push_back(address);
    }
    while (!pending.empty()) {
      const u32 target = pending.back();
      pending.pop_back();
      const RegisterSet registers = needs_.at(target);
      for (const Jump& jump : jumps_[target]) {
        RegisterSet& needs = needs_.at(jump.source);
        const RegisterSet all = needs | (registers & jump.passed);
        if (all == needs) continue;
        needs = all;
        pending.push_back(jump.source);
      }
    }
  }

  const CodegenContext& context_;
  FunctionGraph& graph_;
  std::unordered_set<u32> called_;
  std::vector<u32> undecided_;  // Pieces if they need registers.
  std::unordered_map<u32, RegisterSet> needs_;
  std::unordered_map<u32, std::vector<Jump>> jumps_;  // By target.
};

}  // namespace

void shareRegistersWithPieces(CodegenContext& context) { PieceSearch(context).Run(); }

}  // namespace qel::codegen
