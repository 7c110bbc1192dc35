/*
 * Declares the queue object, which adds no state to its device reference, so that several queues
 * can exist side by side and share the device's submissions.
 */
#pragma once

#include "d3d12_vulkan/device.h"

namespace qel::d3d12_vulkan {

// All command queues of a device submit to its one Vulkan queue.
class CommandQueue final : public DeviceChild<ID3D12CommandQueue> {
 public:
  using DeviceChild::DeviceChild;

  void ExecuteCommandLists(u32 count, ID3D12CommandList* const* lists) override;
  HRESULT Signal(ID3D12Fence* fence, u64 value) override;
  // Takes one region and one range that cover a whole resident heap; other mappings are reported
  // as unsupported and change nothing.
  void UpdateTileMappings(ID3D12Resource* resource, u32 region_count,
                          const D3D12_TILED_RESOURCE_COORDINATE* region_starts,
                          const D3D12_TILE_REGION_SIZE* region_sizes, ID3D12Heap* heap,
                          u32 range_count, const D3D12_TILE_RANGE_FLAGS* range_flags,
                          const u32* heap_range_starts, const u32* range_tile_counts,
                          D3D12_TILE_MAPPING_FLAGS flags) override;
};

}  // namespace qel::d3d12_vulkan
