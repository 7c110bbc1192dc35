#include "unfinished_build.h"

#include "error.h"
#include "file.h"
#include "repository.h"
#include "text.h"

namespace orrun {
namespace {

constexpr char kNoteName[] = "launcher-boot.txt";

// Held by the build of this process.
std::timed_mutex running_build;

std::string boot_id() {
  return std::string(trim(try_read_file("/proc/sys/kernel/random/boot_id").value_or("")));
}

bool set_date(const fs::path& path, fs::file_time_type date) {
  std::error_code error;
  fs::last_write_time(path, date, error);
  return !error;
}

// What a build reads and writes, except what is from the future and cannot be corrected, which
// would cause a new build every time.
std::vector<fs::path> list_future_files(const fs::path& build_folder, const fs::path& repo_root,
                                        const fs::path& pack) {
  // What a running game or a porter saves meanwhile is not from the future.
  const auto latest = fs::file_time_type::clock::now() + std::chrono::minutes(1);
  std::vector<fs::path> files;
  const auto examine = [&](const fs::directory_entry& entry) {
    std::error_code error;
    const auto date = entry.last_write_time(error);
    if (error || date <= latest || entry.is_symlink(error)) return;
    if (set_date(entry.path(), date)) files.push_back(entry.path());
  };
  const fs::path assets = assets_folder(repo_root), logs = port_folder(repo_root) / "logs";
  std::error_code error;
  for (const fs::path& folder : {repo_root / "port", repo_root / "sdk", build_folder, pack}) {
    constexpr auto kOptions = fs::directory_options::skip_permission_denied;
    for (fs::recursive_directory_iterator it(folder, kOptions, error), end; !error && it != end;
         it.increment(error)) {
      if (it->path() == assets || it->path() == logs) {
        it.disable_recursion_pending();
      } else {
        examine(*it);
      }
    }
  }
  // The game's image and its update. Beside them are the saves, whose dates tell a game which is
  // the newest.
  for (fs::directory_iterator it(assets, error), end; !error && it != end; it.increment(error)) {
    if (equals_ignoring_ascii_case(it->path().stem().native(), "default")) examine(*it);
  }
  return files;
}

// Without its log, Ninja runs every command again.
void delete_outputs(const fs::path& build_folder, const fs::path& port_folder) {
  for (const fs::path& path : {port_folder / "generated/default", build_folder / ".ninja_log",
                               build_folder / "CMakeCache.txt", build_folder / "CMakeFiles"}) {
    std::error_code error;
    fs::remove_all(path, error);
    if (error) throw Error("Could not delete " + path.string() + ": " + error.message());
  }
}

}  // namespace

UnfinishedBuild::UnfinishedBuild(const fs::path& build_folder, const fs::path& repo_root,
                                 const fs::path& pack)
    : port_folder_(port_folder(repo_root)),
      note_(build_folder / kNoteName),
      running_(running_build) {
  const auto write_note = [&](const std::string& text) {
    with_error_prefix("Could not write " + note_.string() + ": ", [&] {
      create_folders(build_folder);
      replace_file(note_, text);
    });
  };
  const auto future_files = list_future_files(build_folder, repo_root, pack);
  if (!future_files.empty()) write_note("the clock was set back");
  for (const fs::path& file : future_files) set_date(file, fs::file_time_type::clock::now());

  const std::string boot = boot_id();
  if (is_file(note_) && try_read_file(note_) != boot) delete_outputs(build_folder, port_folder_);
  write_note(boot);
}

UnfinishedBuild::~UnfinishedBuild() {
  try {
    if (is_file(note_)) finish();
  } catch (const Error&) {
    // The note stays, and the next build after a restart begins anew.
  }
}

void UnfinishedBuild::finish() {
  with_error_prefix("Could not write the build to the disk: ", [&] {
    write_to_disk(port_folder_);
    write_to_disk(note_.parent_path());  // which may be on another one
  });
  std::error_code ignored;
  fs::remove(note_, ignored);
}

void UnfinishedBuild::distrust(const fs::path& build_folder) {
  if (is_folder(build_folder)) replace_file(build_folder / kNoteName, "another version");
}

void UnfinishedBuild::await_end(std::chrono::seconds limit) {
  const std::unique_lock lock(running_build, limit);
}

}  // namespace orrun
