#include "d3d12_vulkan/heap.h"

#include <utility>

#include "d3d12_vulkan/memory_allocator.h"

namespace qel::d3d12_vulkan {

Heap::~Heap() { vmaFreeMemory(logical().allocator(), allocation_); }

HRESULT Heap::MakeResident() {
  if (allocation_ || !logical().physical().has_sparse_buffers()) return S_OK;
  const VkMemoryRequirements requirements = Buffer::GetSparseRequirements(logical(), size_);
  const VmaAllocationCreateInfo info = {
      .requiredFlags = VkMemoryPropertyFlags(type_ == D3D12_HEAP_TYPE_UPLOAD
                                                 ? VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT
                                                 : VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT)};
  const VkResult result =
      vmaAllocateMemory(logical().allocator(), &requirements, &info, &allocation_, nullptr);
  if (result == VK_ERROR_OUT_OF_DEVICE_MEMORY || result == VK_ERROR_OUT_OF_HOST_MEMORY)
    return E_OUTOFMEMORY;
  return Succeeded(result, "allocate a heap") ? S_OK : E_FAIL;
}

// The memory may have held something else. Games sample parts of textures that they have not
// resolved to, which would show that, and NaNs would spread from there.
void Heap::Bind(const Buffer& buffer, u64 buffer_offset) {
  VmaAllocationInfo memory;
  vmaGetAllocationInfo(logical().allocator(), allocation_, &memory);
  device().queue().Bind(buffer,
                        {.resourceOffset = buffer_offset,
                         .size = size_,
                         .memory = memory.deviceMemory,
                         .memoryOffset = memory.offset},
                        /*zero=*/!std::exchange(is_zeroed_, true));
}

}  // namespace qel::d3d12_vulkan
