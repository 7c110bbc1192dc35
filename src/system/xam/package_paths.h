#pragma once

#include <filesystem>
#include <string>

// Where the content manager finds a package, whose name ignores ASCII case.
namespace qel::system::xam {

// Works on bytes: names need not be UTF-8, and two that differ must never count as one package.
std::string FoldCase(std::string name);

// False also for a link that leads nowhere.
bool Exists(const std::filesystem::path& path);

// The entry of that name in any case, or else the path at which to create it.
std::filesystem::path FindIgnoringCase(const std::filesystem::path& folder,
                                       const std::string& name);

// The header that belongs to a package's folder. It need not exist.
std::filesystem::path FindHeader(const std::filesystem::path& package);

}  // namespace qel::system::xam
