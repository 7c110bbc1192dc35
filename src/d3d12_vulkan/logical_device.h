#pragma once

#include <memory>
#include <utility>

#include "d3d12_vulkan/instance.h"

using VmaAllocator = struct VmaAllocator_T*;

namespace qel::d3d12_vulkan {

// Owns a Vulkan object. It must not outlive its device.
template <typename Handle>
class Owned {
 public:
  using Destroy = void (*)(VkDevice, Handle, const VkAllocationCallbacks*);

  Owned() = default;
  Owned(VkDevice device, Handle handle, Destroy destroy)
      : device_(device), handle_(handle), destroy_(destroy) {}
  Owned(Owned&& other) noexcept { *this = std::move(other); }
  Owned& operator=(Owned&& other) noexcept {
    std::swap(device_, other.device_);
    std::swap(handle_, other.handle_);
    std::swap(destroy_, other.destroy_);
    return *this;
  }
  ~Owned() {
    if (handle_) destroy_(device_, handle_, nullptr);
  }

  operator Handle() const { return handle_; }

 private:
  VkDevice device_ = VK_NULL_HANDLE;
  Handle handle_ = VK_NULL_HANDLE;
  Destroy destroy_ = nullptr;
};

// The VkDevice and its memory allocator. Thread-safe.
class LogicalDevice {
 public:
  // Null on failure.
  static std::unique_ptr<LogicalDevice> Create(std::shared_ptr<Instance> instance,
                                               const PhysicalDevice& physical);

  LogicalDevice(std::shared_ptr<Instance> instance, const PhysicalDevice& physical, VkDevice handle)
      : instance_(std::move(instance)),
        vk_(instance_->vk()),
        physical_(physical),
        handle_(handle) {}
  LogicalDevice(const LogicalDevice&) = delete;
  ~LogicalDevice();

  const Instance& instance() const { return *instance_; }
  const VulkanApi& vk() const { return vk_; }
  const PhysicalDevice& physical() const { return physical_; }
  const VkPhysicalDeviceLimits& limits() const { return physical_.properties.limits; }
  VkDevice handle() const { return handle_; }
  VmaAllocator allocator() const { return allocator_; }

  // Calls a vkCreate function of the usual form. A failure is logged and returns null.
  template <typename Info, typename Handle>
  Owned<Handle> Make(VkResult (*create)(VkDevice, const Info*, const VkAllocationCallbacks*,
                                        Handle*),
                     typename Owned<Handle>::Destroy destroy, const Info& info,
                     const char* action) const {
    Handle object;
    if (!Succeeded(create(handle_, &info, nullptr, &object), action)) return {};
    return {handle_, object, destroy};
  }
  Owned<VkCommandPool> MakeCommandPool(VkCommandPoolCreateFlags flags) const;
  Owned<VkSemaphore> MakeSemaphore(VkSemaphoreType type) const;
  // Null on failure.
  VkCommandBuffer AllocateCommandBuffer(VkCommandPool pool) const;
  bool BeginCommandBuffer(VkCommandBuffer commands) const;

  // Makes all earlier writes visible to all later commands, and with `to_host` to the CPU. Images
  // stay in the GENERAL layout, so this serves for every resource barrier.
  void RecordFullBarrier(VkCommandBuffer commands, bool to_host = false) const;
  void RecordLayoutChange(VkCommandBuffer commands, VkImage image, VkImageAspectFlags aspects,
                          VkImageLayout from, VkImageLayout to) const;

  void SetObjectName(VkObjectType type, void* object, const char16_t* name) const;

 private:
  const std::shared_ptr<Instance> instance_;
  const VulkanApi& vk_;
  const PhysicalDevice physical_;
  const VkDevice handle_;
  VmaAllocator allocator_ = nullptr;
};

}  // namespace qel::d3d12_vulkan
