#pragma once

#include <qel/types.h>

#include <cstddef>
#include <vector>

namespace qel::codegen {

// The jump table of a computed branch, detected by the analysis or defined in the configuration.
struct JumpTable {
  static constexpr u8 kNoIndexRegister = 32;

  u32 bctr_address = 0;
  u32 table_address = 0;  // 0 for a table from the configuration.
  // The register that holds the case number. Only the configuration sets it: the analysis could
  // guess wrong, so a detected table's case is selected by the address in the count register.
  u8 index_register = 0;
  u8 entry_size = 0;     // In bytes; 0 like the table's address.
  u32 base_address = 0;  // What the entries are added to, if they are offsets.
  // Whether the code compares the case number with the table's length. Without that, the entries
  // may be functions, and the last of them something else.
  bool is_length_compared = false;
  std::vector<u32> targets;  // By case number; 0 marks an entry without a target.
  // For a table of unknown length: the entries after `targets`, which all lead out of the function.
  // They belong to the table up to the start of the next one.
  std::vector<u32> outside_targets;

  u32 entry_address(std::size_t number) const {
    return table_address + static_cast<u32>(number) * entry_size;
  }
  // The first instruction that may follow a table in the code.
  u32 table_end() const { return (entry_address(targets.size()) + 3) & ~3u; }
};

}  // namespace qel::codegen
