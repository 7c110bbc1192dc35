#pragma once

#include <optional>

#include "platform.h"

// A build pack is a folder with everything that a build needs: compiler, CMake, Ninja, the SDK and
// a patched recompiler.

namespace orrun {

bool is_build_pack(const fs::path& folder);

// The pack that ORRUN_BUILD_PACK names, else the one beside the launcher.
std::optional<fs::path> find_release_pack();
// The same, else the one in the repository.
std::optional<fs::path> find_build_pack(const fs::path& repo_root);

}  // namespace orrun
