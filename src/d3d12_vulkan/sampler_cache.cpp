/*
 * Translates D3D12 sampler descriptions to Vulkan samplers and shares one sampler among all
 * current users of equal descriptions. Static samplers are first converted to ordinary
 * descriptions, so both kinds share the cache. The map holds weak references: the callers own the
 * views, and a sampler lives as long as one of them keeps its view.
 */
#include "d3d12_vulkan/sampler_cache.h"

#include <algorithm>
#include <bit>

namespace qel::d3d12_vulkan {
namespace {

// The low bits of D3D12_FILTER. D3D12_FILTER_MIN_MAG_MIP_LINEAR is 0x15, or 0b010101, which sets
// the three linear fields to 1. The unnamed bits fill the struct to 32, which bit_cast needs.
struct FilterBits {
  u32 mip_linear : 2;
  u32 mag_linear : 2;
  u32 min_linear : 2;
  u32 anisotropic : 1;
  u32 : 25;
};

VkSamplerAddressMode ToAddressMode(D3D12_TEXTURE_ADDRESS_MODE mode) {
  switch (mode) {
    case D3D12_TEXTURE_ADDRESS_MODE_WRAP:
      return VK_SAMPLER_ADDRESS_MODE_REPEAT;
    case D3D12_TEXTURE_ADDRESS_MODE_MIRROR:
      return VK_SAMPLER_ADDRESS_MODE_MIRRORED_REPEAT;
    case D3D12_TEXTURE_ADDRESS_MODE_BORDER:
      return VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_BORDER;
    // Vulkan allows this mode only on a device with the mirror clamp to edge feature enabled.
    case D3D12_TEXTURE_ADDRESS_MODE_MIRROR_ONCE:
      return VK_SAMPLER_ADDRESS_MODE_MIRROR_CLAMP_TO_EDGE;
    default:
      return VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE;
  }
}

// Custom border colours are a scarce resource, so the built-in ones are used where they are equal.
// Opaque black is not among them: it is undefined for a swizzled view.
VkBorderColor ChooseBorderColor(const D3D12_SAMPLER_DESC& desc) {
  const auto is_all = [&](float value) { return std::ranges::count(desc.BorderColor, value) == 4; };
  const bool has_border = desc.AddressU == D3D12_TEXTURE_ADDRESS_MODE_BORDER ||
                          desc.AddressV == D3D12_TEXTURE_ADDRESS_MODE_BORDER ||
                          desc.AddressW == D3D12_TEXTURE_ADDRESS_MODE_BORDER;
  // If no axis uses the border, its colour cannot be seen, and a built-in one will do whatever the
  // description says.
  if (!has_border || is_all(0)) return VK_BORDER_COLOR_FLOAT_TRANSPARENT_BLACK;
  return is_all(1) ? VK_BORDER_COLOR_FLOAT_OPAQUE_WHITE : VK_BORDER_COLOR_FLOAT_CUSTOM_EXT;
}

}  // namespace

ViewPtr SamplerCache::Get(const D3D12_SAMPLER_DESC& desc) {
  // Held while the sampler is created, so that two threads asking for the same description do not
  // both make one.
  const std::lock_guard lock(mutex_);
  // The key is the description's raw bits, which makes float values such as NaN safe to order.
  // Descriptions that differ only in a field without effect still get separate samplers. A new key
  // starts with an empty reference.
  std::weak_ptr<const View>& cached = samplers_[std::bit_cast<Key>(desc)];
  // Fails for a new key and also once the last user has released the view; both cases make a
  // sampler below.
  if (ViewPtr view = cached.lock()) return view;
  Owned<VkSampler> sampler = MakeSampler(desc);
  // The entry stays empty, so the next call with this description tries again.
  if (!sampler) return nullptr;
  const auto view = std::make_shared<const View>(View{.sampler = std::move(sampler)});
  cached = view;
  return view;
}

ViewPtr SamplerCache::Get(const D3D12_STATIC_SAMPLER_DESC& desc) {
  // The comparisons become 0 or 1: opaque white gives (1, 1, 1, 1), opaque black (0, 0, 0, 1) and
  // transparent black (0, 0, 0, 0).
  const float color = desc.BorderColor == D3D12_STATIC_BORDER_COLOR_OPAQUE_WHITE;
  const float alpha = desc.BorderColor != D3D12_STATIC_BORDER_COLOR_TRANSPARENT_BLACK;
  // The other overload takes the lock. Taking it here as well would deadlock, as the mutex is not
  // recursive.
  return Get(D3D12_SAMPLER_DESC{desc.Filter,
                                desc.AddressU,
                                desc.AddressV,
                                desc.AddressW,
                                desc.MipLODBias,
                                desc.MaxAnisotropy,
                                desc.ComparisonFunc,
                                {color, color, color, alpha},
                                desc.MinLOD,
                                desc.MaxLOD});
}

Owned<VkSampler> SamplerCache::MakeSampler(const D3D12_SAMPLER_DESC& desc) const {
  const VkPhysicalDeviceLimits& limits = device_.limits();
  const auto filter = std::bit_cast<FilterBits>(desc.Filter);
  const VkBorderColor border = ChooseBorderColor(desc);
  // Declared outside the condition that uses it, because info points to it until the sampler is
  // created.
  const VkSamplerCustomBorderColorCreateInfoEXT custom_border = {
      .sType = VK_STRUCTURE_TYPE_SAMPLER_CUSTOM_BORDER_COLOR_CREATE_INFO_EXT,
      .customBorderColor = std::bit_cast<VkClearColorValue>(desc.BorderColor)};
  // Values that D3D12 accepts are brought into Vulkan's limits. A MaxAnisotropy of 0 becomes 1,
  // and a huge MaxLOD becomes VK_LOD_CLAMP_NONE. Vulkan also needs maxLod to be no less than
  // minLod, so a MinLOD of 2 with a MaxLOD of 0 gives 2 for both.
  const VkSamplerCreateInfo info = {
      .sType = VK_STRUCTURE_TYPE_SAMPLER_CREATE_INFO,
      .pNext = border == VK_BORDER_COLOR_FLOAT_CUSTOM_EXT ? &custom_border : nullptr,
      .magFilter = filter.mag_linear ? VK_FILTER_LINEAR : VK_FILTER_NEAREST,
      .minFilter = filter.min_linear ? VK_FILTER_LINEAR : VK_FILTER_NEAREST,
      .mipmapMode =
          filter.mip_linear ? VK_SAMPLER_MIPMAP_MODE_LINEAR : VK_SAMPLER_MIPMAP_MODE_NEAREST,
      .addressModeU = ToAddressMode(desc.AddressU),
      .addressModeV = ToAddressMode(desc.AddressV),
      .addressModeW = ToAddressMode(desc.AddressW),
      .mipLodBias =
          std::clamp(desc.MipLODBias, -limits.maxSamplerLodBias, limits.maxSamplerLodBias),
      .anisotropyEnable = filter.anisotropic,
      .maxAnisotropy = std::clamp(float(desc.MaxAnisotropy), 1.0f, limits.maxSamplerAnisotropy),
      .minLod = desc.MinLOD,
      .maxLod = std::max(desc.MinLOD, std::min(desc.MaxLOD, VK_LOD_CLAMP_NONE)),
      .borderColor = border};
  return device_.Make(device_.vk().CreateSampler, device_.vk().DestroySampler, info,
                      "create a sampler");
}

}  // namespace qel::d3d12_vulkan
