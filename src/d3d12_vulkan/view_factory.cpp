/*
 * Turns Direct3D view descriptions into Vulkan buffer views and image views. The Make overloads
 * sort a request by dimension and pass it to the buffer, texture or single-mip path, and the last
 * two meet in MakeImageView, which checks format, usage and range before it creates the view. A
 * combination that the layer does not handle is logged through Refuse, while a null resource or a
 * range outside the resource gives a null view silently. Shader resource views of float textures
 * fall back to the zero images instead, so a factory has to come from Create, which makes them
 * before the first Make.
 */
#include "d3d12_vulkan/view_factory.h"

#include <fmt/format.h>

#include "d3d12_vulkan/resource.h"

namespace qel::d3d12_vulkan {

// The counts are cut to what the image has.
struct ViewFactory::ImageRange {
  // The defaults describe one mip and one layer of a 2D image. MakeMipView relies on them and sets
  // just the mip, and multisampled textures use them unchanged.
  VkImageViewType type = VK_IMAGE_VIEW_TYPE_2D;
  u32 first_mip = 0;
  u32 mip_count = 1;
  u32 first_layer = 0;
  u32 layer_count = 1;
};

namespace {

// The mapping packs four 3-bit selectors, red in the lowest bits. The default mapping 0x1688
// yields the selectors 0, 1, 2 and 3, which give R, G, B, A for colour, R, 0, 0, 1 for a depth
// plane and 0, R, 0, 1 for a stencil plane. Its bit 12 lies above the last selector and is never
// read.
VkComponentMapping ToComponents(u32 mapping, FormatKind kind) {
  constexpr VkComponentSwizzle k0 = VK_COMPONENT_SWIZZLE_ZERO, k1 = VK_COMPONENT_SWIZZLE_ONE;
  constexpr VkComponentSwizzle kR = VK_COMPONENT_SWIZZLE_R;
  // Indexed by D3D12_SHADER_COMPONENT_MAPPING. Direct3D has the stencil in green, Vulkan in red.
  using Sources = std::array<VkComponentSwizzle, 8>;
  // Selectors 4 and 5 force zero and one. Direct3D does not define 6 and 7, and their entries keep
  // the lookup inside the table for every 3-bit value.
  constexpr Sources kColor = {
      kR, VK_COMPONENT_SWIZZLE_G, VK_COMPONENT_SWIZZLE_B, VK_COMPONENT_SWIZZLE_A, k0, k1, k0, k0};
  constexpr Sources kDepth = {kR, k0, k0, k1, k0, k1, k0, k0};
  constexpr Sources kStencil = {k0, kR, k0, k1, k0, k1, k0, k0};
  const Sources& sources = kind == FormatKind::kStencilPlane ? kStencil
                           : kind == FormatKind::kDepthPlane ? kDepth
                                                             : kColor;
  const auto component = [&](u32 index) { return sources[(mapping >> (3 * index)) & 7]; };
  return {component(0), component(1), component(2), component(3)};
}

// A typed image can be viewed just in its own Vulkan format. A typeless one accepts a colour
// format whose blocks have the same size in bytes and cover one texel, so 4-byte texels can be
// read as R8G8B8A8_UNORM or R32_FLOAT, but not as an 8-byte or block-compressed format.
bool CanView(const Format& image, const Format& view) {
  if (!view || view.kind == FormatKind::kTypeless) return false;
  if (image.kind != FormatKind::kTypeless) return view.vulkan == image.vulkan;
  return view.is_color() && view.block_bytes == image.block_bytes && view.block_size == 1;
}

// Stands in for the description that the application left out, which in Direct3D means a view of
// all mips and layers.
D3D12_SHADER_RESOURCE_VIEW_DESC DescribeWholeTexture(const D3D12_RESOURCE_DESC& texture) {
  D3D12_SHADER_RESOURCE_VIEW_DESC desc = {
      .Format = texture.Format,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING};
  // The dimension has to be tested first, because DepthOrArraySize is a depth in a 3D texture and
  // would otherwise be taken for a layer count.
  if (texture.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D) {
    desc.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE3D;
    desc.Texture3D = {.MipLevels = texture.MipLevels};
  } else if (texture.DepthOrArraySize > 1) {
    desc.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2DARRAY;
    desc.Texture2DArray = {.MipLevels = texture.MipLevels, .ArraySize = texture.DepthOrArraySize};
  } else {
    desc.ViewDimension = texture.SampleDesc.Count > 1 ? D3D12_SRV_DIMENSION_TEXTURE2DMS
                                                      : D3D12_SRV_DIMENSION_TEXTURE2D;
    // MakeTextureView does not read this member for a multisampled texture, so the mip count has
    // no effect there.
    desc.Texture2D = {.MipLevels = texture.MipLevels};
  }
  return desc;
}

// Lets a failed check log its reason and return a null view in one statement.
ViewPtr Refuse(std::string_view what) {
  Unsupported(what);
  return nullptr;
}

}  // namespace

// Both zero images must exist for the factory to be usable, so the failure of either one fails the
// whole call.
std::unique_ptr<ViewFactory> ViewFactory::Create(const LogicalDevice& device, Queue& queue) {
  const auto make_zeroed = [&](D3D12_RESOURCE_DIMENSION dimension, u16 layers) {
    // A 1 x 1 texture with one mip and one sample. The `layers` argument lands in
    // DepthOrArraySize, so the 1 passed for the 3D image is its depth.
    const D3D12_RESOURCE_DESC desc = {dimension, 0, 1, 1, layers, 1, DXGI_FORMAT_R8G8B8A8_UNORM,
                                      {1}};
    std::shared_ptr<Image> image = Image::Create(device, ImageShape(device.physical(), desc));
    if (image) queue.Initialize(image, true);
    return image;
  };
  auto factory = std::make_unique<ViewFactory>(device);
  // Six layers let the same image serve cube views as well as 2D and 2D array views, which take
  // one layer of it.
  factory->null_cube_ = make_zeroed(D3D12_RESOURCE_DIMENSION_TEXTURE2D, 6);
  factory->null_3d_ = make_zeroed(D3D12_RESOURCE_DIMENSION_TEXTURE3D, 1);
  return factory->null_cube_ && factory->null_3d_ ? std::move(factory) : nullptr;
}

ViewPtr ViewFactory::Make(const Resource* resource,
                          const D3D12_SHADER_RESOURCE_VIEW_DESC* desc) const {
  // Without a description there is no format or dimension to build a null view from, so a resource
  // is required here.
  if (!desc)
    return resource ? MakeTextureView(resource, DescribeWholeTexture(resource->desc())) : nullptr;
  // The description holds a union, so the dimension decides whether its Buffer member may be read.
  if (desc->ViewDimension != D3D12_SRV_DIMENSION_BUFFER) return MakeTextureView(resource, *desc);
  // A raw view counts its elements in 32-bit words, so R32_UINT lets FirstElement and NumElements
  // pass through without scaling.
  const bool is_raw = desc->Buffer.Flags & D3D12_BUFFER_SRV_FLAG_RAW;
  return MakeBufferView(resource, is_raw ? DXGI_FORMAT_R32_UINT : desc->Format,
                        desc->Buffer.FirstElement, desc->Buffer.NumElements);
}

// A missing description selects mip 0 in the format of the texture. Each texture variant of the
// union that has a MipSlice starts with it, so it can be read through Texture2D.
ViewPtr ViewFactory::Make(const Resource* resource,
                          const D3D12_UNORDERED_ACCESS_VIEW_DESC* desc) const {
  if (!desc || desc->ViewDimension != D3D12_UAV_DIMENSION_BUFFER) {
    return MakeMipView(resource, desc ? desc->Format : DXGI_FORMAT_UNKNOWN,
                       desc ? desc->Texture2D.MipSlice : 0, VK_IMAGE_USAGE_STORAGE_BIT);
  }
  const bool is_raw = desc->Buffer.Flags & D3D12_BUFFER_UAV_FLAG_RAW;
  return MakeBufferView(resource, is_raw ? DXGI_FORMAT_R32_UINT : desc->Format,
                        desc->Buffer.FirstElement, desc->Buffer.NumElements);
}

ViewPtr ViewFactory::Make(const Resource* resource,
                          const D3D12_RENDER_TARGET_VIEW_DESC* desc) const {
  // The multisampled variant of the union has no mip slice, so dimensions other than TEXTURE2D use
  // mip 0 and leave the union unread.
  const bool has_mip = desc && desc->ViewDimension == D3D12_RTV_DIMENSION_TEXTURE2D;
  return MakeMipView(resource, desc ? desc->Format : DXGI_FORMAT_UNKNOWN,
                     has_mip ? desc->Texture2D.MipSlice : 0, VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT);
}

// Works like the render target overload, but asks MakeImageView for depth-stencil attachment
// usage, which the image must have been created with.
ViewPtr ViewFactory::Make(const Resource* resource,
                          const D3D12_DEPTH_STENCIL_VIEW_DESC* desc) const {
  const bool has_mip = desc && desc->ViewDimension == D3D12_DSV_DIMENSION_TEXTURE2D;
  return MakeMipView(resource, desc ? desc->Format : DXGI_FORMAT_UNKNOWN,
                     has_mip ? desc->Texture2D.MipSlice : 0,
                     VK_IMAGE_USAGE_DEPTH_STENCIL_ATTACHMENT_BIT);
}

// Raw views are texel buffers too: storage buffers may be limited to 128 MiB.
ViewPtr ViewFactory::MakeBufferView(const Resource* resource, DXGI_FORMAT dxgi_format,
                                    u64 first_element, u32 count) const {
  if (!resource) return nullptr;
  const Buffer* buffer = resource->buffer();
  const Format format = GetFormat(device_.physical(), dxgi_format);
  if (!buffer || !format)
    return Refuse(fmt::format("this buffer view of format {}", u32(dxgi_format)));

  // The division drops a partial element at the end. With 4-byte elements a buffer of 1030 bytes
  // has 257, so a view of 10 elements from element 256 is cut to one element at offset 1024.
  const u64 buffer_elements = buffer->size() / format.block_bytes;
  if (first_element >= buffer_elements || count == 0) return nullptr;
  // The check above guarantees that first_element is below buffer_elements, so the subtraction
  // cannot wrap.
  const u64 elements =
      std::min<u64>({count, buffer_elements - first_element, kMaxTexelBufferElements});
  const VkBufferViewCreateInfo info = {.sType = VK_STRUCTURE_TYPE_BUFFER_VIEW_CREATE_INFO,
                                       .buffer = buffer->handle(),
                                       .format = format.vulkan,
                                       .offset = first_element * format.block_bytes,
                                       .range = elements * format.block_bytes};
  // Vulkan forbids an offset that is not a multiple of this limit. With a limit of 16, a view that
  // starts at element 3 of a 4-byte format has offset 12 and is refused.
  if (info.offset % device_.limits().minTexelBufferOffsetAlignment) {
    return Refuse("a buffer view that does not start at a multiple of 16 bytes");
  }
  const VulkanApi& vk = device_.vk();
  return std::make_shared<const View>(
      View{.buffer = device_.Make(vk.CreateBufferView, vk.DestroyBufferView, info,
                                  "create a buffer view")});
}

// Translates the dimension into an ImageRange, then tries the real image. If there is none or its
// view cannot be made, a zero image takes its place where the format allows that.
ViewPtr ViewFactory::MakeTextureView(const Resource* resource,
                                     const D3D12_SHADER_RESOURCE_VIEW_DESC& desc) const {
  ImageRange range;
  switch (desc.ViewDimension) {
    case D3D12_SRV_DIMENSION_TEXTURE2D:
      // MipLevels may be 0xFFFFFFFF, which asks for every mip from the first one on. MakeImageView
      // cuts it to what is left.
      range = {VK_IMAGE_VIEW_TYPE_2D, desc.Texture2D.MostDetailedMip, desc.Texture2D.MipLevels};
      break;
    case D3D12_SRV_DIMENSION_TEXTURE2DARRAY:
      range = {VK_IMAGE_VIEW_TYPE_2D_ARRAY, desc.Texture2DArray.MostDetailedMip,
               desc.Texture2DArray.MipLevels, desc.Texture2DArray.FirstArraySlice,
               desc.Texture2DArray.ArraySize};
      break;
    case D3D12_SRV_DIMENSION_TEXTURE2DMS:
      break;
    case D3D12_SRV_DIMENSION_TEXTURE3D:
      range = {VK_IMAGE_VIEW_TYPE_3D, desc.Texture3D.MostDetailedMip, desc.Texture3D.MipLevels};
      break;
    case D3D12_SRV_DIMENSION_TEXTURECUBE:
      // A cube is viewed as the first six layers of the image, one for each face.
      range = {VK_IMAGE_VIEW_TYPE_CUBE, desc.TextureCube.MostDetailedMip,
               desc.TextureCube.MipLevels, 0, 6};
      break;
    default:
      return Refuse("this shader resource view dimension");
  }

  const Format format = GetFormat(device_.physical(), desc.Format);
  if (resource && resource->image()) {
    ViewPtr view = MakeImageView(*resource->image(), format, range, VK_IMAGE_USAGE_SAMPLED_BIT,
                                 desc.Shader4ComponentMapping);
    if (view) return view;
  }
  // The zero images can only stand in for a single-sampled float texture.
  if (format.kind != FormatKind::kFloat || desc.ViewDimension == D3D12_SRV_DIMENSION_TEXTURE2DMS)
    return nullptr;
  // The 2D zero image also covers array views, since it has layers to spare.
  const Image& zero = range.type == VK_IMAGE_VIEW_TYPE_3D ? *null_3d_ : *null_cube_;
  // The view uses the zero image's own format, because the requested one could fail CanView. The
  // caller's mapping still applies, so a component that is forced to one reads 1 and not 0.
  return MakeImageView(
      zero, zero.shape().format,
      {.type = range.type, .layer_count = range.type == VK_IMAGE_VIEW_TYPE_CUBE ? 6u : 1u},
      VK_IMAGE_USAGE_SAMPLED_BIT, desc.Shader4ComponentMapping);
}

// Views one mip of layer 0 as a 2D image, for storage and attachment use. There is no zero image
// to fall back on here, so a null resource gives a null view.
ViewPtr ViewFactory::MakeMipView(const Resource* resource, DXGI_FORMAT format, u32 mip,
                                 VkImageUsageFlags usage) const {
  if (!resource) return nullptr;
  if (!resource->image()) return Refuse("a texture view of a buffer");
  if (format == DXGI_FORMAT_UNKNOWN) format = resource->desc().Format;
  // Vulkan requires an identity swizzle for storage images and attachments. The default mapping
  // gives that for every format kind except a lone depth or stencil plane.
  return MakeImageView(*resource->image(), GetFormat(device_.physical(), format),
                       {.first_mip = mip}, usage, D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING);
}

ViewPtr ViewFactory::MakeImageView(const Image& image, const Format& format,
                                   const ImageRange& range, VkImageUsageFlags usage,
                                   u32 component_mapping) const {
  const VkImageCreateInfo& whole = image.shape().info;
  // Vulkan requires the image to have been created with the usage that its view is for.
  if (!CanView(image.shape().format, format) || !(whole.usage & usage)) {
    return Refuse(fmt::format("this view in Vulkan format {} of a texture in format {}",
                              int(format.vulkan), int(whole.format)));
  }
  // A guest can ask for these, so they are not errors.
  if ((range.type == VK_IMAGE_VIEW_TYPE_3D) != (whole.imageType == VK_IMAGE_TYPE_3D) ||
      (range.type == VK_IMAGE_VIEW_TYPE_CUBE &&
       !(whole.flags & VK_IMAGE_CREATE_CUBE_COMPATIBLE_BIT)) ||
      range.first_mip >= whole.mipLevels || range.mip_count == 0 ||
      range.first_layer >= whole.arrayLayers || range.layer_count == 0) {
    return nullptr;
  }

  // A view otherwise inherits every usage of its image, and its format would have to support them
  // all. An sRGB view for sampling would then need storage support if the image is also a storage
  // image.
  const VkImageViewUsageCreateInfo usage_info = {
      .sType = VK_STRUCTURE_TYPE_IMAGE_VIEW_USAGE_CREATE_INFO, .usage = usage};
  // The counts are cut to what follows the first mip and layer. In an image of 10 mips, a view
  // from mip 3 with a count of 0xFFFFFFFF gets 7. The range checks above keep these subtractions
  // from wrapping.
  const VkImageViewCreateInfo info = {
      .sType = VK_STRUCTURE_TYPE_IMAGE_VIEW_CREATE_INFO,
      .pNext = &usage_info,
      .image = image.handle(),
      .viewType = range.type,
      .format = format.vulkan,
      .components = ToComponents(component_mapping, format.kind),
      .subresourceRange = {format.aspects(), range.first_mip,
                           std::min(range.mip_count, whole.mipLevels - range.first_mip),
                           range.first_layer,
                           std::min(range.layer_count, whole.arrayLayers - range.first_layer)}};
  const VulkanApi& vk = device_.vk();
  Owned<VkImageView> view =
      device_.Make(vk.CreateImageView, vk.DestroyImageView, info, "create an image view");
  if (!view) return nullptr;
  const VkExtent3D extent = image.shape().GetMipExtent(range.first_mip);
  // shared_from_this needs an image that a shared_ptr owns. The view stores it as a weak pointer,
  // so it does not prolong the life of the image. The extent is that of the first viewed mip, not
  // of the whole image.
  return std::make_shared<const View>(View{
      .image = std::move(view),
      .sampled_image = usage == VK_IMAGE_USAGE_SAMPLED_BIT ? image.shared_from_this() : nullptr,
      .format = format,
      .extent = {extent.width, extent.height},
      .samples = whole.samples});
}

}  // namespace qel::d3d12_vulkan
