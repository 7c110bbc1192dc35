#include "codegen/analysis/analysis_errors.h"

#include <qel/logging.h>

#include <algorithm>
#include <map>
#include <utility>

#include "codegen/log.h"

namespace qel::codegen {

std::string_view AnalysisErrorKindName(AnalysisErrorKind kind) {
  switch (kind) {
    case AnalysisErrorKind::UnresolvedCall:
      return "UnresolvedCall";
    case AnalysisErrorKind::MissingJumpTable:
      return "MissingJumpTable";
    case AnalysisErrorKind::JumpTargetOutOfBounds:
      return "JumpTargetOutOfBounds";
    case AnalysisErrorKind::DiscontinuousFunction:
      return "DiscontinuousFunction";
    case AnalysisErrorKind::UnimplementedInsn:
      return "UnimplementedInsn";
  }
  return "Unknown";
}

void AnalysisErrors::add(AnalysisErrorKind kind, u32 address, u32 from, std::string message) {
  errors_.push_back({kind, address, from, std::move(message)});
}

std::size_t AnalysisErrors::count(AnalysisErrorKind kind) const {
  return std::ranges::count(errors_, kind, &AnalysisError::kind);
}

void AnalysisErrors::PrintReport() const {
  if (errors_.empty()) return;
  std::map<AnalysisErrorKind, std::vector<const AnalysisError*>> by_kind;
  for (const AnalysisError& error : errors_) by_kind[error.kind].push_back(&error);

  QEL_LOG_ERROR(log::codegen, "=== ANALYSIS ERRORS ===");
  for (const auto& [kind, errors] : by_kind) {
    QEL_LOG_ERROR(log::codegen, "{} ({}):", AnalysisErrorKindName(kind), errors.size());
    for (const AnalysisError* error : errors) {
      if (error->from != 0) {
        QEL_LOG_ERROR(log::codegen, "  0x{:08X} from 0x{:08X}: {}", error->address, error->from,
                      error->message);
      } else {
        QEL_LOG_ERROR(log::codegen, "  0x{:08X}: {}", error->address, error->message);
      }
    }
  }
  QEL_LOG_ERROR(log::codegen, "Total: {} errors", errors_.size());
}

}  // namespace qel::codegen
