#pragma once

#include "platform.h"
#include "reporter.h"

namespace orrun {

// Builds the game with a build pack if there is one, else with the repository's own scripts.
// Returns false after reporting a failure. Throws Error if another task is running.
bool run_build(Reporter& reporter, const fs::path& repo_root);

}  // namespace orrun
