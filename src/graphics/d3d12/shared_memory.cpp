/*
 * Keeps a GPU buffer in step with guest memory by copying requested pages or bytes through upload
 * buffers into the deferred command list. Initialize creates the buffer, either tiled or fully
 * backed, then a heap of views that are later copied to wherever a descriptor is needed. All uses
 * of the buffer share one tracked resource state: UseAs moves it within a submission and
 * BeginSubmission resets it. Upload memory is requested under the current submission's number and
 * reclaimed when CompletedSubmissionUpdated passes on the completed one. Initialize must succeed
 * before the other methods are used.
 */
#include "graphics/d3d12/shared_memory.h"

#include <qel/bits.h>
#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/system/xmemory.h>
#include <qel/ui/d3d12/d3d12_provider.h>
#include <qel/ui/d3d12/d3d12_upload_buffer_pool.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <cstring>

#include "graphics/d3d12/command_processor.h"

QEL_DEFINE_FLAG(bool, d3d12_tiled_shared_memory, true, "GPU/D3D12",
                "Use tiled shared memory on D3D12")
    .lifecycle(qel::cvar::Lifecycle::RequiresRestart);

namespace qel::graphics::d3d12 {

namespace util = ui::d3d12::util;

namespace {

constexpr u32 kBufferSizeMB = SharedMemory::kBufferSize >> 20;
// A granule is 1 << 22 bytes, or 4 MiB. The base class is given this size, and its allocation
// requests come back counted in granules.
constexpr u32 kGranuleSizeLog2 = 22;

// The view heap holds the SRVs and then the UAVs; of each kind a raw one and then the typed ones.
constexpr DXGI_FORMAT kTypedFormats[] = {DXGI_FORMAT_R32_UINT, DXGI_FORMAT_R32G32_UINT,
                                         DXGI_FORMAT_R32G32B32A32_UINT};
constexpr u32 kFirstElementSizeLog2 = 2;
// One raw view and three typed ones make 4 per kind. The SRVs take slots 0 to 3 and the UAVs slots
// 4 to 7.
constexpr u32 kViewsPerKind = 1 + std::size(kTypedFormats);
constexpr u32 kRawSRV = 0;
constexpr u32 kRawUAV = kViewsPerKind;

// Sizes below 4 bytes are rejected too, because the unsigned subtraction wraps: for 1 it gives
// 0xFFFFFFFF, which is not below 3. Only 2, 3 and 4 pass.
constexpr bool HasTypedView(u32 element_size_log2) {
  return element_size_log2 - kFirstElementSizeLog2 < std::size(kTypedFormats);
}

// The order of kTypedFormats must follow the element size for this to work. For the UAV of 8-byte
// elements, 4 + 1 + 3 - 2 gives slot 6. Check HasTypedView first, as other sizes lead to slots of
// another view or outside the heap.
constexpr u32 TypedSlot(u32 raw_slot, u32 element_size_log2) {
  return raw_slot + 1 + element_size_log2 - kFirstElementSizeLog2;
}

}  // namespace

D3D12SharedMemory::D3D12SharedMemory(D3D12CommandProcessor& command_processor,
                                     memory::Memory& memory)
    : SharedMemory(memory), command_processor_(command_processor) {}

// Defined here because the header only forward-declares the upload buffer pool, and the unique_ptr
// needs the complete type to delete it.
D3D12SharedMemory::~D3D12SharedMemory() = default;

bool D3D12SharedMemory::Initialize() {
  InitializeTracking();
  // The views refer to the buffer, so it has to exist first. If either step fails, the tracking
  // started above is shut down again.
  if (!CreateBuffer() || !CreateViews()) {
    buffer_.Reset();
    ShutdownTracking();
    return false;
  }
  gpu_address_ = buffer_->GetGPUVirtualAddress();
  // The pool's page size is rounded up to a multiple of the shared memory page size, so that a
  // pool page holds a whole number of those pages.
  upload_buffer_pool_ = std::make_unique<ui::d3d12::D3D12UploadBufferPool>(
      command_processor_.provider(),
      round_up(ui::d3d12::D3D12UploadBufferPool::kDefaultPageSize, 1u << page_size_log2()));
  return true;
}

// The tiled path reserves only address space, and AllocateSparseHostGpuMemoryRange maps memory
// into it later. The other path commits memory for the entire buffer at once. Both create the
// buffer in the state that buffer_state_ already holds, so the tracking is right from the start.
bool D3D12SharedMemory::CreateBuffer() {
  const ui::d3d12::D3D12Provider& provider = command_processor_.provider();
  const auto desc = util::BufferDesc(kBufferSize, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  if (FLAGS_d3d12_tiled_shared_memory_storage_() &&
      provider.GetTiledResourcesTier() != D3D12_TILED_RESOURCES_TIER_NOT_SUPPORTED &&
      !provider.GetGraphicsAnalysis()) {
    if (FAILED(provider.GetDevice()->CreateReservedResource(&desc, buffer_state_, nullptr,
                                                            IID_PPV_ARGS(&buffer_)))) {
      QEL_LOG_ERROR(log::gpu, "Shared memory: Failed to create the {} MB tiled buffer",
                    kBufferSizeMB);
      return false;
    }
    // Only the tiled path calls this, since a committed buffer has no granules to map.
    InitializeSparseHostGpuMemory(kGranuleSizeLog2);
    return true;
  }

  QEL_LOG_INFO(
      log::gpu,
      "Direct3D 12 tiled resources are not used for shared memory emulation - video memory "
      "usage may increase significantly because a full {} MB buffer will be created",
      kBufferSizeMB);
  if (provider.GetGraphicsAnalysis()) {
    QEL_LOG_INFO(
        log::gpu,
        "This is caused by PIX being attached, which doesn't support tiled resources yet.");
  }
  if (FAILED(provider.GetDevice()->CreateCommittedResource(
          &util::kHeapPropertiesDefault, provider.GetHeapFlagCreateNotZeroed(), &desc,
          buffer_state_, nullptr, IID_PPV_ARGS(&buffer_)))) {
    QEL_LOG_ERROR(log::gpu, "Shared memory: Failed to create the {} MB buffer", kBufferSizeMB);
    return false;
  }
  return true;
}

bool D3D12SharedMemory::CreateViews() {
  ID3D12Device* const device = command_processor_.device();
  // The flags are left at zero, so the heap is not visible to shaders. Direct3D 12 requires that
  // of a heap that descriptors are copied from.
  const D3D12_DESCRIPTOR_HEAP_DESC desc = {D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV,
                                           2 * kViewsPerKind};
  if (FAILED(device->CreateDescriptorHeap(&desc, IID_PPV_ARGS(&view_heap_)))) {
    QEL_LOG_ERROR(log::gpu, "Shared memory: Failed to create the descriptor heap for buffer views");
    return false;
  }
  view_heap_start_ = view_heap_->GetCPUDescriptorHandleForHeapStart();
  util::CreateBufferRawSRV(device, GetView(kRawSRV), buffer(), kBufferSize);
  util::CreateBufferRawUAV(device, GetView(kRawUAV), buffer(), kBufferSize);
  // The size advances together with the format: 4-byte elements for R32, 8 for R32G32 and 16 for
  // R32G32B32A32. Each step halves the element count, so every view spans the entire buffer.
  for (u32 size_log2 = kFirstElementSizeLog2; const DXGI_FORMAT format : kTypedFormats) {
    const u32 elements = kBufferSize >> size_log2;
    util::CreateBufferTypedSRV(device, GetView(TypedSlot(kRawSRV, size_log2)), buffer(), format,
                               elements);
    util::CreateBufferTypedUAV(device, GetView(TypedSlot(kRawUAV, size_log2)), buffer(), format,
                               elements);
    ++size_log2;
  }
  return true;
}

void D3D12SharedMemory::ClearCache() {
  SharedMemory::ClearCache();
  upload_buffer_pool_->ClearCache();
}

void D3D12SharedMemory::BeginSubmission() {
  SharedMemory::BeginSubmission();
  // For the copies in front of its commands. They need no barrier: between submissions, every
  // buffer returns to the common state.
  buffer_state_ = D3D12_RESOURCE_STATE_COPY_DEST;
  // Pending writes are tracked within one submission only, and the new one has recorded none yet.
  uav_writes_commit_needed_ = false;
}

void D3D12SharedMemory::CompletedSubmissionUpdated() {
  upload_buffer_pool_->Reclaim(command_processor_.completed_submission());
}

// The barrier is only pushed here. A caller that records a command depending on it must call
// SubmitBarriers first, as the upload methods do.
void D3D12SharedMemory::UseAs(D3D12_RESOURCE_STATES state) {
  if (state != buffer_state_) {
    command_processor_.PushTransitionBarrier(buffer(), std::exchange(buffer_state_, state), state);
  } else if (uav_writes_commit_needed_) {
    // Reached only when the buffer is a UAV and stays one, because the flag is never set in
    // another state. A transition away from UAV already makes the writes visible, which is why the
    // flag is cleared on both paths.
    command_processor_.PushUAVBarrier(buffer());
  }
  uav_writes_commit_needed_ = false;
}

void D3D12SharedMemory::MarkUAVWritesCommitNeeded() {
  uav_writes_commit_needed_ = buffer_state_ == D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
}

D3D12_CPU_DESCRIPTOR_HANDLE D3D12SharedMemory::GetView(u32 slot) const {
  return command_processor_.provider().OffsetViewDescriptor(view_heap_start_, slot);
}

void D3D12SharedMemory::CopyView(D3D12_CPU_DESCRIPTOR_HANDLE destination, u32 slot) const {
  command_processor_.device()->CopyDescriptorsSimple(1, destination, GetView(slot),
                                                     D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
}

void D3D12SharedMemory::WriteRawSRVDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle) const {
  CopyView(handle, kRawSRV);
}

void D3D12SharedMemory::WriteRawUAVDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle) const {
  CopyView(handle, kRawUAV);
}

void D3D12SharedMemory::WriteUintPow2SRVDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                                   u32 element_size_log2) const {
  if (HasTypedView(element_size_log2)) CopyView(handle, TypedSlot(kRawSRV, element_size_log2));
}

void D3D12SharedMemory::WriteUintPow2UAVDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                                   u32 element_size_log2) const {
  if (HasTypedView(element_size_log2)) CopyView(handle, TypedSlot(kRawUAV, element_size_log2));
}

// Backs a run of granules with one new heap. For first granule 3 and a count of 2, the heap has 8
// MiB, and 128 tiles are mapped from tile 192 on.
bool D3D12SharedMemory::AllocateSparseHostGpuMemoryRange(u32 first_granule, u32 granule_count) {
  // Tiles are 64 KiB, so a granule has 64 of them.
  constexpr u32 kTilesPerGranule =
      (1 << kGranuleSizeLog2) / D3D12_TILED_RESOURCE_TILE_SIZE_IN_BYTES;
  if (granule_count == 0) return true;
  // The mapping goes to the queue directly.
  command_processor_.AwaitAsyncSubmissionIdle();

  const ui::d3d12::D3D12Provider& provider = command_processor_.provider();
  const D3D12_HEAP_DESC desc = {
      .SizeInBytes = u64{granule_count} << kGranuleSizeLog2,
      .Properties = util::kHeapPropertiesDefault,
      .Flags = provider.GetHeapFlagCreateNotZeroed() | D3D12_HEAP_FLAG_ALLOW_ONLY_BUFFERS};
  ComPtr<ID3D12Heap> heap;
  if (FAILED(provider.GetDevice()->CreateHeap(&desc, IID_PPV_ARGS(&heap)))) {
    QEL_LOG_ERROR(log::gpu, "Shared memory: Failed to create a tile heap");
    return false;
  }
  const D3D12_TILED_RESOURCE_COORDINATE start = {.X = first_granule * kTilesPerGranule};
  const D3D12_TILE_REGION_SIZE size = {.NumTiles = granule_count * kTilesPerGranule};
  const D3D12_TILE_RANGE_FLAGS flags = D3D12_TILE_RANGE_FLAG_NONE;
  // The heap belongs to this run alone, so the mapping starts at its first tile, wherever the run
  // lies in the buffer.
  const u32 heap_offset = 0;
  provider.GetDirectQueue()->UpdateTileMappings(buffer(), 1, &start, &size, heap.Get(), 1, &flags,
                                                &heap_offset, &size.NumTiles,
                                                D3D12_TILE_MAPPING_FLAG_NONE);
  // The mapping does not keep the heap alive. The heaps stay here as long as this object, and
  // since the member is declared before buffer_, they are released after the buffer.
  tile_heaps_.push_back(std::move(heap));
  // Until the next submission, no submission fence covers the mapping, so the queue has to be told
  // to wait for it separately.
  command_processor_.NotifyQueueOperationsDoneDirectly();
  return true;
}

// Splits each range into runs of pages with the same in-use state. For pages 10 to 15 with 12 and
// 13 in use, 10 to 11 and 14 to 15 are copied ahead of the submission's commands, and 12 to 13 at
// the current position. On failure, the runs already recorded stay.
bool D3D12SharedMemory::UploadRanges(const std::vector<std::pair<u32, u32>>& upload_page_ranges) {
  for (const auto& [first_page, page_count] : upload_page_ranges) {
    const u32 end = first_page + page_count;
    for (u32 page = first_page; page < end;) {
      const bool in_use = FindPageInUse(page, end, true) == page;
      // The search for the opposite state gives the end of the run, or the end of the range if the
      // state never changes.
      const u32 run_end = FindPageInUse(page, end, !in_use);
      if (!UploadPages(page, run_end, in_use)) return false;
      page = run_end;
    }
  }
  return true;
}

// Barriers around a copy stop the GPU and end the render pass, so what no command can have used yet
// is copied before all of them.
bool D3D12SharedMemory::UploadPages(u32 first, u32 end, bool in_use) {
  if (in_use) {
    // Earlier commands of this submission may depend on the old contents, so this copy has to come
    // after them, behind a barrier.
    UseAs(D3D12_RESOURCE_STATE_COPY_DEST);
    command_processor_.SubmitBarriers();
  }
  DeferredCommandList& commands = command_processor_.deferred_command_list();
  const u32 end_address = end << page_size_log2();
  // The pool may return less than was asked for, so the loop advances by the size it got until the
  // run is covered.
  for (u32 address = first << page_size_log2(); address < end_address;) {
    ID3D12Resource* upload_buffer;
    u64 offset, size;
    u8* const mapping = upload_buffer_pool_->RequestPartial(
        command_processor_.current_submission(), end_address - address, 1u << page_size_log2(),
        &upload_buffer, &offset, &size, nullptr);
    if (!mapping) {
      QEL_LOG_ERROR(log::gpu, "Shared memory: Failed to get an upload buffer");
      return false;
    }
    // Done only once there is a mapping, so a failed request leaves the remaining pages unmarked.
    MarkRangeValid(address, static_cast<u32>(size), false);
    std::memcpy(mapping, memory().TranslatePhysical(address), size);
    if (in_use) {
      commands.CopyBufferRegion(buffer(), address, upload_buffer, offset, size);
    } else {
      commands.CopyBufferRegionFirst(buffer(), address, upload_buffer, offset, size);
    }
    address += static_cast<u32>(size);
  }
  return true;
}

// Copies at the current position regardless of earlier use. Unlike UploadPages, it marks nothing
// valid, since the bytes need not fill a page. The range must fit in one upload buffer allocation,
// as there is no loop for partial ones.
bool D3D12SharedMemory::UploadBytes(u32 start, u32 length) {
  ID3D12Resource* upload_buffer;
  u64 offset;
  u8* const mapping = upload_buffer_pool_->Request(command_processor_.current_submission(), length,
                                                   sizeof(u32), &upload_buffer, &offset, nullptr);
  if (!mapping) {
    QEL_LOG_ERROR(log::gpu, "Shared memory: Failed to get an upload buffer");
    return false;
  }
  std::memcpy(mapping, memory().TranslatePhysical(start), length);
  UseAs(D3D12_RESOURCE_STATE_COPY_DEST);
  command_processor_.SubmitBarriers();
  command_processor_.deferred_command_list().CopyBufferRegion(buffer(), start, upload_buffer,
                                                              offset, length);
  return true;
}

}  // namespace qel::graphics::d3d12
