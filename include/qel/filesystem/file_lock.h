#pragma once

#include <filesystem>
#include <memory>

namespace qel::filesystem {

// An exclusive lock between processes, on a file that exists only for that purpose. The system
// releases it when the process ends, however it ends; the file then stays, and can be locked again.
class FileLock {
 public:
  // Creates the file and the folders above it. Null when another holder has the lock, or when the
  // file cannot be created, which is logged.
  [[nodiscard]] static std::unique_ptr<FileLock> TryAcquire(const std::filesystem::path& path);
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
