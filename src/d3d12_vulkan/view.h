#pragma once

#include <memory>

#include "d3d12_vulkan/formats.h"
#include "d3d12_vulkan/logical_device.h"

namespace qel::d3d12_vulkan {

class Image;

// What a descriptor refers to: one of the three objects. It does not keep its resource alive.
struct View {
  Owned<VkImageView> image;
  Owned<VkBufferView> buffer;
  Owned<VkSampler> sampler;
  // Of an image view.
  std::weak_ptr<const Image> sampled_image;  // Empty unless the view is an SRV.
  Format format;
  VkExtent2D extent = {};
  VkSampleCountFlagBits samples = VK_SAMPLE_COUNT_1_BIT;
};

// Null is a null descriptor: loads return 0 and stores are dropped.
using ViewPtr = std::shared_ptr<const View>;

}  // namespace qel::d3d12_vulkan
