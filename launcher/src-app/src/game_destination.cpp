/*
 * Maps a target path to the spelling in use in the destination, and merges entries that differ
 * only in case as it meets them. locate walks down from the root with find, which lists a folder
 * at its first use and then relies on the cached names. path_for_writing diverts the top-level
 * executable to a temporary name. finish has to come after all other writes, because it syncs them
 * before it renames the executable into place.
 */
#include "game_destination.h"

#include "error.h"
#include "game_files.h"
#include "player_data.h"
#include "text.h"

namespace orrun {
namespace {

// Moves what is in `hidden` to `reached`, unless the name is taken there: such a file has never
// been of use to the game, and makes way.
void unite(const fs::path& hidden, const fs::path& reached) {
  std::error_code ignored;
  // symlink_status does not follow links, so a link to a folder counts as a file and its content
  // is left alone. Where a file meets a folder, both stay.
  const bool is_folder = fs::is_directory(fs::symlink_status(hidden, ignored));
  if (is_folder != fs::is_directory(fs::symlink_status(reached, ignored))) return;
  if (is_folder) {
    std::map<std::string, fs::path> taken;
    for (const fs::path& path : list_folder(reached)) {
      taken.emplace(to_ascii_lower(path.filename()), path);
    }
    for (const fs::path& path : list_folder(hidden)) {
      const fs::path target = reached / path.filename();
      // A moved entry counts as taken from here on, so a later spelling of it in `hidden` is
      // united with it.
      const auto [existing, is_free] = taken.emplace(to_ascii_lower(path.filename()), target);
      if (is_free) {
        fs::rename(path, target, ignored);
      } else {
        unite(path, existing->second);
      }
    }
  }
  fs::remove(hidden, ignored);  // unless something is left in it
}

// Makes one entry of several that differ only in case, named `name` if one of them is.
void unite_spellings(const fs::path& folder, std::set<std::string>& spellings,
                     const std::string& name) {
  // Asked before the loop, which may erase `name` from the set. The set is in byte order: of
  // "Data" and "data", "Data" comes first and receives the content of the other. If "data" was
  // wanted, the folder is renamed to that at the end.
  const bool has_name = spellings.contains(name);
  const fs::path reached = folder / *spellings.begin();
  std::error_code error;
  for (auto other = std::next(spellings.begin()); other != spellings.end();) {
    unite(folder / *other, reached);
    const bool is_gone = !fs::exists(fs::symlink_status(folder / *other, error));
    other = is_gone ? spellings.erase(other) : std::next(other);
  }
  if (!has_name || spellings.size() > 1) return;
  fs::rename(reached, folder / name, error);
  if (!error) spellings = {name};
}

}  // namespace

GameDestination::Names GameDestination::list_names(const fs::path& folder) const {
  Names names;
  if (!is_folder(folder)) return names;
  const auto entries = with_error_prefix("Could not read " + folder.string() + ": ",
                                         [&] { return list_folder(folder); });
  for (const fs::path& path : entries) {
    const std::string name = path.filename();
    // Left out only at the top level; a folder of that name further down is matched like others.
    if (folder == folder_ && is_player_folder(name)) continue;
    names[to_ascii_lower(name)].insert(name);
  }
  return names;
}

fs::path GameDestination::find(const fs::path& folder, const std::string& name) {
  const auto [found, is_new] = folders_.try_emplace(folder);
  if (is_new) found->second = list_names(folder);
  std::set<std::string>& spellings = found->second[to_ascii_lower(name)];
  if (spellings.size() > 1) unite_spellings(folder, spellings, name);
  // Remembers a name that is new here, so that "DATA/b" follows "Data/a" into the same folder.
  if (spellings.empty()) spellings.insert(name);
  return folder / *spellings.begin();
}

fs::path GameDestination::locate(const fs::path& target) {
  const fs::path relative = target.lexically_relative(folder_);
  const fs::path& first = *relative.begin();
  if (first == "." || is_player_folder(first) || PendingFile::is_temporary(first.native()))
    return target;
  fs::path path = folder_;
  for (const fs::path& name : relative) path = find(path, name);
  return path;
}

fs::path GameDestination::path_for_writing(const fs::path& target) {
  const fs::path path = locate(target);
  // Only the default.xex directly in the destination is held back; one in a subfolder is written
  // at once.
  if (!has_executable_name(path) || path != folder_ / path.filename()) return path;
  executable_.emplace(path);
  return executable_->temporary();
}

void GameDestination::finish() {
  if (!executable_) return;
  with_error_prefix("Could not write " + executable_->target().string() + ": ", [&] {
    write_to_disk(folder_);
    executable_->commit();
  });
}

}  // namespace orrun
