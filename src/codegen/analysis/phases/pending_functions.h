#pragma once

#include <qel/types.h>

#include <cstddef>
#include <unordered_set>

namespace qel::codegen {

struct CodegenContext;

// Discovers every function of which only the start is known, and then the functions that they call,
// until no new ones are found or after `max_passes`. A function may extend over any address that is
// not a known entry. Returns the number of functions read.
std::size_t discoverPendingFunctions(CodegenContext& context, std::unordered_set<u32> known_entries,
                                     u32 max_passes);

}  // namespace qel::codegen
