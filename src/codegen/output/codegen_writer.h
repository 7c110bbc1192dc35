#pragma once

#include "codegen/output/output_folder.h"

namespace qel::codegen {

struct CodegenContext;

// Writes the generated sources of a module that has been analysed.
class CodegenWriter {
 public:
  explicit CodegenWriter(CodegenContext& context);

  // False, with the reason logged, when the module could not be written whole. A module that the
  // analysis found errors in is written only with `force`.
  bool write(bool force);

  const OutputFolder& folder() const { return folder_; }
  const OutputChanges& changes() const { return changes_; }

 private:
  CodegenContext& context_;
  OutputFolder folder_;
  OutputChanges changes_;
};

}  // namespace qel::codegen
