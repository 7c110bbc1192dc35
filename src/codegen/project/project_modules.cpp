#include "codegen/project/project_modules.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <qel/kernel/initialize_kernel.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/runtime.h>
#include <qel/status.h>
#include <qel/system/kernel_state.h>
#include <qel/system/user_module.h>
#include <qel/system/xex_module.h>

#include <algorithm>
#include <map>
#include <utility>

#include "codegen/host_path.h"
#include "codegen/log.h"
#include "codegen/progress_reporter.h"
#include "codegen/project/manifest.h"

namespace qel::codegen {
namespace {

namespace fs = std::filesystem;

// The build takes only these characters for the name of a target, and each name once.
std::string MakeLibraryName(std::string_view project, std::string_view module,
                            std::set<std::string>& taken) {
  std::string name = fmt::format("{}_{}", project, module);
  std::ranges::replace_if(
      name,
      [](char c) {
        return !((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
                 std::string_view("_+-").contains(c));
      },
      '_');
  return TakeName(name, taken);
}

std::expected<void, Error> CheckOutputFolders(std::span<const ModuleTarget> targets) {
  std::map<std::string_view, std::string_view> owners;
  for (const ModuleTarget& target : targets) {
    const std::string& folder = target.config.out_directory_path;
    if (folder.empty()) continue;
    const auto [owner, is_free] = owners.emplace(folder, target.name);
    if (is_free) continue;
    return Fail(Error::kBadProject,
                "out_directory_path '{}' is shared by '{}' and '{}'; each binary needs its own "
                "output directory",
                folder, owner->second, target.name);
  }
  return {};
}

// An image of the project: its host file, and its path in the guest's file system.
struct Image {
  fs::path file;
  std::string guest_path;
};

// The file that the module is recompiled from, or nothing.
std::optional<fs::path> FindImage(const ManifestConfig& manifest, const ModuleTarget& target) {
  const fs::path file = ResolveHostPath(manifest.manifest_dir / to_path(target.config.file_path));
  return fs::is_regular_file(file) ? std::optional(fs::canonical(file)) : std::nullopt;
}

std::expected<fs::path, Error> FindGameRoot(const ManifestConfig& manifest,
                                            const fs::path& executable) {
  if (!manifest.game_root) return executable.parent_path();
  const fs::path root = ResolveHostPath(manifest.manifest_dir / to_path(*manifest.game_root));
  if (fs::is_directory(root)) return fs::canonical(root);
  return Fail(Error::kBadProject, "[project].game_root '{}' does not resolve to a directory",
              path_to_utf8(root));
}

// Empty for a file outside the root.
std::string GuestPath(const fs::path& file, const fs::path& game_root) {
  const fs::path relative = file.lexically_relative(game_root);
  if (relative.empty() || *relative.begin() == "..") return "";
  std::string path = "game:\\" + path_to_utf8(relative);
  std::ranges::replace(path, '/', '\\');
  return path;
}

std::expected<std::vector<Image>, Error> FindImages(const ManifestConfig& manifest,
                                                    std::span<const ModuleTarget> targets,
                                                    fs::path& game_root) {
  std::vector<Image> images;
  for (const ModuleTarget& target : targets) {
    const bool is_executable = images.empty();
    const std::optional<fs::path> file = FindImage(manifest, target);
    if (!file) {
      return Fail(Error::kFailed, "{} XEX not found: {}", is_executable ? "Entrypoint" : "DLL",
                  path_to_utf8(manifest.manifest_dir / to_path(target.config.file_path)));
    }
    if (is_executable) {
      auto root = FindGameRoot(manifest, *file);
      if (!root) return std::unexpected(root.error());
      game_root = std::move(*root);
    }
    images.push_back({*file, GuestPath(*file, game_root)});
    if (!images.back().guest_path.empty()) continue;
    if (is_executable) {
      return Fail(Error::kBadProject, "Entrypoint XEX '{}' resolves outside game root '{}'",
                  path_to_utf8(*file), path_to_utf8(game_root));
    }
    return Fail(Error::kBadProject, "DLL '{}' resolves outside game root '{}': {}", target.name,
                path_to_utf8(game_root), path_to_utf8(*file));
  }
  return images;
}

void Report(ProgressReporter* progress, const system::UserModule& module,
            const std::string& file_name) {
  if (!progress) return;
  const runtime::XexModule& image = *module.xex_module();
  XexInfo info = {.name = file_name, .pe_timestamp = image.pe_time_stamp()};
  const runtime::xex2_opt_execution_info* execution = nullptr;
  if (image.GetOptHeader(runtime::xex2_header_keys::kExecutionInfo, &execution)) {
    const u32 version = execution->version;
    info.title_id = execution->title_id;
    info.media_id = execution->media_id;
    info.version_major = version >> 28;
    info.version_minor = version >> 24 & 0xF;
    info.version_build = version >> 8 & 0xFFFF;
    info.version_qfe = version & 0xFF;
  }
  progress->OnXexInfo(info);
}

}  // namespace

std::string FileNameOf(std::string_view path) {
  return std::string(path.substr(path.find_last_of("/\\") + 1));
}

std::string ModuleNameFromPath(std::string_view file_path) {
  std::string name = path_to_utf8(to_path(FileNameOf(file_path)).stem());
  std::ranges::replace(name, '.', '_');
  std::ranges::replace(name, ' ', '_');
  return name;
}

std::string TakeName(const std::string& name, std::set<std::string>& taken) {
  std::string unique = name;
  for (int i = 2; !taken.insert(unique).second; ++i) unique = fmt::format("{}_{}", name, i);
  return unique;
}

std::vector<ModuleTarget> ListTargets(const ManifestConfig& manifest) {
  std::vector<ModuleTarget> targets;
  targets.push_back({.name = ModuleNameFromPath(manifest.entrypoint.config.file_path),
                     .config = manifest.entrypoint.config});
  std::set<std::string> library_names;
  for (const ModuleEntry& module : manifest.modules) {
    std::string name = ModuleNameFromPath(module.config.file_path);
    std::string library_name = MakeLibraryName(manifest.name, name, library_names);
    targets.push_back({std::move(name), std::move(library_name), module.guest_path, module.config});
  }
  return targets;
}

std::expected<std::vector<ModuleTarget>, Error> SelectTargets(
    const ManifestConfig& manifest, std::span<const std::string> library_names) {
  std::vector<ModuleTarget> targets = ListTargets(manifest);
  if (!library_names.empty()) {
    std::vector<std::string_view> known;
    for (const ModuleTarget& target : std::span(targets).subspan(1)) known.push_back(target.name);
    std::vector<std::string_view> unknown;
    for (const std::string& name : library_names) {
      if (std::ranges::find(known, name) == known.end()) unknown.push_back(name);
    }
    if (!unknown.empty()) {
      return Fail(Error::kBadInput, "Unknown --target value(s): {}. Known DLL targets: {}",
                  fmt::join(unknown, ", "),
                  known.empty() ? "(none)" : fmt::format("{}", fmt::join(known, ", ")));
    }
    targets.erase(std::remove_if(targets.begin() + 1, targets.end(),
                                 [&](const ModuleTarget& target) {
                                   return std::ranges::find(library_names, target.name) ==
                                          library_names.end();
                                 }),
                  targets.end());
  }
  if (auto checked = CheckOutputFolders(targets); !checked) {
    return std::unexpected(checked.error());
  }
  return targets;
}

std::expected<LoadedModules, Error> LoadModules(const ManifestConfig& manifest,
                                                std::span<const ModuleTarget> targets,
                                                ProgressReporter* progress) {
  fs::path game_root;
  const auto images = FindImages(manifest, targets, game_root);
  if (!images) return std::unexpected(images.error());

  LoadedModules loaded;
  loaded.runtime =
      std::make_unique<Runtime>(game_root, fs::path(), fs::path(), fs::path(), fs::path());
  Runtime& runtime = *loaded.runtime;
  X_STATUS status = runtime.Setup({.kernel_hook = kernel::InitializeKernel, .tool_mode = true});
  if (status != status::kSuccess) {
    return Fail(Error::kFailed, "Failed to initialize Runtime: {:#x}", status);
  }
  status = runtime.LoadXexImage(images->front().guest_path);
  if (status != status::kSuccess) {
    return Fail(Error::kFailed, "Failed to load entrypoint XEX: {:#x} ({})", status,
                path_to_utf8(images->front().file));
  }
  system::KernelState& kernel = *runtime.kernel_state();
  for (std::size_t i = 0; i < targets.size(); ++i) {
    const ModuleTarget& target = targets[i];
    const bool is_library = i != 0;
    auto module = is_library ? kernel.LoadUserModule((*images)[i].guest_path, false)
                             : kernel.GetExecutableModule();
    if (!module) {
      return Fail(Error::kFailed, "Failed to load DLL module: {} ({})", target.name,
                  path_to_utf8((*images)[i].file));
    }
    if (!module->xex_module()) {
      return Fail(Error::kFailed, "Not a XEX image: {}", path_to_utf8((*images)[i].file));
    }
    if (is_library) {
      QEL_LOG_TRACE(log::codegen, "Loaded DLL module '{}' at base 0x{:08X}", target.name,
                    module->xex_module()->base_address());
    }
    Report(progress, *module, FileNameOf(target.config.file_path));

    CodegenContext& context = loaded.contexts.emplace_back(*module->xex_module(), target.config,
                                                           runtime.export_resolver());
    context.base_directory = manifest.manifest_dir;
    context.is_dll = target.config.is_dll.value_or(is_library);
    context.has_dll_modules = !manifest.modules.empty();
    loaded.files.push_back((*images)[i].file);
    // The context has a copy, and a library that the game never loads beside this image may need
    // the same memory.
    if (is_library) {
      kernel.UnloadUserModule(module, false);
    } else {
      module->Unload();
    }
  }
  return loaded;
}

}  // namespace qel::codegen
