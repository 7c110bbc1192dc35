/*
 * Keeps the descriptors of a heap in ordinary memory and, once a shader needs them, mirrors them
 * in a Vulkan descriptor set. A write stores the view in its descriptor and then updates the set
 * if there is one. GetOrCreateSet builds the set late and copies in the views written so far. The
 * creation mutex keeps the two from missing each other's work, and later writes go without it.
 */
#include "d3d12_vulkan/descriptor_heap.h"

#include <fmt/format.h>

namespace qel::d3d12_vulkan {

void Descriptor::Write(ViewPtr new_view) { heap->Write(*this, std::move(new_view)); }

ComPtr<DescriptorHeap> DescriptorHeap::Create(Device& device,
                                              const D3D12_DESCRIPTOR_HEAP_DESC& desc) {
  const bool is_visible = desc.Flags & D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE;
  const u32 max_visible_size =
      desc.Type == D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV ? kMaxViewHeapSize
      : desc.Type == D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER   ? kMaxSamplerHeapSize
                                                          : 0;
  // The size limits apply to shader-visible heaps, since others need no set. For render target and
  // depth heaps the limit is 0, so a visible one is refused.
  if (desc.NumDescriptors == 0 || (is_visible && desc.NumDescriptors > max_visible_size)) {
    Unsupported(fmt::format("a descriptor heap of type {} and size {}", u32(desc.Type),
                            desc.NumDescriptors));
    return nullptr;
  }
  return MakeCom<DescriptorHeap>(device, desc);
}

DescriptorHeap::DescriptorHeap(Device& device, const D3D12_DESCRIPTOR_HEAP_DESC& desc)
    : DeviceChild(device),
      holds_samplers_(desc.Type == D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER),
      is_shader_visible_(desc.Flags & D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE),
      descriptors_(desc.NumDescriptors, {.heap = this}) {}

void DescriptorHeap::Write(Descriptor& descriptor, ViewPtr view) {
  std::unique_lock lock(set_creation_mutex_, std::defer_lock);
  // Without the lock, a view stored while GetOrCreateSet walks the descriptors could miss the new
  // set. A writer that had to wait sees the set in the check below and updates it itself.
  if (is_shader_visible_ && !set_) lock.lock();
  // The old view goes only after the set has stopped referring to it.
  std::swap(descriptor.view, view);
  // After the swap, view holds the old value, so rewriting the same view costs no update.
  if (set_ && descriptor.view != view) UpdateSet(set_, descriptor);
}

VkDescriptorSet DescriptorHeap::GetOrCreateSet() {
  if (set_) return set_;
  const std::lock_guard lock(set_creation_mutex_);
  // Another thread may have finished the set while this one waited for the mutex.
  if (set_) return set_;
  const VkDescriptorSet set = AllocateSet();
  if (!set) return VK_NULL_HANDLE;
  for (const Descriptor& descriptor : descriptors_) {
    if (descriptor.view) UpdateSet(set, descriptor);
  }
  // Published last, because writers stop locking as soon as they see a set. A failed allocation
  // leaves it null, and the next call tries again.
  return set_ = set;
}

VkDescriptorSet DescriptorHeap::AllocateSet() {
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
  if (!pool_) return VK_NULL_HANDLE;

  // Sizes the layout's variable-length array to this heap instead of to the layout's maximum.
  const VkDescriptorSetVariableDescriptorCountAllocateInfo count = {
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_VARIABLE_DESCRIPTOR_COUNT_ALLOCATE_INFO,
      .descriptorSetCount = 1,
      .pDescriptorCounts = &size};
  const VkDescriptorSetLayout layout =
      holds_samplers_ ? device().layouts().sampler_heap() : device().layouts().view_heap();
  const VkDescriptorSetAllocateInfo info = {VK_STRUCTURE_TYPE_DESCRIPTOR_SET_ALLOCATE_INFO, &count,
                                            pool_, 1, &layout};
  VkDescriptorSet set;
  const VkResult result = vk().AllocateDescriptorSets(logical().handle(), &info, &set);
  return Succeeded(result, "allocate a descriptor set") ? set : VK_NULL_HANDLE;
}

u32 DescriptorHeap::GetIndex(D3D12_GPU_DESCRIPTOR_HANDLE handle) const {
  // A handle below the start wraps to a huge unsigned index, so the one comparison catches both
  // ends. In a heap of 3, the handle of element 2 gives 2 and the one after it gives 0.
  const u64 index = (handle.ptr - start()) / sizeof(Descriptor);
  return index < descriptors_.size() ? u32(index) : 0;
}

void DescriptorHeap::UpdateSet(VkDescriptorSet set, const Descriptor& descriptor) const {
  const View* view = descriptor.view.get();
  // Callers release a texture and leave its descriptors behind; those become null.
  const std::shared_ptr<const Image> texture = view ? view->sampled_image.lock() : nullptr;
  // The texture pointer is held until the update returns, so the image cannot go away in between.
  // A view without a live texture leaves imageView null.
  VkDescriptorImageInfo image = {.imageLayout = VK_IMAGE_LAYOUT_GENERAL};
  if (holds_samplers_) {
    image.sampler = view ? view->sampler : device().default_sampler();
  } else if (texture) {
    image.imageView = view->image;
  }
  // The array element comes from the descriptor's address, so this must be a reference into
  // descriptors_ and not to a copy.
  const VkWriteDescriptorSet write = {.sType = VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET,
                                      .dstSet = set,
                                      .dstArrayElement = u32(&descriptor - descriptors_.data()),
                                      .descriptorCount = 1,
                                      .descriptorType = descriptor_type(),
                                      .pImageInfo = &image};
  vk().UpdateDescriptorSets(logical().handle(), 1, &write, 0, nullptr);
}

}  // namespace qel::d3d12_vulkan
