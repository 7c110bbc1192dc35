/*
 * Recognizes the player's files by the shape of their relative path alone, without looking at the
 * disk. The patterns are compiled on first use and cover the whole text. They end in \z because $
 * would also match before a final newline, which a file name may contain.
 */
#include "player_data.h"

#include "pattern.h"

namespace orrun {
namespace {

const std::string kUser = "[0-9A-F]{16}/";
const std::string kNumber = "[0-9A-F]{8}";  // of a title, a type of content or a setting

}  // namespace

bool is_player_folder(const std::string& name) {
  static const Pattern pattern("^([0-9A-F]{16}|" + kNumber + "|achievements)\\z");
  return pattern.search(name).has_value();
}

bool is_replaced_saves(const fs::path& path) {
  static const Pattern pattern("^" + kUser + kNumber + "/" + kReplacedSaves + "\\z");
  return pattern.search(path.native()).has_value();
}

std::optional<fs::path> player_data_at(const fs::path& path) {
  // Group 1 is the part before "Headers/" and group 2 the part after it, without ".header".
  // Joined, they turn U/T/Headers/00000001/slot.header into U/T/00000001/slot, where U has 16
  // digits and T has 8.
  static const Pattern header("^(" + kUser + kNumber + "/)Headers/(" + kNumber +
                              "/[^/]+)\\.header\\z");
  static const Pattern data("^(" + kUser + kNumber + "/" + kNumber + "/[^/]+|" + kNumber +
                            "/profile/[^/]+/" + kNumber + "|achievements/" + kNumber +
                            "\\.toml)\\z");
  if (const auto match = header.search(path.native())) {
    return std::string(match->groups[1]).append(match->groups[2]);
  }
  if (data.search(path.native())) return path;
  return std::nullopt;
}

}  // namespace orrun
