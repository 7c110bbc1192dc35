#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/thread/wait.h>
#include <qel/types.h>

#include <array>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "graphics/d3d12/deferred_command_list.h"
#include "graphics/d3d12/worker_thread.h"

namespace qel::graphics::d3d12 {

// Numbers the submissions and frames, puts submissions on the direct queue and tracks their
// completion. The fence's value is the last submission that the GPU has finished. Frames group the
// submissions between two guest swaps.
//
// In asynchronous mode a worker thread replays the submissions, in order. Everything else runs on
// the command thread.
class SubmissionQueue {
 public:
  static constexpr u32 kMaxFramesInFlight = 3;

  SubmissionQueue(ID3D12Device* device, ID3D12CommandQueue* queue);
  // The GPU must be idle.
  ~SubmissionQueue();

  bool Initialize(bool asynchronous);

  u64 current_submission() const { return current_submission_; }
  u64 completed_submission() const { return completed_submission_; }
  u64 current_frame() const { return current_frame_; }
  u64 completed_frame() const { return completed_frame_; }

  // Must succeed before each Submit.
  bool EnsureCommandAllocator();
  // Submits the commands as the current submission and leaves the list empty.
  void Submit(DeferredCommandList& commands);
  // Returns when every submission is on the queue.
  void AwaitWorkerIdle();

  // Work that was put on the queue directly is covered by no submission's fence until the next one.
  void NotifyQueueOperationsDoneDirectly() { queue_operations_pending_ = true; }
  void AwaitQueueOperations();

  // Waits for a submitted index. Returns whether the completed index has grown.
  bool AwaitSubmission(u64 submission);

  // The submission that must complete before the current frame may start.
  u64 GetFrameThrottleSubmission() const {
    return frame_ends_[current_frame_ % kMaxFramesInFlight];
  }
  // Call after waiting for that submission.
  void UpdateCompletedFrame();
  void CloseFrame();

  void ReleaseAfterCurrentSubmission(ComPtr<IUnknown> object);
  // The GPU must be idle.
  void ReleaseCommandAllocators();

 private:
  template <typename T>
  struct InUse {
    ComPtr<T> object;
    u64 submission;
  };
  struct SubmissionJob {
    std::unique_ptr<DeferredCommandList> commands;
    ID3D12CommandAllocator* allocator;
    u64 submission;
  };

  void SubmitDeferredCommandListNow(DeferredCommandList& commands,
                                    ID3D12CommandAllocator* allocator, u64 submission);
  void SubmissionWorkerMain();
  bool WaitForFence(ID3D12Fence* fence, u64 value);

  ID3D12Device* const device_;
  ID3D12CommandQueue* const queue_;
  std::unique_ptr<thread::Event> fence_event_;
  ComPtr<ID3D12Fence> submission_fence_;
  ComPtr<ID3D12Fence> queue_operations_fence_;
  u64 queue_operations_fence_value_ = 0;
  bool queue_operations_pending_ = false;

  u64 current_submission_ = 1;
  u64 completed_submission_ = 0;
  u64 current_frame_ = 1;
  u64 completed_frame_ = 0;
  std::array<u64, kMaxFramesInFlight> frame_ends_{};  // the last submission of each frame

  // The queues are short, and vectors stop allocating once they have grown.
  std::vector<ComPtr<ID3D12CommandAllocator>> writable_allocators_;
  std::vector<InUse<ID3D12CommandAllocator>> submitted_allocators_;  // oldest first
  std::vector<InUse<IUnknown>> deferred_releases_;                   // oldest first

  // Used by the worker if there is one.
  ComPtr<ID3D12GraphicsCommandList> command_list_;
  ComPtr<ID3D12GraphicsCommandList1> command_list_1_;

  std::mutex mutex_;
  std::condition_variable work_available_;
  std::condition_variable worker_idle_;
  // Guarded by the mutex.
  std::vector<SubmissionJob> jobs_;  // oldest first
  std::vector<std::unique_ptr<DeferredCommandList>> spare_lists_;
  bool worker_busy_ = false;
  bool worker_stopping_ = false;

  std::optional<WorkerThread> worker_;  // last, so that it is joined first
};

}  // namespace qel::graphics::d3d12
