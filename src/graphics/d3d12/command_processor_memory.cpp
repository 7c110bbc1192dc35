#include <qel/ui/d3d12/d3d12_util.h>

#include <algorithm>
#include <utility>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/render_target/render_target_cache.h"
#include "graphics/d3d12/texture/texture_cache.h"

// What happens when video memory runs out. Textures that the last frames have not used make room at
// once. If that is not enough, the next frame begins by deleting unused render targets. If there
// are none either, the card is too small: some textures stay black. The others give way to what
// matters more, such as render targets, the front buffer and the presenter's images.
namespace qel::graphics::d3d12 {
namespace {

constexpr u64 kMegabyte = 1 << 20;
// Drivers take their time to refuse, so much is freed at a time.
constexpr u64 kStep = 64 * kMegabyte;
// How fast textures try to get more again, in case others have freed memory.
constexpr u64 kLimitGrowthPerFrame = kMegabyte / 16;
constexpr u64 kFramesBetweenRetries = 1800;  // of render targets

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
    texture_memory_.limit = std::min(texture_memory_.limit, texture_cache_->host_memory_usage());
  } while (texture_cache_->MakeRoom(std::max(size, kStep), /*spares_recent=*/true));
  ReportFullVideoMemory(is_dispensable);
  return nullptr;
}

void D3D12CommandProcessor::ReportFullVideoMemory(bool is_dispensable) {
  texture_memory_.refusal_frame = current_frame();
  texture_memory_.must_shrink |= !is_dispensable;
}

void D3D12CommandProcessor::ReclaimVideoMemory() {
  const bool must_shrink = std::exchange(texture_memory_.must_shrink, false);
  if (texture_memory_.limit != UINT64_MAX) {
    texture_memory_.limit += kLimitGrowthPerFrame;
  } else if (!must_shrink) {
    return;
  }
  const u64 usage = texture_cache_->host_memory_usage();
  if (texture_memory_.refusal_frame + 1 == current_frame() &&
      render_target_cache_->DeleteUnusedRenderTargets()) {
    texture_memory_.limit = UINT64_MAX;
  } else if (must_shrink && usage > kStep / 2) {
    CheckSubmissionFence(current_submission() - 1);
    texture_cache_->MakeRoom(std::min(kStep, usage / 2), /*spares_recent=*/false);
    texture_memory_.limit = texture_cache_->host_memory_usage();
  } else if (current_frame() % kFramesBetweenRetries != 0) {
    return;
  }
  render_target_cache_->ForgetFailedCreations();
}

}  // namespace qel::graphics::d3d12
