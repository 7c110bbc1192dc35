#include <qel/filesystem/replace_file.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <catch2/catch_test_macros.hpp>
#include <cerrno>

#include "temp_dir.h"

namespace {

using qel::filesystem::ReplaceFile;
using qel::test::ReadAll;

std::filesystem::path watched_file;
std::string synced_content;  // that the file had when its folder was last synced
int folder_sync_error = 0;

TEST_CASE("a replaced file is on the disk under its name when that is reported") {
  const qel::test::TempDir dir;
  watched_file = dir.Write("folder/file", "old");
  std::filesystem::create_symlink(watched_file, dir.path() / "link");
  CHECK_FALSE(ReplaceFile(watched_file, "new"));
  CHECK(synced_content == "new");
  CHECK_FALSE(ReplaceFile(dir.path() / "link", "newer"));
  CHECK(synced_content == "newer");

  // The new content is in place all the same.
  folder_sync_error = EIO;
  CHECK_FALSE(ReplaceFile(watched_file, "newest"));
  CHECK(ReadAll(watched_file) == "newest");
  folder_sync_error = 0;
}

}  // namespace

// Takes the place of the C library's.
extern "C" int fsync(int file) {
  struct stat synced, folder;
  if (fstat(file, &synced) != 0 || stat(watched_file.parent_path().c_str(), &folder) != 0 ||
      synced.st_ino != folder.st_ino || synced.st_dev != folder.st_dev) {
    return static_cast<int>(syscall(SYS_fsync, file));
  }
  synced_content = ReadAll(watched_file);
  errno = folder_sync_error;
  return folder_sync_error ? -1 : 0;
}
