#pragma once

#include <optional>

#include "platform.h"

// A repository holds the port's source: build scripts in tools/, and its CMake project in port/.

namespace orrun {

inline fs::path port_folder(const fs::path& repo_root) { return repo_root / "port"; }
inline fs::path assets_folder(const fs::path& repo_root) { return repo_root / "port/assets"; }
inline fs::path default_build_folder(const fs::path& repo_root) {
  return repo_root / "port/out/build" / kBuildPreset;
}
inline fs::path game_program(const fs::path& repo_root) {
  return default_build_folder(repo_root) / kGameProgram;
}

bool is_repo(const fs::path& folder);
// The repository in whose launcher/ folder this program is, at any depth.
std::optional<fs::path> find_repo_near_exe();

}  // namespace orrun
