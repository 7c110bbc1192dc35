#pragma once

#include <expected>
#include <filesystem>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "codegen/analysis/codegen_context.h"
#include "codegen/config/config.h"
#include "codegen/error.h"

namespace qel {
class Runtime;
}

namespace qel::codegen {

class ProgressReporter;
struct ManifestConfig;

// A module of a project that is to be recompiled.
struct ModuleTarget {
  std::string name;          // For the user: made of the image's file name.
  std::string library_name;  // Of the host library that a guest library becomes.
  std::string guest_path;    // Empty for the game's executable.
  RecompilerConfig config;
};

// The image's file name without its extension, and with "_" for dots and spaces.
std::string ModuleNameFromPath(std::string_view file_path);
// What follows the last separator of either kind.
std::string FileNameOf(std::string_view path);
// The name, with a number after it if it is taken. Adds the result to the names taken.
std::string TakeName(const std::string& name, std::set<std::string>& taken);

// The executable, and all guest libraries in the manifest's order.
std::vector<ModuleTarget> ListTargets(const ManifestConfig& manifest);
// The executable, and the guest libraries with the given names, or all without any. They are in the
// manifest's order. Fails for names that are not in the manifest, and when two modules have the
// same output folder.
std::expected<std::vector<ModuleTarget>, Error> SelectTargets(
    const ManifestConfig& manifest, std::span<const std::string> library_names);

// The images of a project, loaded as the game itself would load them.
struct LoadedModules {
  std::unique_ptr<Runtime> runtime;          // Destroyed last, because the contexts refer to it.
  std::vector<CodegenContext> contexts;      // One for each target.
  std::vector<std::filesystem::path> files;  // The images themselves.
};

// Every image must be inside the game's folder. The reporter may be null.
std::expected<LoadedModules, Error> LoadModules(const ManifestConfig& manifest,
                                                std::span<const ModuleTarget> targets,
                                                ProgressReporter* progress);

}  // namespace qel::codegen
