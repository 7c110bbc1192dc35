#pragma once

#include "d3d12_vulkan/root_signature.h"
#include "dxbc/spirv_reflection.h"

namespace qel::d3d12_vulkan {

// One descriptor of a pipeline's pushed set, and where it comes from.
struct PushedSlot {
  u32 binding;
  VkDescriptorType type;
  RootRange::Source source;
  u32 parameter;
  u32 offset_in_table;       // kTable.
  u32 constant_count;        // kConstants.
  VkSampler static_sampler;  // kStaticSampler.
};

// The shaders of a pipeline that is being created. Add them in pipeline order: each is linked to
// the one before.
class ShaderStages {
 public:
  using Result = std::expected<void, std::string>;

  ShaderStages(const LogicalDevice& device, const RootSignature& root_signature)
      : device_(device), root_signature_(root_signature) {}

  // What the vertex shader's inputs are linked to.
  void SetInputLayout(const D3D12_INPUT_LAYOUT_DESC& layout);
  // Does nothing for empty bytecode. Of the options, the caller sets those that depend on the
  // fixed-function state.
  Result Add(const D3D12_SHADER_BYTECODE& bytecode, dxbc::SpirvOptions options);

  std::span<const VkPipelineShaderStageCreateInfo> infos() const { return infos_; }
  const std::vector<PushedSlot>& slots() const { return slots_; }
  bool uses_sample_shading() const { return uses_sample_shading_; }
  bool uses_heap_sets() const { return uses_heap_sets_; }
  u32 patch_control_points() const { return patch_control_points_; }

 private:
  std::expected<std::vector<u32>, std::string> GetSpirv(std::span<const u8> bytecode,
                                                        dxbc::SpirvOptions options);
  Result ReadHullConstants(const dxbc::SpirvReflection& reflection);
  Result AddSlot(const dxbc::PushedDescriptor& descriptor, dxbc::Stage stage);
  Result AddModule(std::span<const u32> words, dxbc::Stage stage);

  const LogicalDevice& device_;
  const RootSignature& root_signature_;
  std::optional<dxbc::Signature> previous_outputs_;  // Empty after a built-in shader.
  dxbc::Partitioning partitioning_ = dxbc::Partitioning::kInteger;
  u32 patch_control_points_ = 0;
  bool uses_sample_shading_ = false;
  bool uses_heap_sets_ = false;
  std::vector<Owned<VkShaderModule>> modules_;
  std::vector<VkPipelineShaderStageCreateInfo> infos_;
  std::vector<PushedSlot> slots_;
};

}  // namespace qel::d3d12_vulkan
