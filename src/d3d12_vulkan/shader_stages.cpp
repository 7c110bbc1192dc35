/*
 * Turns the bytecode of a pipeline's shaders into Vulkan shader modules and lists the descriptors
 * that must be pushed for them. For each stage, Add gets SPIR-V, reflects it, matches its pushed
 * registers to the root signature and creates the module. The outputs of one stage and the
 * tessellation settings of the hull shader are kept for the stages that follow, so the order of
 * calls matters. SetInputLayout has to come before the vertex shader.
 */
#include "d3d12_vulkan/shader_stages.h"

#include <fmt/format.h>

namespace qel::d3d12_vulkan {
namespace {

// Indexed by dxbc::Stage, so the order must match that enum.
constexpr const char* kStageNames[] = {"vertex", "hull", "domain", "geometry", "pixel", "compute"};

// The specialization constants of HULL_SHADER in glsl/d3d12_registers.glsl.
constexpr u32 kPartitioningConstant = 0;
constexpr u32 kInputControlPointsConstant = 1;

VkDescriptorType ToDescriptorType(dxbc::DescriptorKind kind) {
  switch (kind) {
    case dxbc::DescriptorKind::kUniformBuffer:
      return VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER;
    case dxbc::DescriptorKind::kSampledImage:
      return VK_DESCRIPTOR_TYPE_SAMPLED_IMAGE;
    case dxbc::DescriptorKind::kStorageImage:
      return VK_DESCRIPTOR_TYPE_STORAGE_IMAGE;
    case dxbc::DescriptorKind::kUniformTexelBuffer:
      return VK_DESCRIPTOR_TYPE_UNIFORM_TEXEL_BUFFER;
    case dxbc::DescriptorKind::kStorageTexelBuffer:
      return VK_DESCRIPTOR_TYPE_STORAGE_TEXEL_BUFFER;
    case dxbc::DescriptorKind::kSampler:
      return VK_DESCRIPTOR_TYPE_SAMPLER;
  }
  // The switch has no default, so a new kind needs a case here; reaching this line is undefined
  // behaviour.
  std::unreachable();
}

}  // namespace

// Presents the input layout as the outputs of a stage before the vertex shader. An element's
// position in the array is its register, so the third element is register 2 whatever its semantic
// or input slot. A layout without elements gives an empty signature, which is not the same as
// having none.
void ShaderStages::SetInputLayout(const D3D12_INPUT_LAYOUT_DESC& layout) {
  previous_outputs_.emplace();
  for (u32 index = 0; index < layout.NumElements; ++index) {
    const D3D12_INPUT_ELEMENT_DESC& element = layout.pInputElementDescs[index];
    previous_outputs_->push_back({.semantic_name = element.SemanticName,
                                  .semantic_index = element.SemanticIndex,
                                  .register_index = index});
  }
}

ShaderStages::Result ShaderStages::Add(const D3D12_SHADER_BYTECODE& bytecode,
                                       dxbc::SpirvOptions options) {
  // An absent stage leaves previous_outputs_ as it is, so the next shader is linked to the last
  // one present.
  if (bytecode.BytecodeLength == 0) return {};
  const auto fail = [&](const std::string& reason) {
    return std::unexpected(fmt::format("{} shader: {}", kStageNames[u32(options.stage)], reason));
  };

  const auto words = GetSpirv(
      {static_cast<const u8*>(bytecode.pShaderBytecode), bytecode.BytecodeLength}, options);
  if (!words) return fail(words.error());
  // Reflects the final words, so translated and built-in shaders take the same path from here.
  const auto reflection = dxbc::ReflectSpirv(*words);
  if (!reflection) return fail(reflection.error());

  // These gather over all stages: one shader is enough to set them for the pipeline.
  uses_sample_shading_ |= reflection->uses_sample_shading;
  uses_heap_sets_ |= reflection->uses_heap_sets;
  // The first error skips all later steps. Slots and flags gathered before it remain, so the
  // object is not as it was before the call.
  Result result = options.stage == dxbc::Stage::kHull ? ReadHullConstants(*reflection) : Result();
  for (const dxbc::PushedDescriptor& descriptor : reflection->pushed_descriptors) {
    if (result) result = AddSlot(descriptor, options.stage);
  }
  if (result) result = AddModule(*words, options.stage);
  return result ? result : fail(result.error());
}

std::expected<std::vector<u32>, std::string> ShaderStages::GetSpirv(std::span<const u8> bytecode,
                                                                    dxbc::SpirvOptions options) {
  if (!dxbc::IsContainer(bytecode)) {
    // Anything that is not a DXBC container is taken to be SPIR-V already. It has no signature to
    // pass on, so the next shader is translated without previous outputs.
    previous_outputs_.reset();
    std::vector<u32> words(bytecode.size() / sizeof(u32));
    // Copied because the bytecode need not be aligned for u32. Only whole words are taken.
    std::copy_n(bytecode.data(), words.size() * sizeof(u32), reinterpret_cast<u8*>(words.data()));
    return words;
  }

  const std::vector<dxbc::HeapRange> heap_ranges = root_signature_.GetHeapRanges(options.stage);
  options.heap_ranges = heap_ranges;
  // Points into the member, which is therefore replaced only after the translation.
  options.previous_outputs = previous_outputs_ ? &*previous_outputs_ : nullptr;
  // Set by ReadHullConstants if a hull shader was added earlier; otherwise still kInteger.
  options.partitioning = partitioning_;
  options.has_interlock = device_.physical().has_interlock;
  options.has_denorm_flush = device_.physical().has_denorm_flush;
  auto shader = dxbc::TranslateToSpirv(bytecode, options);
  if (!shader) return std::unexpected(std::move(shader.error()));
  previous_outputs_ = std::move(shader->outputs);
  return std::move(shader->words);
}

// A hull shader states its partitioning and input control points as the default values of two
// specialization constants, which are read here rather than specialized. Without a hull shader,
// patch_control_points_ stays 0.
ShaderStages::Result ShaderStages::ReadHullConstants(const dxbc::SpirvReflection& reflection) {
  const auto& constants = reflection.specialization_defaults;
  if (!constants.contains(kPartitioningConstant) ||
      !constants.contains(kInputControlPointsConstant)) {
    return std::unexpected("it has no HULL_SHADER declaration");
  }
  partitioning_ = dxbc::Partitioning(constants.at(kPartitioningConstant));
  patch_control_points_ = constants.at(kInputControlPointsConstant);
  return {};
}

ShaderStages::Result ShaderStages::AddSlot(const dxbc::PushedDescriptor& descriptor,
                                           dxbc::Stage stage) {
  // The binding number itself encodes the stage, register class and register number.
  const PushedRegister pushed(descriptor.binding);
  if (pushed.stage != stage) return std::unexpected("it was compiled for another stage");
  const RootRange* range = root_signature_.Find(pushed);
  if (!range) {
    return std::unexpected(fmt::format("the root signature lacks {}{}",
                                       "btus"[u32(pushed.register_class)], pushed.number));
  }
  // Counts the slots of all stages so far. RootArguments::PushDescriptors has arrays of this size,
  // so more slots would overrun them.
  if (slots_.size() == kMaxPushedDescriptors) {
    return std::unexpected(
        fmt::format("the pipeline needs more than {} pushed descriptors", kMaxPushedDescriptors));
  }
  // Only static samplers have an entry that GetStaticSampler can dereference; for other ranges it
  // is null.
  const bool is_static = range->source == RootRange::Source::kStaticSampler;
  // The slot's offset is the range's offset plus the register's place in the range: for a range
  // from t4 at offset 10, t6 gets 10 + (6 - 4) = 12. For sources other than tables it is 0.
  slots_.push_back(
      {.binding = descriptor.binding,
       .type = ToDescriptorType(descriptor.kind),
       .source = range->source,
       .parameter = range->parameter,
       .offset_in_table = range->offset_in_table + (pushed.number - range->first_register),
       .constant_count = range->constant_count,
       .static_sampler = is_static ? root_signature_.GetStaticSampler(*range) : VK_NULL_HANDLE});
  return {};
}

ShaderStages::Result ShaderStages::AddModule(std::span<const u32> words, dxbc::Stage stage) {
  const VulkanApi& vk = device_.vk();
  const VkShaderModuleCreateInfo info = {.sType = VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO,
                                         .codeSize = words.size_bytes(),
                                         .pCode = words.data()};
  // modules_ owns the module and infos_ holds only its handle, so the infos are valid no longer
  // than this object.
  const VkShaderModule shader_module = modules_.emplace_back(
      device_.Make(vk.CreateShaderModule, vk.DestroyShaderModule, info, "create a shader"));
  if (!shader_module) return std::unexpected("the driver refused it");
  // The entry point must be called main, in built-in shaders too.
  infos_.push_back({.sType = VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO,
                    .stage = ToVulkan(stage),
                    .module = shader_module,
                    .pName = "main"});
  return {};
}

}  // namespace qel::d3d12_vulkan
