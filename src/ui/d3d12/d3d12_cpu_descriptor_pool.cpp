/*
 * Hands out descriptors from non-shader-visible heaps that are created on demand, numbering them
 * with one running index across all heaps. An allocated Descriptor shares ownership of the pool,
 * so the pool outlives it, and freeing it only queues its index for reuse.
 */
#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_cpu_descriptor_pool.h>

namespace qel::ui::d3d12 {

D3D12CpuDescriptorPool::Descriptor& D3D12CpuDescriptorPool::Descriptor::operator=(
    Descriptor&& other) noexcept {
  if (this != &other) {
    Free();
    pool_ = std::move(other.pool_);
    index_ = other.index_;
  }
  return *this;
}

void D3D12CpuDescriptorPool::Descriptor::Free() {
  if (!pool_) return;
  // Must come before the reset, which drops this reference and may destroy the pool.
  pool_->freed_indices_.push_back(index_);
  pool_.reset();
}

D3D12_CPU_DESCRIPTOR_HANDLE D3D12CpuDescriptorPool::Descriptor::GetHandle() const {
  // With a heap size of 64, index 130 is descriptor 2 of heap 2. An empty Descriptor has no pool
  // to look in and must not get here.
  ID3D12DescriptorHeap& heap = *pool_->heaps_[index_ / pool_->heap_size_];
  return pool_->provider_.OffsetDescriptor(pool_->type_, heap.GetCPUDescriptorHandleForHeapStart(),
                                           u32(index_ % pool_->heap_size_));
}

D3D12CpuDescriptorPool::Descriptor D3D12CpuDescriptorPool::AllocateDescriptor() {
  if (!freed_indices_.empty()) {
    Descriptor descriptor(shared_from_this(), freed_indices_.back());
    freed_indices_.pop_back();
    return descriptor;
  }
  // True once the existing heaps are used up, and on the first call. If creation fails, the index
  // stays put, so a later call tries again.
  if (next_unused_index_ == heaps_.size() * heap_size_) {
    const D3D12_DESCRIPTOR_HEAP_DESC desc = {.Type = type_, .NumDescriptors = heap_size_};
    ComPtr<ID3D12DescriptorHeap> heap;
    if (FAILED(provider_.GetDevice()->CreateDescriptorHeap(&desc, IID_PPV_ARGS(&heap)))) {
      QEL_LOG_ERROR(log::core,
                    "Failed to create a non-shader-visible descriptor heap for {} descriptors",
                    heap_size_);
      return {};
    }
    heaps_.push_back(std::move(heap));
  }
  return Descriptor(shared_from_this(), next_unused_index_++);
}

}  // namespace qel::ui::d3d12
