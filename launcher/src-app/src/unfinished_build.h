#pragma once

#include <chrono>
#include <mutex>

#include "platform.h"

namespace orrun {

// Files reach the disk some time after a build has written them. A power cut leaves those that did
// not empty or cut off, with dates that make the tools take them for finished.
//
// So a note in the build folder says that a build is not on the disk yet, and names the boot in
// which it ran. After another boot, everything is built anew.
//
// So it is after the clock was set back. Ninja would never find files from the future up to date,
// and what was built then would hide later changes. All but the player's files get the present
// date.
class UnfinishedBuild {
 public:
  // Deletes what may be damaged or misleading, and writes the note. Throws Error.
  UnfinishedBuild(const fs::path& build_folder, const fs::path& repo_root,
                  const fs::path& pack = {});
  // For a build that failed: what it has finished is kept for the next one.
  ~UnfinishedBuild();
  UnfinishedBuild(const UnfinishedBuild&) = delete;

  // Waits until all files are on the disk, and removes the note. Throws Error.
  void finish();

  // Makes the next build begin anew, because files of another version can be older than what was
  // built from the last one. Throws Error.
  static void distrust(const fs::path& build_folder);

  // Waits for the end of the build whose tools were ended, but no longer than `limit`.
  static void await_end(std::chrono::seconds limit);

 private:
  const fs::path port_folder_;
  const fs::path note_;
  const std::unique_lock<std::timed_mutex> running_;
};

}  // namespace orrun
