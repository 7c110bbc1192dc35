#pragma once

#include "platform.h"

namespace orrun {

inline constexpr char kTaskRunning[] = "Another task is already running.";

// Keeps two launchers from extracting or building in one repository at the same time. Tools that
// inherit the descriptor hold the lock too, because they can outlive a launcher that was killed.
class TaskLock {
 public:
  // Throws Error if another task has the lock.
  explicit TaskLock(const fs::path& repo_root);
  TaskLock(const TaskLock&) = delete;
  ~TaskLock();

  int descriptor() const { return descriptor_; }

 private:
  int descriptor_;
};

}  // namespace orrun
