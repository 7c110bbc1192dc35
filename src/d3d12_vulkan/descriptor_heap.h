#pragma once

#include "d3d12_vulkan/device.h"

namespace qel::d3d12_vulkan {

class DescriptorHeap;

// One element of a heap. Its address is both its CPU and its GPU handle.
struct Descriptor {
  template <typename Handle>
  static Descriptor& At(Handle handle, u32 offset = 0) {
    return reinterpret_cast<Descriptor*>(handle.ptr)[offset];
  }

  void Write(ViewPtr new_view);

  ViewPtr view;
  const DescriptorHeap* heap = nullptr;
};

// A shader-visible heap mirrors its textures or samplers in a descriptor set with one array, which
// shaders index. Buffer views and UAVs only exist in the descriptors, from where they are pushed
// when a draw is recorded.
class DescriptorHeap final : public DeviceChild<ID3D12DescriptorHeap> {
 public:
  // Null on failure.
  static ComPtr<DescriptorHeap> Create(Device& device, const D3D12_DESCRIPTOR_HEAP_DESC& desc);

  DescriptorHeap(Device& device, const D3D12_DESCRIPTOR_HEAP_DESC& desc);

  bool holds_samplers() const { return holds_samplers_; }
  // Null unless the heap is shader-visible.
  VkDescriptorSet set() const { return set_; }
  // 0 for a handle that is not in this heap.
  u32 GetIndex(D3D12_GPU_DESCRIPTOR_HANDLE handle) const;
  void UpdateSet(const Descriptor& descriptor) const;

  D3D12_CPU_DESCRIPTOR_HANDLE GetCPUDescriptorHandleForHeapStart() override { return {start()}; }
  D3D12_GPU_DESCRIPTOR_HANDLE GetGPUDescriptorHandleForHeapStart() override { return {start()}; }

 private:
  size_t start() const { return reinterpret_cast<size_t>(descriptors_.data()); }
  VkDescriptorType descriptor_type() const {
    return holds_samplers_ ? VK_DESCRIPTOR_TYPE_SAMPLER : VK_DESCRIPTOR_TYPE_SAMPLED_IMAGE;
  }
  bool CreateSet();

  const bool holds_samplers_;
  std::vector<Descriptor> descriptors_;
  Owned<VkDescriptorPool> pool_;
  VkDescriptorSet set_ = VK_NULL_HANDLE;
};

}  // namespace qel::d3d12_vulkan
