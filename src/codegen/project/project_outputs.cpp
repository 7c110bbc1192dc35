/*
 * Writes the files that a project has once, all into the executable's output folder.
 * UpdateLibraryFiles either renders two templates from JSON descriptions of the guest libraries
 * or, when the manifest lists none, deletes the two results. WriteBuildStamp records the inputs
 * and the combined stamp for the build. A failure comes back as an Error that names the file, and
 * OutputChanges keeps the paths handled before it.
 */
#include "codegen/project/project_outputs.h"

#include <qel/logging.h>
#include <qel/path.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <nlohmann/json.hpp>
#include <string>
#include <system_error>

#include "codegen/log.h"
#include "codegen/output/escape.h"
#include "codegen/output/output_stamp.h"
#include "codegen/output/whole_file.h"
#include "codegen/progress_reporter.h"
#include "codegen/project/manifest.h"
#include "codegen/project/project_modules.h"
#include "codegen/templates/template_registry.h"

namespace qel::codegen {
namespace {

namespace fs = std::filesystem;
using nlohmann::json;

constexpr const char* kRegistryFile = "module_registry.cpp";
constexpr const char* kTargetsFile = "dll_targets.cmake";

json DescribeRegistry(const ManifestConfig& manifest, std::span<const ModuleTarget> libraries) {
  json modules = json::array();
  for (const ModuleTarget& library : libraries) {
    std::string guest_path = library.guest_path;
    // Separators are unified before the escaping, which then meets no backslash from the path:
    // "dlls\net.dll" becomes "dlls/net.dll", with "net.dll" as its pe_name.
    std::ranges::replace(guest_path, '\\', '/');
    modules.push_back({{"pe_name", EscapeForCpp(FileNameOf(guest_path))},
                       {"guest_path", EscapeForCpp(guest_path)},
                       {"shared_lib_name", library.library_name}});
  }
  return {{"project", manifest.name}, {"dll_modules", std::move(modules)}};
}

json DescribeBuild(const ManifestConfig& manifest, std::span<const ModuleTarget> libraries) {
  json modules = json::array();
  for (const ModuleTarget& library : libraries) {
    // Cuts off the project's name and one separating character: in a project "game", the library
    // "game_net" has the target name "net". A library name must therefore start with the project's
    // name; substr throws if it is shorter than the part to cut off.
    modules.push_back({{"target_name", library.library_name.substr(manifest.name.size() + 1)},
                       {"lib_name", library.library_name},
                       {"output_dir", EscapeForCMake(library.config.out_directory_path)}});
  }
  return {{"project", manifest.name}, {"dll_modules", std::move(modules)}};
}

fs::path EntrypointFolder(const ManifestConfig& manifest) {
  // An absolute output directory replaces the manifest's folder in this join; a relative one is
  // put below it.
  return manifest.manifest_dir / to_path(manifest.entrypoint.config.out_directory_path);
}

// The files of a game with libraries of its own.
std::expected<void, Error> WriteLibraryFiles(const ManifestConfig& manifest,
                                             std::span<const ModuleTarget> libraries,
                                             const fs::path& folder, ProgressReporter* progress,
                                             OutputChanges& changes) {
  const struct {
    const char* phase;
    const char* file_name;
    const char* template_id;
    json data;
  } outputs[] = {
      {"module_registry", kRegistryFile, "codegen/module_registry_cpp",
       DescribeRegistry(manifest, libraries)},
      {"dll_targets.cmake", kTargetsFile, "codegen/dll_targets_cmake",
       DescribeBuild(manifest, libraries)},
  };
  // No overrides are loaded here, so a module's template_dir has no effect on these two files.
  TemplateRegistry templates;
  for (const auto& [phase, file_name, template_id, data] : outputs) {
    if (progress) progress->OnProjectPhaseStart(phase);
    const fs::path path = folder / file_name;
    // Rendering ends before the write begins, so a template error, which leaves as an exception,
    // keeps the old file.
    const WriteOutcome outcome = WriteFileIfChanged(path, templates.render(template_id, data));
    if (outcome == WriteOutcome::kFailed) {
      return Fail(Error::kFailed, "Failed while writing {}: {}", path_to_utf8(path),
                  std::strerror(errno));
    }
    QEL_LOG_TRACE(log::codegen, "Wrote {}", path_to_utf8(path));
    auto& list = outcome == WriteOutcome::kWritten ? changes.written : changes.unchanged;
    list.push_back(path_to_utf8(path));
    if (progress) progress->OnProjectPhaseDone();
  }
  return {};
}

// The build would go on asking for the code of libraries that the manifest no longer lists.
std::expected<void, Error> DeleteLibraryFiles(const fs::path& folder, OutputChanges& changes) {
  // A registry without the build targets could be the user's own file. They go last, so that after
  // a failure the next run deletes the rest.
  if (!fs::exists(folder / kTargetsFile)) return {};
  for (const char* name : {kRegistryFile, kTargetsFile}) {
    const fs::path path = folder / name;
    std::error_code error;
    // A file that is already gone gives false without an error and is passed over, as the registry
    // is when an earlier run failed on the second file.
    if (fs::remove(path, error)) {
      QEL_LOG_TRACE(log::codegen, "Deleted {}", path_to_utf8(path));
      changes.deleted.push_back(path_to_utf8(path));
    } else if (error) {
      return Fail(Error::kFailed, "Failed to delete {}: {}", path_to_utf8(path), error.message());
    }
  }
  return {};
}

}  // namespace

std::expected<void, Error> UpdateLibraryFiles(const ManifestConfig& manifest,
                                              ProgressReporter* progress, OutputChanges& changes) {
  const fs::path folder = EntrypointFolder(manifest);
  if (manifest.modules.empty()) return DeleteLibraryFiles(folder, changes);
  // All libraries, not just those selected for the run, because these files describe the whole
  // project.
  const std::vector<ModuleTarget> targets = ListTargets(manifest);
  // The executable is first in the list and is no library, so only the rest is passed on.
  return WriteLibraryFiles(manifest, std::span(targets).subspan(1), folder, progress, changes);
}

std::expected<void, Error> WriteBuildStamp(const ManifestConfig& manifest,
                                           std::vector<fs::path> inputs, std::string_view stamp) {
  const fs::path folder = EntrypointFolder(manifest);
  // Modules share inputs such as the manifest, and unique removes only neighbours: b, a, b is
  // sorted to a, b, b and then cut to a, b.
  std::ranges::sort(inputs);
  const auto repeated = std::ranges::unique(inputs);
  inputs.erase(repeated.begin(), repeated.end());
  const fs::path stamp_file = folder / "codegen.build.stamp";
  if (!WriteDepFile(folder / "codegen.d", stamp_file, inputs)) {
    return Fail(Error::kFailed, "Failed to write {}: {}", path_to_utf8(folder / "codegen.d"),
                std::strerror(errno));
  }
  // Written even when it is the same, because the build compares times; and last, so that the build
  // starts again after a failure.
  if (!WriteFile(stamp_file, stamp)) {
    return Fail(Error::kFailed, "Failed to write {}: {}", path_to_utf8(stamp_file),
                std::strerror(errno));
  }
  return {};
}

}  // namespace qel::codegen
