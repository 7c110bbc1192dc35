/*
 * Judges whether a GPU can run the layer, and creates the VkDevice for one that can. Inspect works
 * in stages: extensions, features, limits, then queues. Each stage adds unmet requirements to
 * `missing` and records optional abilities in fields that later stages and CreateDevice rely on,
 * so their order matters. The feature lists serve twice, first to test what the driver reports and
 * then to switch the same features on.
 */
#include "d3d12_vulkan/physical_device.h"

#include <algorithm>
#include <string_view>

namespace qel::d3d12_vulkan {
namespace {

// CreateDevice enables all of these without asking again, so a device that lacks one must stay
// unfit.
constexpr const char* kRequiredExtensions[] = {
    VK_KHR_PUSH_DESCRIPTOR_EXTENSION_NAME,
    VK_EXT_CUSTOM_BORDER_COLOR_EXTENSION_NAME,
    VK_EXT_DEPTH_CLIP_ENABLE_EXTENSION_NAME,
    VK_EXT_ROBUSTNESS_2_EXTENSION_NAME,
};
// 2 GiB, the buffer size that has_sparse_buffers promises.
constexpr u64 kMaxSparseBufferSize = u64{2} << 30;

// The chain of feature structures, for the query and for device creation.
struct Features {
  // The interlock structure joins the chain only on request, because a structure of an unsupported
  // extension must not be passed to the driver. This body runs after the member initializers, so
  // they do not overwrite the link.
  explicit Features(bool with_interlock) {
    if (with_interlock) border.pNext = &interlock;
  }
  // The structures point at each other by address, so the links of a copy would lead back into the
  // original.
  Features(const Features&) = delete;

  // Visitors receive the fields themselves, so they can read a queried value or set one for device
  // creation.
  void ForEachSparse(auto visit) {
    visit(core.features.sparseBinding);
    visit(core.features.sparseResidencyBuffer);
    visit(core.features.sparseResidencyAliased);
  }
  // A feature added here is both demanded by InspectFeatures and enabled by CreateDevice, so the
  // two cannot drift apart.
  void ForEachRequired(auto visit) {
// The field's name becomes the text that ends up in `missing`.
#define REQUIRE_FEATURE(group, name) visit(#name, group.name)
    REQUIRE_FEATURE(core.features, depthBiasClamp);
    REQUIRE_FEATURE(core.features, depthClamp);
    REQUIRE_FEATURE(core.features, fillModeNonSolid);
    REQUIRE_FEATURE(core.features, fragmentStoresAndAtomics);
    REQUIRE_FEATURE(core.features, fullDrawIndexUint32);
    REQUIRE_FEATURE(core.features, geometryShader);
    REQUIRE_FEATURE(core.features, independentBlend);
    REQUIRE_FEATURE(core.features, occlusionQueryPrecise);
    REQUIRE_FEATURE(core.features, robustBufferAccess);
    REQUIRE_FEATURE(core.features, sampleRateShading);
    REQUIRE_FEATURE(core.features, samplerAnisotropy);
    REQUIRE_FEATURE(core.features, shaderClipDistance);
    REQUIRE_FEATURE(core.features, shaderCullDistance);
    REQUIRE_FEATURE(core.features, shaderSampledImageArrayDynamicIndexing);
    REQUIRE_FEATURE(core.features, shaderStorageImageExtendedFormats);
    REQUIRE_FEATURE(core.features, shaderStorageImageWriteWithoutFormat);
    REQUIRE_FEATURE(core.features, tessellationShader);
    REQUIRE_FEATURE(core.features, textureCompressionBC);
    REQUIRE_FEATURE(core.features, vertexPipelineStoresAndAtomics);
    REQUIRE_FEATURE(v11, shaderDrawParameters);
    REQUIRE_FEATURE(v12, descriptorBindingPartiallyBound);
    REQUIRE_FEATURE(v12, descriptorBindingSampledImageUpdateAfterBind);
    REQUIRE_FEATURE(v12, descriptorBindingUpdateUnusedWhilePending);
    REQUIRE_FEATURE(v12, descriptorBindingVariableDescriptorCount);
    REQUIRE_FEATURE(v12, runtimeDescriptorArray);
    REQUIRE_FEATURE(v12, samplerMirrorClampToEdge);
    REQUIRE_FEATURE(v12, timelineSemaphore);
    REQUIRE_FEATURE(v13, dynamicRendering);
    REQUIRE_FEATURE(v13, maintenance4);
    REQUIRE_FEATURE(v13, shaderDemoteToHelperInvocation);
    REQUIRE_FEATURE(v13, shaderTerminateInvocation);
    REQUIRE_FEATURE(v13, synchronization2);
    REQUIRE_FEATURE(robustness, nullDescriptor);
    REQUIRE_FEATURE(robustness, robustBufferAccess2);
    REQUIRE_FEATURE(robustness, robustImageAccess2);
    REQUIRE_FEATURE(depth_clip, depthClipEnable);
    REQUIRE_FEATURE(border, customBorderColors);
    REQUIRE_FEATURE(border, customBorderColorWithoutFormat);
#undef REQUIRE_FEATURE
  }

  // The chain runs from the bottom up: core, v11, v12, v13, robustness, depth_clip, border and, if
  // wanted, interlock. Passing &core therefore reaches them all.
  VkPhysicalDeviceFragmentShaderInterlockFeaturesEXT interlock = {
      VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FRAGMENT_SHADER_INTERLOCK_FEATURES_EXT};
  VkPhysicalDeviceCustomBorderColorFeaturesEXT border = {
      VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_CUSTOM_BORDER_COLOR_FEATURES_EXT};
  VkPhysicalDeviceDepthClipEnableFeaturesEXT depth_clip = {
      VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_DEPTH_CLIP_ENABLE_FEATURES_EXT, &border};
  VkPhysicalDeviceRobustness2FeaturesEXT robustness = {
      VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_ROBUSTNESS_2_FEATURES_EXT, &depth_clip};
  VkPhysicalDeviceVulkan13Features v13 = {VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_3_FEATURES,
                                          &robustness};
  VkPhysicalDeviceVulkan12Features v12 = {VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_2_FEATURES,
                                          &v13};
  VkPhysicalDeviceVulkan11Features v11 = {VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_1_FEATURES,
                                          &v12};
  VkPhysicalDeviceFeatures2 core = {VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FEATURES_2, &v11};
};

// Records the failure and carries on, so that one inspection stage reports everything it finds
// lacking.
void Require(PhysicalDevice& device, const char* what, bool is_met) {
  if (!is_met) device.missing.emplace_back(what);
}

void InspectExtensions(const VulkanApi& vk, PhysicalDevice& device) {
  const auto extensions = Enumerate<VkExtensionProperties>(vk.EnumerateDeviceExtensionProperties,
                                                           device.handle, nullptr);
  // The string_view makes this a comparison of text. Two character pointers would compare by
  // address.
  const auto has = [&](std::string_view name) {
    return std::ranges::any_of(
        extensions, [&](const auto& extension) { return name == extension.extensionName; });
  };
  for (const char* name : kRequiredExtensions) Require(device, name, has(name));
  // These four are optional, so their absence does not make the device unfit.
  device.has_swap_chain = has(VK_KHR_SWAPCHAIN_EXTENSION_NAME);
  device.has_host_memory_import = has(VK_EXT_EXTERNAL_MEMORY_HOST_EXTENSION_NAME);
  device.has_stencil_export = has(VK_EXT_SHADER_STENCIL_EXPORT_EXTENSION_NAME);
  // For now this means only that the extension exists. InspectFeatures narrows it to the feature
  // that is really used.
  device.has_interlock = has(VK_EXT_FRAGMENT_SHADER_INTERLOCK_EXTENSION_NAME);
}

// Many integrated GPUs lack shaderStorageImageReadWithoutFormat but have it for single formats,
// which Vulkan 1.3 accepts too. The only typed UAV that shaders read is an R32_UINT buffer.
bool CanReadStorageWords(const VulkanApi& vk, VkPhysicalDevice device) {
  // The bit tested below exists only in the 64-bit flags of this structure, which the driver fills
  // through the chain.
  VkFormatProperties3 extended = {VK_STRUCTURE_TYPE_FORMAT_PROPERTIES_3};
  VkFormatProperties2 properties = {VK_STRUCTURE_TYPE_FORMAT_PROPERTIES_2, &extended};
  vk.GetPhysicalDeviceFormatProperties2(device, VK_FORMAT_R32_UINT, &properties);
  return extended.bufferFeatures & VK_FORMAT_FEATURE_2_STORAGE_READ_WITHOUT_FORMAT_BIT;
}

void InspectFeatures(const VulkanApi& vk, PhysicalDevice& device) {
  Features features(device.has_interlock);
  vk.GetPhysicalDeviceFeatures2(device.handle, &features.core);
  features.ForEachRequired([&](const char* name, VkBool32 value) { Require(device, name, value); });
  // Without the extension the structure was not in the chain, so the field still holds its initial
  // zero and the flag stays false.
  device.has_interlock = features.interlock.fragmentShaderPixelInterlock;
  device.has_storage_word_reads = CanReadStorageWords(vk, device.handle);
  // Either form of support is enough. CreateDevice enables the device-wide feature only when the
  // one for the single format is absent.
  Require(
      device, "shaderStorageImageReadWithoutFormat for R32_UINT buffers",
      device.has_storage_word_reads || features.core.features.shaderStorageImageReadWithoutFormat);
}

void InspectLimits(const VulkanApi& vk, PhysicalDevice& device) {
  VkPhysicalDevicePushDescriptorPropertiesKHR push = {
      VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_PUSH_DESCRIPTOR_PROPERTIES_KHR};
  VkPhysicalDeviceVulkan13Properties v13 = {VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_3_PROPERTIES,
                                            &push};
  VkPhysicalDeviceVulkan12Properties v12 = {VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_2_PROPERTIES,
                                            &v13};
  VkPhysicalDeviceVulkan11Properties v11 = {VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_1_PROPERTIES,
                                            &v12};
  VkPhysicalDeviceProperties2 core = {VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_PROPERTIES_2, &v11};
  vk.GetPhysicalDeviceProperties2(device.handle, &core);
  const VkPhysicalDeviceLimits& limits = core.properties.limits;

  Require(device, "2^27 texel buffer elements",
          limits.maxTexelBufferElements >= kMaxTexelBufferElements);
  // An alignment limit is better when smaller: 4 or 16 passes, 64 does not.
  Require(device, "16-byte texel buffer alignment", limits.minTexelBufferOffsetAlignment <= 16);
  Require(device, "32 push descriptors", push.maxPushDescriptors >= kMaxPushedDescriptors);
  // The pushed descriptors are counted on top of the largest heap, so the limit must reach 262144
  // + 32 = 262176. For samplers below it is 2048 + 32 = 2080.
  Require(device, "262144 update-after-bind images",
          v12.maxPerStageDescriptorUpdateAfterBindSampledImages >=
              kMaxViewHeapSize + kMaxPushedDescriptors);
  Require(device, "2048 update-after-bind samplers",
          v12.maxPerStageDescriptorUpdateAfterBindSamplers >=
              kMaxSamplerHeapSize + kMaxPushedDescriptors);
  Require(device, "shaderSignedZeroInfNanPreserveFloat32",
          v12.shaderSignedZeroInfNanPreserveFloat32);

  // The smaller limit decides: with allocations up to 4 GiB and buffers up to 2 GiB, the result is
  // 2 GiB.
  device.max_buffer_size = std::min(v11.maxMemoryAllocationSize, v13.maxBufferSize);
  device.has_denorm_flush = v12.shaderDenormFlushToZeroFloat32;

  // Recognised by driver ID, because the differences handled below do not show in the queried
  // features.
  const bool is_lavapipe = v12.driverID == VK_DRIVER_ID_MESA_LLVMPIPE;
  device.has_ordered_fragments = device.has_interlock || is_lavapipe;
  device.needs_sparse_aliases = is_lavapipe;
  // Lavapipe's D24 returns over a third of all values off by one.
  VkFormatProperties d24s8;
  vk.GetPhysicalDeviceFormatProperties(device.handle, VK_FORMAT_D24_UNORM_S8_UINT, &d24s8);
  // Only optimal tiling counts here. A device without this format as a depth attachment gets
  // false, just like Lavapipe.
  device.has_exact_d24s8 = !is_lavapipe && (d24s8.optimalTilingFeatures &
                                            VK_FORMAT_FEATURE_DEPTH_STENCIL_ATTACHMENT_BIT);
}

// Needs max_buffer_size and needs_sparse_aliases, so InspectLimits must have run before.
bool HasSparseFeatures(const VulkanApi& vk, const PhysicalDevice& device) {
  Features features(false);
  vk.GetPhysicalDeviceFeatures2(device.handle, &features.core);
  // AMD's driver reports 4 GiB of sparse address space, but that limits only each single buffer.
  bool has_all = device.max_buffer_size >= kMaxSparseBufferSize;
  // A single absent feature turns the result false, since CreateDevice enables all three together.
  features.ForEachSparse([&](VkBool32 value) { has_all &= value == VK_TRUE; });
  // Aliasing needs imported host memory and buffer addresses as well. CreateDevice enables both
  // under the same condition, so a device without them must not claim sparse buffers.
  return has_all && (!device.needs_sparse_aliases ||
                     (device.has_host_memory_import && features.v12.bufferDeviceAddress));
}

void InspectQueues(const VulkanApi& vk, PhysicalDevice& device) {
  constexpr VkQueueFlags kNeeded = VK_QUEUE_GRAPHICS_BIT | VK_QUEUE_COMPUTE_BIT;
  const auto families =
      Enumerate<VkQueueFamilyProperties>(vk.GetPhysicalDeviceQueueFamilyProperties, device.handle);
  // Takes the first family that has both bits. Comparing with the whole mask rejects a family that
  // offers only compute.
  const auto family = std::ranges::find_if(
      families, [](const auto& candidate) { return (candidate.queueFlags & kNeeded) == kNeeded; });
  Require(device, "a graphics and compute queue", family != families.end());
  // If no family matched, this is the number of families and no valid index. The requirement above
  // has then made the device unfit, so the return below comes before `family` is dereferenced.
  device.queue_family = u32(family - families.begin());

  if (!device.is_fit() || !HasSparseFeatures(vk, device)) return;
  // The main family is preferred, as it saves a second queue. If family 0 draws but cannot bind
  // and family 1 can, binding_family becomes 1.
  const auto can_bind = [](const auto& candidate) {
    return candidate.queueFlags & VK_QUEUE_SPARSE_BINDING_BIT;
  };
  // AMD's driver has a family only for this.
  const auto binding_family = can_bind(*family) ? family : std::ranges::find_if(families, can_bind);
  if (binding_family != families.end())
    device.binding_family = u32(binding_family - families.begin());
}

}  // namespace

PhysicalDevice PhysicalDevice::Inspect(const VulkanApi& vk, VkPhysicalDevice handle) {
  PhysicalDevice device = {handle};
  vk.GetPhysicalDeviceProperties(handle, &device.properties);
  // The major version sits above the minor one in the packed number, so a plain comparison orders
  // versions correctly and patch numbers do no harm.
  Require(device, "Vulkan 1.3", device.properties.apiVersion >= VK_API_VERSION_1_3);
  InspectExtensions(vk, device);
  // The other queries name structures that only exist with that version and those extensions.
  if (!device.is_fit()) return device;
  // The order is fixed: limits use the interlock flag settled by the features, and queues use the
  // buffer size and alias flag set by the limits.
  InspectFeatures(vk, device);
  InspectLimits(vk, device);
  InspectQueues(vk, device);
  return device;
}

// Expects a device that passed Inspect. Required extensions and features are requested untested,
// and vkCreateDevice fails if one is unsupported.
VkDevice PhysicalDevice::CreateDevice(const VulkanApi& vk) const {
  std::vector<const char*> extensions(std::begin(kRequiredExtensions),
                                      std::end(kRequiredExtensions));
  if (has_swap_chain) extensions.push_back(VK_KHR_SWAPCHAIN_EXTENSION_NAME);
  if (has_stencil_export) extensions.push_back(VK_EXT_SHADER_STENCIL_EXPORT_EXTENSION_NAME);
  if (has_interlock) extensions.push_back(VK_EXT_FRAGMENT_SHADER_INTERLOCK_EXTENSION_NAME);

  Features features(has_interlock);
  // Starts from a zeroed chain and not from the queried values, so features outside these lists
  // stay off unless set below.
  features.ForEachRequired([](const char*, VkBool32& value) { value = VK_TRUE; });
  if (has_sparse_buffers()) {
    features.ForEachSparse([](VkBool32& value) { value = VK_TRUE; });
    if (needs_sparse_aliases) {
      extensions.push_back(VK_EXT_EXTERNAL_MEMORY_HOST_EXTENSION_NAME);
      features.v12.bufferDeviceAddress = VK_TRUE;
    }
  }
  // When the flag is false the structure is not in the chain, and this write has no effect on the
  // driver.
  features.interlock.fragmentShaderPixelInterlock = has_interlock;
  // If the single format cannot be read without a declared format, Inspect has made sure that this
  // feature exists.
  features.core.features.shaderStorageImageReadWithoutFormat = !has_storage_word_reads;

  // The queue descriptions point at this variable, so it must outlive the vkCreateDevice call.
  const float priority = 1;
  const auto describe_queue = [&](u32 family) {
    return VkDeviceQueueCreateInfo{.sType = VK_STRUCTURE_TYPE_DEVICE_QUEUE_CREATE_INFO,
                                   .queueFamilyIndex = family,
                                   .queueCount = 1,
                                   .pQueuePriorities = &priority};
  };
  // Without a separate binding family both entries name the same one. Vulkan forbids listing a
  // family twice like this, so the count below drops the second: families 0 and 1 give 2 entries,
  // 0 and none give 1.
  const VkDeviceQueueCreateInfo queues[] = {describe_queue(queue_family),
                                            describe_queue(binding_family.value_or(queue_family))};
  // The features travel through pNext, so pEnabledFeatures has to stay null.
  const VkDeviceCreateInfo info = {
      .sType = VK_STRUCTURE_TYPE_DEVICE_CREATE_INFO,
      .pNext = &features.core,
      .queueCreateInfoCount = queues[1].queueFamilyIndex == queue_family ? 1u : 2u,
      .pQueueCreateInfos = queues,
      .enabledExtensionCount = u32(extensions.size()),
      .ppEnabledExtensionNames = extensions.data()};
  VkDevice device;
  return Succeeded(vk.CreateDevice(handle, &info, nullptr, &device), "create a device")
             ? device
             : VK_NULL_HANDLE;
}

}  // namespace qel::d3d12_vulkan
