/*
 * Finds the Vulkan validation layer, keeps it loaded and passes its messages on. The messenger's
 * callback gets the ValidationLog through its user pointer and calls Report, which ends the
 * process in strict mode and otherwise logs, filters or breaks by severity.
 */
#include "d3d12_vulkan/validation.h"

#include <qel/logging.h>
#include <qel/platform/debug.h>
#include <qel/platform/dynamic_library.h>

#include <algorithm>
#include <string_view>

namespace qel::d3d12_vulkan {
namespace {

constexpr std::string_view kMessagesAllowedInTests[] = {
    // Lavapipe draws both correctly although its advertised limits exclude them.
    "renderPass-06062",             // Blending on an SNORM target.
    "RuntimeSpirv-Location-06272",  // More than 64 geometry shader input components.
    // A hint. What a shader writes to a target that is not bound is dropped, as in Direct3D.
    "ShaderOutputNotConsumed-DynamicRendering",
};

bool IsAllowedInTests(const char* id) {
  // The name may be null. Only its end is compared, so the listed entries can omit the prefix.
  return id && std::ranges::any_of(kMessagesAllowedInTests, [&](std::string_view allowed) {
           return std::string_view(id).ends_with(allowed);
         });
}

}  // namespace

bool IsValidationLayerInstalled(const VulkanApi& vk) {
  return std::ranges::any_of(
      Enumerate<VkLayerProperties>(vk.EnumerateInstanceLayerProperties),
      [](const auto& layer) { return std::string_view(layer.layerName) == kValidationLayerName; });
}

void KeepValidationLayerLoaded() {
  // The object is never deleted, so the library stays loaded even while statics are destroyed at
  // exit. A failed load is tried again at the next call.
  static auto* const library = new platform::DynamicLibrary;
  if (!*library) (void)library->Load("libVkLayer_khronos_validation.so");
}

VkDebugUtilsMessengerCreateInfoEXT ValidationLog::GetMessengerInfo() {
  const auto callback =
      [](VkDebugUtilsMessageSeverityFlagBitsEXT severity, VkDebugUtilsMessageTypeFlagsEXT,
         const VkDebugUtilsMessengerCallbackDataEXT* message, void* self) -> VkBool32 {
    const bool is_error = severity == VK_DEBUG_UTILS_MESSAGE_SEVERITY_ERROR_BIT_EXT;
    static_cast<ValidationLog*>(self)->Report(
        is_error ? D3D12_MESSAGE_SEVERITY_ERROR : D3D12_MESSAGE_SEVERITY_WARNING, *message);
    // False lets the Vulkan call that caused the message go ahead.
    return VK_FALSE;
  };
  // The messenger holds a plain pointer to this object, which must outlive it. Only errors and
  // warnings are requested, so the callback can treat whatever is not an error as a warning.
  return {.sType = VK_STRUCTURE_TYPE_DEBUG_UTILS_MESSENGER_CREATE_INFO_EXT,
          .messageSeverity = VK_DEBUG_UTILS_MESSAGE_SEVERITY_ERROR_BIT_EXT |
                             VK_DEBUG_UTILS_MESSAGE_SEVERITY_WARNING_BIT_EXT,
          .messageType = VK_DEBUG_UTILS_MESSAGE_TYPE_VALIDATION_BIT_EXT,
          .pfnUserCallback = callback,
          .pUserData = this};
}

void ValidationLog::Report(D3D12_MESSAGE_SEVERITY severity,
                           const VkDebugUtilsMessengerCallbackDataEXT& message) const {
  // Strict mode comes first, so denying a severity does not hide its messages from tests.
  if (is_strict_) {
    if (IsAllowedInTests(message.pMessageIdName)) return;
    FatalError(message.pMessage);
  }
  // A denied severity does not break either.
  if (is_denied_[severity]) return;
  if (severity == D3D12_MESSAGE_SEVERITY_ERROR) {
    QEL_LOG_ERROR(log::gpu, "{}", message.pMessage);
  } else {
    QEL_LOG_WARN(log::gpu, "{}", message.pMessage);
  }
  if (breaks_[severity]) {
    // The process may end at the breakpoint, so the message must be written out before it.
    FlushLogging();
    debug::Break();
  }
}

}  // namespace qel::d3d12_vulkan
