#pragma once

#include <optional>

#include "platform.h"

// The runtime keeps the player's saves, profile settings and achievements in the game's folder,
// next to the game's own files. The launcher does not link the runtime, so this repeats their
// layout. All paths are relative to the game's folder.

namespace orrun {

// The folder of a title's overwritten saves. The runtime still needs some of them, but would take
// a copy for its own and put back a save that is older than the one in place.
inline constexpr char kReplacedSaves[] = "Replaced";

// Whether a folder with this name holds the player's data and not the game's.
bool is_player_folder(const std::string& name);

bool is_replaced_saves(const fs::path& path);

// The save, setting or file of achievements at `path`. For the header of a save this is the save.
// Nothing for the game's own files.
std::optional<fs::path> player_data_at(const fs::path& path);

}  // namespace orrun
