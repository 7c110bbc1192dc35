#pragma once

#include "game_files.h"

// The program alone does not show that the game is built: it may come from another version of the
// game's image or of its update, or from a build that failed before all of its libraries were in
// place. So a build that has finished leaves a record beside the program.

namespace orrun {

// Before anything beside the program changes.
void remove_build_record(const fs::path& build_folder);
// `input` is what build_input returned before the build. Throws Error.
void write_build_record(const fs::path& build_folder, const std::string& input);

// `game` is what check_game_files says of the repository.
bool is_built(const fs::path& repo_root, const GameCheck& game);

}  // namespace orrun
