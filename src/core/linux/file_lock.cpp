#include <fcntl.h>
#include <qel/filesystem/file_lock.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

namespace qel::filesystem {
namespace {

// The previous holder may have deleted the file between our opening and locking it.
bool IsStillAt(const std::filesystem::path& path, int descriptor) {
  struct stat locked, current;
  return ::fstat(descriptor, &locked) == 0 && ::stat(path.c_str(), &current) == 0 &&
         locked.st_dev == current.st_dev && locked.st_ino == current.st_ino;
}

}  // namespace

std::unique_ptr<FileLock> FileLock::TryAcquire(const std::filesystem::path& path,
                                               std::error_code* error) {
  while (true) {
    std::filesystem::create_directories(path.parent_path(), *error);
    if (*error) return nullptr;
    const int descriptor = ::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
    // The previous holder may also have deleted the folder.
    if (descriptor < 0 && errno == ENOENT) continue;
    if (descriptor < 0) {
      *error = {errno, std::generic_category()};
      return nullptr;
    }
    // Some network file systems have no locks. Nothing can be done there, so only a lock that
    // somebody holds counts.
    const bool is_held = ::flock(descriptor, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    if (!is_held && IsStillAt(path, descriptor)) {
      return std::unique_ptr<FileLock>(new FileLock(path, descriptor));
    }
    ::close(descriptor);
    if (is_held) {
      *error = std::make_error_code(std::errc::operation_would_block);
      return nullptr;
    }
  }
}

FileLock::~FileLock() {
  ::unlink(path_.c_str());
  ::close(descriptor_);
}

}  // namespace qel::filesystem
