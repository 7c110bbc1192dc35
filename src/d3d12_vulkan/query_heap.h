/*
 * Wraps a Vulkan pool of occlusion queries as a Direct3D 12 query heap. Create makes the object
 * first and then its pool, which the object owns and destroys with itself.
 */
#pragma once

#include "d3d12_vulkan/device.h"

namespace qel::d3d12_vulkan {

class QueryHeap final : public DeviceChild<ID3D12QueryHeap> {
 public:
  // Null on failure.
  static ComPtr<QueryHeap> Create(Device& device, u32 count) {
    const ComPtr<QueryHeap> heap = MakeCom<QueryHeap>(device);
    const VkQueryPoolCreateInfo info = {.sType = VK_STRUCTURE_TYPE_QUERY_POOL_CREATE_INFO,
                                        .queryType = VK_QUERY_TYPE_OCCLUSION,
                                        .queryCount = count};
    const VulkanApi& vk = device.logical().vk();
    heap->pool_ =
        device.logical().Make(vk.CreateQueryPool, vk.DestroyQueryPool, info, "create a query pool");
    // A heap without a pool is never handed out; dropping the last reference here frees it.
    return heap->pool_ ? heap : nullptr;
  }

  using DeviceChild::DeviceChild;

  VkQueryPool pool() const { return pool_; }

 private:
  Owned<VkQueryPool> pool_;
};

}  // namespace qel::d3d12_vulkan
