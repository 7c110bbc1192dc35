#pragma once

#include <expected>
#include <filesystem>
#include <string_view>
#include <vector>

#include "codegen/error.h"
#include "codegen/output/output_folder.h"

namespace qel::codegen {

class ProgressReporter;
struct ManifestConfig;

// Both write to the executable's output folder.

// For a game with libraries of its own, writes their build targets and the registry with which the
// runtime finds them. Without libraries, deletes these two.
std::expected<void, Error> UpdateLibraryFiles(const ManifestConfig& manifest,
                                              ProgressReporter* progress, OutputChanges& changes);

// Writes a dependency file and a stamp, which tell the build that all modules are up to date.
std::expected<void, Error> WriteBuildStamp(const ManifestConfig& manifest,
                                           std::vector<std::filesystem::path> inputs,
                                           std::string_view stamp);

}  // namespace qel::codegen
