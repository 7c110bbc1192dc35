#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>

#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "graphics/d3d12/deferred_command_list.h"
#include "graphics/d3d12/descriptor_handles.h"
#include "graphics/d3d12/submission_queue.h"

namespace qel::ui::d3d12 {
class D3D12DescriptorHeapPool;
}

// The shader-visible descriptor heaps of the two binding modes. Both bind their heaps on the
// command list as needed.
namespace qel::graphics::d3d12 {

// One large view heap that holds every texture's views for as long as they exist, and a sampler
// heap that is replaced when it is full.
class BindlessHeaps {
 public:
  static constexpr u32 kViewCount = 262144;
  static constexpr u32 kSamplerCount = 2000;

  BindlessHeaps(ID3D12Device* device, const SubmissionQueue& submissions,
                DeferredCommandList& commands);
  bool Initialize();

  void Bind();
  void CompletedSubmissionUpdated();
  // Forgets the samplers. The GPU must be idle.
  void ClearCache();

  DescriptorHandlePair GetView(u32 index) const { return view_start_.Offset(index, view_size_); }
  u32 AllocateView();
  void ReleaseView(u32 index) { free_views_.push_back(index); }
  // Allocates either all views or none.
  bool RequestOneUseViews(std::span<DescriptorHandlePair> views);

  DescriptorHandlePair GetSampler(u32 index) const {
    return sampler_start_.Offset(index, sampler_size_);
  }
  struct SamplerSlot {
    u32 index;
    bool is_new;  // the caller must write the descriptor
  };
  // The slot for a sampler's packed parameters; empty when the heap is full.
  std::optional<SamplerSlot> FindOrAllocateSampler(u32 parameters);
  // Continues with an empty heap, which invalidates all sampler indices.
  bool ReplaceSamplerHeap();

 private:
  struct OneUseView {
    u32 index;
    u64 submission;
  };
  struct RetiredHeap {
    ComPtr<ID3D12DescriptorHeap> heap;
    u64 submission;
  };

  ID3D12Device* const device_;
  const SubmissionQueue& submissions_;
  DeferredCommandList& commands_;
  const u32 view_size_;
  const u32 sampler_size_;

  ComPtr<ID3D12DescriptorHeap> view_heap_;
  DescriptorHandlePair view_start_{};
  u32 allocated_view_count_ = static_cast<u32>(SystemBindlessView::kCount);
  std::vector<u32> free_views_;
  std::vector<OneUseView> one_use_views_;  // oldest first

  ComPtr<ID3D12DescriptorHeap> sampler_heap_;
  DescriptorHandlePair sampler_start_{};
  std::unordered_map<u32, u32> sampler_indices_;
  std::vector<RetiredHeap> retired_sampler_heaps_;  // oldest first
};

// Pools of heaps whose descriptors are written for the draws that use them and live for a frame.
class BindfulHeaps {
 public:
  static constexpr u32 kViewsPerHeap = 32768;
  static constexpr u32 kSamplersPerHeap = 2000;
  static constexpr u64 kNoHeap = ~u64{0};

  struct Allocation {
    // When this differs from the caller's previous index, the full count was allocated and the
    // caller's earlier descriptors are no longer bound.
    u64 heap_index;
    DescriptorHandlePair next;
    u32 descriptor_size;

    DescriptorHandlePair Take() { return std::exchange(next, next.Offset(1, descriptor_size)); }
  };

  BindfulHeaps(ID3D12Device* device, const SubmissionQueue& submissions,
               DeferredCommandList& commands);
  ~BindfulHeaps();

  void BeginSubmission();
  void BeginFrame();
  void ClearCache();

  std::optional<Allocation> RequestViews(u64 previous_heap_index, u32 partial_count,
                                         u32 full_count) {
    return Request(views_, previous_heap_index, partial_count, full_count);
  }
  std::optional<Allocation> RequestSamplers(u64 previous_heap_index, u32 partial_count,
                                            u32 full_count) {
    return Request(samplers_, previous_heap_index, partial_count, full_count);
  }
  bool RequestOneUseViews(std::span<DescriptorHandlePair> views);

 private:
  struct Pool {
    Pool(ID3D12Device* device, D3D12_DESCRIPTOR_HEAP_TYPE type, u32 descriptors_per_heap);

    std::unique_ptr<ui::d3d12::D3D12DescriptorHeapPool> heaps;
    u32 descriptor_size;
    ID3D12DescriptorHeap* bound_heap = nullptr;
  };

  std::optional<Allocation> Request(Pool& pool, u64 previous_heap_index, u32 partial_count,
                                    u32 full_count);

  const SubmissionQueue& submissions_;
  DeferredCommandList& commands_;
  Pool views_;
  Pool samplers_;
};

}  // namespace qel::graphics::d3d12
