/*
 * Feeds command buffers to the GPU and tracks their progress by serial numbers. Submit takes the
 * mutex and calls SubmitLocked, which recycles finished prologues, records a new one and submits
 * it ahead of the caller's lists. The prologue lays out and zeroes the resources that Initialize
 * and Zero have queued, then runs the caller's own commands. Bind gives memory to sparse buffers
 * on a possibly different queue and sends a submission that waits for it. A failed submission
 * marks the device as lost, after which GetCompletedSerial reports the highest possible serial.
 */
#include "d3d12_vulkan/queue.h"

#include <qel/bits.h>
#include <qel/logging.h>

#include <cstring>

namespace qel::d3d12_vulkan {
namespace {

// Vulkan ignores the value for a binary semaphore, so 0 serves there.
VkSemaphoreSubmitInfo AtAllCommands(VkSemaphore semaphore, u64 value = 0) {
  return {.sType = VK_STRUCTURE_TYPE_SEMAPHORE_SUBMIT_INFO,
          .semaphore = semaphore,
          .value = value,
          .stageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT};
}

}  // namespace

std::unique_ptr<Queue> Queue::Create(const LogicalDevice& device) {
  auto queue = std::make_unique<Queue>(device);
  return queue->timeline_ && queue->bindings_ && queue->command_pool_ ? std::move(queue) : nullptr;
}

Queue::Queue(const LogicalDevice& device)
    : device_(device),
      has_test_switches_(TestSwitches::Read().has_value()),
      timeline_(device.MakeSemaphore(VK_SEMAPHORE_TYPE_TIMELINE)),
      bindings_(device.MakeSemaphore(VK_SEMAPHORE_TYPE_TIMELINE)),
      command_pool_(device.MakeCommandPool(VK_COMMAND_POOL_CREATE_RESET_COMMAND_BUFFER_BIT)) {
  const PhysicalDevice& physical = device.physical();
  device.vk().GetDeviceQueue(device.handle(), physical.queue_family, 0, &handle_);
  if (physical.has_sparse_buffers())
    device.vk().GetDeviceQueue(device.handle(), *physical.binding_family, 0, &binding_handle_);
}

void Queue::Initialize(const std::shared_ptr<Image>& image, bool zero) {
  const std::lock_guard lock(new_resources_mutex_);
  // Only a weak reference is kept, so a queued image can still be freed before the next
  // submission.
  new_images_.push_back({image, zero});
}

void Queue::Zero(const std::shared_ptr<Buffer>& buffer) {
  // Memory that the CPU can reach is zeroed at once, without the GPU; other buffers wait for the
  // next prologue.
  if (buffer->mapping()) {
    std::memset(buffer->mapping(), 0, buffer->size());
    return;
  }
  const std::lock_guard lock(new_resources_mutex_);
  new_buffers_.push_back(buffer);
}

bool Queue::Submit(const Submission& submission) {
  const std::lock_guard lock(mutex_);
  if (is_lost_) return false;
  if (!ShouldLoseDeviceForTest() && SubmitLocked(submission)) return true;
  // Once every fence reads as complete, the caller releases what earlier submissions still use.
  device_.vk().QueueWaitIdle(handle_);
  SetLost();
  return false;
}

VkResult Queue::Present(const VkPresentInfoKHR& info) {
  const std::lock_guard lock(mutex_);
  return device_.vk().QueuePresentKHR(handle_, &info);
}

void Queue::Bind(const Buffer& buffer, const VkSparseMemoryBind& memory, bool zero) {
  std::unique_lock lock(mutex_);
  if (is_lost_) return;
  // A timeline semaphore may only grow. The count moves on only after success: from 4, this
  // signals 5, and if binding fails, the next attempt uses 5 again.
  const u64 number = binding_count_ + 1;
  const VkTimelineSemaphoreSubmitInfo values = {
      .sType = VK_STRUCTURE_TYPE_TIMELINE_SEMAPHORE_SUBMIT_INFO,
      .signalSemaphoreValueCount = 1,
      .pSignalSemaphoreValues = &number};
  const VkSparseBufferMemoryBindInfo binding = {buffer.sparse_handle(), 1, &memory};
  const VkSemaphore semaphore = bindings_;
  const VkBindSparseInfo info = {.sType = VK_STRUCTURE_TYPE_BIND_SPARSE_INFO,
                                 .pNext = &values,
                                 .bufferBindCount = 1,
                                 .pBufferBinds = &binding,
                                 .signalSemaphoreCount = 1,
                                 .pSignalSemaphores = &semaphore};
  if (!Succeeded(device_.vk().QueueBindSparse(binding_handle_, 1, &info, VK_NULL_HANDLE),
                 "bind memory to a buffer")) {
    return;
  }
  binding_count_ = number;
  // Submit locks the same mutex, which is not recursive.
  lock.unlock();
  // Capturing locals by reference works because Submit calls this, if at all, before it returns.
  const auto fill = [&](VkCommandBuffer commands) {
    if (!zero) return;
    device_.vk().CmdFillBuffer(commands, buffer.handle(), memory.resourceOffset, memory.size, 0);
  };
  // Even if it is empty, all later submissions, and whoever waits for them, wait for the memory.
  Submit({.record = fill, .wait = semaphore, .wait_value = number});
}

u64 Queue::GetCompletedSerial() {
  u64 serial = 0;
  if (!is_lost_ &&
      !Succeeded(device_.vk().GetSemaphoreCounterValue(device_.handle(), timeline_, &serial),
                 "read a semaphore")) {
    SetLost();
  }
  // With the maximum, every serial compares as complete, so nobody keeps waiting for a lost
  // device. The flag is read again because the call above may just have set it.
  return is_lost_ ? UINT64_MAX : serial;
}

void Queue::Wait(u64 serial) {
  const VkSemaphore timeline = timeline_;
  // This returns once the timeline reaches `serial` or a later one. It holds no mutex, so other
  // threads can submit meanwhile.
  const VkSemaphoreWaitInfo info = {.sType = VK_STRUCTURE_TYPE_SEMAPHORE_WAIT_INFO,
                                    .semaphoreCount = 1,
                                    .pSemaphores = &timeline,
                                    .pValues = &serial};
  if (!is_lost_ && !Succeeded(device_.vk().WaitSemaphores(device_.handle(), &info, UINT64_MAX),
                              "wait for the GPU")) {
    SetLost();
  }
}

void Queue::WaitIdle() {
  // Vulkan demands that nobody else uses the queue during the wait, so submitting and presenting
  // block until it ends.
  const std::lock_guard lock(mutex_);
  if (device_.vk().QueueWaitIdle(handle_) == VK_ERROR_DEVICE_LOST) SetLost();
}

void Queue::SetLost() {
  // Only the first call goes on to log and notify. That call locks the fence mutex, so its caller
  // must not hold it already.
  if (is_lost_.exchange(true)) return;
  QEL_LOG_ERROR(log::gpu, "The Vulkan device was lost");
  // Without the lock, a thread that has just seen the device as working but does not sleep yet
  // could miss the notification.
  const std::lock_guard lock(fence_mutex_);
  fence_changed_.notify_all();
}

bool Queue::ShouldLoseDeviceForTest() const {
  if (!has_test_switches_) return false;
  // With a value of 3, serials 1 to 3 are submitted and the fourth submission fails. Without a
  // value the limit is never reached.
  return last_serial_ >=
         TestSwitches::Read().value_or(TestSwitches{}).lose_device.value_or(UINT64_MAX);
}

void Queue::RetirePrologues() {
  if (running_prologues_.empty()) return;
  const u64 completed = GetCompletedSerial();
  // Serials grow along the deque, so the first unfinished one ends the search: with 5, 6 and 7
  // running and 6 completed, 5 and 6 retire. Popping one also releases the resources it kept
  // alive.
  while (!running_prologues_.empty() && running_prologues_.front().serial <= completed) {
    spare_commands_.push_back(running_prologues_.front().commands);
    running_prologues_.pop_front();
  }
}

bool Queue::SubmitLocked(const Submission& submission) {
  RetirePrologues();
  std::vector<VkCommandBufferSubmitInfo> commands;
  const auto add = [&](VkCommandBuffer buffer) {
    commands.push_back(
        {.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_SUBMIT_INFO, .commandBuffer = buffer});
  };
  const VkCommandBuffer prologue = RecordPrologue(submission);
  if (!prologue) return false;
  add(prologue);
  for (VkCommandBuffer list : submission.lists) add(list);

  const VkSemaphoreSubmitInfo wait = AtAllCommands(submission.wait, submission.wait_value);
  // The timeline comes first so that a count of 1 leaves out the optional binary semaphore.
  const VkSemaphoreSubmitInfo signals[] = {AtAllCommands(timeline_, last_serial_ + 1),
                                           AtAllCommands(submission.signal)};
  const VkSubmitInfo2 info = {.sType = VK_STRUCTURE_TYPE_SUBMIT_INFO_2,
                              .waitSemaphoreInfoCount = submission.wait ? 1u : 0u,
                              .pWaitSemaphoreInfos = &wait,
                              .commandBufferInfoCount = u32(commands.size()),
                              .pCommandBufferInfos = commands.data(),
                              .signalSemaphoreInfoCount = submission.signal ? 2u : 1u,
                              .pSignalSemaphoreInfos = signals};
  if (!Succeeded(device_.vk().QueueSubmit2(handle_, 1, &info, VK_NULL_HANDLE), "submit commands"))
    return false;
  // Counting only after success keeps `last_serial_` at a serial that the GPU will signal; waiting
  // for a refused one would never end.
  ++last_serial_;
  return true;
}

VkCommandBuffer Queue::RecordPrologue(const Submission& submission) {
  const VulkanApi& vk = device_.vk();
  if (spare_commands_.empty())
    spare_commands_.push_back(device_.AllocateCommandBuffer(command_pool_));
  // The serial must equal the one that SubmitLocked signals, or the commands would be reused too
  // early or too late. The reference stays valid, as nothing else is added to the deque meanwhile.
  Prologue& prologue = running_prologues_.emplace_back(last_serial_ + 1, spare_commands_.back());
  spare_commands_.pop_back();
  if (!prologue.commands || !device_.BeginCommandBuffer(prologue.commands)) return VK_NULL_HANDLE;

  std::unique_lock lock(new_resources_mutex_);
  const auto images = std::exchange(new_images_, {});
  const auto buffers = std::exchange(new_buffers_, {});
  // RecordZeroing can call Zero, which may take this mutex, so it must be free before the loops.
  lock.unlock();

  for (const auto& [weak_image, zero] : images) {
    const std::shared_ptr<Image> image = weak_image.lock();
    if (!image) continue;
    // From here the prologue shares ownership, so the image outlives the GPU's work on it even if
    // the application releases it.
    prologue.storage.push_back(image);
    // The old contents are discarded. This must come before the zeroing, whose commands expect the
    // general layout.
    device_.RecordLayoutChange(prologue.commands, image->handle(), image->shape().format.aspects(),
                               VK_IMAGE_LAYOUT_UNDEFINED, VK_IMAGE_LAYOUT_GENERAL);
    if (zero && !RecordZeroing(*image, prologue)) return VK_NULL_HANDLE;
  }
  for (const auto& weak_buffer : buffers) {
    const std::shared_ptr<Buffer> buffer = weak_buffer.lock();
    if (!buffer) continue;
    prologue.storage.push_back(buffer);
    vk.CmdFillBuffer(prologue.commands, buffer->handle(), 0, VK_WHOLE_SIZE, 0);
  }
  // Lists end with a barrier of their own, so this one also orders them after everything earlier.
  device_.RecordFullBarrier(prologue.commands);
  if (submission.record) submission.record(prologue.commands);
  return Succeeded(vk.EndCommandBuffer(prologue.commands), "record commands") ? prologue.commands
                                                                              : VK_NULL_HANDLE;
}

bool Queue::RecordZeroing(const Image& image, Prologue& prologue) {
  const VulkanApi& vk = device_.vk();
  const ImageShape& shape = image.shape();
  const VkImageSubresourceRange all = {shape.format.aspects(), 0, shape.info.mipLevels, 0,
                                       shape.info.arrayLayers};
  const VkClearValue zero = {};
  if (!shape.format.is_color()) {
    vk.CmdClearDepthStencilImage(prologue.commands, image.handle(), VK_IMAGE_LAYOUT_GENERAL,
                                 &zero.depthStencil, 1, &all);
    return true;
  }
  if (shape.format.block_size == 1) {
    vk.CmdClearColorImage(prologue.commands, image.handle(), VK_IMAGE_LAYOUT_GENERAL, &zero.color,
                          1, &all);
    return true;
  }

  // Block-compressed images cannot be cleared, only copied to.
  const auto [width, height, depth] = shape.info.extent;
  // Partial blocks count as whole ones: 10 x 6 texels in 4 x 4 blocks take 3 x 2 = 6 blocks, or 96
  // bytes at 16 bytes a block.
  const u64 blocks = u64(divide_round_up(width, shape.format.block_size)) *
                     divide_round_up(height, shape.format.block_size) * depth;
  const auto zeroes =
      Buffer::Create(device_, blocks * shape.format.block_bytes, D3D12_HEAP_TYPE_UPLOAD);
  // Failure here makes the whole submission fail, and Submit then gives up the device.
  if (!zeroes) return false;
  Zero(zeroes);
  prologue.storage.push_back(zeroes);
  // The buffer fits the largest mip, and smaller ones read just its beginning, so one buffer
  // serves every subresource.
  for (u32 index = 0; index < shape.subresource_count(); ++index) {
    const VkImageSubresourceLayers subresource = shape.GetSubresource(index);
    const VkBufferImageCopy copy = {.imageSubresource = subresource,
                                    .imageExtent = shape.GetMipExtent(subresource.mipLevel)};
    vk.CmdCopyBufferToImage(prologue.commands, zeroes->handle(), image.handle(),
                            VK_IMAGE_LAYOUT_GENERAL, 1, &copy);
  }
  return true;
}

}  // namespace qel::d3d12_vulkan
