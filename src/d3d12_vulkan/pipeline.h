#pragma once

#include "d3d12_vulkan/shader_stages.h"

namespace qel::d3d12_vulkan {

constexpr u32 kMaxRenderTargets = D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT;
constexpr u32 kMaxVertexBuffers = 16;

class Pipeline final : public DeviceChild<ID3D12PipelineState> {
 public:
  // What a command list must know to draw with the pipeline.
  struct DrawInfo {
    // Vulkan forbids attaching a target that the pipeline has no format for, even if it is bound.
    u32 color_target_count = 0;
    u32 color_target_mask = 0;
    bool has_depth_target = false;
    VkSampleCountFlagBits samples = VK_SAMPLE_COUNT_1_BIT;
    u32 vertex_buffer_mask = 0;
    bool has_strip_cut = false;
  };

  // Both log one line and return null on failure.
  static ComPtr<Pipeline> Create(Device& device, const D3D12_COMPUTE_PIPELINE_STATE_DESC& desc);
  static ComPtr<Pipeline> Create(Device& device, const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc);

  Pipeline(Device& device, VkPipelineBindPoint bind_point, ID3D12RootSignature* root_signature)
      : DeviceChild(device),
        bind_point_(bind_point),
        root_signature_(static_cast<RootSignature*>(root_signature)) {}

  VkPipeline handle() const { return handle_; }
  VkPipelineBindPoint bind_point() const { return bind_point_; }
  VkPipelineLayout layout() const { return layout_; }
  const RootSignature& root_signature() const { return *root_signature_; }
  std::span<const PushedSlot> slots() const { return slots_; }
  bool uses_heap_sets() const { return uses_heap_sets_; }
  const DrawInfo& draw_info() const { return draw_info_; }

  HRESULT SetName(const char16_t* name) override;

 private:
  using Result = ShaderStages::Result;

  template <typename Desc>
  static ComPtr<Pipeline> Create(Device& device, VkPipelineBindPoint bind_point, const Desc& desc);
  Result Build(const D3D12_COMPUTE_PIPELINE_STATE_DESC& desc);
  Result Build(const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc);
  // Completes the creation info with the layout of the stages, and compiles it.
  template <typename Info>
  Result Compile(const ShaderStages& stages, Info info, auto create);

  const VkPipelineBindPoint bind_point_;
  const ComPtr<RootSignature> root_signature_;
  VkPipelineLayout layout_ = VK_NULL_HANDLE;
  std::vector<PushedSlot> slots_;
  bool uses_heap_sets_ = false;
  DrawInfo draw_info_;
  Owned<VkPipeline> handle_;
};

}  // namespace qel::d3d12_vulkan
