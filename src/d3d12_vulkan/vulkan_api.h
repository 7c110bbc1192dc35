// The Vulkan functions that the layer calls. The loader is opened at run time, so that a missing
// one is a log line instead of a failure to load this library.
#pragma once

#define VK_NO_PROTOTYPES
#include <vulkan/vulkan_core.h>

#include <vector>

namespace qel::d3d12_vulkan {

struct VulkanApi {
  // Opens the loader, which then stays loaded, and gets the functions that need no instance.
  bool LoadGlobal();
  // Functions of extensions that the instance lacks stay null.
  void LoadInstance(VkInstance instance);

  PFN_vkGetInstanceProcAddr GetInstanceProcAddr = nullptr;
#define GLOBAL_FUNCTION(name) PFN_vk##name name = nullptr;
#define INSTANCE_FUNCTION(name) PFN_vk##name name = nullptr;
#include "d3d12_vulkan/vulkan_functions.inc"
};

// Runs the two-call idiom of a function whose last parameters are a count and an array. Empty on
// failure.
template <typename Element>
std::vector<Element> Enumerate(auto function, auto... arguments) {
  uint32_t count = 0;
  function(arguments..., &count, nullptr);
  std::vector<Element> elements(count);
  function(arguments..., &count, elements.data());
  elements.resize(count);
  return elements;
}

// Logs a result that is an error. `action` completes "Vulkan failed to".
bool Succeeded(VkResult result, const char* action);

}  // namespace qel::d3d12_vulkan
