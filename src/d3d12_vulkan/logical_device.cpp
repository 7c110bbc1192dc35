/*
 * Turns an inspected GPU into a working Vulkan device and supplies the small operations that
 * callers build objects and record commands with. Create opens the VkDevice, hands it to a
 * LogicalDevice and then adds a VMA allocator on top. Creation helpers go through Make, which ties
 * the new object to its destroy function. Command buffers are the exception, since they live and
 * die with their pool. The barrier helpers only record into a buffer that has already begun.
 */
#include "d3d12_vulkan/logical_device.h"

#include <qel/string/utf8.h>

#include <array>

#include "d3d12_vulkan/memory_allocator.h"
#include "d3d12_vulkan/test_switches.h"

namespace qel::d3d12_vulkan {
namespace {

// As the second half of a barrier this covers reads and writes of whatever kind the destination
// stages can perform.
constexpr VkAccessFlags2 kAnyAccess = VK_ACCESS_2_MEMORY_READ_BIT | VK_ACCESS_2_MEMORY_WRITE_BIT;

}  // namespace

std::unique_ptr<LogicalDevice> LogicalDevice::Create(std::shared_ptr<Instance> instance,
                                                     const PhysicalDevice& inspected) {
  const TestSwitches switches = TestSwitches::Read().value_or(TestSwitches{});
  // The switch edits a private copy. has_sparse_buffers looks at binding_family, so clearing it
  // before CreateDevice leaves the sparse features off, and the device object keeps the same
  // judgement.
  PhysicalDevice physical = inspected;
  if (switches.no_sparse_buffers) physical.binding_family.reset();
  const VulkanApi& vk = instance->vk();
  const VkDevice handle = physical.CreateDevice(vk);
  if (!handle) return nullptr;
  // From here on the object owns the handle, so a failure below still destroys the VkDevice. Its
  // allocator is then null, which vmaDestroyAllocator accepts.
  auto device = std::make_unique<LogicalDevice>(instance, physical, handle);

  std::array<VkDeviceSize, VK_MAX_MEMORY_HEAPS> heap_limits;
  // The switch counts in MiB and applies to every heap: 512 becomes 512 << 20 = 536870912 bytes.
  // VMA reads VK_WHOLE_SIZE as no limit.
  heap_limits.fill(switches.video_memory ? *switches.video_memory << 20 : VK_WHOLE_SIZE);
  // VMA fetches its other functions through these two, because static linking to Vulkan is
  // switched off in memory_allocator.h.
  const VmaVulkanFunctions functions = {vk.GetInstanceProcAddr, vk.GetDeviceProcAddr};
  // The flag demands that maintenance4 is enabled on the device, which CreateDevice does as one of
  // the required features.
  const VmaAllocatorCreateInfo info = {.flags = VMA_ALLOCATOR_CREATE_KHR_MAINTENANCE4_BIT,
                                       .physicalDevice = physical.handle,
                                       .device = handle,
                                       .pHeapSizeLimit = heap_limits.data(),
                                       .pVulkanFunctions = &functions,
                                       .instance = instance->handle(),
                                       .vulkanApiVersion = VK_API_VERSION_1_3};
  if (!Succeeded(vmaCreateAllocator(&info, &device->allocator_), "create a memory allocator"))
    return nullptr;
  return device;
}

LogicalDevice::~LogicalDevice() {
  // The allocator goes first, because it frees its memory blocks through the device. The instance
  // is released after this body, so the function table that vk_ refers to is still there for both
  // calls.
  vmaDestroyAllocator(allocator_);
  vk_.DestroyDevice(handle_, nullptr);
}

// Buffers from this pool can be submitted only to queues of queue_family, not to a separate sparse
// binding family.
Owned<VkCommandPool> LogicalDevice::MakeCommandPool(VkCommandPoolCreateFlags flags) const {
  const VkCommandPoolCreateInfo info = {.sType = VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO,
                                        .flags = flags,
                                        .queueFamilyIndex = physical_.queue_family};
  return Make(vk_.CreateCommandPool, vk_.DestroyCommandPool, info, "create a command pool");
}

Owned<VkSemaphore> LogicalDevice::MakeSemaphore(VkSemaphoreType type) const {
  // The initial value stays 0, which a binary semaphore requires and from which a timeline
  // semaphore counts up.
  const VkSemaphoreTypeCreateInfo type_info = {
      .sType = VK_STRUCTURE_TYPE_SEMAPHORE_TYPE_CREATE_INFO, .semaphoreType = type};
  const VkSemaphoreCreateInfo info = {VK_STRUCTURE_TYPE_SEMAPHORE_CREATE_INFO, &type_info};
  return Make(vk_.CreateSemaphore, vk_.DestroySemaphore, info, "create a semaphore");
}

// The result is a bare handle to a primary command buffer. Destroying the pool frees it, so it
// must not be used after that.
VkCommandBuffer LogicalDevice::AllocateCommandBuffer(VkCommandPool pool) const {
  const VkCommandBufferAllocateInfo info = {.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO,
                                            .commandPool = pool,
                                            .commandBufferCount = 1};
  VkCommandBuffer commands;
  return Succeeded(vk_.AllocateCommandBuffers(handle_, &info, &commands),
                   "allocate a command buffer")
             ? commands
             : VK_NULL_HANDLE;
}

bool LogicalDevice::BeginCommandBuffer(VkCommandBuffer commands) const {
  const VkCommandBufferBeginInfo info = {VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO};
  return Succeeded(vk_.BeginCommandBuffer(commands, &info), "begin a command buffer");
}

void LogicalDevice::RecordFullBarrier(VkCommandBuffer commands, bool to_host) const {
  // Earlier reads need no access bit, since waiting for their stages is enough. Only writes have
  // to be made available.
  const VkMemoryBarrier2 barrier = {.sType = VK_STRUCTURE_TYPE_MEMORY_BARRIER_2,
                                    .srcStageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT,
                                    .srcAccessMask = VK_ACCESS_2_MEMORY_WRITE_BIT,
                                    .dstStageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT |
                                                    (to_host ? VK_PIPELINE_STAGE_2_HOST_BIT : 0),
                                    .dstAccessMask = kAnyAccess};
  const VkDependencyInfo dependency = {.sType = VK_STRUCTURE_TYPE_DEPENDENCY_INFO,
                                       .memoryBarrierCount = 1,
                                       .pMemoryBarriers = &barrier};
  vk_.CmdPipelineBarrier2(commands, &dependency);
}

void LogicalDevice::RecordLayoutChange(VkCommandBuffer commands, VkImage image,
                                       VkImageAspectFlags aspects, VkImageLayout from,
                                       VkImageLayout to) const {
  // Covers every mip level and array layer of the given aspects. Both queue family indices stay 0
  // and thus equal, so no ownership moves. Passing UNDEFINED as `from` lets the driver discard the
  // contents.
  const VkImageMemoryBarrier2 barrier = {
      .sType = VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER_2,
      .srcStageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT,
      .srcAccessMask = VK_ACCESS_2_MEMORY_WRITE_BIT,
      .dstStageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT,
      .dstAccessMask = kAnyAccess,
      .oldLayout = from,
      .newLayout = to,
      .image = image,
      .subresourceRange = {aspects, 0, VK_REMAINING_MIP_LEVELS, 0, VK_REMAINING_ARRAY_LAYERS}};
  const VkDependencyInfo dependency = {.sType = VK_STRUCTURE_TYPE_DEPENDENCY_INFO,
                                       .imageMemoryBarrierCount = 1,
                                       .pImageMemoryBarriers = &barrier};
  vk_.CmdPipelineBarrier2(commands, &dependency);
}

void LogicalDevice::SetObjectName(VkObjectType type, void* object, const char16_t* name) const {
  if (!instance_->has_debug_utils()) return;
  // The info below only points at this string, so it has to live until the call returns.
  const std::string text = string::to_utf8(name);
  const VkDebugUtilsObjectNameInfoEXT info = {
      .sType = VK_STRUCTURE_TYPE_DEBUG_UTILS_OBJECT_NAME_INFO_EXT,
      .objectType = type,
      .objectHandle = reinterpret_cast<u64>(object),
      .pObjectName = text.c_str()};
  vk_.SetDebugUtilsObjectNameEXT(handle_, &info);
}

}  // namespace qel::d3d12_vulkan
