#include <qel/filesystem/host_file.h>
#include <qel/filesystem/replace_file.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

namespace qel::filesystem {
namespace {

std::error_code LastError() { return {errno, std::generic_category()}; }

std::error_code WriteWhole(const std::filesystem::path& path, std::string_view content) {
  FILE* file = OpenFile(path, "wb");
  if (!file) return LastError();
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
  std::filesystem::path beside = target;
  beside += ".tmp";
  error = WriteWhole(beside, content);
  if (!error) std::filesystem::rename(beside, target, error);
  if (error) {
    std::error_code ignored;
    std::filesystem::remove(beside, ignored);
  }
  return error;
}

}  // namespace qel::filesystem
