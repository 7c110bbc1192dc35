/*
 * Opens and closes submissions and frames, and tells the caches about both and about the GPU's
 * progress. BeginSubmission opens what is missing, and a guest command also opens a frame, which
 * may span several submissions. EndSubmission sends the recorded commands to the queue and, for a
 * swap, closes the frame too. CheckSubmissionFence waits for the GPU if asked and passes progress
 * on to the caches, and it may itself end the open submission. The flags submission_open_ and
 * frame_open_ make repeated calls harmless.
 */
#include <qel/logging.h>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/constant_buffers.h"
#include "graphics/d3d12/descriptor_heaps.h"
#include "graphics/d3d12/device_removal.h"
#include "graphics/d3d12/flags.h"
#include "graphics/d3d12/occlusion_queries.h"
#include "graphics/d3d12/pipeline/pipeline_cache.h"
#include "graphics/d3d12/primitive_processor.h"
#include "graphics/d3d12/readback.h"
#include "graphics/d3d12/render_target/render_target_cache.h"
#include "graphics/d3d12/resource_bindings.h"
#include "graphics/d3d12/shared_memory.h"
#include "graphics/d3d12/submission_queue.h"
#include "graphics/d3d12/texture/texture_cache.h"
#include "graphics/d3d12/vertex_buffer_residency.h"
#include "graphics/flags.h"
#include "graphics/graphics_system.h"

namespace qel::graphics::d3d12 {

u64 D3D12CommandProcessor::current_submission() const { return submissions_->current_submission(); }
u64 D3D12CommandProcessor::completed_submission() const {
  return submissions_->completed_submission();
}
u64 D3D12CommandProcessor::current_frame() const { return submissions_->current_frame(); }
u64 D3D12CommandProcessor::completed_frame() const { return submissions_->completed_frame(); }

bool D3D12CommandProcessor::BeginSubmission(bool is_guest_command) {
  if (device_removed_) return false;
  if (is_guest_command) readback_->FinishOverwrittenMemExports();
  const bool opening_frame = is_guest_command && !frame_open_;
  if (submission_open_ && !opening_frame) return true;
  if (!CheckDeviceRemoval()) return false;

  // A new frame may have to wait here for an earlier submission, which keeps the guest from
  // running too far ahead of the GPU.
  CheckSubmissionFence(opening_frame ? submissions_->GetFrameThrottleSubmission() : 0);
  if (opening_frame) submissions_->UpdateCompletedFrame();
  // Checked only now, as the fence check may have closed a submission that was open on entry.
  if (!submission_open_) OpenSubmission();
  if (opening_frame) OpenFrame();
  return true;
}

bool D3D12CommandProcessor::CheckDeviceRemoval() {
  const HRESULT reason = device()->GetDeviceRemovedReason();
  if (SUCCEEDED(reason)) return true;
  // From now on BeginSubmission fails at once, so it does not report the loss again.
  device_removed_ = true;
  LogDeviceRemovalDiagnostics(device(), reason);
  graphics_system_->ReportHostGpuLoss(reason != DXGI_ERROR_DEVICE_REMOVED);
  return false;
}

void D3D12CommandProcessor::OpenSubmission() {
  submission_open_ = true;
  // The list and the remembered state are reset together. Otherwise state_ would skip commands
  // that the empty list needs.
  commands_.Reset();
  state_.Reset();
  shared_memory_->BeginSubmission();
  viewport_key_.reset();
  if (bindless_heaps_) {
    bindless_heaps_->Bind();
  } else {
    bindful_heaps_->BeginSubmission();
  }
  render_target_cache_->BeginSubmission();
  primitive_processor_->BeginSubmission();
  texture_cache_->BeginSubmission(current_submission());
}

void D3D12CommandProcessor::OpenFrame() {
  frame_open_ = true;
  // The end of the last frame may have invalidated pages without firing watches.
  vertex_buffers_->Reset();
  constant_buffers_->BeginFrame();
  resource_bindings_->BeginFrame();
  if (bindful_heaps_) bindful_heaps_->BeginFrame();
  readback_->BeginFrame();
  primitive_processor_->BeginFrame();
  texture_cache_->BeginFrame();
  ReclaimVideoMemory();
}

bool D3D12CommandProcessor::EndSubmission(bool is_swap) {
  // Without an allocator, nothing has been closed yet, so the submission and the frame stay open
  // for a later attempt.
  if (submission_open_ && !submissions_->EnsureCommandAllocator()) return false;
  const bool closing_frame = is_swap && frame_open_;
  if (closing_frame) {
    texture_cache_->EndFrame();
    primitive_processor_->EndFrame();
  }

  if (submission_open_) {
    // D3D12 requires a query to begin and end in the same command list.
    occlusion_queries_->Pause();
    // The list may refer to slots of guest pipelines still being created, which must be filled
    // before it is executed.
    pipeline_cache_->EndSubmission();
    SubmitBarriers();
    submissions_->Submit(commands_);
    submission_open_ = false;
  }
  // The presenter's own work must follow the frame's on the queue.
  if (is_swap) submissions_->AwaitWorkerIdle();

  if (closing_frame) {
    if (FLAGS_clear_memory_page_state_storage_()) shared_memory_->RefreshValidPagesFromGpuWritten();
    frame_open_ = false;
    submissions_->CloseFrame();
    // If the wait fails, the request stays set and the next swap that closes a frame tries again.
    // The wait calls EndSubmission(false), which has nothing left to do, as the submission is
    // already closed.
    if (cache_clear_requested_ && AwaitAllSubmissions()) ClearCachesNow();
  }
  return true;
}

// Needs a closed submission and an idle GPU, because the scratch buffer is dropped at once instead
// of through ReleaseAfterCurrentSubmission.
void D3D12CommandProcessor::ClearCachesNow() {
  cache_clear_requested_ = false;
  submissions_->ReleaseCommandAllocators();
  scratch_ = {};
  if (bindless_heaps_) {
    bindless_heaps_->ClearCache();
  } else {
    bindful_heaps_->ClearCache();
  }
  constant_buffers_->ClearCache();
  texture_cache_->ClearCache();
  primitive_processor_->ClearCache();
  render_target_cache_->ClearCache();
  shared_memory_->ClearCache();
}

void D3D12CommandProcessor::CheckSubmissionFence(u64 await_submission) {
  // The current submission cannot complete before it is submitted. If 7 is open and awaited, it is
  // ended, 8 becomes current and 7 is awaited. If none is open, the wait is for the last one
  // submitted, 6.
  if (await_submission >= current_submission()) {
    EndSubmission(false);
    submissions_->AwaitQueueOperations();
    await_submission = current_submission() - 1;
  }
  if (!submissions_->AwaitSubmission(await_submission)) return;

  if (bindless_heaps_) bindless_heaps_->CompletedSubmissionUpdated();
  shared_memory_->CompletedSubmissionUpdated();
  render_target_cache_->CompletedSubmissionUpdated();
  primitive_processor_->CompletedSubmissionUpdated();
  texture_cache_->CompletedSubmissionUpdated(completed_submission());
}

bool D3D12CommandProcessor::AwaitAllSubmissions() {
  CheckSubmissionFence(current_submission());
  // The submission is still open if EndSubmission found no allocator, and then not all work is
  // done.
  return !submission_open_ && completed_submission() + 1 == current_submission();
}

void D3D12CommandProcessor::AwaitAsyncSubmissionIdle() { submissions_->AwaitWorkerIdle(); }

void D3D12CommandProcessor::NotifyQueueOperationsDoneDirectly() {
  submissions_->NotifyQueueOperationsDoneDirectly();
}

// Takes over the caller's reference, so a ComPtr has to be detached first.
void D3D12CommandProcessor::ReleaseAfterCurrentSubmission(IUnknown* object) {
  submissions_->ReleaseAfterCurrentSubmission(ComPtr<IUnknown>::Adopt(object));
}

void D3D12CommandProcessor::OnPrimaryBufferEnd() {
  // Ending a submission waits for the pipelines that are being created.
  if (FLAGS_d3d12_submit_on_primary_buffer_end_storage_() && submission_open_ &&
      !pipeline_cache_->IsCreatingPipelines()) {
    // The frame stays open, and the next command opens another submission in it.
    EndSubmission(false);
  }
}

}  // namespace qel::graphics::d3d12
