#pragma once

#include <qel/types.h>

#include <cstddef>
#include <vector>

namespace qel::codegen {

// The table behind a computed branch of the guest, recognised by the analysis or given by the
// configuration.
struct JumpTable {
  static constexpr u8 kNoIndexRegister = 32;

  u32 bctr_address = 0;
  u32 table_address = 0;  // 0 when the configuration gave the table.
  // Holds the case number when the branch runs. Only the configuration names one: the analysis
  // could guess wrong, so the address in the count register selects a detected table's case.
  u8 index_register = 0;
  u8 entry_size = 0;         // In bytes; 0 like the table's address.
  std::vector<u32> targets;  // By case number; 0 marks an entry without a target.
  // Where the code does not show the table's length: the entries behind `targets`, all of which
  // lead out of the function. They belong to the table up to where another one begins.
  std::vector<u32> outside_targets;

  u32 entry_address(std::size_t number) const {
    return table_address + static_cast<u32>(number) * entry_size;
  }
  // The first instruction that may follow a table in the code.
  u32 table_end() const { return (entry_address(targets.size()) + 3) & ~3u; }
};

}  // namespace qel::codegen
