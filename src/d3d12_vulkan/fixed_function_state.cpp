/*
 * Translates the fixed-function half of a Direct3D pipeline description into Vulkan structures.
 * Convert handles the input layout and the targets first, because they can be refused and because
 * the later steps read what they record. GetCreateInfo then adds the values that depend on the
 * shaders and links the members into one structure. The links are plain pointers, so Convert has
 * to succeed first, and the object has to live until the pipeline is created.
 */
#include "d3d12_vulkan/fixed_function_state.h"

#include <cmath>

namespace qel::d3d12_vulkan {
namespace {

// These enumerations have the same order in both APIs, but Direct3D counts from 1. Callers leave
// the fields of a disabled feature at 0, so only convert those that are in use.
VkCompareOp ToCompareOp(D3D12_COMPARISON_FUNC function) { return VkCompareOp(function - 1); }
// Replace, for example, is 3 in Direct3D and 2 in Vulkan. A field left at 0 would land outside the
// Vulkan enumeration.
VkStencilOp ToStencilOp(D3D12_STENCIL_OP operation) { return VkStencilOp(operation - 1); }
// Add goes from 1 to 0, and max from 5 to 4.
VkBlendOp ToBlendOp(D3D12_BLEND_OP operation) { return VkBlendOp(operation - 1); }

// Subtracting 1 does not work here, because the orders part after the inverse source colour:
// source alpha is 5 in Direct3D but 6 in Vulkan, where 4 is the destination colour.
VkBlendFactor ToBlendFactor(D3D12_BLEND blend) {
  switch (blend) {
    case D3D12_BLEND_ZERO:
      return VK_BLEND_FACTOR_ZERO;
    case D3D12_BLEND_ONE:
      return VK_BLEND_FACTOR_ONE;
    case D3D12_BLEND_SRC_COLOR:
      return VK_BLEND_FACTOR_SRC_COLOR;
    case D3D12_BLEND_INV_SRC_COLOR:
      return VK_BLEND_FACTOR_ONE_MINUS_SRC_COLOR;
    case D3D12_BLEND_SRC_ALPHA:
      return VK_BLEND_FACTOR_SRC_ALPHA;
    case D3D12_BLEND_INV_SRC_ALPHA:
      return VK_BLEND_FACTOR_ONE_MINUS_SRC_ALPHA;
    case D3D12_BLEND_DEST_ALPHA:
      return VK_BLEND_FACTOR_DST_ALPHA;
    case D3D12_BLEND_INV_DEST_ALPHA:
      return VK_BLEND_FACTOR_ONE_MINUS_DST_ALPHA;
    case D3D12_BLEND_DEST_COLOR:
      return VK_BLEND_FACTOR_DST_COLOR;
    case D3D12_BLEND_INV_DEST_COLOR:
      return VK_BLEND_FACTOR_ONE_MINUS_DST_COLOR;
    case D3D12_BLEND_SRC_ALPHA_SAT:
      return VK_BLEND_FACTOR_SRC_ALPHA_SATURATE;
    // In the alpha equation, Vulkan's constant colour factor reads the constant's alpha, so one
    // case serves both equations.
    case D3D12_BLEND_BLEND_FACTOR:
      return VK_BLEND_FACTOR_CONSTANT_COLOR;
    case D3D12_BLEND_INV_BLEND_FACTOR:
      return VK_BLEND_FACTOR_ONE_MINUS_CONSTANT_COLOR;
    case D3D12_BLEND_ALPHA_FACTOR:
      return VK_BLEND_FACTOR_CONSTANT_ALPHA;
    case D3D12_BLEND_INV_ALPHA_FACTOR:
      return VK_BLEND_FACTOR_ONE_MINUS_CONSTANT_ALPHA;
  }
  return VK_BLEND_FACTOR_ZERO;
}

// The topology is dynamic within its class.
VkPrimitiveTopology ToTopologyClass(D3D12_PRIMITIVE_TOPOLOGY_TYPE type) {
  switch (type) {
    case D3D12_PRIMITIVE_TOPOLOGY_TYPE_POINT:
      return VK_PRIMITIVE_TOPOLOGY_POINT_LIST;
    case D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE:
      return VK_PRIMITIVE_TOPOLOGY_LINE_LIST;
    case D3D12_PRIMITIVE_TOPOLOGY_TYPE_PATCH:
      return VK_PRIMITIVE_TOPOLOGY_PATCH_LIST;
    // Takes the triangle type, and an undefined one as well.
    default:
      return VK_PRIMITIVE_TOPOLOGY_TRIANGLE_LIST;
  }
}

// Only the counts are fixed. The rectangles are dynamic, so their pointers stay null.
constexpr VkPipelineViewportStateCreateInfo kOneViewport = {
    .sType = VK_STRUCTURE_TYPE_PIPELINE_VIEWPORT_STATE_CREATE_INFO,
    .viewportCount = 1,
    .scissorCount = 1};

// The last is only for pipelines that have vertex buffers.
constexpr VkDynamicState kDynamicStates[] = {
    VK_DYNAMIC_STATE_VIEWPORT,
    VK_DYNAMIC_STATE_SCISSOR,
    VK_DYNAMIC_STATE_BLEND_CONSTANTS,
    VK_DYNAMIC_STATE_STENCIL_REFERENCE,
    VK_DYNAMIC_STATE_PRIMITIVE_TOPOLOGY,
    VK_DYNAMIC_STATE_PRIMITIVE_RESTART_ENABLE,
    VK_DYNAMIC_STATE_VERTEX_INPUT_BINDING_STRIDE,
};

}  // namespace

// Runs once per object, since the steps append to vectors and add bits to masks without clearing
// them. After an error the members are only partly filled, and no pipeline may be made from them.
ShaderStages::Result FixedFunctionState::Convert(const PhysicalDevice& device,
                                                 const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc) {
  if (!ConvertInputLayout(device, desc.InputLayout))
    return std::unexpected("the input layout is not supported");
  // Has to precede the three conversions below: it sets the D24 flag for the depth bias, the depth
  // target flag for the depth-stencil state, and the count and mask of the colour targets for
  // blending.
  if (!ConvertTargets(device, desc))
    return std::unexpected("a target format or the sample count is not supported");
  ConvertRasterizer(desc.RasterizerState);
  ConvertDepthStencil(desc.DepthStencilState);
  ConvertBlend(desc.BlendState);

  // Recorded in the draw info and not in the input assembly, because primitive restart is a
  // dynamic state here.
  draw_info_.has_strip_cut = desc.IBStripCutValue != D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_DISABLED;
  input_assembly_ = {.sType = VK_STRUCTURE_TYPE_PIPELINE_INPUT_ASSEMBLY_STATE_CREATE_INFO,
                     .topology = ToTopologyClass(desc.PrimitiveTopologyType)};
  // Copied to a member because pSampleMask points at it. One 32-bit word covers up to 32 samples.
  sample_mask_ = desc.SampleMask;
  multisample_ = {.sType = VK_STRUCTURE_TYPE_PIPELINE_MULTISAMPLE_STATE_CREATE_INFO,
                  .rasterizationSamples = draw_info_.samples,
                  .minSampleShading = 1,
                  .pSampleMask = &sample_mask_,
                  .alphaToCoverageEnable = desc.BlendState.AlphaToCoverageEnable != 0};
  // The stride comes last so that the count alone can drop it: 7 states with vertex buffers, and 7
  // - 1 = 6 without, as empty() then counts as 1.
  dynamic_ = {.sType = VK_STRUCTURE_TYPE_PIPELINE_DYNAMIC_STATE_CREATE_INFO,
              .dynamicStateCount = u32(std::size(kDynamicStates) - vertex_bindings_.empty()),
              .pDynamicStates = kDynamicStates};
  return {};
}

// Stores the sample shading flag and the patch size in members, since the result points at them. A
// later call with other stages therefore changes what an earlier result refers to.
VkGraphicsPipelineCreateInfo FixedFunctionState::GetCreateInfo(const ShaderStages& stages) {
  multisample_.sampleShadingEnable = stages.uses_sample_shading();
  tessellation_ = {.sType = VK_STRUCTURE_TYPE_PIPELINE_TESSELLATION_STATE_CREATE_INFO,
                   .patchControlPoints = stages.patch_control_points()};
  // The target formats travel through pNext, as dynamic rendering needs, so there is no render
  // pass to name.
  return {.sType = VK_STRUCTURE_TYPE_GRAPHICS_PIPELINE_CREATE_INFO,
          .pNext = &rendering_,
          .stageCount = u32(stages.infos().size()),
          .pStages = stages.infos().data(),
          .pVertexInputState = &vertex_input_,
          .pInputAssemblyState = &input_assembly_,
          .pTessellationState = stages.patch_control_points() ? &tessellation_ : nullptr,
          .pViewportState = &kOneViewport,
          .pRasterizationState = &rasterization_,
          .pMultisampleState = &multisample_,
          .pDepthStencilState = &depth_stencil_,
          .pColorBlendState = &blend_,
          .pDynamicState = &dynamic_};
}

// An element's index in the layout becomes its location, so the vertex shader's inputs must use
// the same numbers.
bool FixedFunctionState::ConvertInputLayout(const PhysicalDevice& device,
                                            const D3D12_INPUT_LAYOUT_DESC& layout) {
  // The end of the latest element in each slot, for elements that ask to be appended. A 12-byte
  // element at 0 and an appended 8-byte one get the offsets 0 and 12, and leave 20 here.
  std::array<u32, kMaxVertexBuffers> next_offsets = {};
  for (u32 location = 0; location < layout.NumElements; ++location) {
    const D3D12_INPUT_ELEMENT_DESC& element = layout.pInputElementDescs[location];
    const Format format = GetFormat(device, element.Format);
    // The slot is checked before it indexes next_offsets or shifts a bit into the mask.
    if (!format || element.InputSlot >= kMaxVertexBuffers) return false;
    const u32 offset = element.AlignedByteOffset == D3D12_APPEND_ALIGNED_ELEMENT
                           ? next_offsets[element.InputSlot]
                           : element.AlignedByteOffset;
    next_offsets[element.InputSlot] = offset + format.block_bytes;
    vertex_attributes_.push_back({location, element.InputSlot, format.vulkan, offset});
    // A slot gets a single binding however many elements it feeds; the mask remembers which slots
    // have theirs.
    if (!(draw_info_.vertex_buffer_mask & (1u << element.InputSlot)))
      vertex_bindings_.push_back({element.InputSlot});
    draw_info_.vertex_buffer_mask |= 1u << element.InputSlot;
  }
  // The pointers are taken after the loop, because a growing vector moves its storage and would
  // leave them dangling.
  vertex_input_ = {.sType = VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO,
                   .vertexBindingDescriptionCount = u32(vertex_bindings_.size()),
                   .pVertexBindingDescriptions = vertex_bindings_.data(),
                   .vertexAttributeDescriptionCount = u32(vertex_attributes_.size()),
                   .pVertexAttributeDescriptions = vertex_attributes_.data()};
  return true;
}

bool FixedFunctionState::ConvertTargets(const PhysicalDevice& device,
                                        const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc) {
  // Keeps the loop within color_formats_ and blend_targets_.
  if (desc.NumRenderTargets > kMaxRenderTargets) return false;
  for (u32 index = 0; index < desc.NumRenderTargets; ++index) {
    // A gap keeps VK_FORMAT_UNDEFINED, and the targets after it keep their indices.
    if (desc.RTVFormats[index] == DXGI_FORMAT_UNKNOWN) continue;
    const Format format = GetFormat(device, desc.RTVFormats[index]);
    if (!format || !format.is_color()) return false;
    color_formats_[index] = format.vulkan;
    // Ends at the last target in use. With the formats RGBA8, unknown, RGBA8, unknown, the count
    // is 3 and the mask is 0b101.
    draw_info_.color_target_count = index + 1;
    draw_info_.color_target_mask |= 1u << index;
  }

  // For DXGI_FORMAT_UNKNOWN the Vulkan format is undefined, which tells Vulkan that there is no
  // depth attachment.
  const Format depth = GetFormat(device, desc.DSVFormat);
  draw_info_.has_depth_target = desc.DSVFormat != DXGI_FORMAT_UNKNOWN;
  if (draw_info_.has_depth_target && depth.is_color()) return false;
  has_emulated_d24_ = depth.is_emulated_d24;
  rendering_ = {.sType = VK_STRUCTURE_TYPE_PIPELINE_RENDERING_CREATE_INFO,
                .colorAttachmentCount = draw_info_.color_target_count,
                .pColorAttachmentFormats = color_formats_.data(),
                .depthAttachmentFormat = depth.vulkan,
                .stencilAttachmentFormat =
                    depth.kind == FormatKind::kDepthStencil ? depth.vulkan : VK_FORMAT_UNDEFINED};

  const u32 forced_samples = desc.RasterizerState.ForcedSampleCount;
  // A forced count makes a difference only without targets. With them it has to equal the
  // described count, or the pipeline is refused below.
  const u32 samples = forced_samples ? forced_samples : desc.SampleDesc.Count;
  const bool has_targets = draw_info_.color_target_mask || draw_info_.has_depth_target;
  if (has_targets && samples != desc.SampleDesc.Count) return false;
  const VkPhysicalDeviceLimits& limits = device.properties.limits;
  draw_info_.samples = VkSampleCountFlagBits(samples);
  // Vulkan's sample flags equal the counts, so 4 samples is the bit 4 and can be tested against
  // the limits directly. The single-bit test refuses 0, and also 6, which could otherwise pass by
  // sharing a bit with 2 or 4.
  return std::has_single_bit(samples) &&
         (samples & (has_targets ? limits.framebufferColorSampleCounts
                                 : limits.framebufferNoAttachmentsSampleCounts));
}

void FixedFunctionState::ConvertRasterizer(const D3D12_RASTERIZER_DESC& desc) {
  // Direct3D always clamps depth to the viewport's range, whether or not it clips.
  depth_clip_ = {.sType = VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_DEPTH_CLIP_STATE_CREATE_INFO_EXT,
                 .depthClipEnable = desc.DepthClipEnable != 0};
  // The depth clip structure in pNext is what keeps clipping apart from clamping. Without it,
  // enabling the clamp would turn clipping off.
  rasterization_ = {
      .sType = VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_STATE_CREATE_INFO,
      .pNext = &depth_clip_,
      .depthClampEnable = VK_TRUE,
      .polygonMode =
          desc.FillMode == D3D12_FILL_MODE_WIREFRAME ? VK_POLYGON_MODE_LINE : VK_POLYGON_MODE_FILL,
      .cullMode = VkCullModeFlags(desc.CullMode == D3D12_CULL_MODE_FRONT  ? VK_CULL_MODE_FRONT_BIT
                                  : desc.CullMode == D3D12_CULL_MODE_BACK ? VK_CULL_MODE_BACK_BIT
                                                                          : VK_CULL_MODE_NONE),
      .frontFace =
          desc.FrontCounterClockwise ? VK_FRONT_FACE_COUNTER_CLOCKWISE : VK_FRONT_FACE_CLOCKWISE,
      .depthBiasEnable = desc.DepthBias != 0 || desc.SlopeScaledDepthBias != 0,
      .depthBiasConstantFactor = float(desc.DepthBias),
      .depthBiasClamp = desc.DepthBiasClamp,
      .depthBiasSlopeFactor = desc.SlopeScaledDepthBias,
      .lineWidth = 1};

  // With float depth, the unit of a constant bias follows the exponent of the primitive's depth.
  // This factor exceeds the clamp at any depth but 0, so that the bias is always the clamp.
  const bool is_constant = desc.DepthBias != 0 && desc.SlopeScaledDepthBias == 0;
  // The replacement would lose a slope or a clamp that the caller chose, so pipelines with either
  // keep the plain values.
  if (has_emulated_d24_ && is_constant && desc.DepthBiasClamp == 0) {
    // The signs have to match, since Vulkan takes a negative clamp as a lower bound. A DepthBias
    // of -100 gives the factor -2^48 and the clamp -100 / 2^24, about -0.000006.
    rasterization_.depthBiasConstantFactor = std::copysign(0x1p48f, float(desc.DepthBias));
    rasterization_.depthBiasClamp = float(desc.DepthBias) * 0x1p-24f;
  }
}

void FixedFunctionState::ConvertDepthStencil(const D3D12_DEPTH_STENCIL_DESC& desc) {
  // What is not set below stays zero, which leaves both tests off.
  depth_stencil_ = {VK_STRUCTURE_TYPE_PIPELINE_DEPTH_STENCIL_STATE_CREATE_INFO};
  // Without a depth target the tests stay off, whatever the description asks for.
  if (!draw_info_.has_depth_target) return;
  if (desc.DepthEnable) {
    depth_stencil_.depthTestEnable = VK_TRUE;
    // Set only along with the test, because Vulkan writes no depth while the test is off.
    depth_stencil_.depthWriteEnable = desc.DepthWriteMask == D3D12_DEPTH_WRITE_MASK_ALL;
    depth_stencil_.depthCompareOp = ToCompareOp(desc.DepthFunc);
  }
  if (desc.StencilEnable) {
    // Both faces share the masks, which the description gives once. The reference is absent
    // because it is dynamic.
    const auto convert = [&](const D3D12_DEPTH_STENCILOP_DESC& face) {
      return VkStencilOpState{.failOp = ToStencilOp(face.StencilFailOp),
                              .passOp = ToStencilOp(face.StencilPassOp),
                              .depthFailOp = ToStencilOp(face.StencilDepthFailOp),
                              .compareOp = ToCompareOp(face.StencilFunc),
                              .compareMask = desc.StencilReadMask,
                              .writeMask = desc.StencilWriteMask};
    };
    depth_stencil_.stencilTestEnable = VK_TRUE;
    depth_stencil_.front = convert(desc.FrontFace);
    depth_stencil_.back = convert(desc.BackFace);
  }
}

void FixedFunctionState::ConvertBlend(const D3D12_BLEND_DESC& desc) {
  for (u32 index = 0; index < draw_info_.color_target_count; ++index) {
    // A gap keeps its zeroed state, with blending off and nothing written.
    if (!(draw_info_.color_target_mask & (1u << index))) continue;
    // Without independent blending the first description speaks for each target, so target 2 reads
    // RenderTarget[0].
    const D3D12_RENDER_TARGET_BLEND_DESC& target =
        desc.RenderTarget[desc.IndependentBlendEnable ? index : 0];
    if (target.BlendEnable) {
      blend_targets_[index] = {.blendEnable = VK_TRUE,
                               .srcColorBlendFactor = ToBlendFactor(target.SrcBlend),
                               .dstColorBlendFactor = ToBlendFactor(target.DestBlend),
                               .colorBlendOp = ToBlendOp(target.BlendOp),
                               .srcAlphaBlendFactor = ToBlendFactor(target.SrcBlendAlpha),
                               .dstAlphaBlendFactor = ToBlendFactor(target.DestBlendAlpha),
                               .alphaBlendOp = ToBlendOp(target.BlendOpAlpha)};
    }
    // Stands outside the condition because a target without blending needs its mask too; 0 would
    // discard its output. Red, green, blue and alpha are the bits 1, 2, 4 and 8 in both APIs.
    blend_targets_[index].colorWriteMask = target.RenderTargetWriteMask;
  }
  // The count includes the gaps and equals the one in rendering_, as the two must agree.
  blend_ = {.sType = VK_STRUCTURE_TYPE_PIPELINE_COLOR_BLEND_STATE_CREATE_INFO,
            .attachmentCount = draw_info_.color_target_count,
            .pAttachments = blend_targets_.data()};
}

}  // namespace qel::d3d12_vulkan
