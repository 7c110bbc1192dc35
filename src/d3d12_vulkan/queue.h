// The device's one Vulkan queue.
//
// Every submission signals a timeline semaphore with its serial number. Fences, swap chains and the
// queue's own housekeeping all track the GPU by these serials. New resources get their first layout
// change, and their zeroes, at the head of the next submission. After a failure the device counts
// as lost: nothing runs and no wait blocks.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <span>

#include "d3d12_vulkan/storage.h"

namespace qel::d3d12_vulkan {

class Queue {
 public:
  struct Submission {
    // Commands of the layer's own, which run before `lists`.
    std::function<void(VkCommandBuffer)> record;
    std::span<const VkCommandBuffer> lists;
    // Binary semaphores, for presenting; with a value, `wait` is a timeline semaphore.
    VkSemaphore wait = VK_NULL_HANDLE;
    VkSemaphore signal = VK_NULL_HANDLE;
    u64 wait_value = 0;
  };

  // Null on failure.
  static std::unique_ptr<Queue> Create(const LogicalDevice& device);

  explicit Queue(const LogicalDevice& device);
  ~Queue() { WaitIdle(); }

  // Skipped if the resource is released before the next submission.
  void Initialize(const std::shared_ptr<Image>& image, bool zero);
  void Zero(const std::shared_ptr<Buffer>& buffer);

  // False when the device is lost.
  bool Submit(const Submission& submission);
  VkResult Present(const VkPresentInfoKHR& info);
  // Gives memory to a part of a sparse buffer, and zeroes it on request. Later submissions wait for
  // it on the GPU.
  void Bind(const Buffer& buffer, const VkSparseMemoryBind& memory, bool zero);

  u64 last_serial() const { return last_serial_; }
  // UINT64_MAX when the device is lost.
  u64 GetCompletedSerial();
  void Wait(u64 serial);
  void WaitIdle();

  bool is_lost() const { return is_lost_; }
  void SetLost();

  // Guards the state of all fences, and is notified when a fence is signalled or the device is
  // lost. Taken last.
  std::mutex& fence_mutex() { return fence_mutex_; }
  std::condition_variable& fence_changed() { return fence_changed_; }

 private:
  struct NewImage {
    std::weak_ptr<Image> image;
    bool zero;
  };
  // The layer's own commands in one submission, and what they use.
  struct Prologue {
    u64 serial = 0;
    VkCommandBuffer commands = VK_NULL_HANDLE;
    std::vector<std::shared_ptr<void>> storage;
  };

  bool ShouldLoseDeviceForTest() const;
  void RetirePrologues();
  VkCommandBuffer RecordPrologue(const Submission& submission);
  bool RecordZeroing(const Image& image, Prologue& prologue);
  bool SubmitLocked(const Submission& submission);

  const LogicalDevice& device_;
  const bool has_test_switches_;
  VkQueue handle_ = VK_NULL_HANDLE;
  VkQueue binding_handle_ = VK_NULL_HANDLE;  // May be the same one.
  Owned<VkSemaphore> timeline_;
  Owned<VkSemaphore> bindings_;  // Counts them.
  std::atomic<u64> last_serial_ = 0;
  std::atomic<bool> is_lost_ = false;

  std::mutex mutex_;  // Guards the VkQueues and the following.
  u64 binding_count_ = 0;
  Owned<VkCommandPool> command_pool_;
  std::vector<VkCommandBuffer> spare_commands_;
  std::deque<Prologue> running_prologues_;

  // Apart from `mutex_`, so that creating a resource never waits for a present.
  std::mutex new_resources_mutex_;
  std::vector<NewImage> new_images_;
  std::vector<std::weak_ptr<Buffer>> new_buffers_;

  std::mutex fence_mutex_;
  std::condition_variable fence_changed_;
};

}  // namespace qel::d3d12_vulkan
