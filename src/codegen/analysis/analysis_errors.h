#pragma once

#include <qel/types.h>

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace qel::codegen {

enum class AnalysisErrorKind : u32 {
  UnresolvedCall,
  MissingJumpTable,
  JumpTargetOutOfBounds,
  DiscontinuousFunction,
  UnimplementedInsn,
};

std::string_view AnalysisErrorKindName(AnalysisErrorKind kind);

struct AnalysisError {
  AnalysisErrorKind kind;
  u32 address = 0;  // What the error is about, such as a call's target.
  u32 from = 0;     // Where it was seen from, such as the branch; 0 when there is no such place.
  std::string message;
};

// What the analysis found wrong with a module, in order of recording.
class AnalysisErrors {
 public:
  void add(AnalysisErrorKind kind, u32 address, u32 from, std::string message);
  std::size_t count(AnalysisErrorKind kind) const;
  std::size_t size() const { return errors_.size(); }
  bool empty() const { return errors_.empty(); }
  // Logs every error, grouped by kind.
  void PrintReport() const;

 private:
  std::vector<AnalysisError> errors_;
};

}  // namespace qel::codegen
