#include <qel/logging.h>

#include <algorithm>
#include <optional>
#include <unordered_set>
#include <vector>

#include "codegen/analysis/codegen_context.h"
#include "codegen/analysis/phases/phases.h"
#include "codegen/config/limits.h"
#include "codegen/log.h"

namespace qel::codegen::phases {
namespace {

// The functions that execution reaches by calls and jumps from those that more than a gap has shown
// to be functions.
std::unordered_set<u32> ReachedFunctions(const FunctionGraph& graph, const DecodedImage& image) {
  std::unordered_set<u32> reached;
  std::vector<const FunctionNode*> pending;
  const auto reach = [&](u32 address) {
    const FunctionNode* node = graph.getFunction(address);
    if (node && reached.insert(address).second) pending.push_back(node);
  };
  for (const FunctionNode& node : graph.functions()) {
    if (node.authority != FunctionAuthority::gap_fill) reach(node.address);
  }
  while (!pending.empty()) {
    const FunctionNode& node = *pending.back();
    pending.pop_back();
    for (const ResolvedBranch& call : node.calls) reach(call.target);
    for (const ResolvedBranch& jump : node.tail_calls) reach(jump.target);
    for (const JumpTable& table : node.jump_tables) std::ranges::for_each(table.targets, reach);
    for (const Block& block : node.blocks) {
      if (image.findInstruction(block.end() - 4)->runsOn()) reach(block.end());
    }
  }
  return reached;
}

// The target of a branch that arrives at no function, or nothing. The entries of a jump table do
// not count: there may be too many of them.
std::optional<u32> FindDeadEnd(const FunctionGraph& graph, const FunctionNode& node) {
  for (const DecodedInstruction* insn : node.instructions) {
    const std::optional<u32> target = insn->branch_target;
    if (target && !node.contains(*target) && !graph.hasFunction(*target)) return target;
  }
  return std::nullopt;
}

// Texts and numbers between functions can look like code. What only a gap or a pointer has shown to
// be a function is none if nothing reaches it and it branches to where no function is.
void RemoveData(FunctionGraph& graph, const DecodedImage& image) {
  const std::unordered_set<u32> reached = ReachedFunctions(graph, image);
  std::vector<u32> data;
  do {
    data.clear();
    for (const FunctionNode& node : graph.functions()) {
      if (reached.contains(node.address)) continue;
      const std::optional<u32> target = FindDeadEnd(graph, node);
      if (!target) continue;
      QEL_LOG_DEBUG(log::codegen,
                    "Analyze: 0x{:08X} is taken for data: nothing branches there, and it would "
                    "branch to 0x{:08X}, where no function is",
                    node.address, *target);
      data.push_back(node.address);
    }
    for (u32 address : data) graph.removeFunction(address);
  } while (!data.empty());  // What has branched to these now leads nowhere too.
}

}  // namespace

std::expected<void, Error> Merge(CodegenContext& context) {
  QEL_LOG_TRACE(log::codegen, "Analyze: resolving jumps and sealing functions...");
  FunctionGraph& graph = context.graph;
  std::size_t resolved = 0;
  u32 iterations = 0;
  while (iterations < FLAGS_max_resolve_iterations_storage_()) {
    ++iterations;
    std::size_t count = 0;
    for (const FunctionNode* node : graph.unsealedFunctions()) {
      count += graph.tryResolveFunction(node->address);
    }
    if (count == 0) break;
    resolved += count;
  }
  RemoveData(graph, *context.instruction_table);
  const std::size_t sealed = graph.sealAllReady();
  QEL_LOG_TRACE(log::codegen, "Analyze: {} iterations, resolved={}, sealed={}/{}", iterations,
                resolved, sealed, graph.functions().size());
  if (const std::size_t pending = graph.countUnsealed()) {
    QEL_LOG_DEBUG(log::codegen, "Analyze: {} functions still PENDING with unresolved jumps",
                  pending);
  }
  return {};
}

}  // namespace qel::codegen::phases
