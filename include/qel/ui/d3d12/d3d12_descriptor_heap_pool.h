#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>
#include <qel/ui/submission_page_queue.h>

namespace qel::ui::d3d12 {

// Runs of shader-visible descriptors for the commands of one submission, from heaps that are
// recycled by submission index. Belongs to one recording thread.
class D3D12DescriptorHeapPool {
 public:
  static constexpr u64 kHeapIndexInvalid = UINT64_MAX;

  D3D12DescriptorHeapPool(ID3D12Device* device, D3D12_DESCRIPTOR_HEAP_TYPE type, u32 page_size)
      : device_(device), type_(type), page_size_(page_size) {}

  // Returns the full-update index, or kHeapIndexInvalid on failure. If it equals
  // `previous_full_update`, the caller's earlier descriptors are still in the current heap and the
  // partial count was reserved. Otherwise the full count was reserved, and the caller must bind the
  // heap and write every descriptor.
  u64 Request(u64 submission_index, u64 previous_full_update, u32 count_for_partial_update,
              u32 count_for_full_update, u32& current_index_out);

  void Reclaim(u64 completed_submission_index) { pages_.Reclaim(completed_submission_index); }
  // For an owner that restarts its submission numbering. The GPU must be idle.
  void ChangeSubmissionTimeline() { pages_.ChangeSubmissionTimeline(); }
  void ClearCache();

  // Valid after a successful request.
  ID3D12DescriptorHeap* GetLastRequestHeap() const { return pages_.current().heap.Get(); }
  D3D12_CPU_DESCRIPTOR_HANDLE GetLastRequestHeapCPUStart() const {
    return pages_.current().cpu_start;
  }
  D3D12_GPU_DESCRIPTOR_HANDLE GetLastRequestHeapGPUStart() const {
    return pages_.current().gpu_start;
  }

 private:
  struct Page {
    ComPtr<ID3D12DescriptorHeap> heap;
    D3D12_CPU_DESCRIPTOR_HANDLE cpu_start;
    D3D12_GPU_DESCRIPTOR_HANDLE gpu_start;
  };

  bool AddPage();

  ID3D12Device* const device_;
  const D3D12_DESCRIPTOR_HEAP_TYPE type_;
  const u32 page_size_;
  SubmissionPageQueue<Page> pages_;
  u64 full_update_index_ = 0;
  u32 current_page_used_ = 0;
};

}  // namespace qel::ui::d3d12
