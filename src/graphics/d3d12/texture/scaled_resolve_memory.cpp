/*
 * Manages the memory behind a large scaled address space, which is seen through reserved buffers
 * and backed by heaps as ranges are needed. EnsureCommitted creates the buffers and heaps for a
 * range, and MakeRangeCurrent then picks the buffer through which it is used. After that, the
 * range can be transitioned and viewed. BeginSubmission forgets the current range and the barrier
 * tracking, so a range has to be made current again in each submission. Creation failures share
 * one growing delay before the next attempt.
 */
#include "graphics/d3d12/texture/scaled_resolve_memory.h"

#include <qel/logging.h>
#include <qel/perf/zone.h>
#include <qel/ui/d3d12/d3d12_provider.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <algorithm>
#include <utility>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/texture/texture_formats.h"

namespace qel::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

constexpr u32 kHeapSizeLog2 = 24;
// 16 MB in tiles of 64 KB makes 256.
constexpr u32 kHeapTileCount = (1 << kHeapSizeLog2) / D3D12_TILED_RESOURCE_TILE_SIZE_IN_BYTES;
// Caps the delay at 64 frames.
constexpr u32 kMaxRetryDelayLog2 = 6;

}  // namespace

// Sizes the arrays but allocates no video memory: the buffers and heaps are created on demand.
ScaledResolveMemory::ScaledResolveMemory(D3D12CommandProcessor& command_processor, u32 scale_area)
    : command_processor_(command_processor),
      space_(scale_area),
      heaps_(space_.size() >> kHeapSizeLog2),
      buffers_(space_.buffer_count()) {}

ScaledResolveMemory::~ScaledResolveMemory() {
  heap_count_ = 0;
  PlotUsage();
}

// The boundary between two submissions is a full barrier.
void ScaledResolveMemory::BeginSubmission() {
  for (Buffer& buffer : buffers_) buffer.uav_writes_pending = false;
  last_used_buffers_ = {};
  current_range_.reset();
}

// What was created before a failure is kept, so a later call goes on from there.
bool ScaledResolveMemory::EnsureCommitted(u32 start, u32 length, u32 scaled_alignment_log2) {
  if (length == 0) return true;
  const auto range = space_.Scale(start, length, scaled_alignment_log2);
  if (!range) return false;
  // A heap is mapped only when it is created, so every buffer that holds it must exist by then.
  const u32 last_buffer = space_.GetBuffersAt(range->last).last;
  for (u32 i = space_.GetBuffersAt(range->first).first; i <= last_buffer; ++i) {
    if (!buffers_[i].resource && !CreateBuffer(i)) return false;
  }
  // The end is inclusive: a range from 0xFFFF00 to 0x10000FF touches heaps 0 and 1.
  for (u64 i = range->first >> kHeapSizeLog2; i <= range->last >> kHeapSizeLog2; ++i) {
    if (!heaps_[i] && !CommitHeap(static_cast<u32>(i))) return false;
  }
  return true;
}

// Tries again after 1 frame, then 2, 4 and so on, because drivers take their time to refuse.
bool ScaledResolveMemory::ReportFailure(std::string_view what) {
  // Failures in frames 100, 101 and 103 put the next attempt at 101, 103 and 107. Buffers and
  // heaps share the delay, and until it is over both are refused without asking the driver.
  retry_frame_ = command_processor_.current_frame() +
                 (u64{1} << std::min(failure_count_++, kMaxRetryDelayLog2));
  if (!std::exchange(is_failure_logged_, true)) {
    QEL_LOG_ERROR(
        log::gpu,
        "D3D12TextureCache: Failed to create {}. Parts of the picture will be wrong while "
        "video memory is full; choose a lower resolution_scale",
        what);
  }
  return false;
}

// A reserved resource takes address space but no memory, which CommitHeap maps in later.
bool ScaledResolveMemory::CreateBuffer(u32 index) {
  if (command_processor_.current_frame() < retry_frame_) return false;
  const D3D12_RESOURCE_DESC desc = util::BufferDesc(space_.GetBufferRange(index).size(),
                                                    D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  Buffer& buffer = buffers_[index];
  if (FAILED(command_processor_.device()->CreateReservedResource(&desc, buffer.state, nullptr,
                                                                 IID_PPV_ARGS(&buffer.resource)))) {
    return ReportFailure("a 2 GB tiled buffer for draw resolution scaling");
  }
  return true;
}

bool ScaledResolveMemory::CommitHeap(u32 index) {
  if (command_processor_.current_frame() < retry_frame_) return false;
  // The mappings below go straight to the queue, so asynchronous submission has to be idle first.
  command_processor_.AwaitAsyncSubmissionIdle();
  const ui::d3d12::D3D12Provider& provider = command_processor_.provider();
  const D3D12_HEAP_DESC desc = {
      .SizeInBytes = 1 << kHeapSizeLog2,
      .Properties = util::kHeapPropertiesDefault,
      .Flags = provider.GetHeapFlagCreateNotZeroed() | D3D12_HEAP_FLAG_ALLOW_ONLY_BUFFERS};
  heaps_[index] = command_processor_.CreateVideoHeap(desc);
  if (!heaps_[index]) return ReportFailure("a scaled resolve tile heap");
  // Done for heaps and not for buffers, because a reserved buffer can succeed while video memory
  // is still full.
  failure_count_ = 0;
  ++heap_count_;
  PlotUsage();

  const u64 address = u64{index} << kHeapSizeLog2;
  const auto [first_buffer, last_buffer] = space_.GetBuffersAt(address);
  // The heap is mapped into each buffer that covers its address, so they share the same memory.
  // This is why MakeRangeCurrent needs aliasing barriers.
  for (u32 buffer = first_buffer; buffer <= last_buffer; ++buffer) {
    // Counted from the start of the buffer: heap 65 is at 1040 MB, so in a buffer that starts at
    // 1024 MB its first tile is 16 MB / 64 KB = 256.
    const D3D12_TILED_RESOURCE_COORDINATE region_start = {
        .X = static_cast<u32>((address - space_.GetBufferRange(buffer).first) /
                              D3D12_TILED_RESOURCE_TILE_SIZE_IN_BYTES)};
    const D3D12_TILE_REGION_SIZE region_size = {.NumTiles = kHeapTileCount};
    const u32 heap_start = 0;
    provider.GetDirectQueue()->UpdateTileMappings(
        buffers_[buffer].resource.Get(), 1, &region_start, &region_size, heaps_[index].Get(), 1,
        nullptr, &heap_start, &kHeapTileCount, D3D12_TILE_MAPPING_FLAG_NONE);
  }
  command_processor_.NotifyQueueOperationsDoneDirectly();
  return true;
}

// Checks that the buffer exists but not that its heaps do, so EnsureCommitted has to have
// succeeded for the range. On failure, the previous range stays current.
bool ScaledResolveMemory::MakeRangeCurrent(u32 start, u32 length, u32 scaled_alignment_log2) {
  const auto range = space_.Scale(start, length, scaled_alignment_log2);
  const auto chosen = range ? space_.ChooseBuffer(*range, last_used_buffers_) : std::nullopt;
  if (!chosen || !buffers_[*chosen].resource) return false;

  constexpr u32 kShift = ScaledResolveSpace::kGigabyteLog2;
  // Use is tracked by gigabyte, so a range that crosses from gigabyte 0 into 1 checks both. A
  // barrier is needed where a different buffer was the last one used in this submission.
  for (u64 gigabyte = range->first >> kShift; gigabyte <= range->last >> kShift; ++gigabyte) {
    const std::optional<u32> previous = std::exchange(last_used_buffers_[gigabyte], chosen);
    if (!previous || previous == chosen) continue;
    command_processor_.PushAliasingBarrier(buffers_[*previous].resource.Get(),
                                           buffers_[*chosen].resource.Get());
    buffers_[*previous].uav_writes_pending = false;
  }
  current_range_ = range;
  current_buffer_ = *chosen;
  return true;
}

// Relative to the buffer, not to the whole space. Needs a current range, as do the transition and
// the views.
u64 ScaledResolveMemory::current_offset() const {
  return current_range_->first - space_.GetBufferRange(current_buffer_).first;
}

void ScaledResolveMemory::TransitionCurrentRange(D3D12_RESOURCE_STATES state) {
  Buffer& buffer = buffers_[current_buffer_];
  // The state belongs to the whole buffer, so this affects other ranges in it too.
  const bool transitioned = command_processor_.PushTransitionBarrier(
      buffer.resource.Get(), std::exchange(buffer.state, state), state);
  // A transition already waits for earlier writes, so a UAV barrier is needed only if the state
  // stays the same, as between two dispatches that write. The exchange is evaluated first to clear
  // the flag in either case.
  if (std::exchange(buffer.uav_writes_pending, false) && !transitioned) {
    command_processor_.PushUAVBarrier(buffer.resource.Get());
  }
}

void ScaledResolveMemory::CreateCurrentRangeSRV(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                                u32 element_size_log2) const {
  // The shifts turn bytes into elements: 64 KB with an element_size_log2 of 4 is 4096. They drop
  // any remainder, so the offset has to be a multiple of the element size.
  util::CreateBufferTypedSRV(command_processor_.device(), handle, current_resource(),
                             GetUintPow2Format(element_size_log2),
                             static_cast<u32>(current_range_->size() >> element_size_log2),
                             current_offset() >> element_size_log2);
}

void ScaledResolveMemory::CreateCurrentRangeUAV(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                                u32 element_size_log2) const {
  util::CreateBufferTypedUAV(command_processor_.device(), handle, current_resource(),
                             GetUintPow2Format(element_size_log2),
                             static_cast<u32>(current_range_->size() >> element_size_log2),
                             current_offset() >> element_size_log2);
}

void ScaledResolveMemory::PlotUsage() const {
  // Converts heaps to megabytes: 10 heaps give 10 << 4 = 160.
  QEL_PROFILE_PLOT("gpu/texture_cache/scaled_resolve_buffer_used_mb",
                   heap_count_ << (kHeapSizeLog2 - 20));
}

}  // namespace qel::graphics::d3d12
