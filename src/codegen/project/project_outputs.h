#pragma once

#include <expected>
#include <filesystem>
#include <span>
#include <string_view>
#include <vector>

#include "codegen/error.h"
#include "codegen/output/output_folder.h"

namespace qel::codegen {

class ProgressReporter;
struct ManifestConfig;
struct ModuleTarget;

// Writes the files that exist once per project to the executable's output folder: for the build, a
// dependency file and a stamp; and for a game with libraries of its own, their build targets and
// the registry with which the runtime finds them. Without libraries, deletes these two.
std::expected<void, Error> WriteProjectOutputs(const ManifestConfig& manifest,
                                               std::span<const ModuleTarget> targets,
                                               std::vector<std::filesystem::path> inputs,
                                               std::string_view stamp, ProgressReporter* progress,
                                               OutputChanges& changes);

}  // namespace qel::codegen
