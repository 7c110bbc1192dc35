#pragma once

#include <qel/ui/d3d12/d3d12_util.h>

namespace qel::graphics::d3d12 {

// A committed buffer with undefined contents, or null.
inline ComPtr<ID3D12Resource> CreateBuffer(const ui::d3d12::D3D12Provider& provider,
                                           D3D12_HEAP_TYPE heap_type, u64 size,
                                           D3D12_RESOURCE_STATES state,
                                           D3D12_RESOURCE_FLAGS flags = D3D12_RESOURCE_FLAG_NONE) {
  const D3D12_HEAP_PROPERTIES heap{heap_type};
  const D3D12_RESOURCE_DESC desc = ui::d3d12::util::BufferDesc(size, flags);
  ComPtr<ID3D12Resource> buffer;
  const HRESULT result = provider.GetDevice()->CreateCommittedResource(
      &heap, provider.GetHeapFlagCreateNotZeroed(), &desc, state, nullptr, IID_PPV_ARGS(&buffer));
  return SUCCEEDED(result) ? buffer : nullptr;
}

// Maps the whole buffer for the rest of its life. Returns null on failure.
template <typename T>
T* MapBuffer(ID3D12Resource& buffer) {
  void* mapping;
  return SUCCEEDED(buffer.Map(0, nullptr, &mapping)) ? static_cast<T*>(mapping) : nullptr;
}

}  // namespace qel::graphics::d3d12
