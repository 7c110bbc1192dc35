#pragma once

#include <qel/types.h>

#include <optional>

#include "codegen/decoded_image.h"
#include "codegen/jump_table.h"

namespace qel::codegen {

// Recognises the jump table behind a `bctr` from the instructions before it. It reads the image
// itself, so it works for code that no analysis has followed. There are four kinds of table: of
// addresses, and of bytes or halfwords that are added to a base address, plain or shifted.
class FunctionScanner {
 public:
  explicit FunctionScanner(const BinaryView& view) : view_(view) {}

  // `function` is where the code that jumps lies, as far as that is known. What stands before it
  // does not count, and a table whose number of cases does not show ends with the first one
  // outside.
  std::optional<JumpTable> detect_jump_table(u32 bctr_address,
                                             CodeRegion function = {0, 0xFFFFFFFF}) const;

 private:
  const BinaryView& view_;
};

}  // namespace qel::codegen
