#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <optional>

namespace qel::graphics::d3d12 {

class D3D12CommandProcessor;

// Answers the guest's sample count events with host occlusion queries. The guest names a record in
// memory and sends one event before its geometry and one after; a mark in the record tells which.
//
// A host query cannot outlive its command list, and would also count the draws that the render
// target cache adds. So a guest query is the sum of several host queries: each begins at a guest
// draw, and ends before the next draw of the cache or with the submission.
//
// Only a plain begin and end on one record can be measured. Any other pattern turns host queries
// off for good, and the guest gets the base class's fake counts.
class OcclusionQueries {
 public:
  // Failing to create the resources is a warning, and leaves the queries unavailable.
  OcclusionQueries(D3D12CommandProcessor& command_processor, u32 resolution_scale_area);

  bool available() const { return available_; }

  // Returns false when the event needs fake counts. An end event waits for the GPU.
  bool HandleEvent(u32 record_address, xenos::SampleCounts& record);

  // Call this before recording anything of a guest draw: a full heap is emptied by ending the
  // submission and waiting for the GPU.
  void ReserveHostQuery() {
    if (active_ && active_->host_query_count == kQueryCount && !CollectHostSamples())
      active_.reset();
  }
  // Call this right before a guest draw.
  void Resume() {
    if (active_ && !active_->is_counting) BeginHostQuery();
  }
  // Call this before any other draw, and before the submission ends.
  void Pause();

 private:
  static constexpr u32 kQueryCount = 8192;

  struct ActiveQuery {
    u32 record_address;
    u64 first_submission;
    u64 host_samples = 0;
    // Those that are not in `host_samples` yet. They have the first indices of the heap.
    u32 host_query_count = 0;
    bool is_counting = false;  // The last host query has not ended.
  };

  bool InitializeOcclusionQueryResources();
  bool BeginGuestOcclusionQuery(u32 record_address);
  bool EndGuestOcclusionQuery(xenos::SampleCounts& record);
  void AbortGuestOcclusionQuery();
  void BeginHostQuery();
  // Adds the results of the active query's host queries to its samples.
  bool CollectHostSamples();

  D3D12CommandProcessor& command_processor_;
  const u32 resolution_scale_area_;
  ComPtr<ID3D12QueryHeap> heap_;
  ComPtr<ID3D12Resource> result_buffer_;
  const u64* results_ = nullptr;
  bool available_ = false;
  std::optional<ActiveQuery> active_;
};

}  // namespace qel::graphics::d3d12
