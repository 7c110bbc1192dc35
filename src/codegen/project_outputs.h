#pragma once

#include <expected>
#include <filesystem>
#include <span>
#include <string_view>
#include <vector>

#include "codegen/error.h"
#include "codegen/output_folder.h"

namespace qel::codegen {

class ProgressReporter;
struct ManifestConfig;
struct ModuleTarget;

// Writes what the project has once, into the folder of its executable: for the build, the inputs
// that must not change and a stamp to compare them with; and for a game with libraries of its own,
// how the build makes them and how the runtime finds them.
std::expected<void, Error> WriteProjectOutputs(const ManifestConfig& manifest,
                                               std::span<const ModuleTarget> targets,
                                               std::vector<std::filesystem::path> inputs,
                                               std::string_view stamp, ProgressReporter* progress,
                                               OutputChanges& changes);

}  // namespace qel::codegen
