#include "extract_task.h"

#include <fmt/core.h>

#include <algorithm>
#include <deque>
#include <functional>
#include <vector>

#include "disc_extraction.h"
#include "error.h"
#include "game_destination.h"
#include "game_files.h"
#include "player_data.h"
#include "repository.h"
#include "task_lock.h"
#include "text.h"

namespace orrun {
namespace {

// The name of the task and of its only step.
constexpr char kExtract[] = "extract";

void report_extract_progress(Reporter& reporter, std::string& last_path, std::uint64_t done,
                             std::uint64_t total, const std::string& path) {
  reporter.progress(done * 100.0 / total, fmt::format("Extracting {}", after_last_slash(path)));
  if (path != last_path) reporter.log(last_path = path);
}

void extract_image(Reporter& reporter, const fs::path& image, const fs::path& destination) {
  reporter.step(kExtract, kExtract, StepState::kRunning, "Extracting disc...");
  reporter.log("Extracting " + image.string());
  std::string last_path;
  const std::size_t count = extract_disc(
      image, destination, [&](std::uint64_t done, std::uint64_t total, const std::string& path) {
        report_extract_progress(reporter, last_path, done, total, path);
      });
  reporter.log(fmt::format("Extracted {} files.", count));
}

bool is_same_folder(const fs::path& a, const fs::path& b) {
  std::error_code error;
  return fs::equivalent(a, b, error);
}

// The runtime finds the player's files so, too.
bool exists_in_any_case(const fs::path& path) {
  try {
    return std::ranges::any_of(list_folder(path.parent_path()), [&](const fs::path& entry) {
      return equals_ignoring_ascii_case(entry.filename().native(), path.filename().native());
    });
  } catch (const Error&) {
    return false;
  }
}

// Copies a game's folder. What the player already has in the destination stays as it is, because
// the source may be where an older copy of the game was played.
class FolderCopier {
 public:
  FolderCopier(Reporter& reporter, const fs::path& destination)
      : reporter_(reporter), destination_(destination) {}

  void run(const fs::path& source) {
    total_ = std::max<std::uint64_t>(count_files(source, destination_.folder()), 1);
    copy_tree(source, destination_.folder());
    // After their headers, so that a save in the destination always has its own.
    for (const auto& [from, to] : saves_) copy_save(from, to);
    destination_.finish();
    reporter_.log(fmt::format("Copied {} files.", copied_));
    if (kept_player_data_) {
      reporter_.log("Kept the saves, profile settings and achievements that were already there.");
    }
  }

 private:
  enum class EntryKind { kFile, kFolder, kSave, kSkipped };

  // Links are skipped, and so are pipes and devices, which could block for ever. The destination is
  // skipped because a source that contains it would be copied into itself without end.
  EntryKind kind_of(const fs::directory_entry& entry, const fs::path& target) {
    std::error_code error;
    if (entry.is_symlink(error)) return EntryKind::kSkipped;
    const fs::path path = target.lexically_relative(destination_.folder());
    if (is_replaced_saves(path)) return EntryKind::kSkipped;
    const std::optional<fs::path> player_data = player_data_at(path);
    if (player_data && exists_in_any_case(destination_.folder() / *player_data)) {
      kept_player_data_ = true;
      return EntryKind::kSkipped;
    }
    if (entry.is_directory(error)) {
      if (is_same_folder(entry, destination_.folder())) return EntryKind::kSkipped;
      return player_data ? EntryKind::kSave : EntryKind::kFolder;
    }
    // An entry that cannot be examined is copied, so that the failure is reported.
    return entry.is_regular_file(error) || error ? EntryKind::kFile : EntryKind::kSkipped;
  }

  std::uint64_t count_files(const fs::path& folder, const fs::path& target) {
    std::uint64_t count = 0;
    try {
      for (const fs::directory_entry& entry : list_folder(folder)) {
        const fs::path entry_target = target / entry.path().filename();
        const EntryKind kind = kind_of(entry, entry_target);
        if (kind == EntryKind::kFile) ++count;
        if (kind == EntryKind::kFolder || kind == EntryKind::kSave) {
          count += count_files(entry, entry_target);
        }
      }
    } catch (const Error&) {
      // The copy reports it.
    }
    return count;
  }

  void copy_tree(const fs::path& source, const fs::path& target) {
    std::deque<std::pair<fs::path, fs::path>> pending = {{source, target}};
    for (; !pending.empty(); pending.pop_front()) {
      const auto& [from, to] = pending.front();
      const fs::path folder = destination_.locate(to);
      with_error_prefix("Could not create " + folder.string() + ": ",
                        [&] { create_folders(folder); });
      std::vector<fs::directory_entry> entries = list_folder(from);
      // Of names that differ only in case the game reaches the first, which replaces the others.
      std::ranges::sort(entries, std::greater());
      for (const fs::directory_entry& entry : entries) {
        const fs::path entry_target = to / entry.path().filename();
        const EntryKind kind = kind_of(entry, entry_target);
        if (kind == EntryKind::kFile) copy_file(entry, entry_target);
        if (kind == EntryKind::kFolder) pending.emplace_back(entry, entry_target);
        if (kind == EntryKind::kSave) saves_.emplace_back(entry, entry_target);
      }
    }
  }

  // In one step: the next copy would keep a save that is incomplete.
  void copy_save(const fs::path& source, const fs::path& target) {
    PendingFile save(target, destination_.folder());
    copy_tree(source, save.temporary());
    with_error_prefix("Could not create " + target.string() + ": ", [&] { save.commit(); });
  }

  void copy_file(const fs::path& source, const fs::path& target) {
    with_error_prefix("Could not copy " + source.string() + ": ",
                      [&] { replace_with_copy(source, destination_.path_for_writing(target)); });
    ++copied_;
    reporter_.progress(copied_ * 100.0 / total_,
                       "Copying " + to_valid_utf8(source.filename().native()));
    if (copied_ % 200 == 0) reporter_.log(fmt::format("Copied {} files...", copied_));
  }

  Reporter& reporter_;
  GameDestination destination_;
  std::vector<std::pair<fs::path, fs::path>> saves_;  // where they are, and where they go
  std::uint64_t copied_ = 0;
  std::uint64_t total_ = 0;
  bool kept_player_data_ = false;
};

// Before anything is copied, because the wrong folder may be as large as the player's home.
void require_executable(const fs::path& folder) {
  const auto entries = with_error_prefix("Could not read " + folder.string() + ": ",
                                         [&] { return list_folder(folder); });
  const bool has_executable = std::ranges::any_of(entries, [](const fs::directory_entry& entry) {
    return has_executable_name(entry) && is_file(entry) && !entry.is_symlink();
  });
  if (!has_executable) {
    throw Error("That folder has no default.xex. Choose the one that directly contains it.");
  }
}

void copy_folder(Reporter& reporter, const fs::path& source, const fs::path& assets) {
  reporter.step(kExtract, kExtract, StepState::kRunning, "Copying game files...");
  if (is_same_folder(source, assets)) {
    reporter.log("The folder is already port/assets.");
    return;
  }
  require_executable(source);
  FolderCopier(reporter, assets).run(source);
}

}  // namespace

bool run_extract(Reporter& reporter, const fs::path& repo_root, const fs::path& source,
                 bool source_is_folder) {
  const TaskLock lock(repo_root);
  try {
    (source_is_folder ? copy_folder : extract_image)(reporter, source, assets_folder(repo_root));
    const GameCheck check = check_game_files(repo_root);
    if (check.state != GameState::kOk) throw Error(check.detail);
  } catch (const std::exception& error) {
    reporter.fail(kExtract, kExtract, error.what());
    return false;
  }
  reporter.step(kExtract, kExtract, StepState::kDone,
                fmt::format("Game files verified (title {}).", +kTitleId));
  return true;
}

}  // namespace orrun
