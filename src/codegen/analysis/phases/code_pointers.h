#pragma once

#include <qel/types.h>

#include <vector>

#include "codegen/analysis/address_ranges.h"

namespace qel::codegen {

struct CodegenContext;

// The addresses of code that the game can call through a pointer, in order: its data hold them, its
// code builds them, or it exports them. Left out are the cases of switches, and what lies in the
// declared functions or data.
std::vector<u32> FindCodePointers(const CodegenContext& context, const AddressRanges& declared);

}  // namespace qel::codegen
