#include "codegen/analysis/analyze.h"

#include <qel/logging.h>

#include <string_view>

#include "codegen/analysis/codegen_context.h"
#include "codegen/analysis/phases/phases.h"
#include "codegen/log.h"
#include "codegen/progress_reporter.h"

namespace qel::codegen {

std::expected<void, Error> Analyze(CodegenContext& context, ProgressReporter* reporter) {
  constexpr struct {
    std::string_view name;
    std::expected<void, Error> (*run)(CodegenContext&);
  } kPhases[] = {
      {"Register", phases::Register}, {"Scan", phases::Scan},   {"Discover", phases::Discover},
      {"GapFill", phases::GapFill},   {"Merge", phases::Merge}, {"Validate", phases::Validate},
  };

  QEL_LOG_TRACE(log::codegen, "Analyze: starting analysis...");
  context.buildInstructionTable();
  QEL_LOG_TRACE(log::codegen, "Analyze: decoded {} instructions across {} code regions",
                context.instruction_table->instructionCount(),
                context.instruction_table->regions().size());
  for (const auto& phase : kPhases) {
    if (reporter) reporter->OnPhase(phase.name);
    if (auto result = phase.run(context); !result) return result;
  }
  QEL_LOG_TRACE(log::codegen, "Analyze: complete - {} functions ready for code generation",
                context.graph.functions().size());
  return {};
}

}  // namespace qel::codegen
