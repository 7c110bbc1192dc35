#pragma once

#include <map>
#include <mutex>
#include <span>

#include "d3d12_vulkan/logical_device.h"
#include "dxbc/spirv_translator.h"

namespace qel::d3d12_vulkan {

namespace dxbc = graphics::dxbc;

VkShaderStageFlagBits ToVulkan(dxbc::Stage stage);

// A binding number of the pushed set, taken apart.
struct PushedRegister {
  explicit PushedRegister(u32 binding)
      : stage(dxbc::Stage(binding / dxbc::kPushedRegisterCount / 4)),
        register_class(dxbc::RegisterClass(binding / dxbc::kPushedRegisterCount % 4)),
        number(binding % dxbc::kPushedRegisterCount) {}

  dxbc::Stage stage;
  dxbc::RegisterClass register_class;
  u32 number;
};

// Every pipeline layout has the same two heap sets and the same push constants, so those stay bound
// when the pipeline changes. Only the pushed set differs. Thread-safe.
class PipelineLayouts {
 public:
  // The binding numbers and types of a pushed set.
  using Bindings = std::vector<std::pair<u32, VkDescriptorType>>;

  // Null on failure.
  static std::unique_ptr<PipelineLayouts> Create(const LogicalDevice& device);

  explicit PipelineLayouts(const LogicalDevice& device);

  VkDescriptorSetLayout view_heap() const { return view_heap_; }
  VkDescriptorSetLayout sampler_heap() const { return sampler_heap_; }

  // Equal bindings return the same layout, which lives as long as the device. Null on failure.
  VkPipelineLayout Get(const Bindings& bindings);

 private:
  struct Layout {
    Owned<VkDescriptorSetLayout> pushed_set;
    Owned<VkPipelineLayout> pipeline;
  };

  Owned<VkDescriptorSetLayout> MakeHeapSet(VkDescriptorType type, u32 max_size) const;
  Layout MakeLayout(const Bindings& bindings) const;

  const LogicalDevice& device_;
  const Owned<VkDescriptorSetLayout> view_heap_;
  const Owned<VkDescriptorSetLayout> sampler_heap_;

  std::mutex mutex_;
  std::map<Bindings, Layout> layouts_;
};

}  // namespace qel::d3d12_vulkan
