/*
 * Hands out indices of view descriptors and turns them into CPU handles. In bindless mode the
 * command processor does both; otherwise an index counts slots across equally sized heaps.
 * Released slots are reused before new ones are taken, and heaps are only appended until Clear, so
 * an index keeps its meaning.
 */
#include "graphics/d3d12/texture/texture_view_heap.h"

#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_provider.h>

#include "graphics/d3d12/command_processor.h"

namespace qel::graphics::d3d12 {

std::optional<u32> TextureViewHeap::Allocate() {
  if (is_bindless_) {
    const u32 index = command_processor_.AllocateBindlessView();
    if (index != kNoBindlessView) return index;
    QEL_LOG_ERROR(log::gpu,
                  "Failed to create a texture descriptor - no free bindless view descriptors");
    return {};
  }
  if (!free_indices_.empty()) {
    const u32 index = free_indices_.back();
    free_indices_.pop_back();
    return index;
  }
  // Index 65536 would be the first slot of a second heap, so with one heap present another is
  // added. If that fails, the counter stays put and a later call tries again.
  if (next_index_ / kHeapSize == heaps_.size() && !AddHeap()) return {};
  return next_index_++;
}

bool TextureViewHeap::AddHeap() {
  const D3D12_DESCRIPTOR_HEAP_DESC desc = {D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kHeapSize};
  ComPtr<ID3D12DescriptorHeap> heap;
  if (FAILED(command_processor_.device()->CreateDescriptorHeap(&desc, IID_PPV_ARGS(&heap)))) {
    QEL_LOG_ERROR(log::gpu,
                  "D3D12TextureCache: Failed to create a texture descriptor - couldn't create a "
                  "descriptor cache heap");
    return false;
  }
  heaps_.push_back({heap, heap->GetCPUDescriptorHandleForHeapStart()});
  return true;
}

void TextureViewHeap::Release(u32 index) {
  if (is_bindless_) {
    command_processor_.ReleaseBindlessView(index);
  } else {
    free_indices_.push_back(index);
  }
}

D3D12_CPU_DESCRIPTOR_HANDLE TextureViewHeap::GetCpuHandle(u32 index) const {
  if (is_bindless_) return command_processor_.GetBindlessViewHandlePair(index).cpu;
  // Index 65540 is slot 4 of heap 1.
  return command_processor_.provider().OffsetViewDescriptor(heaps_[index / kHeapSize].start,
                                                            index % kHeapSize);
}

void TextureViewHeap::Clear() {
  heaps_.clear();
  next_index_ = 0;
  // These indices point into the heaps just dropped, so keeping them would hand out slots that no
  // longer exist.
  free_indices_.clear();
}

}  // namespace qel::graphics::d3d12
