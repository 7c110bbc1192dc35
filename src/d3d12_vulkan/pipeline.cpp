/*
 * Turns a Direct3D 12 compute or graphics description into a compiled Vulkan pipeline. Both public
 * Create overloads meet in the template, which makes the object and runs the Build that fits the
 * description. Build translates the shaders into ShaderStages, and Compile gets a layout for the
 * slots those stages report before it calls the driver. Errors travel back as text in a Result to
 * the template, which logs them and drops the half-built object.
 */
#include "d3d12_vulkan/pipeline.h"

#include <fmt/format.h>
#include <qel/logging.h>

#include "d3d12_vulkan/fixed_function_state.h"

namespace qel::d3d12_vulkan {

template <typename Desc>
ComPtr<Pipeline> Pipeline::Create(Device& device, VkPipelineBindPoint bind_point,
                                  const Desc& desc) {
  const ComPtr<Pipeline> pipeline = MakeCom<Pipeline>(device, bind_point, desc.pRootSignature);
  // Build dereferences the root signature, so a null one must be caught before it runs.
  const Result result = device.ShouldFailPipelineForTest()
                            ? std::unexpected("a test switch makes it fail")
                        : !desc.pRootSignature ? std::unexpected("it has no root signature")
                                               : pipeline->Build(desc);
  if (result) return pipeline;
  QEL_LOG_ERROR(log::gpu, "Direct3D 12 layer: cannot create a pipeline: {}", result.error());
  return nullptr;
}

ComPtr<Pipeline> Pipeline::Create(Device& device, const D3D12_COMPUTE_PIPELINE_STATE_DESC& desc) {
  return Create(device, VK_PIPELINE_BIND_POINT_COMPUTE, desc);
}

ComPtr<Pipeline> Pipeline::Create(Device& device, const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc) {
  return Create(device, VK_PIPELINE_BIND_POINT_GRAPHICS, desc);
}

template <typename Info>
Pipeline::Result Pipeline::Compile(const ShaderStages& stages, Info info, auto create) {
  // The slots are copied because `stages` is a local of Build, while the pipeline outlives it.
  slots_ = stages.slots();
  uses_heap_sets_ = stages.uses_heap_sets();
  PipelineLayouts::Bindings bindings;
  for (const PushedSlot& slot : slots_) bindings.emplace_back(slot.binding, slot.type);
  info.layout = layout_ = device().layouts().Get(bindings);
  if (!layout_) return std::unexpected("the driver refused its layout");

  VkPipeline handle;
  const VkResult result = create(logical().handle(), VK_NULL_HANDLE, 1, &info, nullptr, &handle);
  if (result != VK_SUCCESS)
    return std::unexpected(fmt::format("the driver refused it (VkResult {})", int(result)));
  // `handle` has no initial value, so it may only be wrapped once the driver has reported success.
  handle_ = {logical().handle(), handle, vk().DestroyPipeline};
  return {};
}

Pipeline::Result Pipeline::Build(const D3D12_COMPUTE_PIPELINE_STATE_DESC& desc) {
  if (!desc.CS.BytecodeLength) return std::unexpected("it has no compute shader");
  ShaderStages stages(logical(), *root_signature_);
  if (Result added = stages.Add(desc.CS, {dxbc::Stage::kCompute}); !added) return added;
  const VkComputePipelineCreateInfo info = {.sType = VK_STRUCTURE_TYPE_COMPUTE_PIPELINE_CREATE_INFO,
                                            .stage = stages.infos().front()};
  return Compile(stages, info, vk().CreateComputePipelines);
}

Pipeline::Result Pipeline::Build(const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc) {
  if (!desc.VS.BytecodeLength) return std::unexpected("it has no vertex shader");
  const bool has_patches = desc.PrimitiveTopologyType == D3D12_PRIMITIVE_TOPOLOGY_TYPE_PATCH;
  // Patches without both shaders fail, and so does either shader with another topology: a hull
  // shader with a triangle type compares true with false.
  if (bool(desc.HS.BytecodeLength) != has_patches || bool(desc.DS.BytecodeLength) != has_patches) {
    return std::unexpected("patches, a hull shader and a domain shader only go together");
  }
  FixedFunctionState state;
  if (Result converted = state.Convert(logical().physical(), desc); !converted) return converted;
  draw_info_ = state.draw_info();

  // Rounding is only for a depth format that emulates D24, and the flag in the description turns
  // it off.
  const bool rounds_depth =
      state.has_emulated_d24() && !(desc.Flags & D3D12_PIPELINE_STATE_FLAG_UNROUNDED_DEPTH_OUTPUT);
  // Vulkan takes the point size from the last stage before rasterization, so the vertex shader
  // writes it only when no geometry shader follows.
  const bool draws_points =
      desc.PrimitiveTopologyType == D3D12_PRIMITIVE_TOPOLOGY_TYPE_POINT && !desc.GS.BytecodeLength;
  const std::pair<D3D12_SHADER_BYTECODE, dxbc::SpirvOptions> shaders[] = {
      {desc.VS, {.stage = dxbc::Stage::kVertex, .write_point_size = draws_points}},
      {desc.HS, {.stage = dxbc::Stage::kHull}},
      {desc.DS, {.stage = dxbc::Stage::kDomain}},
      {desc.GS, {.stage = dxbc::Stage::kGeometry}},
      {desc.PS, {.stage = dxbc::Stage::kPixel, .round_depth_to_unorm24 = rounds_depth}},
  };
  ShaderStages stages(logical(), *root_signature_);
  stages.SetInputLayout(desc.InputLayout);
  for (const auto& [bytecode, options] : shaders) {
    if (Result added = stages.Add(bytecode, options); !added) return added;
  }
  // `state` and `stages` must stay alive until this returns, since the creation info may point
  // into them.
  return Compile(stages, state.GetCreateInfo(stages), vk().CreateGraphicsPipelines);
}

HRESULT Pipeline::SetName(const char16_t* name) {
  logical().SetObjectName(VK_OBJECT_TYPE_PIPELINE, handle(), name);
  return S_OK;
}

}  // namespace qel::d3d12_vulkan
