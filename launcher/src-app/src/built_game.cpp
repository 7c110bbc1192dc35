/*
 * Keeps the input of a finished build in a record, and counts the game as built only while that
 * record equals the current input.
 */
#include "built_game.h"

#include "file.h"
#include "repository.h"

namespace orrun {
namespace {

constexpr char kRecordName[] = "launcher-game.txt";

}  // namespace

void remove_build_record(const fs::path& build_folder) {
  std::error_code ignored;
  fs::remove(build_folder / kRecordName, ignored);
}

void write_build_record(const fs::path& build_folder, const std::string& input) {
  replace_file(build_folder / kRecordName, input);
}

// A record that cannot be read compares unequal to any input, so the game counts as not built.
bool is_built(const fs::path& repo_root, const GameCheck& game) {
  return game.state == GameState::kOk && is_file(game_program(repo_root)) &&
         try_read_file(default_build_folder(repo_root) / kRecordName) == build_input(repo_root);
}

}  // namespace orrun
