#include "graphics/d3d12/occlusion_queries.h"

#include <qel/logging.h>

#include <algorithm>

#include "graphics/d3d12/buffer.h"
#include "graphics/d3d12/command_processor.h"

namespace qel::graphics::d3d12 {

OcclusionQueries::OcclusionQueries(D3D12CommandProcessor& command_processor,
                                   u32 resolution_scale_area)
    : command_processor_(command_processor), resolution_scale_area_(resolution_scale_area) {
  available_ = InitializeOcclusionQueryResources();
}

bool OcclusionQueries::InitializeOcclusionQueryResources() {
  const D3D12_QUERY_HEAP_DESC desc{D3D12_QUERY_HEAP_TYPE_OCCLUSION, kQueryCount};
  if (FAILED(command_processor_.device()->CreateQueryHeap(&desc, IID_PPV_ARGS(&heap_)))) {
    QEL_LOG_WARN(
        log::gpu,
        "D3D12CommandProcessor: Failed to create occlusion query heap, using fake sample counts");
    return false;
  }
  result_buffer_ = CreateBuffer(command_processor_.provider(), D3D12_HEAP_TYPE_READBACK,
                                kQueryCount * sizeof(u64), D3D12_RESOURCE_STATE_COPY_DEST);
  if (!result_buffer_) {
    QEL_LOG_WARN(log::gpu,
                 "D3D12CommandProcessor: Failed to allocate occlusion query readback buffer, using "
                 "fake sample counts");
    return false;
  }
  results_ = MapBuffer<const u64>(*result_buffer_);
  if (!results_) {
    QEL_LOG_WARN(log::gpu,
                 "D3D12CommandProcessor: Failed to map occlusion query readback buffer, using fake "
                 "sample counts");
    return false;
  }
  return true;
}

bool OcclusionQueries::HandleEvent(u32 record_address, xenos::SampleCounts& record) {
  const bool is_active_record = active_ && active_->record_address == record_address;
  if (record.HasEndMark()) {
    if (is_active_record) return EndGuestOcclusionQuery(record);
  } else if (!active_) {
    return BeginGuestOcclusionQuery(record_address);
  } else if (is_active_record) {
    QEL_LOG_WARN(
        log::gpu,
        "D3D12CommandProcessor: Occlusion query begin issued while another query is active");
  }
  AbortGuestOcclusionQuery();
  return false;
}

void OcclusionQueries::EndSubmission() {
  if (!active_) return;
  command_processor_.deferred_command_list().EndQuery(heap_.Get(), D3D12_QUERY_TYPE_OCCLUSION,
                                                      active_->index);
  active_.reset();
}

bool OcclusionQueries::BeginGuestOcclusionQuery(u32 record_address) {
  if (!command_processor_.BeginSubmission(true)) return false;
  active_ = {record_address, next_index_};
  next_index_ = (next_index_ + 1) % kQueryCount;
  command_processor_.deferred_command_list().BeginQuery(heap_.Get(), D3D12_QUERY_TYPE_OCCLUSION,
                                                        active_->index);
  return true;
}

bool OcclusionQueries::EndGuestOcclusionQuery(xenos::SampleCounts& record) {
  const u32 index = std::exchange(active_, std::nullopt)->index;
  if (!command_processor_.BeginSubmission(true)) return false;
  DeferredCommandList& commands = command_processor_.deferred_command_list();
  commands.EndQuery(heap_.Get(), D3D12_QUERY_TYPE_OCCLUSION, index);
  commands.ResolveQueryData(heap_.Get(), D3D12_QUERY_TYPE_OCCLUSION, index, 1, result_buffer_.Get(),
                            index * sizeof(u64));
  if (!command_processor_.AwaitAllSubmissions()) return false;

  const u64 guest_samples = (results_[index] + resolution_scale_area_ / 2) / resolution_scale_area_;
  record = {};
  record.total_a = record.z_pass_a = static_cast<u32>(std::min<u64>(guest_samples, UINT32_MAX));
  return true;
}

void OcclusionQueries::AbortGuestOcclusionQuery() {
  // Ending the submission ends the query.
  if (active_) command_processor_.EndSubmission(false);
  available_ = false;
}

}  // namespace qel::graphics::d3d12
