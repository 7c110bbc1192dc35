#pragma once

#include <qel/types.h>

#include <cstddef>
#include <filesystem>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

namespace qel::codegen {

struct SizedFunction {
  u32 address = 0;
  u64 bytes = 0;  // Of its generated text.
};

// Assigns functions to a module's numbered source files. Functions keep their file between runs, so
// that a small change of the game or its configuration changes few files and causes little
// recompilation.
struct OutputPartition {
  // The partition of the last run, or a new one when there is none that can be used.
  static OutputPartition Load(const std::filesystem::path& path);
  std::string Serialize() const;

  // Gives each file's functions as indices into the list, in order of address. The number of files
  // is decided once for a limit of bytes; a file outgrows the limit when its functions do.
  std::vector<std::vector<std::size_t>> Assign(std::span<const SizedFunction> functions,
                                               u64 byte_limit);

  std::unordered_map<u32, u64> assignments;  // File numbers by address.
  u64 file_count = 0;                        // 0 until it is decided.
  u64 max_file_bytes = 0;                    // The limit that it was decided for.
};

}  // namespace qel::codegen
