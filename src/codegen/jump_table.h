#pragma once

#include <qel/types.h>

#include <vector>

namespace qel::codegen {

// The table behind a computed branch of the guest, recognised by the analysis or given by the
// configuration.
struct JumpTable {
  u32 bctr_address = 0;
  u32 table_address = 0;     // 0 when the configuration gave the table.
  u8 index_register = 0;     // Holds the case number when the branch runs.
  std::vector<u32> targets;  // By case number; 0 marks an entry without a target.
};

}  // namespace qel::codegen
