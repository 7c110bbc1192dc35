#pragma once

#include <qel/types.h>

#include <optional>
#include <vector>

#include "codegen/exception_info.h"

namespace qel::codegen {

class BinaryView;
struct SaveRestoreHelpers;

// What the image says of a function's exceptions.
struct ExceptionData {
  ExceptionInfo info;
  std::vector<u32> functions;  // Handlers and funclets, which are functions of their own.
  std::vector<u32> labels;     // Places in the function itself.
};

// The size of what the compiler puts in front of a function that has a handler: the handler's
// address and that of its data.
inline constexpr u32 kHandlerPairSize = 8;

// Nothing when there are no data, or none that can be right.
std::optional<ExceptionData> ReadExceptionData(const BinaryView& view, u32 function,
                                               u32 prolog_length,
                                               const SaveRestoreHelpers& helpers);

}  // namespace qel::codegen
