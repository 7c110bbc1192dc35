#pragma once

#include <filesystem>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <string_view>

// What the commands that write project files share.
namespace qelvane::cli {

// A project's name as file and target names, as a class name and as part of CMake variables.
struct NameVariants {
  std::string original;
  std::string pascal_case;
  std::string upper_case;
};

// False, with the reason in `error`, for a name that cannot be spelled in all these ways.
bool validate_app_name(std::string_view name, std::string& error);
NameVariants make_name_variants(std::string_view name);
nlohmann::json name_variants_json(const NameVariants& names);

// The folder below "generated" for the code of a guest library.
std::string module_out_dir_name(const std::filesystem::path& module);

// Names from the game's files are written to TOML, C++, CMake and dependency files, not all of
// which can escape quotes, backslashes, semicolons and the like. In folder names of our own, these
// characters are replaced by "_".
std::string replace_special_characters(std::string_view name);

// Escapes a text for a basic TOML string.
std::string EscapeTomlString(std::string_view text);

// "2025-03-01 14:05:09 UTC"
std::string utc_timestamp();

// Replaces the file. On a failure it logs the reason, leaves the file as it was and returns false.
bool write_file_atomic(const std::filesystem::path& path, std::string_view content);

}  // namespace qelvane::cli
