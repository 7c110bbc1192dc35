#pragma once

#include <qel/types.h>

#include <optional>
#include <string>
#include <vector>

#include "d3d12_vulkan/vulkan_api.h"

namespace qel::d3d12_vulkan {

// The sizes of the largest shader-visible heaps.
constexpr u32 kMaxViewHeapSize = 262144;
constexpr u32 kMaxSamplerHeapSize = 2048;
constexpr u32 kMaxPushedDescriptors = 32;
constexpr u32 kMaxTexelBufferElements = 1 << 27;

// A Vulkan device as the layer judges it.
struct PhysicalDevice {
  static PhysicalDevice Inspect(const VulkanApi& vk, VkPhysicalDevice handle);

  // Null on failure.
  VkDevice CreateDevice(const VulkanApi& vk) const;

  bool is_fit() const { return missing.empty(); }
  // Sparse buffers of 2 GiB that may share memory.
  bool has_sparse_buffers() const { return binding_family.has_value(); }
  bool is_software() const { return properties.deviceType == VK_PHYSICAL_DEVICE_TYPE_CPU; }

  VkPhysicalDevice handle = VK_NULL_HANDLE;
  VkPhysicalDeviceProperties properties = {};
  std::vector<std::string> missing;  // The requirements that it does not meet.
  u32 queue_family = 0;
  std::optional<u32> binding_family;  // The queue family that binds memory to sparse buffers.
  u64 max_buffer_size = 0;
  bool has_swap_chain = false;
  bool has_host_memory_import = false;
  bool has_stencil_export = false;
  bool has_interlock = false;
  bool has_denorm_flush = false;
  // Otherwise the device-wide shaderStorageImageReadWithoutFormat is required.
  bool has_storage_word_reads = false;
  // Lavapipe runs the fragments of a pixel in primitive order even without interlock.
  bool has_ordered_fragments = false;
  // Lavapipe's shaders reach only the first 64 texels of a sparse buffer's view, so they need an
  // ordinary buffer at the same address.
  bool needs_sparse_aliases = false;
  // Otherwise D24S8 is stored as D32S8. Clears and depth from pixel shaders are rounded to 24 bits.
  bool has_exact_d24s8 = false;
};

}  // namespace qel::d3d12_vulkan
