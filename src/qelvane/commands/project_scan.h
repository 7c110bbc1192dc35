#pragma once

#include <cstddef>
#include <filesystem>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace qelvane::cli {

// Brings a project's generated/qelvane.cmake, which connects it with the SDK, to this version's
// form. Returns whether the file was written; a failure is logged.
bool RefreshGeneratedGlue(const std::filesystem::path& project_root, std::string_view name,
                          std::string_view sdk_version, std::string_view entrypoint_out_dir);

// A line of the user's own sources that includes a header which is no longer generated.
struct StaleInclude {
  std::filesystem::path file;
  std::size_t line = 0;
  std::string target;  // As written in the source.
};

// Searches the C++ sources below the folder, in order. Headers are compared by file name only,
// ignoring case.
std::vector<StaleInclude> FindStaleIncludes(const std::filesystem::path& folder,
                                            const std::set<std::string>& deleted_headers);

}  // namespace qelvane::cli
