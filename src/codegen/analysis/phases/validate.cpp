#include <fmt/format.h>
#include <qel/logging.h>

#include <algorithm>
#include <string_view>
#include <vector>

#include "codegen/analysis/codegen_context.h"
#include "codegen/analysis/phases/phases.h"
#include "codegen/log.h"

namespace qel::codegen::phases {
namespace {

// Reports where what was found disagrees with the functions that the configuration declares.
void CheckConfiguredFunctions(const CodegenContext& context) {
  std::vector<const FunctionNode*> nodes;
  for (const FunctionNode& node : context.graph.functions()) nodes.push_back(&node);
  for (const auto& [address, function] : context.config.functions) {
    if (function.parent != 0) continue;
    const FunctionNode* node = context.graph.getFunction(address);
    if (!node) {
      QEL_LOG_WARN(log::codegen, "[functions] 0x{:08X} is not a function entry point", address);
      continue;
    }
    // The sizes of imports and of the compiler's routines are known.
    if (node->authority != FunctionAuthority::config) continue;
    const u32 size = function.sizeAt(address);
    for (auto inner = std::ranges::upper_bound(nodes, address, {}, &FunctionNode::address);
         inner != nodes.end() && (*inner)->address - address < size; ++inner) {
      const FunctionAuthority authority = (*inner)->authority;
      if (authority == FunctionAuthority::helper || authority == FunctionAuthority::pdata) {
        QEL_LOG_DEBUG(log::codegen, "[functions] 0x{:08X} size 0x{:X} contains {} 0x{:08X}",
                      address, size, FunctionAuthorityName(authority), (*inner)->address);
      } else {
        QEL_LOG_WARN(log::codegen,
                     "[functions] 0x{:08X} size 0x{:X} split by {} entry point 0x{:08X}", address,
                     size, FunctionAuthorityName(authority), (*inner)->address);
      }
    }
  }
}

// Reports a branch out of the function that arrives at none.
void CheckBranch(CodegenContext& context, const FunctionNode& node,
                 const DecodedInstruction& insn) {
  const u32 target = *insn.branch_target;
  if (target - node.address < node.size || context.graph.findContaining(target)) return;
  const std::string_view kind = insn.id == InstructionId::kBl ? "bl" : "b";
  if (!context.graph.hasFunction(target)) {
    context.errors.add(AnalysisErrorKind::UnresolvedCall, target, insn.address,
                       fmt::format("{} 0x{:08X} from 0x{:08X} - target not in any function", kind,
                                   target, insn.address));
  } else if (!node.findResolvedBranch(insn.address)) {
    context.errors.add(AnalysisErrorKind::UnresolvedCall, target, insn.address,
                       fmt::format("{} 0x{:08X} from 0x{:08X} in {} - no CallEdge recorded", kind,
                                   target, insn.address, node.name));
  }
}

}  // namespace

std::expected<void, Error> Validate(CodegenContext& context) {
  QEL_LOG_TRACE(log::codegen, "Analyze: validating call graph...");
  CheckConfiguredFunctions(context);
  std::size_t checked = 0;
  for (const FunctionNode& node : context.graph.functions()) {
    for (const DecodedInstruction* insn : node.instructions) {
      if (insn->id != InstructionId::kB && insn->id != InstructionId::kBl) continue;
      CheckBranch(context, node, *insn);
      ++checked;
    }
  }
  QEL_LOG_TRACE(log::codegen, "Analyze: checked {} branches in {} functions", checked,
                context.graph.functions().size());
  const std::size_t errors = context.errors.count(AnalysisErrorKind::UnresolvedCall);
  if (errors == 0) {
    QEL_LOG_TRACE(log::codegen, "Analyze: all calls resolve");
    return {};
  }
  QEL_LOG_ERROR(log::codegen, "Analyze: found {} errors", errors);
  context.errors.PrintReport();
  return Fail(Error::kBadProject, "Validation failed: {} unresolved calls", errors);
}

}  // namespace qel::codegen::phases
