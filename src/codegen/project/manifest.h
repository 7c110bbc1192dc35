#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "codegen/config/config.h"

namespace qel::codegen {

struct ModuleEntry {
  RecompilerConfig config;
  std::string guest_path;  // In the form of NormalizeModuleGuestPath; empty for the entry point.
};

// A project as its manifest describes it: the game's executable, the guest libraries that it loads,
// and how each is recompiled. Relative paths start from the manifest's folder.
struct ManifestConfig {
  std::string name;
  std::optional<std::string> sdk_version;  // Of the SDK that last generated the project.
  std::filesystem::path manifest_path;
  std::optional<std::string> game_root;  // None: the folder of the game's executable.
  std::filesystem::path manifest_dir;
  ModuleEntry entrypoint;
  std::vector<ModuleEntry> modules;

  // Nothing, with the reason logged, when the manifest cannot be used.
  static std::optional<ManifestConfig> Load(const std::filesystem::path& path);
  // Tells a manifest from any other file, silently.
  static bool IsManifest(const std::filesystem::path& path);
  // Writes the version to the manifest and keeps all other lines. A manifest that contains it
  // already is not rewritten, so that builds do not see a change.
  static bool WriteSdkVersionStamp(const std::filesystem::path& path, std::string_view version);
};

// The canonical form of a library's guest path, for comparisons: normalised by the runtime, and
// relative to the project's asset folder.
std::string NormalizeModuleGuestPath(std::string_view guest_path, std::string_view project_name);

// Replaces the manifest's text, or leaves the file as it was and returns a message for the user.
// Lines that are appended to a table or to the file are not valid in every notation, so the text is
// parsed first.
std::expected<void, std::string> ReplaceManifestText(const std::filesystem::path& path,
                                                     std::string_view text);

}  // namespace qel::codegen
