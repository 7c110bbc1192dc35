#pragma once

#include <optional>
#include <string>

#include "file.h"

namespace orrun {

// The one supported version of the game. The build generates these from the game's image.
extern const char kGameDigest[];  // SHA-256 of default.xex, in lower-case hexadecimal
extern const char kTitleId[];

enum class GameState { kMissing, kWrong, kOk };

struct GameCheck {
  GameState state;
  std::string detail;
};

GameCheck check_game_files(const fs::path& repo_root);

// The folder that a game's files are extracted or copied into. default.xex is what the check looks
// at, so it appears only once all other files are in place: a failed run never passes as complete.
class GameDestination {
 public:
  explicit GameDestination(fs::path folder) : folder_(std::move(folder)) {
    PendingFile::remove_abandoned(folder_);
  }

  const fs::path& folder() const { return folder_; }
  // Where to write the file that belongs at `target`.
  fs::path path_for_writing(const fs::path& target);
  void finish();

 private:
  fs::path folder_;
  std::optional<PendingFile> executable_;
};

}  // namespace orrun
