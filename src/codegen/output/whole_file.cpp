#include "codegen/output/whole_file.h"

#include <qel/filesystem/host_file.h>

#include <cerrno>
#include <cstdio>
#include <system_error>

namespace qel::codegen {

bool WriteFile(const std::filesystem::path& path, std::string_view content) {
  FILE* file = filesystem::OpenFile(path, "wb");
  if (!file) return false;
  const bool is_whole = std::fwrite(content.data(), 1, content.size(), file) == content.size();
  // What is still buffered may fail to reach the disk.
  if (std::fclose(file) == 0 && is_whole) return true;
  // A missing file makes a build ask for it again; half of one would be compiled.
  const int reason = errno;
  std::error_code ignored;
  std::filesystem::remove(path, ignored);
  errno = reason;
  return false;
}

WriteOutcome WriteFileIfChanged(const std::filesystem::path& path, std::string_view content) {
  if (filesystem::ReadFileBytes(path) == content) return WriteOutcome::kUnchanged;
  return WriteFile(path, content) ? WriteOutcome::kWritten : WriteOutcome::kFailed;
}

}  // namespace qel::codegen
