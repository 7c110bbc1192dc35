/*
 * Expands the context's function graph in up to two rounds of discovery. The first starts from the
 * functions that the graph already holds. Then the slots of the vtables in the binary become
 * functions too, and a second round, with its own iteration limit, runs only if that added any.
 * The set of known entries is rebuilt for each round, so the second one also sees what the first
 * one found.
 */
#include <qel/logging.h>

#include <unordered_set>
#include <vector>

#include "codegen/analysis/codegen_context.h"
#include "codegen/analysis/phases/pending_functions.h"
#include "codegen/analysis/phases/phases.h"
#include "codegen/analysis/vtable_scanner.h"
#include "codegen/config/limits.h"
#include "codegen/log.h"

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
  const std::vector<VTableRecord> tables = VTableScanner(view).scan();
  std::size_t count = 0;
  for (const VTableRecord& table : tables) {
    for (u32 function : table.slots) {
      // A function that appears in several tables is added and counted once, since the graph holds
      // it from its first appearance on.
      if (context.graph.hasFunction(function)) continue;
      context.graph.addFunction(function, 4, FunctionAuthority::vtable);
      ++count;
    }
  }
  QEL_LOG_TRACE(log::codegen, "Analyze: VTable scan found {} vtables, {} new functions",
                tables.size(), count);
  return count;
}

}  // namespace

std::expected<void, Error> Discover(CodegenContext& context) {
  QEL_LOG_TRACE(log::codegen, "Analyze: starting iterative discovery...");
  const FunctionGraph& graph = context.graph;
  discoverPendingFunctions(context, KnownEntries(graph), FLAGS_max_discovery_iterations_storage_());
  QEL_LOG_TRACE(log::codegen, "Analyze: {} functions after call graph expansion",
                graph.functions().size());
  if (AddVirtualFunctions(context) != 0) {
    // The tables are not scanned again after this round, which only follows the functions they
    // gave.
    discoverPendingFunctions(context, KnownEntries(graph), FLAGS_max_vtable_iterations_storage_());
  }
  QEL_LOG_TRACE(log::codegen, "Analyze: {} total functions after vtable scan",
                graph.functions().size());
  return {};
}

}  // namespace qel::codegen::phases
