/*
 * Supplies recordings with command buffers and memory for constants, and holds on to the views
 * they use. Command buffers and upload pages are kept for reuse: Reset only rewinds the counters,
 * and later calls go through the same ones before creating more. One recording may be open at a
 * time, from BeginRecording to EndRecording.
 */
#include "d3d12_vulkan/command_allocator.h"

#include <qel/bits.h>

#include <cstring>

namespace qel::d3d12_vulkan {

ComPtr<CommandAllocator> CommandAllocator::Create(Device& device) {
  const ComPtr<CommandAllocator> allocator = MakeCom<CommandAllocator>(device);
  allocator->pool_ = device.logical().MakeCommandPool(VK_COMMAND_POOL_CREATE_TRANSIENT_BIT);
  return allocator->pool_ ? allocator : nullptr;
}

VkCommandBuffer CommandAllocator::BeginRecording() {
  if (is_recording_) {
    Unsupported("recording two lists with one allocator at once");
    return VK_NULL_HANDLE;
  }
  if (used_command_buffers_ == command_buffers_.size()) {
    const VkCommandBuffer commands = logical().AllocateCommandBuffer(pool_);
    if (!commands) return VK_NULL_HANDLE;
    command_buffers_.push_back(commands);
  }
  const VkCommandBuffer commands = command_buffers_[used_command_buffers_++];
  is_recording_ = logical().BeginCommandBuffer(commands);
  return is_recording_ ? commands : VK_NULL_HANDLE;
}

VkDescriptorBufferInfo CommandAllocator::Upload(std::span<const u32> constants) {
  // Shaders read whole vectors.
  const u64 size = round_up(constants.size_bytes(), 16);
  u64 position = round_up(upload_position_, logical().limits().minUniformBufferOffsetAlignment);
  // A piece must lie within one page. With an alignment of 64, 128 bytes at 65472 would end at
  // 65600, past 65536, so they move to the start of the next page.
  if (position % kUploadPageSize + size > kUploadPageSize)
    position = round_up(position, kUploadPageSize);
  if (position / kUploadPageSize == upload_pages_.size()) {
    std::shared_ptr<Buffer> page =
        Buffer::Create(logical(), kUploadPageSize, D3D12_HEAP_TYPE_UPLOAD);
    // The position has not moved yet, so a later call tries again.
    if (!page) return {VK_NULL_HANDLE, 0, VK_WHOLE_SIZE};
    upload_pages_.push_back(std::move(page));
  }
  upload_position_ = position + size;

  const Buffer& page = *upload_pages_[position / kUploadPageSize];
  const u64 offset = position % kUploadPageSize;
  std::memcpy(page.mapping() + offset, constants.data(), constants.size_bytes());
  // A reused page still holds old data, so the padding is cleared: 20 bytes of constants take 32,
  // the last 12 of them zero.
  std::memset(page.mapping() + offset + constants.size_bytes(), 0, size - constants.size_bytes());
  return {page.handle(), offset, size};
}

// The returned pointer is kept valid by the stored reference until Reset; null passes through.
const View* CommandAllocator::Retain(const ViewPtr& view) {
  if (view) retained_views_.push_back(view);
  return view.get();
}

HRESULT CommandAllocator::Reset() {
  if (is_recording_) return Unsupported("resetting an allocator while a list records with it");
  // Vulkan requires that none of the pool's command buffers is still pending on the GPU, which the
  // caller has to ensure.
  if (!Succeeded(vk().ResetCommandPool(logical().handle(), pool_, 0), "reset a command pool"))
    return E_FAIL;
  used_command_buffers_ = 0;
  upload_position_ = 0;
  retained_views_.clear();
  return S_OK;
}

}  // namespace qel::d3d12_vulkan
