#pragma once

#include "d3d12_vulkan/device.h"

namespace qel::d3d12_vulkan {

// All command queues of a device submit to its one Vulkan queue.
class CommandQueue final : public DeviceChild<ID3D12CommandQueue> {
 public:
  using DeviceChild::DeviceChild;

  void ExecuteCommandLists(u32 count, ID3D12CommandList* const* lists) override;
  HRESULT Signal(ID3D12Fence* fence, u64 value) override;
  void UpdateTileMappings(ID3D12Resource*, u32, const D3D12_TILED_RESOURCE_COORDINATE*,
                          const D3D12_TILE_REGION_SIZE*, ID3D12Heap*, u32,
                          const D3D12_TILE_RANGE_FLAGS*, const u32*, const u32*,
                          D3D12_TILE_MAPPING_FLAGS) override {}
};

}  // namespace qel::d3d12_vulkan
