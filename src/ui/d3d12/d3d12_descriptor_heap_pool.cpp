/*
 * Reserves ranges of descriptors in shader-visible heaps, one heap per page. Callers pass back the
 * index from their previous Request: if it still matches, their earlier descriptors are in the
 * current heap and only the partial count is reserved, otherwise the full one.
 */
#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_descriptor_heap_pool.h>

namespace qel::ui::d3d12 {

u64 D3D12DescriptorHeapPool::Request(u64 submission_index, u64 previous_full_update,
                                     u32 count_for_partial_update, u32 count_for_full_update,
                                     u32& current_index_out) {
  if (count_for_full_update < count_for_partial_update || count_for_full_update > page_size_)
    return kHeapIndexInvalid;

  u32 count =
      previous_full_update == full_update_index_ ? count_for_partial_update : count_for_full_update;
  // A range never spans pages. With 8 descriptors per page, 6 used, and counts of 3 partial and 5
  // full, 2 < 3 starts a new page, where all 5 are needed, at offset 0.
  if (page_size_ - current_page_used_ < count) {
    pages_.RetireCurrent();
    ++full_update_index_;
    current_page_used_ = 0;
    count = count_for_full_update;
  }
  if (!pages_.has_current() && !AddPage()) return kHeapIndexInvalid;

  pages_.StampCurrent(submission_index);
  current_index_out = current_page_used_;
  current_page_used_ += count;
  return full_update_index_;
}

void D3D12DescriptorHeapPool::ClearCache() {
  // Makes the indices held by callers stale, so their next Request reserves a full update.
  ++full_update_index_;
  current_page_used_ = 0;
  pages_.Clear();
}

bool D3D12DescriptorHeapPool::AddPage() {
  const D3D12_DESCRIPTOR_HEAP_DESC desc = {type_, page_size_,
                                           D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE};
  ComPtr<ID3D12DescriptorHeap> heap;
  if (FAILED(device_->CreateDescriptorHeap(&desc, IID_PPV_ARGS(&heap)))) {
    QEL_LOG_ERROR(log::core, "Failed to create a heap for {} shader-visible descriptors",
                  page_size_);
    return false;
  }
  pages_.Add({heap, heap->GetCPUDescriptorHandleForHeapStart(),
              heap->GetGPUDescriptorHandleForHeapStart()});
  return true;
}

}  // namespace qel::ui::d3d12
