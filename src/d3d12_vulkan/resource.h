#pragma once

#include "d3d12_vulkan/device.h"

namespace qel::d3d12_vulkan {

// A buffer or a texture.
class Resource final : public DeviceChild<ID3D12Resource> {
 public:
  // Null on failure.
  static ComPtr<Resource> Create(Device& device, const D3D12_RESOURCE_DESC& desc,
                                 D3D12_HEAP_TYPE heap, bool zero);
  // A sparse buffer where that saves memory.
  static ComPtr<Resource> CreateReserved(Device& device, const D3D12_RESOURCE_DESC& desc);

  Resource(Device& device, const D3D12_RESOURCE_DESC& desc) : DeviceChild(device), desc_(desc) {}

  const D3D12_RESOURCE_DESC& desc() const { return desc_; }
  // One of the two is null.
  const Buffer* buffer() const { return buffer_.get(); }
  const Image* image() const { return image_.get(); }

  HRESULT SetName(const char16_t* name) override;
  HRESULT Map(u32 subresource, const D3D12_RANGE* read_range, void** data) override;
  void Unmap(u32 subresource, const D3D12_RANGE* written_range) override {}
  D3D12_RESOURCE_DESC GetDesc() override { return desc_; }
  D3D12_GPU_VIRTUAL_ADDRESS GetGPUVirtualAddress() override { return address_; }

 private:
  ~Resource() override;

  // Takes what `create` returns.
  bool SetBuffer(auto create);
  bool CreateImage(bool zero);

  const D3D12_RESOURCE_DESC desc_;
  std::shared_ptr<Buffer> buffer_;
  D3D12_GPU_VIRTUAL_ADDRESS address_ = 0;
  std::shared_ptr<Image> image_;
};

}  // namespace qel::d3d12_vulkan
