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
// Only a plain begin and end on one record within one submission can be measured. Any other pattern
// turns host queries off for good, and the guest gets the base class's fake counts.
class OcclusionQueries {
 public:
  // Failing to create the resources is a warning, and leaves the queries unavailable.
  OcclusionQueries(D3D12CommandProcessor& command_processor, u32 resolution_scale_area);

  bool available() const { return available_; }

  // Returns false when the event needs fake counts. An end event waits for the GPU.
  bool HandleEvent(u32 record_address, xenos::SampleCounts& record);

  // A host query cannot outlive its command list; its result is lost.
  void EndSubmission();

 private:
  static constexpr u32 kQueryCount = 8192;

  struct ActiveQuery {
    u32 record_address;
    u32 index;
  };

  bool InitializeOcclusionQueryResources();
  bool BeginGuestOcclusionQuery(u32 record_address);
  bool EndGuestOcclusionQuery(xenos::SampleCounts& record);
  void AbortGuestOcclusionQuery();

  D3D12CommandProcessor& command_processor_;
  const u32 resolution_scale_area_;
  ComPtr<ID3D12QueryHeap> heap_;
  ComPtr<ID3D12Resource> result_buffer_;
  const u64* results_ = nullptr;
  bool available_ = false;
  u32 next_index_ = 0;
  std::optional<ActiveQuery> active_;
};

}  // namespace qel::graphics::d3d12
