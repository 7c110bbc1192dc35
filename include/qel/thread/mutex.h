#pragma once

#include <qel/thread/host_code.h>

#include <mutex>

namespace qel::thread {

// The process-wide lock of the emulated kernel: it guards the kernel's registries, guest memory's
// page state and the file system's tables. It is recursive, because kernel code re-enters it
// freely. It is taken before any guest heap's lock and never held while a module is read or loaded.
class global_critical_region {
 public:
  static std::recursive_mutex& mutex();

  static std::unique_lock<std::recursive_mutex> Acquire() {
    return std::unique_lock<std::recursive_mutex>(mutex());
  }

  // For guest code, which may be suspended or terminated anywhere but in host code: while it has
  // this lock it counts as host code. Guest code that locks `mutex()` itself, for longer than a
  // scope, calls EnterHostCode before and LeaveHostCode after.
  class DirectLock {
   private:
    HostCodeScope host_code_;
    std::lock_guard<std::recursive_mutex> lock_{mutex()};
  };
  static DirectLock AcquireDirect() { return DirectLock(); }
};

}  // namespace qel::thread
