#pragma once

#include <toml++/toml.h>

#include <string>
#include <string_view>

#include "codegen/config/config.h"

namespace qel::codegen {

// Merges a table into the configuration of earlier layers. A scalar is replaced unless the new
// value is empty or 0. Tables and lists are merged, and an entry replaces one of the same key as a
// whole. Malformed entries are reported and skipped. `source` is the file's name for messages.
void ApplyToml(const toml::table& table, RecompilerConfig& config, std::string_view source);

// "FILE:LINE", for messages.
std::string PlaceOf(const toml::node& node, std::string_view source);

}  // namespace qel::codegen
