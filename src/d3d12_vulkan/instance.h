#pragma once

#include <memory>
#include <vector>

#include "d3d12_vulkan/physical_device.h"
#include "d3d12_vulkan/test_switches.h"
#include "d3d12_vulkan/validation.h"

namespace qel::d3d12_vulkan {

// The Vulkan instance, shared by all factories and devices that are alive together.
class Instance {
 public:
  // Null on failure.
  static std::shared_ptr<Instance> Get();
  static bool IsValidationAvailable();
  // Applies to later calls of Get.
  static void EnableValidation();

  Instance() = default;
  Instance(const Instance&) = delete;
  ~Instance();

  const VulkanApi& vk() const { return vk_; }
  VkInstance handle() const { return handle_; }
  // Discrete GPUs first, CPU devices last.
  const std::vector<PhysicalDevice>& physical_devices() const { return physical_devices_; }
  bool has_debug_utils() const { return has_debug_utils_; }
  // Null without validation.
  ValidationLog* validation_log() const { return validation_log_.get(); }

 private:
  bool Initialize(bool validate, const TestSwitches& switches);
  std::vector<const char*> ChooseExtensions();
  void InspectPhysicalDevices(bool has_surfaces);

  VulkanApi vk_;
  VkInstance handle_ = VK_NULL_HANDLE;
  bool has_debug_utils_ = false;
  std::unique_ptr<ValidationLog> validation_log_;
  VkDebugUtilsMessengerEXT messenger_ = VK_NULL_HANDLE;
  std::vector<PhysicalDevice> physical_devices_;
};

}  // namespace qel::d3d12_vulkan
