#pragma once

#include <qel/types.h>

#include <string>
#include <unordered_set>

namespace qel::runtime {
class ExportResolver;
}

namespace qel::codegen {

class BinaryView;
class FunctionGraph;
struct RecompilerConfig;

// What the emission of every function of a module reads. Whoever emits owns all of it.
struct EmitEnvironment {
  const BinaryView* binary_view = nullptr;
  const RecompilerConfig* config = nullptr;
  const FunctionGraph* graph = nullptr;
  u32 entry_point = 0;
  const runtime::ExportResolver* export_resolver =
      nullptr;  // May be null: imports then keep their ordinals.
  std::unordered_set<std::string>* referenced_names =
      nullptr;  // Receives every function called, unless null.
};

}  // namespace qel::codegen
