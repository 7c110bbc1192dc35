#pragma once

#include <qel/types.h>

#include <set>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "codegen/analysis/decoded_image.h"
#include "codegen/analysis/function_node.h"
#include "codegen/config/jump_table.h"

namespace qel::codegen {

// The code of one function, and its branches to others.
struct DiscoveredBlocks {
  std::vector<Block> blocks;  // In order of address. They may touch but not overlap.
  std::vector<UnresolvedBranch> unresolved_jumps;  // Every call, and the jumps out of the function.
  std::vector<JumpTable> jump_tables;
  std::set<u32> labels;
  std::vector<const DecodedInstruction*> instructions;  // In order of address.
  std::vector<u32> call_targets;                        // Those outside the function.
};

// Follows a function from its entry. `whole_start` is the same, or the entry of the function that
// it is a piece of: a switch in a piece may have cases before the piece. `size` is the declared
// size, or 0 for an unknown one; then the function may extend to the end of its region. Jumps to
// known entries other than its own are not followed. A block also ends where known data begins,
// which is given by address with its size.
DiscoveredBlocks discoverBlocks(const DecodedImage& image, u32 entry, u32 whole_start,
                                CodeRegion region, const std::unordered_set<u32>& known_entries,
                                u32 size, const std::unordered_map<u32, JumpTable>& manual_tables,
                                const std::unordered_map<u32, u32>& known_data);

}  // namespace qel::codegen
