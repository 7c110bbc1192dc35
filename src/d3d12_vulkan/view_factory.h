#pragma once

#include "d3d12_vulkan/queue.h"
#include "d3d12_vulkan/view.h"

namespace qel::d3d12_vulkan {

class Resource;

// Creates the views of resources. A view that cannot be made is logged and becomes a null view.
// Thread-safe.
class ViewFactory {
 public:
  // Null on failure.
  static std::unique_ptr<ViewFactory> Create(const LogicalDevice& device, Queue& queue);

  explicit ViewFactory(const LogicalDevice& device) : device_(device) {}

  ViewPtr Make(const Resource* resource, const D3D12_SHADER_RESOURCE_VIEW_DESC* desc) const;
  ViewPtr Make(const Resource* resource, const D3D12_UNORDERED_ACCESS_VIEW_DESC* desc) const;
  ViewPtr Make(const Resource* resource, const D3D12_RENDER_TARGET_VIEW_DESC* desc) const;
  ViewPtr Make(const Resource* resource, const D3D12_DEPTH_STENCIL_VIEW_DESC* desc) const;

 private:
  struct ImageRange;

  ViewPtr MakeBufferView(const Resource* resource, DXGI_FORMAT format, u64 first_element,
                         u32 count) const;
  ViewPtr MakeTextureView(const Resource* resource,
                          const D3D12_SHADER_RESOURCE_VIEW_DESC& desc) const;
  ViewPtr MakeMipView(const Resource* resource, DXGI_FORMAT format, u32 mip,
                      VkImageUsageFlags usage) const;
  ViewPtr MakeImageView(const Image& image, const Format& format, const ImageRange& range,
                        VkImageUsageFlags usage, u32 component_mapping) const;

  const LogicalDevice& device_;
  // Zeroed 1 x 1 images for null texture views, which must still apply their component mapping.
  std::shared_ptr<Image> null_cube_;
  std::shared_ptr<Image> null_3d_;
};

}  // namespace qel::d3d12_vulkan
