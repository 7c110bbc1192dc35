#pragma once

#include "child_process.h"

// The C++ library and SDK that a pack downloads for its compiler, after the user has accepted their
// license. A pack without the fetcher uses the machine's C++ library and needs none of this.

namespace orrun {

bool pack_fetches_msvc(const fs::path& pack);
// ORRUN_MSVC_DIR, else "msvc" below `default_parent`. The folder need not exist.
fs::path find_msvc_dir(const fs::path& default_parent);
bool msvc_complete(const fs::path& folder);
// Whether a build with this pack would download the libraries.
bool needs_msvc_download(const fs::path& pack, const fs::path& folder);

// Downloads the libraries unless the folder is complete. Throws Error.
void ensure_msvc(Reporter& reporter, const fs::path& pack, const fs::path& folder);

// The values of INCLUDE and LIB.
std::string msvc_include_path(const fs::path& folder);
std::string msvc_library_path(const fs::path& folder);

}  // namespace orrun
