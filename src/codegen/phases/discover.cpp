#include <qel/logging.h>

#include <unordered_set>

#include "codegen/codegen_context.h"
#include "codegen/limits.h"
#include "codegen/log.h"
#include "codegen/phases/pending_functions.h"
#include "codegen/phases/phases.h"
#include "codegen/vtable_scanner.h"

namespace qel::codegen::phases {
namespace {

// Every function but the register helpers, which run into each other.
std::unordered_set<u32> KnownEntries(const FunctionGraph& graph) {
  std::unordered_set<u32> entries;
  for (const FunctionNode& node : graph.functions()) {
    if (node.authority != FunctionAuthority::helper) entries.insert(node.address);
  }
  return entries;
}

// Returns how many there were that nothing else had led to.
std::size_t AddVirtualFunctions(CodegenContext& context) {
  const BinaryView& view = *context.binary_view;
  std::size_t count = 0;
  for (const VTableRecord& table : VTableScanner(view).scan()) {
    for (u32 function : table.slots) {
      if (context.graph.hasFunction(function) || view.isImportThunk(function)) continue;
      context.graph.addFunction(function, 4, FunctionAuthority::vtable);
      ++count;
    }
  }
  return count;
}

}  // namespace

std::expected<void, Error> Discover(CodegenContext& context) {
  const FunctionGraph& graph = context.graph;
  discoverPendingFunctions(context, KnownEntries(graph), FLAGS_max_discovery_iterations_storage_());
  QEL_LOG_TRACE(log::codegen, "Analyze: {} functions after call graph expansion",
                graph.functions().size());
  if (const std::size_t count = AddVirtualFunctions(context); count != 0) {
    discoverPendingFunctions(context, KnownEntries(graph), FLAGS_max_vtable_iterations_storage_());
    QEL_LOG_TRACE(log::codegen, "Analyze: {} functions after {} virtual ones were found",
                  graph.functions().size(), count);
  }
  return {};
}

}  // namespace qel::codegen::phases
