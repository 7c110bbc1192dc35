/*
 * Gives each buffer a number and forms its address from it: number 3 becomes 0x300000000. Numbers
 * given back are used again before new ones.
 */
#include "d3d12_vulkan/address_table.h"

namespace qel::d3d12_vulkan {

D3D12_GPU_VIRTUAL_ADDRESS AddressTable::Add(const Buffer& buffer) {
  const std::lock_guard lock(mutex_);
  if (free_numbers_.empty()) {
    if (next_number_ == kCapacity) return 0;
    free_numbers_.push_back(next_number_++);
  }
  const u32 number = free_numbers_.back();
  free_numbers_.pop_back();
  // Pairs with the acquire load in Find, which takes no lock.
  buffers_[number].store(&buffer, std::memory_order_release);
  return u64(number) << 32;
}

void AddressTable::Remove(D3D12_GPU_VIRTUAL_ADDRESS address) {
  const std::lock_guard lock(mutex_);
  const u32 number = address >> 32;
  buffers_[number].store(nullptr, std::memory_order_release);
  free_numbers_.push_back(number);
}

}  // namespace qel::d3d12_vulkan
