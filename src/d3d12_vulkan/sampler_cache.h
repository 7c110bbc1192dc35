#pragma once

#include <qel/d3d12/d3d12.h>

#include <array>
#include <map>
#include <mutex>

#include "d3d12_vulkan/view.h"

namespace qel::d3d12_vulkan {

// One Vulkan sampler for each distinct description in use: callers write samplers for every draw,
// and a device may allow only 4000. Thread-safe.
class SamplerCache {
 public:
  explicit SamplerCache(const LogicalDevice& device) : device_(device) {}

  // Null on failure.
  ViewPtr Get(const D3D12_SAMPLER_DESC& desc);
  ViewPtr Get(const D3D12_STATIC_SAMPLER_DESC& desc);

 private:
  using Key = std::array<u32, sizeof(D3D12_SAMPLER_DESC) / sizeof(u32)>;

  Owned<VkSampler> MakeSampler(const D3D12_SAMPLER_DESC& desc) const;

  const LogicalDevice& device_;
  std::mutex mutex_;
  std::map<Key, std::weak_ptr<const View>> samplers_;
};

}  // namespace qel::d3d12_vulkan
