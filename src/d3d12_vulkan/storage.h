// Vulkan buffers and images with their memory. They are shared because the queue keeps one alive
// while it initialises it.
#pragma once

#include <qel/d3d12/d3d12.h>

#include <memory>

#include "d3d12_vulkan/formats.h"
#include "d3d12_vulkan/logical_device.h"

using VmaAllocation = struct VmaAllocation_T*;

namespace qel::d3d12_vulkan {

class Buffer {
 public:
  // Null on failure. The contents are undefined.
  static std::shared_ptr<Buffer> Create(const LogicalDevice& device, u64 size,
                                        D3D12_HEAP_TYPE heap);
  // Without memory, which Queue::Bind adds piece by piece.
  static std::shared_ptr<Buffer> CreateSparse(const LogicalDevice& device, u64 size);
  // Of memory for such buffers.
  static VkMemoryRequirements GetSparseRequirements(const LogicalDevice& device, u64 size);

  explicit Buffer(const LogicalDevice& device) : device_(device) {}
  Buffer(const Buffer&) = delete;
  ~Buffer();

  VkBuffer handle() const { return handle_; }
  // Where memory is bound to; null if the buffer has its own.
  VkBuffer sparse_handle() const { return sparse_; }
  u64 size() const { return size_; }
  // Null on the default heap.
  u8* mapping() const { return mapping_; }

 private:
  bool CreateAlias();

  const LogicalDevice& device_;
  Owned<VkBuffer> sparse_;
  Owned<VkDeviceMemory> alias_memory_;
  Owned<VkBuffer> alias_;
  VkBuffer handle_ = VK_NULL_HANDLE;
  VmaAllocation allocation_ = nullptr;
  u64 size_ = 0;
  u8* mapping_ = nullptr;
};

// The Vulkan form of a texture's description.
struct ImageShape {
  ImageShape(const PhysicalDevice& device, const D3D12_RESOURCE_DESC& desc);

  // The sample counts that the device offers for this format and usage; 0 if it cannot create such
  // an image.
  VkSampleCountFlags QuerySampleCounts(const LogicalDevice& device) const;
  bool IsSupported(const LogicalDevice& device) const {
    return QuerySampleCounts(device) & info.samples;
  }

  u32 subresource_count() const;
  // Direct3D numbers the mips first, then the layers, then the planes.
  VkImageSubresourceLayers GetSubresource(u32 index) const;
  VkExtent3D GetMipExtent(u32 mip) const;
  u32 GetBlockBytes(VkImageAspectFlags aspect) const {
    return aspect == VK_IMAGE_ASPECT_STENCIL_BIT ? 1 : format.block_bytes;
  }

  Format format;
  VkImageCreateInfo info;
};

class Image : public std::enable_shared_from_this<Image> {
 public:
  // Null on failure. Pass the image to Queue::Initialize before any command uses it.
  static std::shared_ptr<Image> Create(const LogicalDevice& device, const ImageShape& shape);

  Image(const LogicalDevice& device, const ImageShape& shape) : device_(device), shape_(shape) {}
  Image(const Image&) = delete;
  ~Image();

  VkImage handle() const { return handle_; }
  const ImageShape& shape() const { return shape_; }

 private:
  const LogicalDevice& device_;
  const ImageShape shape_;
  VkImage handle_ = VK_NULL_HANDLE;
  VmaAllocation allocation_ = nullptr;
};

}  // namespace qel::d3d12_vulkan
