/*
 * Recognizes a repository by two scripts and the port folder, and searches for one upwards from
 * the executable.
 */
#include "repository.h"

#include "file.h"
#include "text.h"

namespace orrun {

bool is_repo(const fs::path& folder) {
  return is_file(folder / kBuildScript) && is_file(folder / kSetupScript) &&
         is_folder(port_folder(folder));
}

std::optional<fs::path> find_repo_near_exe() {
  // Stops at the root, which has no file name. An unknown executable folder gives an empty path
  // and no rounds at all.
  for (fs::path folder = executable_folder().value_or(""); folder.has_filename();
       folder = folder.parent_path()) {
    // From /r/launcher/bin, the second round finds "launcher" and tests /r.
    if (equals_ignoring_ascii_case(folder.filename().native(), "launcher") &&
        is_repo(folder.parent_path())) {
      return folder.parent_path();
    }
  }
  return std::nullopt;
}

}  // namespace orrun
