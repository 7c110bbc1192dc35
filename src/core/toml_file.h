#pragma once

#include <toml++/toml.h>

#include <expected>
#include <filesystem>
#include <string>

namespace qel {

// Reads a TOML file, or says in one line what is wrong with it and where.
std::expected<toml::table, std::string> ReadTomlFile(const std::filesystem::path& path);

}  // namespace qel
