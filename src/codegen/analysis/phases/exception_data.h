#pragma once

#include <qel/types.h>

#include <optional>
#include <vector>

#include "codegen/analysis/exception_info.h"

namespace qel::codegen {

class BinaryView;
struct SaveRestoreHelpers;

// A function's exception handling data.
struct ExceptionData {
  ExceptionInfo info;
  std::vector<u32> functions;  // Handlers and pieces, which are functions of their own.
  std::vector<u32> labels;     // Labels in the function itself.
};

// The size of the data that the compiler stores before a function with a handler: the addresses of
// the handler and of its data.
inline constexpr u32 kHandlerPairSize = 8;

// Returns nothing when the data is missing or invalid.
std::optional<ExceptionData> ReadExceptionData(const BinaryView& view, u32 function,
                                               u32 prolog_length,
                                               const SaveRestoreHelpers& helpers);

}  // namespace qel::codegen
