#pragma once

#include <expected>

#include "codegen/error.h"

namespace qel::codegen {

struct CodegenContext;
class ProgressReporter;

// Finds the functions of the context's module, their blocks, jump tables and calls, and leaves them
// in its graph. Fails when the image has no table of functions, or when a branch leads nowhere; the
// graph then still holds what was found.
std::expected<void, Error> Analyze(CodegenContext& context, ProgressReporter* reporter = nullptr);

}  // namespace qel::codegen
