#pragma once

#include "app_state.h"
#include "game_files.h"
#include "prerequisites.h"

namespace orrun {

inline constexpr char kNoRepository[] = "The repository folder was not found. Set it in Settings.";

// Everything that the page shows, apart from a running task.
struct Status {
  std::optional<fs::path> repo_root;
  GameCheck game = {GameState::kMissing, kNoRepository};
  bool built = false;
  std::vector<Prereq> prereqs;  // empty with a build pack, which brings its own tools
  Settings settings;
  fs::path log_dir;
  std::uint32_t refresh_hz = 0;
  std::uint32_t auto_fps = 0;
  bool needs_license = false;
};

// Takes a moment: it hashes the game and may run the prerequisite tools.
Status build_status(AppState& state, std::uint32_t refresh_hz);

Json status_to_json(const Status& status);

}  // namespace orrun
