#include <qel/filesystem/host_file.h>
#include <qel/filesystem/replace_file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

namespace qel::filesystem {
namespace {

std::error_code LastError() { return {errno, std::generic_category()}; }

// The new file gets the permissions of the one it replaces, where the file system has any.
std::error_code WriteWhole(FILE* file, std::string_view content,
                           const std::filesystem::path& replaced) {
  struct stat status;
  if (::stat(replaced.c_str(), &status) == 0) ::fchmod(::fileno(file), status.st_mode & 07777);
  std::error_code error;
  if (std::fwrite(content.data(), 1, content.size(), file) != content.size() ||
      std::fflush(file) != 0 || ::fsync(::fileno(file)) != 0) {
    error = LastError();
  }
  if (std::fclose(file) != 0 && !error) error = LastError();
  return error;
}

}  // namespace

std::error_code ReplaceFile(const std::filesystem::path& path, std::string_view content,
                            ReplaceFailure* failure) {
  using Step = ReplaceFailure::Step;
  ReplaceFailure unreported;
  auto& [step, temporary] = failure ? *failure : unreported;
  std::error_code error;
  // A symbolic link is kept, and its target replaced.
  std::filesystem::path target = std::filesystem::canonical(path, error);
  if (error) target = path;
  // The rename would also replace a read-only file.
  step = Step::kCheckTarget;
  if (::access(target.c_str(), W_OK) != 0 && errno != ENOENT) return LastError();
  temporary = target;
  temporary += ".tmp";
  step = Step::kOpenTemporary;
  FILE* file = OpenFile(temporary, "wb");
  if (!file) return LastError();
  step = Step::kWriteTemporary;
  error = WriteWhole(file, content, target);
  if (!error) {
    step = Step::kRename;
    std::filesystem::rename(temporary, target, error);
  }
  if (error) {
    std::error_code ignored;
    std::filesystem::remove(temporary, ignored);
    return error;
  }
  // Without this a power cut can bring the old file back. A failure is logged, but the new file is
  // in place all the same.
  (void)SyncToDisk(target.has_parent_path() ? target.parent_path() : ".");
  return {};
}

}  // namespace qel::filesystem
