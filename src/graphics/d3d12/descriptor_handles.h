#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>

#include <cstddef>

namespace qel::graphics::d3d12 {

// One descriptor of a shader-visible heap: written through `cpu`, bound through `gpu`.
struct DescriptorHandlePair {
  D3D12_CPU_DESCRIPTOR_HANDLE cpu;
  D3D12_GPU_DESCRIPTOR_HANDLE gpu;

  DescriptorHandlePair Offset(u32 index, u32 descriptor_size) const {
    const std::size_t bytes = std::size_t{index} * descriptor_size;
    return {{cpu.ptr + bytes}, {gpu.ptr + bytes}};
  }
};

// The fixed views at the start of the bindless view heap.
enum class SystemBindlessView : u32 {
  // The two SRV/UAV pairs are the read-only and the writable shared memory table of guest draws.
  kSharedMemoryRawSRV,
  kNullRawUAV,
  kNullRawSRV,
  kSharedMemoryRawUAV,

  kSharedMemoryR32UintSRV,
  kSharedMemoryR32G32UintSRV,
  kSharedMemoryR32G32B32A32UintSRV,
  kSharedMemoryR32UintUAV,
  kSharedMemoryR32G32UintUAV,
  kSharedMemoryR32G32B32A32UintUAV,

  kEdramRawSRV,
  kEdramR32UintSRV,
  kEdramR32G32UintSRV,
  kEdramR32G32B32A32UintSRV,
  kEdramRawUAV,
  kEdramR32UintUAV,
  kEdramR32G32UintUAV,
  kEdramR32G32B32A32UintUAV,

  kGammaRampTableSRV,
  kGammaRampPWLSRV,

  // The unbounded texture ranges of the bindless root signatures start here.
  kNullTexture2DArray,
  kNullTexture3D,
  kNullTextureCube,

  kCount,
};

constexpr u32 kBindlessTextureRangeStart =
    static_cast<u32>(SystemBindlessView::kNullTexture2DArray);

// What AllocateBindlessView returns when the heap is full.
constexpr u32 kNoBindlessView = 0xFFFFFFFF;

}  // namespace qel::graphics::d3d12
