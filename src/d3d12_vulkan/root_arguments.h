#pragma once

#include <array>

#include "d3d12_vulkan/command_allocator.h"
#include "d3d12_vulkan/descriptor_heap.h"
#include "d3d12_vulkan/pipeline.h"

namespace qel::d3d12_vulkan {

// The root arguments of a command list's graphics or compute pipelines. They reach Vulkan only when
// a draw or dispatch needs them, and only those that have changed. Setters return false for an
// argument that is out of range.
class RootArguments {
 public:
  // What both bind points of one recording share.
  struct Recording {
    VkCommandBuffer commands = VK_NULL_HANDLE;
    CommandAllocator* allocator = nullptr;
    DescriptorHeap* view_heap = nullptr;
    DescriptorHeap* sampler_heap = nullptr;
    // Vulkan has one set of push constants for both bind points.
    std::optional<std::array<u32, dxbc::kRootParameterCount>> pushed_table_bases;
  };

  void SetRootSignature(const ID3D12RootSignature* root_signature);
  bool SetTable(u32 parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) {
    return SetAddress(parameter, base.ptr);
  }
  bool SetConstantBuffer(u32 parameter, D3D12_GPU_VIRTUAL_ADDRESS address) {
    return SetAddress(parameter, address);
  }
  bool SetConstants(u32 parameter, u32 count, const void* values, u32 offset);

  // False when there is no memory for the root constants or for a heap's descriptor set.
  bool Flush(Recording& recording, const Pipeline& pipeline);

 private:
  struct Parameter {
    u64 address = 0;  // A table's handle, or a constant buffer's address.
    // Where the constants were last uploaded; null once they have changed.
    VkDescriptorBufferInfo uploaded = {};
  };

  bool SetAddress(u32 parameter, u64 address);
  bool PushDescriptors(Recording& recording, const Pipeline& pipeline);
  bool BindHeaps(Recording& recording, const Pipeline& pipeline);
  void PushTableBases(Recording& recording, const Pipeline& pipeline) const;
  const View* GetTableView(const PushedSlot& slot) const;

  const ID3D12RootSignature* root_signature_ = nullptr;
  std::array<Parameter, dxbc::kRootParameterCount> parameters_;
  std::array<std::array<u32, kMaxRootConstants>, dxbc::kRootParameterCount> constants_ = {};
  u32 changed_parameters_ = 0;

  // What Vulkan has. Another layout needs all descriptors pushed again.
  VkPipelineLayout pushed_layout_ = VK_NULL_HANDLE;
  std::array<VkDescriptorSet, 2> bound_heap_sets_ = {};
};

}  // namespace qel::d3d12_vulkan
