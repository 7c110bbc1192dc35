#pragma once

#include "d3d12_vulkan/device.h"

using VmaAllocation = struct VmaAllocation_T*;

namespace qel::d3d12_vulkan {

// Memory for pieces of sparse buffers: video memory alone, or with the type "upload", system
// memory.
class Heap final : public DeviceChild<ID3D12Heap, ID3D12Pageable> {
 public:
  Heap(Device& device, u64 size, D3D12_HEAP_TYPE type)
      : DeviceChild(device), size_(size), type_(type) {}

  // Allocates the memory. E_OUTOFMEMORY is for the caller to report.
  HRESULT MakeResident();
  // The buffer must have room for the whole heap there.
  void Bind(const Buffer& buffer, u64 buffer_offset);

  u64 size() const { return size_; }
  bool is_resident() const { return allocation_; }

 private:
  ~Heap() override;

  const u64 size_;
  const D3D12_HEAP_TYPE type_;
  VmaAllocation allocation_ = nullptr;
  bool is_zeroed_ = false;
};

}  // namespace qel::d3d12_vulkan
