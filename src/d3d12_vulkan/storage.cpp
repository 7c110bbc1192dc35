/*
 * Turns Direct3D 12 heap types, sizes and texture descriptions into Vulkan buffers and images. The
 * Describe helpers fill in creation structures; Buffer::Create and Image::Create hand them to the
 * VMA allocator, which supplies the memory as well. Sparse buffers bypass VMA: the device makes
 * them bare, and some devices also need an ordinary alias over the same addresses. ImageShape does
 * the texture translation and the subresource arithmetic, and Image::Create takes its creation
 * info unchanged. The factories return null on failure, and the destructors then release whatever
 * had been made.
 */
#include "d3d12_vulkan/storage.h"

#include <qel/bits.h>

#include <algorithm>
#include <atomic>
#include <bit>

#include "d3d12_vulkan/memory_allocator.h"

namespace qel::d3d12_vulkan {
namespace {

// Upload and readback memory must be host-visible and coherent, so the CPU needs no flush or
// invalidate calls, and it stays mapped for its whole life. Readback asks for random access
// because the CPU reads it; memory chosen for sequential writes may be uncached and very slow to
// read.
VmaAllocationCreateInfo DescribeMemory(D3D12_HEAP_TYPE heap) {
  // Device-local memory is only preferred, so VMA may fall back to another memory type.
  if (heap == D3D12_HEAP_TYPE_DEFAULT)
    return {.preferredFlags = VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT};
  return {
      .flags =
          VMA_ALLOCATION_CREATE_MAPPED_BIT |
          VmaAllocationCreateFlags(heap == D3D12_HEAP_TYPE_READBACK
                                       ? VMA_ALLOCATION_CREATE_HOST_ACCESS_RANDOM_BIT
                                       : VMA_ALLOCATION_CREATE_HOST_ACCESS_SEQUENTIAL_WRITE_BIT),
      .usage = VMA_MEMORY_USAGE_AUTO_PREFER_HOST,
      .requiredFlags = VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT | VK_MEMORY_PROPERTY_HOST_COHERENT_BIT};
}

VkBufferCreateInfo DescribeBuffer(u64 size) {
  return {.sType = VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO,
          .size = round_up(size, 4),  // vkCmdFillBuffer writes whole words.
          .usage = VK_BUFFER_USAGE_TRANSFER_SRC_BIT | VK_BUFFER_USAGE_TRANSFER_DST_BIT |
                   VK_BUFFER_USAGE_UNIFORM_TEXEL_BUFFER_BIT |
                   VK_BUFFER_USAGE_STORAGE_TEXEL_BUFFER_BIT | VK_BUFFER_USAGE_UNIFORM_BUFFER_BIT |
                   VK_BUFFER_USAGE_INDEX_BUFFER_BIT | VK_BUFFER_USAGE_VERTEX_BUFFER_BIT};
}

// CreateSparse and GetSparseRequirements both use this, so the requirements describe exactly the
// buffer that is created later.
VkBufferCreateInfo DescribeSparseBuffer(const LogicalDevice& device, u64 size) {
  VkBufferCreateInfo info = DescribeBuffer(size);
  // Parts stay without memory, and others share theirs with another buffer.
  info.flags = VK_BUFFER_CREATE_SPARSE_BINDING_BIT | VK_BUFFER_CREATE_SPARSE_RESIDENCY_BIT |
               VK_BUFFER_CREATE_SPARSE_ALIASED_BIT;
  // CreateAlias asks for the buffer's device address, which Vulkan permits only with this usage.
  if (device.physical().needs_sparse_aliases)
    info.usage |= VK_BUFFER_USAGE_SHADER_DEVICE_ADDRESS_BIT;
  return info;
}

// The caller may free something and try again, so only the first lack of memory is logged.
bool IsCreated(VkResult result, const char* action) {
  static std::atomic<bool> is_full_logged = false;
  // The exchange runs only for this error and returns the old flag: false the first time, which
  // falls through to the log, and true from then on. Buffers and images share the flag.
  if (result == VK_ERROR_OUT_OF_DEVICE_MEMORY && is_full_logged.exchange(true)) return false;
  return Succeeded(result, action);
}

VkImageUsageFlags ToImageUsage(D3D12_RESOURCE_FLAGS flags) {
  // Every image can be copied and sampled; the flags below only add to that.
  VkImageUsageFlags usage = VK_IMAGE_USAGE_TRANSFER_SRC_BIT | VK_IMAGE_USAGE_TRANSFER_DST_BIT |
                            VK_IMAGE_USAGE_SAMPLED_BIT;
  if (flags & D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET) usage |= VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT;
  if (flags & D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL)
    usage |= VK_IMAGE_USAGE_DEPTH_STENCIL_ATTACHMENT_BIT;
  if (flags & D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS) usage |= VK_IMAGE_USAGE_STORAGE_BIT;
  return usage;
}

}  // namespace

std::shared_ptr<Buffer> Buffer::Create(const LogicalDevice& device, u64 size,
                                       D3D12_HEAP_TYPE heap) {
  const VkBufferCreateInfo info = DescribeBuffer(size);
  const VmaAllocationCreateInfo memory = DescribeMemory(heap);
  auto buffer = std::make_shared<Buffer>(device);
  VmaAllocationInfo allocation;
  // The handles go straight into the object, so its destructor frees them.
  if (!IsCreated(vmaCreateBuffer(device.allocator(), &info, &memory, &buffer->handle_,
                                 &buffer->allocation_, &allocation),
                 "create a buffer")) {
    return nullptr;
  }
  // The size asked for, not the rounded one: a request for 10 bytes makes a VkBuffer of 12 but
  // reports 10.
  buffer->size_ = size;
  if (heap != D3D12_HEAP_TYPE_DEFAULT) buffer->mapping_ = static_cast<u8*>(allocation.pMappedData);
  return buffer;
}

std::shared_ptr<Buffer> Buffer::CreateSparse(const LogicalDevice& device, u64 size) {
  const VulkanApi& vk = device.vk();
  auto buffer = std::make_shared<Buffer>(device);
  // Set before CreateAlias, which reads it.
  buffer->size_ = size;
  buffer->sparse_ = device.Make(vk.CreateBuffer, vk.DestroyBuffer,
                                DescribeSparseBuffer(device, size), "create a sparse buffer");
  if (!buffer->sparse_) return nullptr;
  buffer->handle_ = buffer->sparse_;
  // Without the need for an alias, CreateAlias is not called and commands use the sparse buffer
  // itself.
  return !device.physical().needs_sparse_aliases || buffer->CreateAlias() ? buffer : nullptr;
}

// An ordinary buffer at the same addresses, which commands use in place of the sparse one.
bool Buffer::CreateAlias() {
  const VulkanApi& vk = device_.vk();
  const VkBufferDeviceAddressInfo address = {VK_STRUCTURE_TYPE_BUFFER_DEVICE_ADDRESS_INFO, nullptr,
                                             sparse_};
  constexpr auto kHandleType = VK_EXTERNAL_MEMORY_HANDLE_TYPE_HOST_ALLOCATION_BIT_EXT;
  // The device address is imported as if it were a host pointer, so this depends on a device where
  // both name the same memory. Vulkan also wants the address and the size to be multiples of the
  // device's import alignment.
  const VkImportMemoryHostPointerInfoEXT import = {
      VK_STRUCTURE_TYPE_IMPORT_MEMORY_HOST_POINTER_INFO_EXT, nullptr, kHandleType,
      reinterpret_cast<void*>(vk.GetBufferDeviceAddress(device_.handle(), &address))};
  const VkMemoryAllocateInfo memory_info = {VK_STRUCTURE_TYPE_MEMORY_ALLOCATE_INFO, &import, size_};
  alias_memory_ =
      device_.Make(vk.AllocateMemory, vk.FreeMemory, memory_info, "import a sparse buffer");

  const VkExternalMemoryBufferCreateInfo external = {
      VK_STRUCTURE_TYPE_EXTERNAL_MEMORY_BUFFER_CREATE_INFO, nullptr, kHandleType};
  VkBufferCreateInfo info = DescribeBuffer(size_);
  // Vulkan requires a buffer bound to imported memory to name the handle type when it is created.
  info.pNext = &external;
  alias_ = device_.Make(vk.CreateBuffer, vk.DestroyBuffer, info, "create a buffer");
  // From here handle() gives the alias, while sparse_handle() still gives the buffer that memory
  // is bound to.
  handle_ = alias_;
  // Both results of Make are checked here, before the bind uses them. On failure CreateSparse
  // drops the whole object.
  return alias_memory_ && alias_ &&
         Succeeded(vk.BindBufferMemory(device_.handle(), alias_, alias_memory_, 0),
                   "give a buffer its memory");
}

VkMemoryRequirements Buffer::GetSparseRequirements(const LogicalDevice& device, u64 size) {
  const VkBufferCreateInfo info = DescribeSparseBuffer(device, size);
  const VkDeviceBufferMemoryRequirements query = {
      .sType = VK_STRUCTURE_TYPE_DEVICE_BUFFER_MEMORY_REQUIREMENTS, .pCreateInfo = &info};
  VkMemoryRequirements2 requirements = {VK_STRUCTURE_TYPE_MEMORY_REQUIREMENTS_2};
  device.vk().GetDeviceBufferMemoryRequirements(device.handle(), &query, &requirements);
  return requirements.memoryRequirements;
}

// The Owned members of a sparse buffer release themselves in reverse order of declaration: the
// alias, its imported memory, then the sparse buffer. After a failed creation the handles are
// null, which VMA ignores.
Buffer::~Buffer() {
  if (!sparse_) vmaDestroyBuffer(device_.allocator(), handle_, allocation_);
}

ImageShape::ImageShape(const PhysicalDevice& device, const D3D12_RESOURCE_DESC& desc)
    : format(GetFormat(device, desc.Format)) {
  const bool is_3d = desc.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D;
  // DepthOrArraySize is the depth of a 3D texture and the layer count of any other. The 64-bit
  // width is clamped because truncation could make a huge one look valid: 0x100000001 would become
  // 1.
  info = {.sType = VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO,
          .imageType = is_3d ? VK_IMAGE_TYPE_3D : VK_IMAGE_TYPE_2D,
          .format = format.vulkan,
          .extent = {u32(std::min<u64>(desc.Width, UINT32_MAX)), desc.Height,
                     is_3d ? desc.DepthOrArraySize : 1u},
          .mipLevels = desc.MipLevels,
          .arrayLayers = is_3d ? 1u : desc.DepthOrArraySize,
          .samples = VkSampleCountFlagBits(desc.SampleDesc.Count),
          .usage = ToImageUsage(desc.Flags)};
  // Views of a typeless texture choose their own format, which Vulkan allows only for mutable
  // images.
  if (format.kind == FormatKind::kTypeless) info.flags |= VK_IMAGE_CREATE_MUTABLE_FORMAT_BIT;
  // A description does not say whether a cube view will follow.
  if (info.arrayLayers == 6 && info.extent.width == info.extent.height &&
      desc.SampleDesc.Count == 1) {
    info.flags |= VK_IMAGE_CREATE_CUBE_COMPATIBLE_BIT;
  }
}

VkSampleCountFlags ImageShape::QuerySampleCounts(const LogicalDevice& device) const {
  VkImageFormatProperties limits;
  if (!format || device.vk().GetPhysicalDeviceImageFormatProperties(
                     device.physical().handle, info.format, info.imageType, info.tiling, info.usage,
                     info.flags, &limits) != VK_SUCCESS) {
    return 0;
  }
  const auto is_within = [](u32 value, u32 limit) { return value >= 1 && value <= limit; };
  const auto [width, height, depth] = info.extent;
  // The longest side limits the mips: 256x64 has bit_width(256) = 9 at most. Zero fails in every
  // field. A sample count of 3 would set two flag bits, and the mask test in IsSupported could
  // match either, so it must be a power of two.
  const bool fits = is_within(width, limits.maxExtent.width) &&
                    is_within(height, limits.maxExtent.height) &&
                    is_within(depth, limits.maxExtent.depth) &&
                    is_within(info.arrayLayers, limits.maxArrayLayers) &&
                    is_within(info.mipLevels, std::bit_width(std::max({width, height, depth}))) &&
                    is_pow2(u32(info.samples));
  return fits ? limits.sampleCounts : 0;
}

u32 ImageShape::subresource_count() const {
  return info.mipLevels * info.arrayLayers * std::popcount(format.aspects());
}

VkImageSubresourceLayers ImageShape::GetSubresource(u32 index) const {
  VkImageAspectFlags aspect = VK_IMAGE_ASPECT_COLOR_BIT;
  // With 3 mips and 2 layers, index 10 is past the 6 depth subresources, so it is stencil, mip 10
  // % 3 = 1, layer 10 / 3 % 2 = 1.
  if (!format.is_color()) {
    aspect = index < info.mipLevels * info.arrayLayers ? VK_IMAGE_ASPECT_DEPTH_BIT
                                                       : VK_IMAGE_ASPECT_STENCIL_BIT;
  }
  return {aspect, index % info.mipLevels, index / info.mipLevels % info.arrayLayers, 1};
}

VkExtent3D ImageShape::GetMipExtent(u32 mip) const {
  const auto [width, height, depth] = info.extent;
  // Each side stops at 1: mip 5 of 100x30 is 3x1.
  return {std::max(width >> mip, 1u), std::max(height >> mip, 1u), std::max(depth >> mip, 1u)};
}

std::shared_ptr<Image> Image::Create(const LogicalDevice& device, const ImageShape& shape) {
  const VmaAllocationCreateInfo memory = DescribeMemory(D3D12_HEAP_TYPE_DEFAULT);
  auto image = std::make_shared<Image>(device, shape);
  const VkResult result = vmaCreateImage(device.allocator(), &shape.info, &memory, &image->handle_,
                                         &image->allocation_, nullptr);
  return IsCreated(result, "create an image") ? image : nullptr;
}

Image::~Image() { vmaDestroyImage(device_.allocator(), handle_, allocation_); }

}  // namespace qel::d3d12_vulkan
