#include <qel/filesystem/host_file.h>
#include <qel/filesystem/replace_file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

namespace qel::filesystem {
namespace {

std::error_code LastError() { return {errno, std::generic_category()}; }

// The new file gets the rights of the one whose place it takes, where the file system has any.
std::error_code WriteWhole(const std::filesystem::path& path, std::string_view content,
                           const std::filesystem::path& replaced) {
  FILE* file = OpenFile(path, "wb");
  if (!file) return LastError();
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

std::error_code ReplaceFile(const std::filesystem::path& path, std::string_view content) {
  std::error_code error;
  // A link stays, and what it names changes.
  std::filesystem::path target = std::filesystem::canonical(path, error);
  if (error) target = path;
  // A file that may not be written to may not be replaced either.
  if (::access(target.c_str(), W_OK) != 0 && errno != ENOENT) return LastError();
  std::filesystem::path beside = target;
  beside += ".tmp";
  error = WriteWhole(beside, content, target);
  if (!error) std::filesystem::rename(beside, target, error);
  if (error) {
    std::error_code ignored;
    std::filesystem::remove(beside, ignored);
  }
  return error;
}

}  // namespace qel::filesystem
