/*
 * Makes and caches the Vulkan pipeline layouts. The constructor builds one set layout for the view
 * heap and one for the sampler heap, which all the pipeline layouts share. Get looks up a list of
 * pushed bindings under the mutex and calls MakeLayout on a miss, which adds a set layout for
 * those bindings and joins the three. The cache owns the results, so callers get plain handles
 * that they must not destroy.
 */
#include "d3d12_vulkan/pipeline_layouts.h"

namespace qel::d3d12_vulkan {

VkShaderStageFlagBits ToVulkan(dxbc::Stage stage) {
  // The stage's number is the index, so the order must match dxbc::Stage, and a new stage needs an
  // entry here.
  constexpr VkShaderStageFlagBits kStages[] = {VK_SHADER_STAGE_VERTEX_BIT,
                                               VK_SHADER_STAGE_TESSELLATION_CONTROL_BIT,
                                               VK_SHADER_STAGE_TESSELLATION_EVALUATION_BIT,
                                               VK_SHADER_STAGE_GEOMETRY_BIT,
                                               VK_SHADER_STAGE_FRAGMENT_BIT,
                                               VK_SHADER_STAGE_COMPUTE_BIT};
  return kStages[u32(stage)];
}

std::unique_ptr<PipelineLayouts> PipelineLayouts::Create(const LogicalDevice& device) {
  auto layouts = std::make_unique<PipelineLayouts>(device);
  return layouts->view_heap_ && layouts->sampler_heap_ ? std::move(layouts) : nullptr;
}

// MakeHeapSet reads `device_`, which is therefore declared, and so initialized, before the two
// heap sets.
PipelineLayouts::PipelineLayouts(const LogicalDevice& device)
    : device_(device),
      view_heap_(MakeHeapSet(VK_DESCRIPTOR_TYPE_SAMPLED_IMAGE, kMaxViewHeapSize)),
      sampler_heap_(MakeHeapSet(VK_DESCRIPTOR_TYPE_SAMPLER, kMaxSamplerHeapSize)) {}

VkPipelineLayout PipelineLayouts::Get(const Bindings& bindings) {
  const std::lock_guard lock(mutex_);
  // A miss inserts an empty entry. If MakeLayout fails, the entry keeps a null pipeline, so the
  // next call with these bindings tries again. The key compares in order: the same bindings in
  // another order get a layout of their own.
  Layout& layout = layouts_[bindings];
  if (!layout.pipeline) layout = MakeLayout(bindings);
  return layout.pipeline;
}

Owned<VkDescriptorSetLayout> PipelineLayouts::MakeHeapSet(VkDescriptorType type,
                                                          u32 max_size) const {
  // Together these let a set be allocated with fewer than `max_size` descriptors, have holes that
  // no shader reads, and be written after it is bound. Updating after binding also needs the
  // matching flag on the set layout below.
  const VkDescriptorBindingFlags flags = VK_DESCRIPTOR_BINDING_PARTIALLY_BOUND_BIT |
                                         VK_DESCRIPTOR_BINDING_UPDATE_AFTER_BIND_BIT |
                                         VK_DESCRIPTOR_BINDING_UPDATE_UNUSED_WHILE_PENDING_BIT |
                                         VK_DESCRIPTOR_BINDING_VARIABLE_DESCRIPTOR_COUNT_BIT;
  const VkDescriptorSetLayoutBindingFlagsCreateInfo flags_info = {
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_BINDING_FLAGS_CREATE_INFO,
      .bindingCount = 1,
      .pBindingFlags = &flags};
  const VkDescriptorSetLayoutBinding binding = {0, type, max_size, VK_SHADER_STAGE_ALL};
  const VkDescriptorSetLayoutCreateInfo info = {
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO,
      .pNext = &flags_info,
      .flags = VK_DESCRIPTOR_SET_LAYOUT_CREATE_UPDATE_AFTER_BIND_POOL_BIT,
      .bindingCount = 1,
      .pBindings = &binding};
  const VulkanApi& vk = device_.vk();
  return device_.Make(vk.CreateDescriptorSetLayout, vk.DestroyDescriptorSetLayout, info,
                      "create a heap's set layout");
}

PipelineLayouts::Layout PipelineLayouts::MakeLayout(const Bindings& bindings) const {
  const VulkanApi& vk = device_.vk();
  std::vector<VkDescriptorSetLayoutBinding> set_bindings;
  for (const auto& [binding, type] : bindings) {
    // The binding number itself tells the stage. For example, 5 * kPushedRegisterCount + 3 divides
    // to 5, and 5 / 4 = 1 is the tessellation control stage; 5 % 4 = 1 is the register class and 3
    // the register.
    set_bindings.push_back({binding, type, 1, ToVulkan(PushedRegister(binding).stage)});
  }
  const VkDescriptorSetLayoutCreateInfo set_info = {
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO,
      .flags = VK_DESCRIPTOR_SET_LAYOUT_CREATE_PUSH_DESCRIPTOR_BIT_KHR,
      .bindingCount = u32(set_bindings.size()),
      .pBindings = set_bindings.data()};
  Layout layout;
  layout.pushed_set = device_.Make(vk.CreateDescriptorSetLayout, vk.DestroyDescriptorSetLayout,
                                   set_info, "create a set layout");
  if (!layout.pushed_set) return {};

  static_assert(dxbc::kViewHeapSet == 0 && dxbc::kSamplerHeapSet == 1 && dxbc::kPushedSet == 2);
  // The position in this array is the set number that shaders use, hence the assertion.
  const VkDescriptorSetLayout sets[] = {view_heap_, sampler_heap_, layout.pushed_set};
  // Vulkan counts the range in bytes: one u32 for each root parameter, from offset 0.
  const VkPushConstantRange table_bases = {VK_SHADER_STAGE_ALL, 0,
                                           dxbc::kRootParameterCount * sizeof(u32)};
  const VkPipelineLayoutCreateInfo info = {.sType = VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO,
                                           .setLayoutCount = std::size(sets),
                                           .pSetLayouts = sets,
                                           .pushConstantRangeCount = 1,
                                           .pPushConstantRanges = &table_bases};
  layout.pipeline = device_.Make(vk.CreatePipelineLayout, vk.DestroyPipelineLayout, info,
                                 "create a pipeline layout");
  return layout;
}

}  // namespace qel::d3d12_vulkan
