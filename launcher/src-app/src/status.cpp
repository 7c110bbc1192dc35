/*
 * Gathers the state of the repository, game, tools and settings into one Status and converts that
 * to JSON. The repository is resolved first, because the pack, the game check and the built state
 * are looked up from it. Without a repository these keep their defaults, and the machine's own
 * tools are checked as they are for a repository without a pack.
 */
#include "status.h"

#include <nlohmann/json.hpp>

#include "build_pack.h"
#include "built_game.h"
#include "msvc_libraries.h"
#include "repository.h"

namespace orrun {

Status build_status(AppState& state, std::uint32_t refresh_hz) {
  Status status = {.repo_root = resolve_repo_root(state),
                   .settings = state.settings.get(),
                   .log_dir = state.log_folder,
                   .refresh_hz = refresh_hz,
                   .auto_fps = automatic_fps(refresh_hz)};
  std::optional<fs::path> pack;
  if (status.repo_root) {
    pack = find_build_pack(*status.repo_root);
    status.game = check_game_files(*status.repo_root);
    // Needs the game check from the line above; before it, status.game still says that the game is
    // missing.
    status.built = is_built(*status.repo_root, status.game);
  }
  if (pack) {
    // Accepting the license ends the question, and so do libraries that are already complete, even
    // if the setting is still false.
    status.needs_license =
        !status.settings.msvc_license && needs_msvc_download(*pack, find_msvc_dir(data_folder()));
  } else {
    status.prereqs = check_prereqs();
  }
  return status;
}

Json status_to_json(const Status& status) {
  // Indexed by the value of GameState, so the order must match that enumeration.
  constexpr const char* kGameStates[] = {"missing", "wrong", "ok"};
  // An explicit array, so that an empty list is written as [] and not as null.
  Json prereqs = Json::array();
  for (const Prereq& prereq : status.prereqs) {
    prereqs.push_back({{"name", prereq.name}, {"ok", prereq.ok}, {"detail", prereq.detail}});
  }
  // A missing repository becomes null, not an empty string.
  return {
      {"repo_root", status.repo_root ? Json(status.repo_root->string()) : Json()},
      {"game_state", kGameStates[std::to_underlying(status.game.state)]},
      {"game_detail", status.game.detail},
      {"built", status.built},
      {"prereqs", prereqs},
      {"settings", settings_to_json(status.settings)},
      {"log_dir", status.log_dir.string()},
      {"refresh_hz", status.refresh_hz},
      {"auto_fps", status.auto_fps},
      {"needs_license", status.needs_license},
  };
}

}  // namespace orrun
