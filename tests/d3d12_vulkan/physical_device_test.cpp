/*
 * Inspects a Vulkan device through a function table in which single entries are replaced, to see
 * what is reported as missing and which queue family binds sparse memory. The fixture loads the
 * real functions, copies them to a second table and passes that one to Inspect. Replacements call
 * the real function first where they change only part of the answer, and they add up within a
 * test.
 */
#include "d3d12_vulkan/physical_device.h"

#include <catch2/catch_test_macros.hpp>

namespace qel::d3d12_vulkan {
namespace {

// Lavapipe, with answers that a test may alter.
struct AlteredDriver {
  AlteredDriver() {
    REQUIRE(real.LoadGlobal());
    const VkApplicationInfo application = {.sType = VK_STRUCTURE_TYPE_APPLICATION_INFO,
                                           .apiVersion = VK_API_VERSION_1_3};
    const VkInstanceCreateInfo info = {.sType = VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO,
                                       .pApplicationInfo = &application};
    REQUIRE(real.CreateInstance(&info, nullptr, &instance) == VK_SUCCESS);
    real.LoadInstance(instance);
    vk = real;
  }
  // Goes through the unaltered table, so replacements cannot affect the clean-up.
  ~AlteredDriver() { real.DestroyInstance(instance, nullptr); }

  PhysicalDevice Inspect() const {
    return PhysicalDevice::Inspect(
        vk, Enumerate<VkPhysicalDevice>(vk.EnumeratePhysicalDevices, instance).at(0));
  }
  std::vector<std::string> FindMissing() const { return Inspect().missing; }

  // Static because the replacements become plain function pointers: their lambdas can capture
  // nothing and reach the real functions only this way.
  static inline VulkanApi real;
  VulkanApi vk;
  VkInstance instance;
};

TEST_CASE_METHOD(AlteredDriver, "an unfit device is told everything that it lacks") {
  CHECK(FindMissing().empty());

  vk.GetPhysicalDeviceFeatures2 = [](VkPhysicalDevice device, VkPhysicalDeviceFeatures2* features) {
    real.GetPhysicalDeviceFeatures2(device, features);
    features->features.geometryShader = VK_FALSE;
  };
  vk.GetPhysicalDeviceProperties2 = [](VkPhysicalDevice device,
                                       VkPhysicalDeviceProperties2* properties) {
    real.GetPhysicalDeviceProperties2(device, properties);
    properties->properties.limits.maxTexelBufferElements = 65536;
  };
  // The feature replaced first is still off, so both shortcomings are listed, in this order.
  CHECK(FindMissing() == std::vector<std::string>{"geometryShader", "2^27 texel buffer elements"});

  // An older driver must not be asked about structures that it does not know.
  vk.GetPhysicalDeviceProperties = [](VkPhysicalDevice, VkPhysicalDeviceProperties* properties) {
    *properties = {.apiVersion = VK_API_VERSION_1_2};
  };
  // The version stands alone although the two earlier shortcomings remain, which shows that
  // nothing further was asked.
  CHECK(FindMissing() == std::vector<std::string>{"Vulkan 1.3"});
}

TEST_CASE_METHOD(AlteredDriver, "storage reads without a format are needed only for R32_UINT") {
  vk.GetPhysicalDeviceFeatures2 = [](VkPhysicalDevice device, VkPhysicalDeviceFeatures2* features) {
    real.GetPhysicalDeviceFeatures2(device, features);
    features->features.shaderStorageImageReadWithoutFormat = VK_FALSE;
  };
  CHECK(FindMissing().empty());
  // Writes nothing, so no format reports the ability to be read without a format. Only then does
  // the disabled feature count as a shortcoming.
  vk.GetPhysicalDeviceFormatProperties2 = [](VkPhysicalDevice, VkFormat, VkFormatProperties2*) {};
  CHECK(FindMissing().size() == 1);
}

TEST_CASE_METHOD(AlteredDriver, "sparse buffers get their memory from any family that can bind") {
  CHECK(Inspect().binding_family == 0);
  vk.GetPhysicalDeviceQueueFamilyProperties = [](VkPhysicalDevice, u32* count,
                                                 VkQueueFamilyProperties* families) {
    *count = 2;
    // Vulkan callers ask twice, first without an array to learn the count.
    if (!families) return;
    families[0] = {VK_QUEUE_GRAPHICS_BIT | VK_QUEUE_COMPUTE_BIT, 1};
    // Only this family can bind sparse memory, and it can do nothing else, so the choice must move
    // away from family 0.
    families[1] = {VK_QUEUE_SPARSE_BINDING_BIT, 1};
  };
  CHECK(Inspect().binding_family == 1);
  vk.GetPhysicalDeviceFeatures2 = [](VkPhysicalDevice device, VkPhysicalDeviceFeatures2* features) {
    real.GetPhysicalDeviceFeatures2(device, features);
    features->features.sparseResidencyAliased = VK_FALSE;
  };
  // Without aliasing, sparse buffers are given up, yet the device still counts as fit.
  CHECK_FALSE(Inspect().has_sparse_buffers());
  CHECK(FindMissing().empty());
}

}  // namespace
}  // namespace qel::d3d12_vulkan
