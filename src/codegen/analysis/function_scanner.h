#pragma once

#include <qel/types.h>

#include <optional>

#include "codegen/analysis/decoded_image.h"
#include "codegen/config/jump_table.h"

namespace qel::codegen {

// Detects the jump table of a `bctr` from the preceding instructions. It reads the image itself, so
// it also works for code that was not analysed. There are four kinds of table: of addresses, and of
// bytes or halfwords that are added to a base address, plain or shifted.
class FunctionScanner {
 public:
  explicit FunctionScanner(const BinaryView& view) : view_(view) {}

  // `function` is the code region of the jump, as far as it is known. Instructions before it are
  // ignored, and a table of unknown length ends with the first target outside.
  std::optional<JumpTable> detect_jump_table(u32 bctr_address,
                                             CodeRegion function = {0, 0xFFFFFFFF}) const;

 private:
  const BinaryView& view_;
};

}  // namespace qel::codegen
