#pragma once

#include "platform.h"
#include "reporter.h"

namespace orrun {

inline constexpr char kBuildTask[] = "build";
inline constexpr char kGameNotProduced[] = "The build finished but orrun was not produced.";

// Builds the game with the pack's tools, in the steps "msvc", "configure" and "compile". All paths
// must be absolute. Returns false after reporting a failure. Throws Error if another task is
// running.
bool build_with_pack(Reporter& reporter, const fs::path& repo_root, const fs::path& pack,
                     const fs::path& msvc_folder);

}  // namespace orrun
