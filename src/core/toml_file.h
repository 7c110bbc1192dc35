#pragma once

#include <toml++/toml.h>

#include <expected>
#include <filesystem>
#include <string>

namespace qel {

// Parses a TOML file. The error is one line with the reason and the position.
std::expected<toml::table, std::string> ReadTomlFile(const std::filesystem::path& path);

}  // namespace qel
