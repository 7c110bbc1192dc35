#include <qel/logging.h>

#include "codegen/analysis/codegen_context.h"
#include "codegen/analysis/phases/phases.h"
#include "codegen/config/limits.h"
#include "codegen/log.h"

namespace qel::codegen::phases {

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
  if (const std::size_t funclets = graph.markFunclets()) {
    QEL_LOG_DEBUG(log::codegen, "Analyze: {} functions share registers with an SEH funclet",
                  funclets);
  }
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
