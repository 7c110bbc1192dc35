#pragma once

#include <qel/d3d12/diagnostics.h>

#include <array>
#include <atomic>

#include "d3d12_vulkan/vulkan_api.h"

namespace qel::d3d12_vulkan {

constexpr const char* kValidationLayerName = "VK_LAYER_KHRONOS_validation";

bool IsValidationLayerInstalled(const VulkanApi& vk);

// The layer leaks, and a leak checker can only attribute that to a library that is still loaded at
// exit.
void KeepValidationLayerLoaded();

// Receives the messages of the validation layer, on whichever thread made the call, and logs them.
class ValidationLog {
 public:
  // A strict log aborts the process at the first message.
  explicit ValidationLog(bool is_strict) : is_strict_(is_strict) {}

  VkDebugUtilsMessengerCreateInfoEXT GetMessengerInfo();

  void Deny(D3D12_MESSAGE_SEVERITY severity) { is_denied_[severity] = true; }
  void SetBreak(D3D12_MESSAGE_SEVERITY severity, bool enable) { breaks_[severity] = enable; }

 private:
  using SeverityFlags = std::array<std::atomic<bool>, D3D12_MESSAGE_SEVERITY_INFO + 1>;

  void Report(D3D12_MESSAGE_SEVERITY severity,
              const VkDebugUtilsMessengerCallbackDataEXT& message) const;

  const bool is_strict_;
  SeverityFlags is_denied_ = {};
  SeverityFlags breaks_ = {};
};

}  // namespace qel::d3d12_vulkan
