#include "extract_task.h"

#include <fmt/core.h>

#include <algorithm>
#include <vector>

#include "disc_extraction.h"
#include "error.h"
#include "game_files.h"
#include "repository.h"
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

enum class EntryKind { kFile, kFolder, kSkipped };

// Links are skipped, and so are pipes and devices, which could block for ever. The destination is
// skipped because a source that contains it would be copied into itself without end.
EntryKind kind_of(const fs::directory_entry& entry, const fs::path& destination) {
  std::error_code error;
  if (entry.is_symlink(error)) return EntryKind::kSkipped;
  if (entry.is_directory(error)) {
    return is_same_folder(entry, destination) ? EntryKind::kSkipped : EntryKind::kFolder;
  }
  // An entry that cannot be examined is copied, so that the failure is reported.
  return entry.is_regular_file(error) || error ? EntryKind::kFile : EntryKind::kSkipped;
}

std::uint64_t count_files(const fs::path& folder, const fs::path& destination) {
  std::uint64_t count = 0;
  try {
    for (const fs::directory_entry& entry : list_folder(folder)) {
      const EntryKind kind = kind_of(entry, destination);
      if (kind == EntryKind::kFile) ++count;
      if (kind == EntryKind::kFolder) count += count_files(entry, destination);
    }
  } catch (const Error&) {
    // The copy reports it.
  }
  return count;
}

std::uint64_t copy_tree(Reporter& reporter, const fs::path& source, GameDestination& destination) {
  const auto total = std::max<std::uint64_t>(count_files(source, destination.folder()), 1);
  std::uint64_t copied = 0;
  std::vector<std::pair<fs::path, fs::path>> pending = {{source, destination.folder()}};
  while (!pending.empty()) {
    const auto [from, to] = std::move(pending.back());
    pending.pop_back();
    with_error_prefix("Could not create " + to.string() + ": ", [&] { create_folders(to); });
    for (const fs::directory_entry& entry : list_folder(from)) {
      const fs::path name = entry.path().filename();
      const EntryKind kind = kind_of(entry, destination.folder());
      if (kind == EntryKind::kFolder) pending.emplace_back(entry, to / name);
      if (kind != EntryKind::kFile) continue;
      with_error_prefix("Could not copy " + entry.path().string() + ": ",
                        [&] { replace_with_copy(entry, destination.path_for_writing(to / name)); });
      ++copied;
      reporter.progress(copied * 100.0 / total, "Copying " + to_valid_utf8(name.native()));
      if (copied % 200 == 0) reporter.log(fmt::format("Copied {} files...", copied));
    }
  }
  return copied;
}

void copy_folder(Reporter& reporter, const fs::path& source, const fs::path& assets) {
  reporter.step(kExtract, kExtract, StepState::kRunning, "Copying game files...");
  if (is_same_folder(source, assets)) {
    reporter.log("The folder is already port/assets.");
    return;
  }
  GameDestination destination(assets);
  const std::uint64_t copied = copy_tree(reporter, source, destination);
  destination.finish();
  reporter.log(fmt::format("Copied {} files.", copied));
}

}  // namespace

bool run_extract(Reporter& reporter, const fs::path& repo_root, const fs::path& source,
                 bool source_is_folder) {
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
