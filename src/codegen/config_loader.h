#pragma once

#include <toml++/toml.h>

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "codegen/config.h"

// Reading a module's configuration. It may come in layers: a table's `includes` name files that are
// applied first, in their order and with their own includes, so what stands in the table itself has
// the last word. Malformed entries are reported and left out.
namespace qel::codegen {

struct ConfigValidation {
  bool valid = true;
  std::vector<std::string> warnings;
  std::vector<std::string> errors;
};

// Both add to what the record holds and give false, with the reason logged, when it cannot be used.
bool LoadRecompilerConfig(RecompilerConfig& config, const std::filesystem::path& path);
// For a table inside another file, whose name is for messages; includes are looked up in the
// folder.
bool LoadRecompilerConfigTable(RecompilerConfig& config, const toml::table& table,
                               const std::filesystem::path& folder,
                               std::string_view source = "<inline>");

ConfigValidation ValidateConfig(const RecompilerConfig& config);

}  // namespace qel::codegen
