/*
 * Sends recorded command lists to the GPU and uses a fence to tell when their allocators and other
 * objects can be reused or released. Submit ties an allocator to the current submission number,
 * then either replays the commands at once or hands them to the worker. Both routes end by
 * signalling that number on the fence. AwaitSubmission reads the fence back and recycles what has
 * completed. EnsureCommandAllocator must come before Submit, and UpdateCompletedFrame relies on
 * the completed submission found by AwaitSubmission.
 */
#include "graphics/d3d12/submission_queue.h"

#include <qel/logging.h>
#include <qel/perf/counter.h>

#include <algorithm>

namespace qel::graphics::d3d12 {

// Both pointers are held without a reference, so the device and the queue must outlive this
// object.
SubmissionQueue::SubmissionQueue(ID3D12Device* device, ID3D12CommandQueue* queue)
    : device_(device), queue_(queue) {}

// The lock is released when the body ends, before the members are destroyed. The worker can then
// wake, finish the remaining jobs and return, which the join of worker_ waits for.
SubmissionQueue::~SubmissionQueue() {
  std::lock_guard lock(mutex_);
  worker_stopping_ = true;
  work_available_.notify_all();
}

bool SubmissionQueue::Initialize(bool asynchronous) {
  fence_event_ = thread::Event::CreateAutoResetEvent(false);
  if (!fence_event_) {
    QEL_LOG_ERROR(log::gpu, "Failed to create the fence completion event");
    return false;
  }
  if (FAILED(device_->CreateFence(0, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(&submission_fence_)))) {
    QEL_LOG_ERROR(log::gpu, "Failed to create the submission fence");
    return false;
  }
  if (FAILED(
          device_->CreateFence(0, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(&queue_operations_fence_)))) {
    QEL_LOG_ERROR(log::gpu,
                  "Failed to create the fence for awaiting queue operations done since the latest "
                  "submission");
    return false;
  }
  if (!EnsureCommandAllocator()) return false;
  if (FAILED(device_->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT,
                                        writable_allocators_.back().Get(), nullptr,
                                        IID_PPV_ARGS(&command_list_)))) {
    QEL_LOG_ERROR(log::gpu, "Failed to create the graphics command list");
    return false;
  }
  // Command lists are created open, but each submission begins with a Reset, which needs a closed
  // list.
  command_list_->Close();
  command_list_->QueryInterface(IID_PPV_ARGS(&command_list_1_));

  if (asynchronous) {
    // Started last, when everything the worker uses exists.
    worker_.emplace("D3D12 Submission", [this] { SubmissionWorkerMain(); });
    QEL_LOG_INFO(log::gpu, "D3D12: async command list submission on");
  }
  return true;
}

bool SubmissionQueue::EnsureCommandAllocator() {
  if (!writable_allocators_.empty()) return true;
  ComPtr<ID3D12CommandAllocator> allocator;
  if (FAILED(device_->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT,
                                             IID_PPV_ARGS(&allocator)))) {
    QEL_LOG_ERROR(log::gpu, "Failed to create a command allocator");
    return false;
  }
  writable_allocators_.push_back(std::move(allocator));
  return true;
}

void SubmissionQueue::Submit(DeferredCommandList& commands) {
  // The raw pointer stays valid after the move, because the entry in submitted_allocators_ holds
  // the reference until the submission completes.
  ID3D12CommandAllocator* allocator = writable_allocators_.back().Get();
  submitted_allocators_.push_back({std::move(writable_allocators_.back()), current_submission_});
  writable_allocators_.pop_back();

  if (worker_) {
    {
      std::lock_guard lock(mutex_);
      if (spare_lists_.empty()) spare_lists_.push_back(std::make_unique<DeferredCommandList>());
      // Spare lists are empty, so the swap hands over the commands and gives the caller an empty
      // list without copying.
      spare_lists_.back()->Swap(commands);
      jobs_.push_back({std::move(spare_lists_.back()), allocator, current_submission_});
      spare_lists_.pop_back();
    }
    work_available_.notify_one();
  } else {
    SubmitDeferredCommandListNow(commands, allocator, current_submission_);
    commands.Reset();
  }
  ++current_submission_;
  // This submission's signal follows the direct operations on the queue, so its fence now covers
  // them.
  queue_operations_pending_ = false;
}

void SubmissionQueue::SubmitDeferredCommandListNow(DeferredCommandList& commands,
                                                   ID3D12CommandAllocator* allocator,
                                                   u64 submission) {
  // An allocator may be reset only when the GPU is done with it. AwaitSubmission ensures this by
  // making allocators writable again only after their submission has completed.
  bool recorded =
      SUCCEEDED(allocator->Reset()) && SUCCEEDED(command_list_->Reset(allocator, nullptr));
  if (recorded) {
    commands.Execute(command_list_.Get(), command_list_1_.Get());
    recorded = SUCCEEDED(command_list_->Close());
  }
  if (recorded) {
    ID3D12CommandList* const list = command_list_.Get();
    queue_->ExecuteCommandLists(1, &list);
  } else {
    QEL_LOG_ERROR(log::gpu, "Failed to record submission {}; its commands are dropped", submission);
  }
  // Also after a failure, because the command thread will wait for this value.
  queue_->Signal(submission_fence_.Get(), submission);
}

void SubmissionQueue::SubmissionWorkerMain() {
  std::unique_lock lock(mutex_);
  for (;;) {
    work_available_.wait(lock, [this] { return worker_stopping_ || !jobs_.empty(); });
    // Stopping alone does not end the loop while jobs remain, so no submission is left without its
    // signal.
    if (jobs_.empty()) return;
    SubmissionJob job = std::move(jobs_.front());
    jobs_.erase(jobs_.begin());
    // Set under the same lock as the removal. Otherwise AwaitWorkerIdle could find no jobs and
    // return before this one is on the queue.
    worker_busy_ = true;
    lock.unlock();

    SubmitDeferredCommandListNow(*job.commands, job.allocator, job.submission);
    job.commands->Reset();

    lock.lock();
    spare_lists_.push_back(std::move(job.commands));
    worker_busy_ = false;
    if (jobs_.empty()) worker_idle_.notify_all();
  }
}

void SubmissionQueue::AwaitWorkerIdle() {
  std::unique_lock lock(mutex_);
  worker_idle_.wait(lock, [this] { return jobs_.empty() && !worker_busy_; });
}

// Both fences share the one event, so only the command thread may wait here. The value is read
// again to confirm that the wait reached it.
bool SubmissionQueue::WaitForFence(ID3D12Fence* fence, u64 value) {
  if (FAILED(fence->SetEventOnCompletion(value, fence_event_.get()))) return false;
  perf::IncrementCounter(perf::CounterId::kCommandBufferStalls);
  thread::Wait(fence_event_.get(), false, std::chrono::milliseconds::max());
  return fence->GetCompletedValue() >= value;
}

void SubmissionQueue::AwaitQueueOperations() {
  // Clearing the flag first makes a repeated call return at once, until more direct work is
  // reported.
  if (!std::exchange(queue_operations_pending_, false)) return;
  if (SUCCEEDED(queue_->Signal(queue_operations_fence_.Get(), ++queue_operations_fence_value_))) {
    WaitForFence(queue_operations_fence_.Get(), queue_operations_fence_value_);
  }
}

bool SubmissionQueue::AwaitSubmission(u64 submission) {
  if (submission_fence_->GetCompletedValue() < submission &&
      !WaitForFence(submission_fence_.Get(), submission)) {
    QEL_LOG_ERROR(log::gpu, "Failed to await a submission completion Direct3D 12 fence");
  }
  u64 completed = submission_fence_->GetCompletedValue();
  if (completed >= current_submission_) {
    // The fence of a removed device reads all ones, even for what the worker is still replaying.
    AwaitWorkerIdle();
    // Submissions below the current one are all that exist. With 8 as the current one, the
    // completed index becomes 7.
    completed = current_submission_ - 1;
  }
  if (completed <= completed_submission_) return false;
  completed_submission_ = completed;

  std::erase_if(submitted_allocators_, [&](InUse<ID3D12CommandAllocator>& entry) {
    if (entry.submission > completed) return false;
    writable_allocators_.push_back(entry.object);
    return true;
  });
  std::erase_if(deferred_releases_,
                [&](const InUse<IUnknown>& entry) { return entry.submission <= completed; });
  return true;
}

// The wait for the throttle submission proves that the frame kMaxFramesInFlight back is complete.
// In frame 5 that is frame 2, and the loop then checks frames 3 and 4. In the first three frames
// the result starts at 0.
void SubmissionQueue::UpdateCompletedFrame() {
  completed_frame_ = std::max<u64>(current_frame_, kMaxFramesInFlight) - kMaxFramesInFlight;
  while (completed_frame_ + 1 < current_frame_ &&
         frame_ends_[(completed_frame_ + 1) % kMaxFramesInFlight] <= completed_submission_) {
    ++completed_frame_;
  }
}

void SubmissionQueue::CloseFrame() {
  // Frame 4 overwrites the slot of frame 1, which is why that frame must be awaited first. A frame
  // without submissions stores the same number as the one before it.
  frame_ends_[current_frame_++ % kMaxFramesInFlight] = current_submission_ - 1;
}

void SubmissionQueue::ReleaseAfterCurrentSubmission(ComPtr<IUnknown> object) {
  // Tagged with the submission being recorded, as its commands may still use the object.
  if (object) deferred_releases_.push_back({std::move(object), current_submission_});
}

void SubmissionQueue::ReleaseCommandAllocators() {
  writable_allocators_.clear();
  submitted_allocators_.clear();
}

}  // namespace qel::graphics::d3d12
