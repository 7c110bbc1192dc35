#pragma once

#include <qel/d3d12/dxgi_format.h>
#include <qel/types.h>

#include "d3d12_vulkan/physical_device.h"

namespace qel::d3d12_vulkan {

enum class FormatKind : u8 {
  kFloat,  // Also the normalized formats.
  kUInt,
  kSInt,
  kTypeless,  // A colour image whose views choose any format of the same size.
  kDepth,
  kDepthStencil,
  kDepthPlane,  // The two planes exist only as shader resource views.
  kStencilPlane,
};

struct Format {
  VkFormat vulkan = VK_FORMAT_UNDEFINED;
  FormatKind kind = FormatKind::kFloat;
  u8 block_bytes = 0;  // Of the depth plane, for depth formats.
  u8 block_size = 1;   // Texels along x and along y.
  // D24S8 on a device where it is stored as D32S8.
  bool is_emulated_d24 = false;

  // False for DXGI_FORMAT_UNKNOWN and for formats that the layer refuses.
  explicit operator bool() const { return vulkan != VK_FORMAT_UNDEFINED; }
  VkImageAspectFlags aspects() const;
  bool is_color() const { return aspects() == VK_IMAGE_ASPECT_COLOR_BIT; }
};

Format GetFormat(const PhysicalDevice& device, DXGI_FORMAT format);

// The float that represents the nearest 24-bit depth in an emulated D24 buffer. Translated pixel
// shaders round their depth output in the same way.
float RoundDepthToUnorm24(float depth);

}  // namespace qel::d3d12_vulkan
