/*
 * Hands out shader-visible descriptors for both binding modes and records the heap changes in the
 * deferred command list. BindlessHeaps gives out view indices from a free list or a rising
 * counter, and maps packed sampler parameters to slots in a heap that can be swapped for an empty
 * one. BindfulHeaps takes ranges of descriptors from pools that are reclaimed by frame. Both use
 * the counters of the submission queue to tell when the GPU is done with a descriptor or heap.
 * BindlessHeaps::Initialize must succeed before handles are taken or heaps are bound.
 */
#include "graphics/d3d12/descriptor_heaps.h"

#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_descriptor_heap_pool.h>

namespace qel::graphics::d3d12 {
namespace {

// Turns a failed HRESULT into a null pointer, which is what the callers test.
ComPtr<ID3D12DescriptorHeap> CreateShaderVisibleHeap(ID3D12Device* device,
                                                     D3D12_DESCRIPTOR_HEAP_TYPE type, u32 count) {
  const D3D12_DESCRIPTOR_HEAP_DESC desc{type, count, D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE};
  ComPtr<ID3D12DescriptorHeap> heap;
  return SUCCEEDED(device->CreateDescriptorHeap(&desc, IID_PPV_ARGS(&heap))) ? heap : nullptr;
}

DescriptorHandlePair StartOf(ID3D12DescriptorHeap& heap) {
  return {heap.GetCPUDescriptorHandleForHeapStart(), heap.GetGPUDescriptorHandleForHeapStart()};
}

}  // namespace

BindlessHeaps::BindlessHeaps(ID3D12Device* device, const SubmissionQueue& submissions,
                             DeferredCommandList& commands)
    : device_(device),
      submissions_(submissions),
      commands_(commands),
      view_size_(device->GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV)),
      sampler_size_(device->GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER)) {}

bool BindlessHeaps::Initialize() {
  view_heap_ = CreateShaderVisibleHeap(device_, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kViewCount);
  if (!view_heap_) {
    QEL_LOG_ERROR(log::gpu, "Failed to create the bindless CBV/SRV/UAV descriptor heap");
    return false;
  }
  view_start_ = StartOf(*view_heap_);
  sampler_heap_ =
      CreateShaderVisibleHeap(device_, D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, kSamplerCount);
  if (!sampler_heap_) {
    QEL_LOG_ERROR(log::gpu, "Failed to create the bindless sampler descriptor heap");
    return false;
  }
  sampler_start_ = StartOf(*sampler_heap_);
  return true;
}

void BindlessHeaps::Bind() { commands_.SetDescriptorHeaps(view_heap_.Get(), sampler_heap_.Get()); }

// Entries are appended with the submission current at that time, so the list is in submission
// order and the scan can stop at the first unfinished one. With entries from submissions 5, 5, 6
// and 7 and submission 6 completed, three indices are released and the last entry stays.
void BindlessHeaps::CompletedSubmissionUpdated() {
  auto view = one_use_views_.begin();
  for (; view != one_use_views_.end() && view->submission <= submissions_.completed_submission();
       ++view) {
    ReleaseView(view->index);
  }
  one_use_views_.erase(one_use_views_.begin(), view);
}

// The retired heaps are destroyed without a look at their submissions, hence the need for an idle
// GPU. The current sampler heap stays in use, and its slots are handed out again from 0.
void BindlessHeaps::ClearCache() {
  sampler_indices_.clear();
  retired_sampler_heaps_.clear();
}

// Released indices are used before fresh ones. The counter starts behind the fixed system views,
// so these are never given out here, and the last fresh index is kViewCount - 1.
u32 BindlessHeaps::AllocateView() {
  if (free_views_.empty())
    return allocated_view_count_ < kViewCount ? allocated_view_count_++ : kNoBindlessView;
  const u32 index = free_views_.back();
  free_views_.pop_back();
  return index;
}

bool BindlessHeaps::RequestOneUseViews(std::span<DescriptorHandlePair> views) {
  // Counting both sources first means that AllocateView cannot fail in the loop and nothing has to
  // be undone. Two free indices and one fresh one satisfy a request for three views, but not for
  // four.
  if (free_views_.size() + (kViewCount - allocated_view_count_) < views.size()) return false;
  for (DescriptorHandlePair& view : views) {
    const u32 index = AllocateView();
    one_use_views_.push_back({index, submissions_.current_submission()});
    view = GetView(index);
  }
  return true;
}

std::optional<BindlessHeaps::SamplerSlot> BindlessHeaps::FindOrAllocateSampler(u32 parameters) {
  if (const auto found = sampler_indices_.find(parameters); found != sampler_indices_.end()) {
    return SamplerSlot{found->second, false};
  }
  // Samplers are only forgotten all together, so the size of the map is also the next unused slot:
  // with five entries, slots 0 to 4 are taken and the new one is 5.
  const auto index = static_cast<u32>(sampler_indices_.size());
  if (index == kSamplerCount) return std::nullopt;
  sampler_indices_.emplace(parameters, index);
  return SamplerSlot{index, true};
}

bool BindlessHeaps::ReplaceSamplerHeap() {
  ComPtr<ID3D12DescriptorHeap> heap;
  // The front heap was retired first, so if the GPU is not done with it, the later ones are not
  // ready either.
  if (!retired_sampler_heaps_.empty() &&
      retired_sampler_heaps_.front().submission <= submissions_.completed_submission()) {
    heap = std::move(retired_sampler_heaps_.front().heap);
    retired_sampler_heaps_.erase(retired_sampler_heaps_.begin());
  } else {
    heap = CreateShaderVisibleHeap(device_, D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, kSamplerCount);
    // Nothing has been changed yet, so after a failure the current heap and its indices remain
    // valid.
    if (!heap) return false;
  }
  // Commands recorded so far may still refer to the old heap, so it is kept under the current
  // submission until that completes.
  retired_sampler_heaps_.push_back(
      {std::exchange(sampler_heap_, heap), submissions_.current_submission()});
  sampler_start_ = StartOf(*sampler_heap_);
  sampler_indices_.clear();
  // Must come after the exchange, since Bind records whatever heap sampler_heap_ holds.
  Bind();
  return true;
}

BindfulHeaps::Pool::Pool(ID3D12Device* device, D3D12_DESCRIPTOR_HEAP_TYPE type,
                         u32 descriptors_per_heap)
    : heaps(
          std::make_unique<ui::d3d12::D3D12DescriptorHeapPool>(device, type, descriptors_per_heap)),
      descriptor_size(device->GetDescriptorHandleIncrementSize(type)) {}

BindfulHeaps::BindfulHeaps(ID3D12Device* device, const SubmissionQueue& submissions,
                           DeferredCommandList& commands)
    : submissions_(submissions),
      commands_(commands),
      views_(device, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kViewsPerHeap),
      samplers_(device, D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, kSamplersPerHeap) {}

BindfulHeaps::~BindfulHeaps() = default;

// A new command list starts without heaps, so forgetting the bound ones makes the next Request
// record them again.
void BindfulHeaps::BeginSubmission() { views_.bound_heap = samplers_.bound_heap = nullptr; }

void BindfulHeaps::BeginFrame() {
  views_.heaps->Reclaim(submissions_.completed_frame());
  samplers_.heaps->Reclaim(submissions_.completed_frame());
}

void BindfulHeaps::ClearCache() {
  views_.heaps->ClearCache();
  samplers_.heaps->ClearCache();
}

std::optional<BindfulHeaps::Allocation> BindfulHeaps::Request(Pool& pool, u64 previous_heap_index,
                                                              u32 partial_count, u32 full_count) {
  u32 first;
  const u64 heap_index = pool.heaps->Request(submissions_.current_frame(), previous_heap_index,
                                             partial_count, full_count, first);
  if (heap_index == kNoHeap) return std::nullopt;
  ID3D12DescriptorHeap* heap = pool.heaps->GetLastRequestHeap();
  // SetDescriptorHeaps replaces the whole set, so a change in one pool also passes the other
  // pool's heap, which is null if nothing was requested from it in this submission.
  if (std::exchange(pool.bound_heap, heap) != heap) {
    commands_.SetDescriptorHeaps(views_.bound_heap, samplers_.bound_heap);
  }
  return Allocation{heap_index, StartOf(*heap).Offset(first, pool.descriptor_size),
                    pool.descriptor_size};
}

bool BindfulHeaps::RequestOneUseViews(std::span<DescriptorHandlePair> views) {
  const auto count = static_cast<u32>(views.size());
  // With kNoHeap there are no earlier descriptors to continue from, so the partial and full counts
  // are the same. Take then hands out neighbouring descriptors one by one.
  std::optional<Allocation> allocation = RequestViews(kNoHeap, count, count);
  if (!allocation) return false;
  for (DescriptorHandlePair& view : views) view = allocation->Take();
  return true;
}

}  // namespace qel::graphics::d3d12
