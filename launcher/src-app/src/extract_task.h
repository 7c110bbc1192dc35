#pragma once

#include "platform.h"
#include "reporter.h"

namespace orrun {

// Fills the repository's port/assets from a disc image or an extracted folder, and verifies the
// result. Returns false after reporting a failure. Throws Error if another task is running.
bool run_extract(Reporter& reporter, const fs::path& repo_root, const fs::path& source,
                 bool source_is_folder);

}  // namespace orrun
