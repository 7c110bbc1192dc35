#include <qel/ui/d3d12/d3d12_util.h>

#include <algorithm>
#include <utility>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/render_target/render_target_cache.h"
#include "graphics/d3d12/texture/texture_cache.h"

// What happens when video memory runs out. Textures that the last frames have not used make room at
// once. If that is not enough for a render target, the front buffer or the presenter's image, the
// next frame begins by deleting unused render targets, or else textures of the last frame. On a
// card that is too small, some textures stay black, and scaled memory is in system memory.
namespace qel::graphics::d3d12 {
namespace {

// Drivers take their time to refuse, so much is freed at a time.
constexpr u64 kStep = 64 << 20;
// How long what found no room is not tried again, in case others have freed memory.
constexpr u64 kFramesBetweenRetries = 8;

}  // namespace

ComPtr<ID3D12Resource> D3D12CommandProcessor::CreateVideoResource(
    const D3D12_RESOURCE_DESC& desc, D3D12_HEAP_FLAGS heap_flags, D3D12_RESOURCE_STATES state,
    const D3D12_CLEAR_VALUE* clear_value, bool is_dispensable) {
  const u64 size = device()->GetResourceAllocationInfo(0, 1, &desc).SizeInBytes;
  const bool is_supported = size != UINT64_MAX;
  ComPtr<ID3D12Resource> resource;
  do {
    if (is_dispensable && is_supported &&
        texture_cache_->host_memory_usage() + size > texture_memory_.limit) {
      continue;
    }
    if (SUCCEEDED(device()->CreateCommittedResource(&ui::d3d12::util::kHeapPropertiesDefault,
                                                    heap_flags, &desc, state, clear_value,
                                                    IID_PPV_ARGS(&resource)))) {
      return resource;
    }
    if (!is_supported) return nullptr;
    texture_memory_.limit =
        std::min(texture_memory_.limit, texture_cache_->host_memory_usage() + size - 1);
  } while (texture_cache_->MakeRoom(std::max(size, kStep), /*spares_recent=*/true));
  ReportFullVideoMemory(is_dispensable);
  return nullptr;
}

ComPtr<ID3D12Heap> D3D12CommandProcessor::CreateVideoHeap(const D3D12_HEAP_DESC& desc) {
  const auto create = [&](const D3D12_HEAP_PROPERTIES& properties) {
    D3D12_HEAP_DESC heap_desc = desc;
    heap_desc.Properties = properties;
    ComPtr<ID3D12Heap> heap;
    if (FAILED(device()->CreateHeap(&heap_desc, IID_PPV_ARGS(&heap)))) return heap;
    ID3D12Pageable* const pageable = heap.Get();
    if (FAILED(device()->MakeResident(1, &pageable))) heap.Reset();
    return heap;
  };
  do {
    if (ComPtr<ID3D12Heap> heap = create(desc.Properties)) return heap;
  } while (texture_cache_->MakeRoom(kStep, /*spares_recent=*/true));
  // The heap stays there until the game ends, and all that is drawn through it is slow. But without
  // it, the picture would have gaps.
  if (ComPtr<ID3D12Heap> heap = create(ui::d3d12::util::kHeapPropertiesUpload)) return heap;
  ReportFullVideoMemory(/*is_dispensable=*/false);
  return nullptr;
}

void D3D12CommandProcessor::ReportFullVideoMemory(bool is_dispensable) {
  texture_memory_.must_shrink |= !is_dispensable;
}

void D3D12CommandProcessor::ReclaimVideoMemory() {
  const bool must_shrink = std::exchange(texture_memory_.must_shrink, false);
  const bool retries =
      texture_memory_.limit != UINT64_MAX && current_frame() >= texture_memory_.retry_frame;
  if (!must_shrink && !retries) return;

  texture_memory_.limit = UINT64_MAX;
  texture_memory_.retry_frame = current_frame() + kFramesBetweenRetries;
  const bool has_deleted = render_target_cache_->DeleteUnusedRenderTargets();
  const auto shrink = [&] { return texture_cache_->MakeRoom(kStep, /*spares_recent=*/false); };
  if (must_shrink) {
    CheckSubmissionFence(current_submission() - 1);
    if (!has_deleted) shrink();
  }
  while (!render_target_cache_->RetryFailedCreations() && must_shrink && shrink()) {
  }
  texture_memory_.must_shrink = false;
  if (must_shrink) {
    // The rest of the room is for what has found none in the last frame.
    texture_memory_.limit = texture_cache_->host_memory_usage();
    texture_memory_.retry_frame = current_frame() + 1;
  }
}

}  // namespace qel::graphics::d3d12
