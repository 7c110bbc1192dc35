#pragma once

#include <filesystem>
#include <memory>
#include <system_error>

namespace qel::filesystem {

// An exclusive lock between processes, on a file that exists only for that purpose. The system
// releases it when the process ends, however it ends; the file then stays, and can be locked again.
class FileLock {
 public:
  // Creates the file and the folders above it. Null with std::errc::operation_would_block if the
  // lock is held elsewhere, in this process or another, and with other errors if there is no file.
  [[nodiscard]] static std::unique_ptr<FileLock> TryAcquire(const std::filesystem::path& path,
                                                            std::error_code* error);
  // Also deletes the file.
  ~FileLock();
  FileLock(const FileLock&) = delete;
  FileLock& operator=(const FileLock&) = delete;

 private:
  FileLock(const std::filesystem::path& path, int descriptor)
      : path_(path), descriptor_(descriptor) {}

  const std::filesystem::path path_;
  const int descriptor_;
};

}  // namespace qel::filesystem
