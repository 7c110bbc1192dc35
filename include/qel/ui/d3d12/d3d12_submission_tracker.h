#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>

namespace qel::ui::d3d12 {

// Numbers the submissions of a queue from 1 and tracks their completion with a fence. Belongs to
// one thread at a time.
class D3D12SubmissionTracker {
 public:
  D3D12SubmissionTracker() = default;
  D3D12SubmissionTracker(const D3D12SubmissionTracker&) = delete;
  D3D12SubmissionTracker& operator=(const D3D12SubmissionTracker&) = delete;
  ~D3D12SubmissionTracker() { Shutdown(); }

  // The numbering continues across initialisations. The queue may be null until SetQueue.
  bool Initialize(ID3D12Device* device, ID3D12CommandQueue* queue);
  // Waits for all submissions first, as SetQueue does.
  void Shutdown();
  void SetQueue(ID3D12CommandQueue* queue);

  // The submission being recorded.
  u64 GetCurrentSubmission() const { return submission_current_; }
  u64 GetCompletedSubmission() const {
    return fence_ ? fence_->GetCompletedValue() : submission_current_ - 1;
  }

  // Ends the current submission. The index advances even when the signal cannot be queued.
  bool NextSubmission();
  // Retries a signal that NextSubmission could not queue.
  bool TrySignalEnqueueing();

  // For an index that was never submitted, waits for what was and returns false.
  bool AwaitSubmissionCompletion(u64 index);
  bool AwaitAllSubmissionsCompletion() {
    return AwaitSubmissionCompletion(submission_current_ - 1);
  }

 private:
  u64 submission_current_ = 1;
  u64 submission_signal_queued_ = 0;
  ComPtr<ID3D12Fence> fence_;
  ComPtr<ID3D12CommandQueue> queue_;
};

}  // namespace qel::ui::d3d12
