#include "unfinished_build.h"

#include "error.h"
#include "file.h"
#include "text.h"

namespace orrun {
namespace {

constexpr char kNoteName[] = "launcher-boot.txt";

// Held by the build of this process.
std::timed_mutex running_build;

std::string boot_id() {
  return std::string(trim(try_read_file("/proc/sys/kernel/random/boot_id").value_or("")));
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

UnfinishedBuild::UnfinishedBuild(const fs::path& build_folder, const fs::path& port_folder)
    : port_folder_(port_folder), note_(build_folder / kNoteName), running_(running_build) {
  const std::string boot = boot_id();
  if (is_file(note_) && try_read_file(note_) != boot) {
    delete_outputs(build_folder, port_folder);
  }
  with_error_prefix("Could not write " + note_.string() + ": ", [&] {
    create_folders(build_folder);
    replace_file(note_, boot);
  });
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

void UnfinishedBuild::await_end(std::chrono::seconds limit) {
  const std::unique_lock lock(running_build, limit);
}

}  // namespace orrun
