/*
 * Measures guest queries by recording host queries into one heap and summing their results on the
 * CPU. A begin event only sets up the active query; Resume and Pause then open and close host
 * queries around guest draws. The end event, or a full heap, resolves the used part of the heap
 * into a permanently mapped readback buffer, whose values may be read only after the GPU has
 * finished.
 */
#include "graphics/d3d12/occlusion_queries.h"

#include <qel/logging.h>

#include <algorithm>
#include <numeric>
#include <utility>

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
  // An end that matches the active record, or a begin that finds no query from this submission,
  // returns early. What falls through reaches the abort and disables host queries, while a failed
  // end or begin loses just that one measurement.
  const bool is_active_record = active_ && active_->record_address == record_address;
  if (record.HasEndMark()) {
    if (is_active_record) return EndGuestOcclusionQuery(record);
  } else if (!active_ || active_->first_submission != command_processor_.current_submission()) {
    // The guest may have abandoned a query of an earlier submission.
    return BeginGuestOcclusionQuery(record_address);
  } else if (is_active_record) {
    QEL_LOG_WARN(
        log::gpu,
        "D3D12CommandProcessor: Occlusion query begin issued while another query is active");
  }
  AbortGuestOcclusionQuery();
  return false;
}

bool OcclusionQueries::BeginGuestOcclusionQuery(u32 record_address) {
  Pause();
  active_.reset();
  if (!command_processor_.BeginSubmission(true)) return false;
  // The number is read after BeginSubmission, so it names the submission that is now open.
  active_ = {record_address, command_processor_.current_submission()};
  return true;
}

bool OcclusionQueries::EndGuestOcclusionQuery(xenos::SampleCounts& record) {
  const bool is_complete = CollectHostSamples();
  // The query is taken out even if collecting failed, so the next begin starts afresh.
  const u64 host_samples = std::exchange(active_, std::nullopt)->host_samples;
  if (!is_complete) return false;

  // Adding half the area rounds to the nearest count: with an area of 4, 10 host samples give 12 /
  // 4 = 3, and 9 give 11 / 4 = 2.
  const u64 guest_samples = (host_samples + resolution_scale_area_ / 2) / resolution_scale_area_;
  record = {};
  record.total_a = record.z_pass_a = static_cast<u32>(std::min<u64>(guest_samples, UINT32_MAX));
  return true;
}

void OcclusionQueries::AbortGuestOcclusionQuery() {
  Pause();
  active_.reset();
  available_ = false;
}

// Needs an active query that is not counting and a free heap index, which ReserveHostQuery
// provides. The old count is the new query's index, so Pause ends count - 1.
void OcclusionQueries::BeginHostQuery() {
  command_processor_.deferred_command_list().BeginQuery(heap_.Get(), D3D12_QUERY_TYPE_OCCLUSION,
                                                        active_->host_query_count++);
  active_->is_counting = true;
}

void OcclusionQueries::Pause() {
  // Clearing the flag here makes repeated calls harmless.
  if (!active_ || !std::exchange(active_->is_counting, false)) return;
  command_processor_.deferred_command_list().EndQuery(heap_.Get(), D3D12_QUERY_TYPE_OCCLUSION,
                                                      active_->host_query_count - 1);
}

bool OcclusionQueries::CollectHostSamples() {
  if (!command_processor_.BeginSubmission(true)) return false;
  // A query has to end before it can be resolved, and the resolve needs the open submission.
  Pause();
  // Resetting the count lets the next host query reuse index 0, while the samples gathered so far
  // stay in the active query.
  const u32 count = std::exchange(active_->host_query_count, 0);
  if (count != 0) {
    command_processor_.deferred_command_list().ResolveQueryData(
        heap_.Get(), D3D12_QUERY_TYPE_OCCLUSION, 0, count, result_buffer_.Get(), 0);
  }
  if (!command_processor_.AwaitAllSubmissions()) return false;
  // With no host queries the range is empty and the earlier sum stays. The u64 start value keeps
  // the addition in 64 bits.
  active_->host_samples = std::accumulate(results_, results_ + count, active_->host_samples);
  return true;
}

}  // namespace qel::graphics::d3d12
