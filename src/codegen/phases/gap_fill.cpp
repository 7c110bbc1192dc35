#include <qel/logging.h>

#include <algorithm>
#include <optional>
#include <unordered_set>
#include <vector>

#include "codegen/codegen_context.h"
#include "codegen/limits.h"
#include "codegen/log.h"
#include "codegen/phases/pending_functions.h"
#include "codegen/phases/phases.h"

namespace qel::codegen::phases {
namespace {

constexpr u32 kNop = 0x60000000;

// Makes functions of the pieces of code between returns and tail calls that nothing covers yet.
class GapFunctions {
 public:
  explicit GapFunctions(CodegenContext& context)
      : graph_(context.graph), image_(*context.instruction_table) {}

  void AddFrom(CodeRegion region) {
    u32 start = region.start;
    for (u32 address = start; address < region.end; address += 4) {
      const DecodedInstruction* insn = image_.findInstruction(address);
      if (!insn) break;
      if (!insn->isReturn() && !IsTailCall(*insn, start)) continue;
      Add(start, address + 4);
      start = address + 4;
    }
    if (start < region.end) Add(start, region.end);
  }

  // Makes functions of the places outside all functions that others jump to. Returns whether there
  // were any.
  bool AddJumpTargets() {
    std::vector<u32> targets;
    for (const FunctionNode* node : graph_.unsealedFunctions()) {
      for (const UnresolvedBranch& jump : node->pending_branches) targets.push_back(jump.target);
    }
    const std::size_t before = count_;
    for (u32 target : targets) {
      const DecodedInstruction* insn = image_.findInstruction(target);
      if (insn && insn->word != 0) Add(target, target + 4);
    }
    return count_ != before;
  }

  std::size_t count() const { return count_; }

 private:
  // A jump back to the start is a loop.
  bool IsTailCall(const DecodedInstruction& insn, u32 start) const {
    if (insn.id != InstructionId::kB || insn.branch_target == start) return false;
    const FunctionNode* callee = graph_.getFunction(*insn.branch_target);
    return callee && callee->authority != FunctionAuthority::gap_fill;
  }

  void Add(u32 start, u32 end) {
    if (graph_.hasFunction(start) || graph_.findContaining(start) || IsHandlerPair(start) ||
        IsPadding(start)) {
      return;
    }
    graph_.addFunction(start, end - start, FunctionAuthority::gap_fill);
    ++count_;
  }

  // Whether nothing but `nop`s lies between here and the next function.
  bool IsPadding(u32 address) const {
    const DecodedInstruction* insn = image_.findInstruction(address);
    while (insn && insn->word == kNop && !graph_.hasFunction(address)) {
      address += 4;
      insn = image_.findInstruction(address);
    }
    return graph_.hasFunction(address);
  }

  // Whether this is no code but what stands in front of a function with exceptions.
  bool IsHandlerPair(u32 address) const {
    const std::optional<u32> handler = image_.view().readWord(address);
    const std::optional<u32> data = image_.view().readWord(address + 4);
    const Section* rdata = image_.view().findSectionByName(".rdata");
    return handler && data && rdata && graph_.hasFunction(*handler) && rdata->contains(*data);
  }

  FunctionGraph& graph_;
  const DecodedImage& image_;
  std::size_t count_ = 0;
};

// What a gap function may not take in.
std::unordered_set<u32> KnownEntries(const FunctionGraph& graph) {
  std::unordered_set<u32> entries;
  for (const FunctionNode& node : graph.functions()) {
    if (node.authority != FunctionAuthority::gap_fill &&
        node.authority != FunctionAuthority::helper) {
      entries.insert(node.address);
    }
  }
  return entries;
}

// The gap functions that others branch to. A function that has taken the target in has no need of
// it.
std::unordered_set<u32> BranchedTo(const FunctionGraph& graph) {
  std::unordered_set<u32> targets;
  for (const FunctionNode& node : graph.functions()) {
    const auto add = [&](const auto& branches) {
      for (const auto& branch : branches) {
        const FunctionNode* target = graph.getFunction(branch.target);
        if (target && target->authority == FunctionAuthority::gap_fill &&
            !node.contains(branch.target)) {
          targets.insert(branch.target);
        }
      }
    };
    add(node.calls);
    add(node.tail_calls);
  }
  return targets;
}

// Removes the gap functions that turned out to be parts of others.
void RemoveAbsorbed(FunctionGraph& graph) {
  const std::unordered_set<u32> branched_to = BranchedTo(graph);
  std::vector<u32> absorbed;
  std::vector<const FunctionNode*> before;  // Those that reach to the current address.
  for (const FunctionNode& node : graph.functions()) {
    std::erase_if(before,
                  [&](const FunctionNode* f) { return node.address - f->address >= f->size; });
    if (node.authority == FunctionAuthority::gap_fill && !branched_to.contains(node.address) &&
        std::ranges::any_of(before,
                            [&](const FunctionNode* f) { return f->contains(node.address); })) {
      absorbed.push_back(node.address);
    }
    before.push_back(&node);
  }
  for (u32 address : absorbed) graph.removeFunction(address);
  if (!absorbed.empty()) {
    QEL_LOG_TRACE(log::codegen, "Analyze: removed {} absorbed GAP_FILL functions", absorbed.size());
  }
}

}  // namespace

std::expected<void, Error> GapFill(CodegenContext& context) {
  GapFunctions gaps(context);
  for (const CodeRegion& region : context.regions.code_regions) gaps.AddFrom(region);
  do {
    discoverPendingFunctions(context, KnownEntries(context.graph),
                             FLAGS_max_discovery_iterations_storage_());
  } while (gaps.AddJumpTargets());
  QEL_LOG_TRACE(log::codegen, "Analyze: registered {} gap functions from {} regions", gaps.count(),
                context.regions.code_regions.size());
  RemoveAbsorbed(context.graph);
  return {};
}

}  // namespace qel::codegen::phases
