#pragma once

#include <toml++/toml.h>

#include <string>
#include <string_view>

#include "codegen/config.h"

namespace qel::codegen {

// Takes over what the table itself says, on top of earlier layers. A single value is replaced
// unless the new one is empty or 0; tables and lists only grow, and replace entries of the same key
// whole. Malformed entries are reported and left out. `source` names the file in messages.
void ApplyToml(const toml::table& table, RecompilerConfig& config, std::string_view source);

// "FILE:LINE", for messages.
std::string PlaceOf(const toml::node& node, std::string_view source);

}  // namespace qel::codegen
