/*
 * Opens the Vulkan loader at run time and fills the function pointers of VulkanApi from one shared
 * list of names. LoadGlobal must succeed before LoadInstance, which looks its functions up through
 * the pointer that LoadGlobal stored. Succeeded turns result codes into log lines.
 */
#include "d3d12_vulkan/vulkan_api.h"

#include <qel/logging.h>
#include <qel/platform/dynamic_library.h>

namespace qel::d3d12_vulkan {
namespace {

constexpr char kLoaderFileName[] = "libvulkan.so.1";

PFN_vkGetInstanceProcAddr OpenLoader() {
  // Never unloaded: drivers leave threads and exit handlers behind.
  static auto* const loader = new platform::DynamicLibrary;
  // A failed load is tried again on the next call, while a loaded library is reused.
  if (!*loader && !loader->Load(kLoaderFileName)) return nullptr;
  return loader->GetSymbol<PFN_vkGetInstanceProcAddr>("vkGetInstanceProcAddr");
}

const char* DescribeError(VkResult result) {
  switch (result) {
    case VK_ERROR_OUT_OF_HOST_MEMORY:
      return "out of host memory";
    case VK_ERROR_OUT_OF_DEVICE_MEMORY:
      return "out of video memory";
    case VK_ERROR_DEVICE_LOST:
      return "the device was lost";
    case VK_ERROR_INCOMPATIBLE_DRIVER:
      return "no compatible driver is installed";
    case VK_ERROR_FORMAT_NOT_SUPPORTED:
      return "the format is not supported";
    case VK_ERROR_SURFACE_LOST_KHR:
      return "the window is gone";
    default:
      return "driver error";
  }
}

}  // namespace

bool VulkanApi::LoadGlobal() {
  GetInstanceProcAddr = OpenLoader();
  if (!GetInstanceProcAddr) {
    QEL_LOG_ERROR(log::gpu,
                  "The Vulkan loader {} was not found; install it and your GPU's Vulkan driver",
                  kLoaderFileName);
    return false;
  }
// The list expands once for each macro pair. Here the global entries become lookups with a null
// instance and the instance entries expand to nothing; LoadInstance swaps the two.
#define GLOBAL_FUNCTION(name) \
  name = reinterpret_cast<PFN_vk##name>(GetInstanceProcAddr(nullptr, "vk" #name));
#define INSTANCE_FUNCTION(name)
#include "d3d12_vulkan/vulkan_functions.inc"
  return true;
}

void VulkanApi::LoadInstance(VkInstance instance) {
#define GLOBAL_FUNCTION(name)
#define INSTANCE_FUNCTION(name) \
  name = reinterpret_cast<PFN_vk##name>(GetInstanceProcAddr(instance, "vk" #name));
#include "d3d12_vulkan/vulkan_functions.inc"
}

bool Succeeded(VkResult result, const char* action) {
  // Vulkan's error codes are negative. Positive codes such as VK_INCOMPLETE count as success and
  // are not logged.
  if (result >= VK_SUCCESS) return true;
  QEL_LOG_ERROR(log::gpu, "Vulkan failed to {}: {} (VkResult {})", action, DescribeError(result),
                int(result));
  return false;
}

}  // namespace qel::d3d12_vulkan
