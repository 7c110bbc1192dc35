/*
 * Declares the object that turns a pipeline description into linked Vulkan structures and keeps
 * them until the pipeline is made. Call Convert once and check its result, then call GetCreateInfo
 * with the shader stages. The accessors, too, have their final values only after Convert.
 */
#pragma once

#include "d3d12_vulkan/pipeline.h"

namespace qel::d3d12_vulkan {

// The Vulkan form of everything in a graphics pipeline's description but its shaders. The
// structures point at each other, so the object cannot move.
class FixedFunctionState {
 public:
  FixedFunctionState() = default;
  // Declaring this also suppresses the implicit moves, so the addresses of the members stay fixed.
  FixedFunctionState(const FixedFunctionState&) = delete;

  ShaderStages::Result Convert(const PhysicalDevice& device,
                               const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc);
  // Without the layout.
  VkGraphicsPipelineCreateInfo GetCreateInfo(const ShaderStages& stages);

  const Pipeline::DrawInfo& draw_info() const { return draw_info_; }
  bool has_emulated_d24() const { return has_emulated_d24_; }

 private:
  bool ConvertInputLayout(const PhysicalDevice& device, const D3D12_INPUT_LAYOUT_DESC& layout);
  bool ConvertTargets(const PhysicalDevice& device, const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc);
  void ConvertRasterizer(const D3D12_RASTERIZER_DESC& desc);
  void ConvertDepthStencil(const D3D12_DEPTH_STENCIL_DESC& desc);
  void ConvertBlend(const D3D12_BLEND_DESC& desc);

  Pipeline::DrawInfo draw_info_;
  bool has_emulated_d24_ = false;

  std::vector<VkVertexInputBindingDescription> vertex_bindings_;
  std::vector<VkVertexInputAttributeDescription> vertex_attributes_;
  // The structures without an initializer hold no usable values until Convert, or for
  // tessellation_ GetCreateInfo, assigns them.
  VkPipelineVertexInputStateCreateInfo vertex_input_;
  VkPipelineInputAssemblyStateCreateInfo input_assembly_;
  VkPipelineTessellationStateCreateInfo tessellation_;
  VkPipelineRasterizationDepthClipStateCreateInfoEXT depth_clip_;
  VkPipelineRasterizationStateCreateInfo rasterization_;
  // A member because multisample_ points at it.
  VkSampleMask sample_mask_;
  VkPipelineMultisampleStateCreateInfo multisample_;
  VkPipelineDepthStencilStateCreateInfo depth_stencil_;
  // Zeroed so that an unused target writes nothing.
  std::array<VkPipelineColorBlendAttachmentState, kMaxRenderTargets> blend_targets_ = {};
  VkPipelineColorBlendStateCreateInfo blend_;
  // Zero is VK_FORMAT_UNDEFINED, which marks an unused target.
  std::array<VkFormat, kMaxRenderTargets> color_formats_ = {};
  VkPipelineRenderingCreateInfo rendering_;
  VkPipelineDynamicStateCreateInfo dynamic_;
};

}  // namespace qel::d3d12_vulkan
