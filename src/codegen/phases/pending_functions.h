#pragma once

#include <qel/types.h>

#include <cstddef>
#include <unordered_set>

namespace qel::codegen {

struct CodegenContext;

// Discovers every function of which only the start is known, and then those that they call, until
// that leads to no further one or `max_passes` are done. A function may take in code at any address
// that is not a known entry. Returns how many functions were read.
std::size_t discoverPendingFunctions(CodegenContext& context, std::unordered_set<u32> known_entries,
                                     u32 max_passes);

}  // namespace qel::codegen
