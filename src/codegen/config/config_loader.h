#pragma once

#include <toml++/toml.h>

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "codegen/config/config.h"

// Reads a module's configuration. It can have layers: the files in a table's `includes` are applied
// first, in order and with their own includes, so the table itself has the highest priority.
// Malformed entries are reported and skipped.
namespace qel::codegen {

struct ConfigValidation {
  bool valid = true;
  std::vector<std::string> warnings;
  std::vector<std::string> errors;
};

// Both merge into the record, and return false after logging why the configuration cannot be used.
bool LoadRecompilerConfig(RecompilerConfig& config, const std::filesystem::path& path);
// For a table inside another file, whose name is for messages. Includes are relative to the folder.
bool LoadRecompilerConfigTable(RecompilerConfig& config, const toml::table& table,
                               const std::filesystem::path& folder,
                               std::string_view source = "<inline>");

ConfigValidation ValidateConfig(const RecompilerConfig& config);

}  // namespace qel::codegen
