#pragma once

#include <vector>

#include "codegen/analysis/binary_view.h"
#include "codegen/analysis/decoded_image.h"
#include "codegen/instructions/decoded_instruction.h"

namespace qel::codegen {

// The instructions that may have been the last to write what `load` reads from the stack, on any
// path through the function: each `stw` or `std` of the whole value, and whatever else may have
// changed it.
std::vector<DecodedInstruction> FindStackStores(const BinaryView& view, CodeRegion function,
                                                const DecodedInstruction& load);

}  // namespace qel::codegen
