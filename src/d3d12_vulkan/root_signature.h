#pragma once

#include <expected>
#include <string>

#include "d3d12_vulkan/device.h"

namespace qel::d3d12_vulkan {

// The limit of all root constants together, in words.
constexpr u32 kMaxRootConstants = 64;

// Consecutive shader registers, and where their contents come from. A serialized root signature is
// an array of these.
struct RootRange {
  enum class Source : u32 { kTable, kConstants, kConstantBufferView, kStaticSampler };

  bool IsVisibleTo(dxbc::Stage stage) const;
  // Translated shaders index these in the heap's descriptor set; all other registers are pushed.
  bool is_in_heap_set() const;

  Source source;
  dxbc::RegisterClass register_class;
  D3D12_SHADER_VISIBILITY visibility;
  u32 space;
  u32 first_register;
  u32 count = 1;
  u32 parameter = 0;                       // Not for a static sampler.
  u32 offset_in_table = 0;                 // kTable.
  u32 constant_count = 0;                  // kConstants.
  D3D12_STATIC_SAMPLER_DESC sampler = {};  // kStaticSampler.
};

// The error is one line.
std::expected<std::vector<RootRange>, std::string> FlattenRootSignature(
    const D3D12_ROOT_SIGNATURE_DESC& desc);

// A root signature does not say whether an SRV is a buffer or a texture, so Vulkan's layouts belong
// to the pipelines.
class RootSignature final : public DeviceChild<ID3D12RootSignature> {
 public:
  // Null on failure.
  static ComPtr<RootSignature> Create(Device& device, std::span<const u8> blob);

  using DeviceChild::DeviceChild;

  // Null when the root signature does not provide the register.
  const RootRange* Find(const PushedRegister& pushed) const;
  VkSampler GetStaticSampler(const RootRange& range) const {
    return samplers_[&range - ranges_.data()]->sampler;
  }
  std::vector<dxbc::HeapRange> GetHeapRanges(dxbc::Stage stage) const;

  // Bit masks of the tables that have ranges in a heap's descriptor set.
  u32 view_heap_tables() const { return view_heap_tables_; }
  u32 sampler_heap_tables() const { return sampler_heap_tables_; }

 private:
  std::vector<RootRange> ranges_;
  std::vector<ViewPtr> samplers_;  // By range; null for all but the static samplers.
  u32 view_heap_tables_ = 0;
  u32 sampler_heap_tables_ = 0;
};

}  // namespace qel::d3d12_vulkan
