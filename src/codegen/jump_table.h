#pragma once

#include <qel/types.h>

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

  // The first instruction that may follow a table in the code.
  u32 table_end() const {
    return (table_address + static_cast<u32>(targets.size()) * entry_size + 3) & ~3u;
  }
};

}  // namespace qel::codegen
