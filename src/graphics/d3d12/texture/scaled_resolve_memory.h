#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>

#include <optional>
#include <string_view>
#include <vector>

#include "graphics/d3d12/texture/scaled_resolve_space.h"

namespace qel::graphics::d3d12 {

class D3D12CommandProcessor;

// Backs a ScaledResolveSpace with reserved buffers, and commits their memory where it is first
// used. Resolves and loads work on the "current range", through one of the buffers that hold it.
class ScaledResolveMemory {
 public:
  ScaledResolveMemory(D3D12CommandProcessor& command_processor, u32 scale_area);
  ~ScaledResolveMemory();

  void BeginSubmission();

  // Both take a range of guest memory.
  bool EnsureCommitted(u32 start, u32 length, u32 scaled_alignment_log2);
  bool MakeRangeCurrent(u32 start, u32 length, u32 scaled_alignment_log2);

  // The members below need a range that was made current in this submission.

  // Queues the transition, or a UAV barrier if the buffer stays a UAV after marked writes.
  void TransitionCurrentRange(D3D12_RESOURCE_STATES state);
  void MarkCurrentRangeUAVWritesPending() { buffers_[current_buffer_].uav_writes_pending = true; }
  void CreateCurrentRangeSRV(D3D12_CPU_DESCRIPTOR_HANDLE handle, u32 element_size_log2) const;
  void CreateCurrentRangeUAV(D3D12_CPU_DESCRIPTOR_HANDLE handle, u32 element_size_log2) const;

 private:
  struct Buffer {
    ComPtr<ID3D12Resource> resource;
    D3D12_RESOURCE_STATES state = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
    bool uav_writes_pending = false;
  };

  ID3D12Resource* current_resource() const { return buffers_[current_buffer_].resource.Get(); }
  // Where the current range starts in that resource.
  u64 current_offset() const;
  bool CreateBuffer(u32 index);
  bool CommitHeap(u32 index);
  // Returns false.
  bool ReportFailure(std::string_view what);
  void PlotUsage() const;

  D3D12CommandProcessor& command_processor_;
  const ScaledResolveSpace space_;
  std::vector<ComPtr<ID3D12Heap>> heaps_;
  u32 heap_count_ = 0;
  std::vector<Buffer> buffers_;
  // After a failure, the next attempt waits for this frame.
  u64 retry_frame_ = 0;
  u32 failure_count_ = 0;  // since the last success
  bool is_failure_logged_ = false;
  ScaledResolveSpace::BufferByGigabyte last_used_buffers_;
  std::optional<ScaledResolveSpace::Range> current_range_;
  u32 current_buffer_ = 0;
};

}  // namespace qel::graphics::d3d12
