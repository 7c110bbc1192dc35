#pragma once

#include <qel/ui/d3d12/d3d12_provider.h>

#include <memory>
#include <vector>

namespace qel::ui::d3d12 {

// Long-lived descriptors that are not shader-visible, one at a time. Create it with
// std::make_shared. The pool and its descriptors belong to one thread at a time.
class D3D12CpuDescriptorPool : public std::enable_shared_from_this<D3D12CpuDescriptorPool> {
 public:
  // Keeps the pool alive, and returns its slot when it is destroyed or overwritten.
  class Descriptor {
   public:
    Descriptor() = default;
    Descriptor(Descriptor&&) = default;
    Descriptor& operator=(Descriptor&& other) noexcept;
    ~Descriptor() { Free(); }

    bool IsValid() const { return pool_ != nullptr; }
    u64 index() const { return index_; }
    D3D12_CPU_DESCRIPTOR_HANDLE GetHandle() const;
    void Free();

   private:
    friend class D3D12CpuDescriptorPool;
    Descriptor(std::shared_ptr<D3D12CpuDescriptorPool> pool, u64 index)
        : pool_(std::move(pool)), index_(index) {}

    std::shared_ptr<D3D12CpuDescriptorPool> pool_;
    u64 index_ = 0;
  };

  D3D12CpuDescriptorPool(const D3D12Provider& provider, D3D12_DESCRIPTOR_HEAP_TYPE type,
                         u32 heap_size_log2)
      : provider_(provider), type_(type), heap_size_(1u << heap_size_log2) {}

  // Invalid when a heap is needed and cannot be created.
  Descriptor AllocateDescriptor();

 private:
  const D3D12Provider& provider_;
  const D3D12_DESCRIPTOR_HEAP_TYPE type_;
  const u32 heap_size_;
  std::vector<ComPtr<ID3D12DescriptorHeap>> heaps_;
  std::vector<u64> freed_indices_;
  u64 next_unused_index_ = 0;
};

}  // namespace qel::ui::d3d12
