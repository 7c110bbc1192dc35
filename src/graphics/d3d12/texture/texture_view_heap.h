#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>

#include <optional>
#include <vector>

namespace qel::graphics::d3d12 {

class D3D12CommandProcessor;

// The descriptors that textures keep for their views. In bindless mode they are in the heap that
// shaders index; otherwise in CPU heaps, from which each draw's table is copied.
class TextureViewHeap {
 public:
  TextureViewHeap(D3D12CommandProcessor& command_processor, bool is_bindless)
      : command_processor_(command_processor), is_bindless_(is_bindless) {}

  // Logs a failure.
  std::optional<u32> Allocate();
  void Release(u32 index);
  D3D12_CPU_DESCRIPTOR_HANDLE GetCpuHandle(u32 index) const;
  // Frees the CPU heaps. Every descriptor must have been released.
  void Clear();

 private:
  static constexpr u32 kHeapSize = 65536;

  struct Heap {
    ComPtr<ID3D12DescriptorHeap> heap;
    D3D12_CPU_DESCRIPTOR_HANDLE start;
  };

  bool AddHeap();

  D3D12CommandProcessor& command_processor_;
  const bool is_bindless_;
  std::vector<Heap> heaps_;
  u32 next_index_ = 0;
  std::vector<u32> free_indices_;
};

}  // namespace qel::graphics::d3d12
