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

// Names from the game's files go into TOML, C++, CMake and lists of dependencies, which do not all
// have a way to write quotes, backslashes, semicolons and their like. Folders that we name have "_"
// for these.
std::string replace_special_characters(std::string_view name);

// Any text as the inside of a basic TOML string.
std::string EscapeTomlString(std::string_view text);

// "2025-03-01 14:05:09 UTC"
std::string utc_timestamp();

// Replaces the file, or leaves it as it was and gives false with the reason logged.
bool write_file_atomic(const std::filesystem::path& path, std::string_view content);

}  // namespace qelvane::cli
