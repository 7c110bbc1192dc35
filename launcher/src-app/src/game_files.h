#pragma once

#include <string>

#include "platform.h"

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

// File names on a disc are case-insensitive.
bool has_executable_name(const fs::path& path);

// Identifies what a build of the game is made from: the supported image, and the update beside it.
std::string build_input(const fs::path& repo_root);

}  // namespace orrun
