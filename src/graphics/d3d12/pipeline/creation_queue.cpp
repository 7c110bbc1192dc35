/*
 * Starts jobs in order of arrival, on worker threads or on a caller that helps to drain the queue.
 * Both take them through RunNextJob(), which holds the mutex except while the job itself runs.
 * That mutex guards the queue, the count of running jobs and the stop flag.
 */
#include "graphics/d3d12/pipeline/creation_queue.h"

#include <algorithm>

namespace qel::graphics::d3d12 {

u32 PipelineCreationQueue::ChooseThreadCount(i32 setting, u32 processor_count) {
  if (setting >= 0) return std::min<u32>(setting, processor_count);
  // Three quarters, rounded down: 8 processors give 6 threads, while 1 gives 0 and is raised to 1.
  return std::max(processor_count * 3 / 4, 1u);
}

PipelineCreationQueue::PipelineCreationQueue(u32 thread_count) {
  for (u32 i = 0; i < thread_count; ++i) {
    threads_.emplace_back("D3D12 Pipelines", [this] { ThreadMain(); });
  }
}

PipelineCreationQueue::~PipelineCreationQueue() {
  // Leaving the body releases the lock, which the workers need to see the flag and return before
  // they are joined.
  std::lock_guard lock(mutex_);
  stopping_ = true;
  job_queued_.notify_all();
}

void PipelineCreationQueue::Push(std::function<void()> create) {
  std::lock_guard lock(mutex_);
  jobs_.push(std::move(create));
  job_queued_.notify_one();
}

bool PipelineCreationQueue::IsBusy() const {
  std::lock_guard lock(mutex_);
  return !jobs_.empty() || running_;
}

void PipelineCreationQueue::RunQueued() {
  std::unique_lock lock(mutex_);
  while (!jobs_.empty()) RunNextJob(lock);
}

void PipelineCreationQueue::AwaitCompletion() {
  RunQueued();
  std::unique_lock lock(mutex_);
  none_running_.wait(lock, [this] { return !running_; });
}

void PipelineCreationQueue::ThreadMain() {
  std::unique_lock lock(mutex_);
  for (;;) {
    job_queued_.wait(lock, [this] { return stopping_ || !jobs_.empty(); });
    if (stopping_) return;
    RunNextJob(lock);
  }
}

void PipelineCreationQueue::RunNextJob(std::unique_lock<std::mutex>& lock) {
  const std::function<void()> create = std::move(jobs_.front());
  jobs_.pop();
  // Counted before the lock is released, or AwaitCompletion() could find the queue empty and miss
  // this job.
  ++running_;
  lock.unlock();
  create();
  lock.lock();
  if (--running_ == 0) none_running_.notify_all();
}

}  // namespace qel::graphics::d3d12
