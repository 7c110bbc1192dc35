#pragma once

#include <expected>

#include "codegen/error.h"

namespace qel::codegen {
struct CodegenContext;
}

// The steps of the analysis, in their order. Only the first and the last can fail.
namespace qel::codegen::phases {

// Adds the functions whose start is known before any code is followed.
std::expected<void, Error> Register(CodegenContext& context);
// Separates code from padding.
std::expected<void, Error> Scan(CodegenContext& context);
// Follows the code of every function, and every call to a further one.
std::expected<void, Error> Discover(CodegenContext& context);
// Makes functions of the code that nothing led to.
std::expected<void, Error> GapFill(CodegenContext& context);
// Ties the branches between functions to their targets.
std::expected<void, Error> Merge(CodegenContext& context);
// Checks that every branch has a valid target.
std::expected<void, Error> Validate(CodegenContext& context);

}  // namespace qel::codegen::phases
