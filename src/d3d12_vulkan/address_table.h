#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "d3d12_vulkan/storage.h"

namespace qel::d3d12_vulkan {

// GPU virtual addresses: a buffer's number in the high half, the offset in the low half. Lookups
// take no lock, because one thread records draws while others create buffers.
class AddressTable {
 public:
  static constexpr u64 kMaxBufferSize = UINT32_MAX;

  // Returns the buffer's address, or 0 when the table is full.
  D3D12_GPU_VIRTUAL_ADDRESS Add(const Buffer& buffer);
  void Remove(D3D12_GPU_VIRTUAL_ADDRESS address);

  // At most `size` bytes from the address. The buffer is null if the address is in none.
  VkDescriptorBufferInfo Find(D3D12_GPU_VIRTUAL_ADDRESS address, u64 size) const {
    const u64 number = address >> 32, offset = u32(address);
    const Buffer* buffer =
        number < kCapacity ? buffers_[number].load(std::memory_order_acquire) : nullptr;
    if (!buffer || offset >= buffer->size() || size == 0) return {VK_NULL_HANDLE, 0, VK_WHOLE_SIZE};
    return {buffer->handle(), offset, std::min(size, buffer->size() - offset)};
  }

 private:
  static constexpr u32 kCapacity = 1 << 16;

  std::vector<std::atomic<const Buffer*>> buffers_{kCapacity};

  std::mutex mutex_;  // Guards the following.
  std::vector<u32> free_numbers_;
  u32 next_number_ = 1;  // Address 0 is null.
};

}  // namespace qel::d3d12_vulkan
