#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>

#include "file.h"

namespace orrun {

// The folder that a game's files are extracted or copied into.
//
// The game ignores the case of names, and of several files it reaches the first. So a new file
// takes the place of one that is spelled differently. The player's own folders are never matched
// that way.
//
// default.xex is what the check looks at, so it appears only once all other files are on the disk:
// neither a failed run nor a power cut leaves a game that passes as complete.
class GameDestination {
 public:
  explicit GameDestination(fs::path folder) : folder_(std::move(folder)) {
    PendingFile::remove_abandoned(folder_);
  }

  const fs::path& folder() const { return folder_; }
  // `target` as it is spelled in the destination.
  fs::path locate(const fs::path& target);
  // Where to write the file that belongs at `target`.
  fs::path path_for_writing(const fs::path& target);
  void finish();

 private:
  // The spellings of each name in a folder, by the name in lower case.
  using Names = std::map<std::string, std::set<std::string>>;

  Names list_names(const fs::path& folder) const;
  fs::path find(const fs::path& folder, const std::string& name);

  const fs::path folder_;
  std::map<fs::path, Names> folders_;  // those that were looked at
  std::optional<PendingFile> executable_;
};

}  // namespace orrun
