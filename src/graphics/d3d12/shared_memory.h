#pragma once

#include <qel/d3d12/d3d12.h>

#include <memory>
#include <vector>

#include "graphics/shared_memory.h"

namespace qel::ui::d3d12 {
class D3D12UploadBufferPool;
}

namespace qel::graphics::d3d12 {

class D3D12CommandProcessor;

// The host copy of guest memory as one buffer. With tiled resources, each 4 MiB piece gets its
// memory when it is first requested.
class D3D12SharedMemory final : public SharedMemory {
 public:
  D3D12SharedMemory(D3D12CommandProcessor& command_processor, memory::Memory& memory);
  ~D3D12SharedMemory() override;

  bool Initialize();
  void ClearCache() override;
  void BeginSubmission();
  void CompletedSubmissionUpdated();

  ID3D12Resource* buffer() const { return buffer_.Get(); }
  D3D12_GPU_VIRTUAL_ADDRESS gpu_address() const { return gpu_address_; }

  // Queues the transition, or a UAV barrier if the buffer stays a UAV after marked writes.
  void UseAs(D3D12_RESOURCE_STATES state);
  // Call after recording work that writes the buffer as a UAV.
  void MarkUAVWritesCommitNeeded();

  // Views of the whole buffer. Element sizes other than 4, 8 and 16 bytes write nothing.
  void WriteRawSRVDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle) const;
  void WriteRawUAVDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle) const;
  void WriteUintPow2SRVDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle, u32 element_size_log2) const;
  void WriteUintPow2UAVDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle, u32 element_size_log2) const;

 private:
  bool AllocateSparseHostGpuMemoryRange(u32 first_granule, u32 granule_count) override;
  bool UploadRanges(const std::vector<std::pair<u32, u32>>& upload_page_ranges) override;
  bool UploadBytes(u32 start, u32 length) override;

  bool UploadPages(u32 first, u32 end, bool in_use);

  bool CreateBuffer();
  bool CreateViews();
  D3D12_CPU_DESCRIPTOR_HANDLE GetView(u32 slot) const;
  void CopyView(D3D12_CPU_DESCRIPTOR_HANDLE destination, u32 slot) const;

  D3D12CommandProcessor& command_processor_;
  std::vector<ComPtr<ID3D12Heap>> tile_heaps_;
  ComPtr<ID3D12Resource> buffer_;
  D3D12_GPU_VIRTUAL_ADDRESS gpu_address_ = 0;
  D3D12_RESOURCE_STATES buffer_state_ = D3D12_RESOURCE_STATE_COPY_DEST;
  bool uav_writes_commit_needed_ = false;
  ComPtr<ID3D12DescriptorHeap> view_heap_;
  D3D12_CPU_DESCRIPTOR_HANDLE view_heap_start_{};
  std::unique_ptr<ui::d3d12::D3D12UploadBufferPool> upload_buffer_pool_;
};

}  // namespace qel::graphics::d3d12
