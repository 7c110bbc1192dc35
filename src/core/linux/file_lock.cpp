#include <fcntl.h>
#include <qel/filesystem/file_lock.h>
#include <qel/filesystem/host_file.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace qel::filesystem {
namespace {

// The previous holder may have deleted the file between our opening and locking it.
bool IsStillAt(const std::filesystem::path& path, int descriptor) {
  struct stat locked, current;
  return ::fstat(descriptor, &locked) == 0 && ::stat(path.c_str(), &current) == 0 &&
         locked.st_dev == current.st_dev && locked.st_ino == current.st_ino;
}

}  // namespace

std::unique_ptr<FileLock> FileLock::TryAcquire(const std::filesystem::path& path) {
  while (true) {
    const bool has_folder = CreateParentFolder(path);
    const int descriptor = ::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
    // The previous holder may also delete the folder.
    if (descriptor < 0 && errno == ENOENT && has_folder) continue;
    if (descriptor < 0) {
      QEL_LOG_ERROR(log::core, "Cannot create {}: {}", path_to_utf8(path), std::strerror(errno));
      return nullptr;
    }
    // Some network file systems have no locks. Nothing can be done there, so only a lock that
    // somebody holds counts.
    const bool is_held = ::flock(descriptor, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    if (!is_held && IsStillAt(path, descriptor)) {
      return std::unique_ptr<FileLock>(new FileLock(path, descriptor));
    }
    ::close(descriptor);
    if (is_held) return nullptr;
  }
}

FileLock::~FileLock() {
  ::unlink(path_.c_str());
  ::close(descriptor_);
}

}  // namespace qel::filesystem
