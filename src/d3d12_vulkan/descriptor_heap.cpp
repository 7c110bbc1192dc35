#include "d3d12_vulkan/descriptor_heap.h"

#include <fmt/format.h>

namespace qel::d3d12_vulkan {

void Descriptor::Write(ViewPtr new_view) {
  // The old view goes only after the set has stopped referring to it.
  std::swap(view, new_view);
  if (heap->set() && view != new_view) heap->UpdateSet(*this);
}

ComPtr<DescriptorHeap> DescriptorHeap::Create(Device& device,
                                              const D3D12_DESCRIPTOR_HEAP_DESC& desc) {
  const bool is_visible = desc.Flags & D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE;
  const u32 max_visible_size =
      desc.Type == D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV ? kMaxViewHeapSize
      : desc.Type == D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER   ? kMaxSamplerHeapSize
                                                          : 0;
  if (desc.NumDescriptors == 0 || (is_visible && desc.NumDescriptors > max_visible_size)) {
    Unsupported(fmt::format("a descriptor heap of type {} and size {}", u32(desc.Type),
                            desc.NumDescriptors));
    return nullptr;
  }
  const ComPtr<DescriptorHeap> heap = MakeCom<DescriptorHeap>(device, desc);
  return !is_visible || heap->CreateSet() ? heap : nullptr;
}

DescriptorHeap::DescriptorHeap(Device& device, const D3D12_DESCRIPTOR_HEAP_DESC& desc)
    : DeviceChild(device),
      holds_samplers_(desc.Type == D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER),
      descriptors_(desc.NumDescriptors, {.heap = this}) {}

bool DescriptorHeap::CreateSet() {
  const u32 size = u32(descriptors_.size());
  const VkDescriptorPoolSize pool_size = {descriptor_type(), size};
  const VkDescriptorPoolCreateInfo pool_info = {
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_POOL_CREATE_INFO,
      .flags = VK_DESCRIPTOR_POOL_CREATE_UPDATE_AFTER_BIND_BIT,
      .maxSets = 1,
      .poolSizeCount = 1,
      .pPoolSizes = &pool_size};
  pool_ = logical().Make(vk().CreateDescriptorPool, vk().DestroyDescriptorPool, pool_info,
                         "create a descriptor pool");
  if (!pool_) return false;

  const VkDescriptorSetVariableDescriptorCountAllocateInfo count = {
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_VARIABLE_DESCRIPTOR_COUNT_ALLOCATE_INFO,
      .descriptorSetCount = 1,
      .pDescriptorCounts = &size};
  const VkDescriptorSetLayout layout =
      holds_samplers_ ? device().layouts().sampler_heap() : device().layouts().view_heap();
  const VkDescriptorSetAllocateInfo info = {VK_STRUCTURE_TYPE_DESCRIPTOR_SET_ALLOCATE_INFO, &count,
                                            pool_, 1, &layout};
  return Succeeded(vk().AllocateDescriptorSets(logical().handle(), &info, &set_),
                   "allocate a descriptor set");
}

u32 DescriptorHeap::GetIndex(D3D12_GPU_DESCRIPTOR_HANDLE handle) const {
  const u64 index = (handle.ptr - start()) / sizeof(Descriptor);
  return index < descriptors_.size() ? u32(index) : 0;
}

void DescriptorHeap::UpdateSet(const Descriptor& descriptor) const {
  const View* view = descriptor.view.get();
  VkDescriptorImageInfo image = {.imageLayout = VK_IMAGE_LAYOUT_GENERAL};
  if (holds_samplers_) {
    image.sampler = view ? view->sampler : device().default_sampler();
  } else if (view && view->is_sampled) {
    image.imageView = view->image;
  }
  const VkWriteDescriptorSet write = {.sType = VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET,
                                      .dstSet = set_,
                                      .dstArrayElement = u32(&descriptor - descriptors_.data()),
                                      .descriptorCount = 1,
                                      .descriptorType = descriptor_type(),
                                      .pImageInfo = &image};
  vk().UpdateDescriptorSets(logical().handle(), 1, &write, 0, nullptr);
}

}  // namespace qel::d3d12_vulkan
