#include "task_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>

#include "error.h"
#include "repository.h"

namespace orrun {

TaskLock::TaskLock(const fs::path& repo_root)
    : descriptor_(::open(port_folder(repo_root).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
  // Some network file systems have no locks. Only one that somebody holds counts.
  if (::flock(descriptor_, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
    ::close(descriptor_);
    throw Error(kTaskRunning);
  }
}

TaskLock::~TaskLock() { ::close(descriptor_); }

}  // namespace orrun
