/*
 * Follows the GPU's progress through a queue with a fence whose value is the index of the last
 * finished submission. Opening the next submission queues a signal for the one just closed, and
 * waiting blocks until the fence reaches the wanted index. A signal that could not be queued is
 * tried again by a later call.
 */
#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_submission_tracker.h>

#include <algorithm>

namespace qel::ui::d3d12 {

bool D3D12SubmissionTracker::Initialize(ID3D12Device* device, ID3D12CommandQueue* queue) {
  Shutdown();
  if (FAILED(device->CreateFence(submission_current_ - 1, D3D12_FENCE_FLAG_NONE,
                                 IID_PPV_ARGS(&fence_)))) {
    QEL_LOG_ERROR(log::core, "D3D12SubmissionTracker: Failed to create the fence");
    return false;
  }
  queue_ = queue;
  submission_signal_queued_ = submission_current_ - 1;
  return true;
}

void D3D12SubmissionTracker::Shutdown() {
  AwaitAllSubmissionsCompletion();
  queue_.Reset();
  fence_.Reset();
}

void D3D12SubmissionTracker::SetQueue(ID3D12CommandQueue* queue) {
  if (queue_ == queue) return;
  if (queue_) AwaitAllSubmissionsCompletion();
  queue_ = queue;
}

bool D3D12SubmissionTracker::NextSubmission() {
  ++submission_current_;
  return TrySignalEnqueueing();
}

bool D3D12SubmissionTracker::TrySignalEnqueueing() {
  const u64 last_submitted = submission_current_ - 1;
  if (submission_signal_queued_ >= last_submitted) return true;
  if (!queue_ || !fence_ || FAILED(queue_->Signal(fence_.Get(), last_submitted))) return false;
  submission_signal_queued_ = last_submitted;
  return true;
}

bool D3D12SubmissionTracker::AwaitSubmissionCompletion(u64 index) {
  if (!fence_) return false;
  if (submission_signal_queued_ < index) TrySignalEnqueueing();
  // A value with no queued signal might never be reached, so the wait is capped: asked for 7 with
  // 5 queued, it waits for 5 and returns false.
  const u64 target = std::min(index, submission_signal_queued_);
  if (fence_->GetCompletedValue() < target && FAILED(fence_->SetEventOnCompletion(target, nullptr)))
    return false;
  return target == index;
}

}  // namespace qel::ui::d3d12
