#pragma once

#include <atomic>
#include <mutex>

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
  DescriptorHeap* heap = nullptr;
};

// A shader-visible heap mirrors its textures or samplers in a descriptor set with one array, which
// shaders index. Buffer views and UAVs only exist in the descriptors, from where they are pushed
// when a draw is recorded. The set is created when a shader first indexes the heap: most heaps
// never need one, and on lavapipe even a small heap's set takes 64 MB.
class DescriptorHeap final : public DeviceChild<ID3D12DescriptorHeap> {
 public:
  // Null on failure.
  static ComPtr<DescriptorHeap> Create(Device& device, const D3D12_DESCRIPTOR_HEAP_DESC& desc);

  DescriptorHeap(Device& device, const D3D12_DESCRIPTOR_HEAP_DESC& desc);

  bool holds_samplers() const { return holds_samplers_; }
  bool is_shader_visible() const { return is_shader_visible_; }
  // Null on failure. Another thread may write descriptors meanwhile.
  VkDescriptorSet GetOrCreateSet();
  // 0 for a handle that is not in this heap.
  u32 GetIndex(D3D12_GPU_DESCRIPTOR_HANDLE handle) const;
  void Write(Descriptor& descriptor, ViewPtr view);

  D3D12_CPU_DESCRIPTOR_HANDLE GetCPUDescriptorHandleForHeapStart() override { return {start()}; }
  D3D12_GPU_DESCRIPTOR_HANDLE GetGPUDescriptorHandleForHeapStart() override { return {start()}; }

 private:
  size_t start() const { return reinterpret_cast<size_t>(descriptors_.data()); }
  VkDescriptorType descriptor_type() const {
    return holds_samplers_ ? VK_DESCRIPTOR_TYPE_SAMPLER : VK_DESCRIPTOR_TYPE_SAMPLED_IMAGE;
  }
  VkDescriptorSet AllocateSet();
  void UpdateSet(VkDescriptorSet set, const Descriptor& descriptor) const;

  const bool holds_samplers_;
  const bool is_shader_visible_;
  std::vector<Descriptor> descriptors_;

  // Until the set exists, guards the following and the writes to a shader-visible heap.
  std::mutex set_creation_mutex_;
  Owned<VkDescriptorPool> pool_;
  std::atomic<VkDescriptorSet> set_ = VK_NULL_HANDLE;
};

}  // namespace qel::d3d12_vulkan
