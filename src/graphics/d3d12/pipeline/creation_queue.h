#pragma once

#include <qel/types.h>

#include <condition_variable>
#include <functional>
#include <mutex>
#include <queue>
#include <vector>

#include "graphics/d3d12/worker_thread.h"

namespace qel::graphics::d3d12 {

// The threads that create pipelines in the background.
class PipelineCreationQueue {
 public:
  // For a setting that is -1 for automatic.
  static u32 ChooseThreadCount(i32 setting, u32 processor_count);

  explicit PipelineCreationQueue(u32 thread_count);
  // Finishes the running jobs and drops the queued ones.
  ~PipelineCreationQueue();

  bool has_threads() const { return !threads_.empty(); }
  void Push(std::function<void()> create);
  bool IsBusy() const;
  // Runs queued jobs on the calling thread until none is left. Others may still be running.
  void RunQueued();
  void AwaitCompletion();

 private:
  void ThreadMain();
  // Releases the lock while the job runs.
  void RunNextJob(std::unique_lock<std::mutex>& lock);

  mutable std::mutex mutex_;
  std::condition_variable job_queued_;
  std::condition_variable none_running_;
  // Guarded by the mutex.
  std::queue<std::function<void()>> jobs_;
  u32 running_ = 0;
  bool stopping_ = false;

  std::vector<WorkerThread> threads_;  // last, so that they are joined first
};

}  // namespace qel::graphics::d3d12
