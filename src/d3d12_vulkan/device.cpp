/*
 * Implements the D3D12 device: it answers feature queries, computes memory sizes and copy layouts,
 * and creates the child objects. Create first builds the logical device, then the queue, layouts,
 * views and default sampler that the children rely on, and gives up if one is missing. Most
 * creation methods pass a new object, or null after a failure, to ReturnAs, which fills the
 * caller's pointer. View methods instead write into a descriptor whose address is the handle, and
 * its heap brings the descriptor set up to date.
 */
#include "d3d12_vulkan/device.h"

#include <malloc.h>
#include <qel/bits.h>
#include <qel/logging.h>

#include "d3d12_vulkan/command_list.h"
#include "d3d12_vulkan/command_queue.h"
#include "d3d12_vulkan/fence.h"
#include "d3d12_vulkan/heap.h"
#include "d3d12_vulkan/query_heap.h"

namespace qel::d3d12_vulkan {
namespace {

// Message IDs have no counterpart in Vulkan, so a filter only acts by severity.
class InfoQueue final : public ComObject<ID3D12InfoQueue> {
 public:
  InfoQueue(Device& device, ValidationLog& log) : device_(&device), log_(log) {}

  HRESULT PushStorageFilter(const D3D12_INFO_QUEUE_FILTER* filter) override {
    // The severities in the deny list are the one part of the filter that is read.
    for (auto severity : std::span(filter->DenyList.pSeverityList, filter->DenyList.NumSeverities))
      log_.Deny(severity);
    return S_OK;
  }
  HRESULT SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY severity, BOOL enable) override {
    log_.SetBreak(severity, enable);
    return S_OK;
  }

 private:
  // Keeps the device alive, and with it the logical device through which the log was reached.
  const ComPtr<Device> device_;
  ValidationLog& log_;
};

// A null resource stays null through the cast and reaches the view factory as such.
const Resource* ToResource(ID3D12Resource* resource) { return static_cast<Resource*>(resource); }

// The caller's size must match the structure exactly; otherwise its data stays untouched.
template <typename Data>
HRESULT Answer(void* data, u32 size, const Data& answer) {
  if (size != sizeof(Data)) return E_INVALIDARG;
  *static_cast<Data*>(data) = answer;
  return S_OK;
}

// Support is found by describing a render target or depth buffer of 1 by 1 texel with the
// requested format and sample count, without creating it.
HRESULT AnswerQualityLevels(const LogicalDevice& device, void* data, u32 size) {
  if (size != sizeof(D3D12_FEATURE_DATA_MULTISAMPLE_QUALITY_LEVELS)) return E_INVALIDARG;
  auto& query = *static_cast<D3D12_FEATURE_DATA_MULTISAMPLE_QUALITY_LEVELS*>(data);
  const bool is_color = GetFormat(device.physical(), query.Format).is_color();
  const D3D12_RESOURCE_DESC target = {.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE2D,
                                      .Width = 1,
                                      .Height = 1,
                                      .DepthOrArraySize = 1,
                                      .MipLevels = 1,
                                      .Format = query.Format,
                                      .SampleDesc = {query.SampleCount},
                                      .Flags = is_color ? D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET
                                                        : D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL};
  // The yes or no becomes a count: 1 quality level for a supported combination and 0 for the rest.
  query.NumQualityLevels = ImageShape(device.physical(), target).IsSupported(device);
  return S_OK;
}

// A software driver allocates what it needs for a render pass from the C library's heap and frees
// it after the pass. The heap would then shrink, and each pass pay for thousands of page faults.
void KeepFreedMemory() {
  // Up to 128 MiB of free memory at the top of the heap stays with the process, ready for the next
  // pass.
  mallopt(M_TRIM_THRESHOLD, 128 << 20);
  // Once the other is set, the library no longer raises this one by itself, and would map and unmap
  // every larger block. It takes no greater value.
  mallopt(M_MMAP_THRESHOLD, 32 << 20);
}

}  // namespace

// A failure after the device object exists just drops its reference, which is why the destructor
// must cope with a missing queue.
ComPtr<Device> Device::Create(std::shared_ptr<Instance> instance, const PhysicalDevice& physical) {
  std::unique_ptr<LogicalDevice> logical = LogicalDevice::Create(std::move(instance), physical);
  if (!logical) return nullptr;
  const ComPtr<Device> device = MakeCom<Device>(std::move(logical));
  // The queue comes before the view factory, which takes a reference to it.
  device->queue_ = Queue::Create(device->logical());
  if (!device->queue_) return nullptr;
  device->layouts_ = PipelineLayouts::Create(device->logical());
  device->views_ = ViewFactory::Create(device->logical(), device->queue());
  device->default_sampler_ = device->samplers_.Get(D3D12_SAMPLER_DESC{});
  if (!device->layouts_ || !device->views_ || !device->default_sampler_) return nullptr;

  if (physical.is_software()) {
    QEL_LOG_WARN(log::gpu, "{} is a software Vulkan driver; graphics will be very slow",
                 physical.properties.deviceName);
    KeepFreedMemory();
  }
  return device;
}

Device::~Device() {
  // Work still running on the GPU may use what the members own, so it has to finish before they
  // are destroyed.
  if (queue_) queue_->WaitIdle();
}

bool Device::ShouldFailPipelineForTest() const {
  // The switches are read again on each call, so a test can turn failures on and off while the
  // device lives. If there were none when the device was created, they are not looked for again.
  return test_switches_ && TestSwitches::Read().value_or(TestSwitches{}).fail_pipelines;
}

HRESULT Device::QueryInterface(const IID& iid, void** object) {
  // The info queue is offered only if the instance keeps a validation log. Each query makes a new
  // object, but all of them act on that same log.
  ValidationLog* log = logical_->instance().validation_log();
  if (iid == ID3D12InfoQueue::kIid && log)
    return ReturnAs(MakeCom<InfoQueue>(*this, *log), iid, object);
  return ComObject::QueryInterface(iid, object);
}

HRESULT Device::CheckFeatureSupport(D3D12_FEATURE feature, void* data, u32 size) {
  const PhysicalDevice& physical = logical_->physical();
  switch (feature) {
    case D3D12_FEATURE_D3D12_OPTIONS:
      // Fields that are not named here are zero, which reports those features as absent.
      return Answer(data, size,
                    D3D12_FEATURE_DATA_D3D12_OPTIONS{
                        .TiledResourcesTier = D3D12_TILED_RESOURCES_TIER_1,
                        .ResourceBindingTier = D3D12_RESOURCE_BINDING_TIER_3,
                        .PSSpecifiedStencilRefSupported = physical.has_stencil_export,
                        .ROVsSupported = physical.has_ordered_fragments,
                        .ExactD24S8Supported = physical.has_exact_d24s8});
    case D3D12_FEATURE_D3D12_OPTIONS2:
      return Answer(data, size,
                    D3D12_FEATURE_DATA_D3D12_OPTIONS2{
                        D3D12_PROGRAMMABLE_SAMPLE_POSITIONS_TIER_NOT_SUPPORTED});
    case D3D12_FEATURE_D3D12_OPTIONS7:
      return Answer(data, size, D3D12_FEATURE_DATA_D3D12_OPTIONS7{});
    case D3D12_FEATURE_D3D12_OPTIONS8:
      return Answer(data, size, D3D12_FEATURE_DATA_D3D12_OPTIONS8{has_unaligned_block_textures()});
    // The first field is the number of address bits per resource. 40 bits span 1 TiB. Without
    // sparse buffers, a buffer limit of 2 GiB or more gives 31 bits, and a limit of 1.5 GiB gives
    // 30.
    case D3D12_FEATURE_GPU_VIRTUAL_ADDRESS_SUPPORT:
      // Without sparse buffers, a reserved resource takes all its memory at once, so larger ones
      // are not offered.
      return Answer(data, size,
                    D3D12_FEATURE_DATA_GPU_VIRTUAL_ADDRESS_SUPPORT{
                        physical.has_sparse_buffers()          ? 40u
                        : physical.max_buffer_size >= 1u << 31 ? 31u
                                                               : 30u});
    case D3D12_FEATURE_MULTISAMPLE_QUALITY_LEVELS:
      return AnswerQualityLevels(*logical_, data, size);
  }
  return Unsupported("CheckFeatureSupport for this feature");
}

HRESULT Device::GetDeviceRemovedReason() {
  // The loss of the queue stands for the loss of the device, since all work goes through it.
  return queue_->is_lost() ? DXGI_ERROR_DEVICE_REMOVED : S_OK;
}

HRESULT Device::CreateCommandQueue(const D3D12_COMMAND_QUEUE_DESC* desc, const IID& iid,
                                   void** queue) {
  // The description is not consulted: whatever type or priority it asks for, the work ends up on
  // the same Vulkan queue.
  return ReturnAs(MakeCom<CommandQueue>(*this), iid, queue);
}

HRESULT Device::CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE type, const IID& iid,
                                       void** allocator) {
  return ReturnAs(CommandAllocator::Create(*this), iid, allocator);
}

HRESULT Device::CreateCommandList(u32 node_mask, D3D12_COMMAND_LIST_TYPE type,
                                  ID3D12CommandAllocator* allocator,
                                  ID3D12PipelineState* initial_state, const IID& iid, void** list) {
  ComPtr<CommandList> created = MakeCom<CommandList>(*this);
  // D3D12 hands out a new list open for recording, hence the immediate reset of the list. If that
  // fails, the second Reset, which is the pointer's own, drops the list so that null is passed on.
  if (FAILED(created->Reset(allocator, initial_state))) created.Reset();
  return ReturnAs(created, iid, list);
}

HRESULT Device::CreateFence(u64 initial_value, D3D12_FENCE_FLAGS flags, const IID& iid,
                            void** fence) {
  return ReturnAs(MakeCom<Fence>(*this, initial_value), iid, fence);
}

HRESULT Device::CreateQueryHeap(const D3D12_QUERY_HEAP_DESC* desc, const IID& iid, void** heap) {
  // Just the count is used; the type of the queries does not affect the heap's creation.
  return ReturnAs(QueryHeap::Create(*this, desc->Count), iid, heap);
}

HRESULT Device::CreateRootSignature(u32 node_mask, const void* blob, size_t size, const IID& iid,
                                    void** root_signature) {
  return ReturnAs(RootSignature::Create(*this, {static_cast<const u8*>(blob), size}), iid,
                  root_signature);
}

HRESULT Device::CreateGraphicsPipelineState(const D3D12_GRAPHICS_PIPELINE_STATE_DESC* desc,
                                            const IID& iid, void** pipeline) {
  return ReturnAs(Pipeline::Create(*this, *desc), iid, pipeline);
}

HRESULT Device::CreateComputePipelineState(const D3D12_COMPUTE_PIPELINE_STATE_DESC* desc,
                                           const IID& iid, void** pipeline) {
  return ReturnAs(Pipeline::Create(*this, *desc), iid, pipeline);
}

HRESULT Device::CreateCommittedResource(const D3D12_HEAP_PROPERTIES* heap_properties,
                                        D3D12_HEAP_FLAGS heap_flags,
                                        const D3D12_RESOURCE_DESC* desc,
                                        D3D12_RESOURCE_STATES initial_state,
                                        const D3D12_CLEAR_VALUE* clear_value, const IID& iid,
                                        void** resource) {
  // D3D12 promises zeroed memory unless the caller opts out with this flag. The initial state and
  // the clear value are not passed on.
  const bool zero = !(heap_flags & D3D12_HEAP_FLAG_CREATE_NOT_ZEROED);
  return ReturnAs(Resource::Create(*this, *desc, heap_properties->Type, zero), iid, resource);
}

HRESULT Device::CreateReservedResource(const D3D12_RESOURCE_DESC* desc,
                                       D3D12_RESOURCE_STATES initial_state,
                                       const D3D12_CLEAR_VALUE* clear_value, const IID& iid,
                                       void** resource) {
  // No heap type is given, as the memory of a sparse buffer comes later from a heap, through
  // UpdateTileMappings.
  return ReturnAs(Resource::CreateReserved(*this, *desc), iid, resource);
}

HRESULT Device::CreateHeap(const D3D12_HEAP_DESC* desc, const IID& iid, void** heap) {
  return ReturnAs(MakeCom<Heap>(*this, desc->SizeInBytes, desc->Properties.Type), iid, heap);
}

HRESULT Device::MakeResident(u32 count, ID3D12Pageable* const* heaps) {
  // The cast is unchecked, so each object passed must be a Heap. The first failure ends the loop,
  // and the heaps before it are not rolled back.
  for (ID3D12Pageable* heap : std::span(heaps, count)) {
    if (const HRESULT result = static_cast<Heap*>(heap)->MakeResident(); FAILED(result))
      return result;
  }
  return S_OK;
}

D3D12_RESOURCE_ALLOCATION_INFO Device::GetResourceAllocationInfo(u32 visible_mask, u32 count,
                                                                 const D3D12_RESOURCE_DESC* descs) {
  D3D12_RESOURCE_ALLOCATION_INFO total = {0, D3D12_DEFAULT_RESOURCE_PLACEMENT_ALIGNMENT};
  for (const D3D12_RESOURCE_DESC& desc : std::span(descs, count)) {
    // A buffer needs its width in bytes and nothing more; a texture's size has to come from the
    // driver.
    u64 size = desc.Width;
    if (desc.Dimension != D3D12_RESOURCE_DIMENSION_BUFFER) {
      const ImageShape shape(logical_->physical(), desc);
      // One unsupported texture fails the whole query, which D3D12 expresses as a size of
      // UINT64_MAX.
      if (!shape.IsSupported(*logical_)) return {UINT64_MAX, total.Alignment};
      // Vulkan 1.3 can answer this from the creation info alone, so no image is created.
      const VkDeviceImageMemoryRequirements query = {
          .sType = VK_STRUCTURE_TYPE_DEVICE_IMAGE_MEMORY_REQUIREMENTS, .pCreateInfo = &shape.info};
      VkMemoryRequirements2 requirements = {VK_STRUCTURE_TYPE_MEMORY_REQUIREMENTS_2};
      logical_->vk().GetDeviceImageMemoryRequirements(logical_->handle(), &query, &requirements);
      size = requirements.memoryRequirements.size;
    }
    // Each resource is padded to 64 KiB so that the next one starts aligned. Buffers of 100000 and
    // 65536 bytes take 131072 + 65536 = 196608.
    total.SizeInBytes += round_up(size, total.Alignment);
  }
  return total;
}

void Device::GetCopyableFootprints(const D3D12_RESOURCE_DESC* desc, u32 first_subresource,
                                   u32 count, u64 base_offset,
                                   D3D12_PLACED_SUBRESOURCE_FOOTPRINT* layouts, u32* row_counts,
                                   u64* row_sizes, u64* total_size) {
  const ImageShape shape(logical_->physical(), *desc);
  // The sum is made in 64 bits, so a large first index and count cannot wrap around and pass the
  // check.
  if (!shape.format || u64(first_subresource) + count > shape.subresource_count()) {
    Unsupported("GetCopyableFootprints for this resource");
    // After a failure the total is the one output that is set; the arrays keep what they held.
    if (total_size) *total_size = UINT64_MAX;
    return;
  }
  const u32 block_size = shape.format.block_size;
  // Offsets count from 0 here, and base_offset is added just to the layouts, so the total leaves
  // it out. With no subresources the total is 0.
  u64 end = 0;
  for (u32 i = 0; i < count; ++i) {
    const VkImageSubresourceLayers subresource = shape.GetSubresource(first_subresource + i);
    const VkExtent3D extent = shape.GetMipExtent(subresource.mipLevel);
    // Sizes count whole blocks. With blocks of 4 by 4 texels, a mip of 10 by 10 has 3 columns and
    // 3 rows, and its footprint is reported as 12 by 12.
    const u32 columns = divide_round_up(extent.width, block_size),
              rows = divide_round_up(extent.height, block_size);
    const u32 row_size = columns * shape.GetBlockBytes(subresource.aspectMask);
    const u32 row_pitch = round_up(row_size, D3D12_TEXTURE_DATA_PITCH_ALIGNMENT);
    // Take 100 by 50 texels of 4 bytes: the row size is 400, the pitch 512 and the end 49 * 512 +
    // 400 = 25488. The next mip then starts at 25600, the next multiple of 512.
    const u64 offset = round_up(end, D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT);
    // The last row is not padded.
    end = offset + (u64(rows) * extent.depth - 1) * row_pitch + row_size;
    if (layouts) {
      layouts[i] = {
          base_offset + offset,
          {desc->Format, columns * block_size, rows * block_size, extent.depth, row_pitch}};
    }
    // Each output array is optional and is skipped when null.
    if (row_counts) row_counts[i] = rows;
    if (row_sizes) row_sizes[i] = row_size;
  }
  if (total_size) *total_size = end;
}

HRESULT Device::CreateDescriptorHeap(const D3D12_DESCRIPTOR_HEAP_DESC* desc, const IID& iid,
                                     void** heap) {
  return ReturnAs(DescriptorHeap::Create(*this, *desc), iid, heap);
}

u32 Device::GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE type) {
  // Every heap type stores the same structure, so one stride serves all. Callers step their
  // handles by it, which matches the indexing in Descriptor::At.
  return sizeof(Descriptor);
}

void Device::CreateShaderResourceView(ID3D12Resource* resource,
                                      const D3D12_SHADER_RESOURCE_VIEW_DESC* desc,
                                      D3D12_CPU_DESCRIPTOR_HANDLE dest) {
  Descriptor::At(dest).Write(views_->Make(ToResource(resource), desc));
}

void Device::CreateUnorderedAccessView(ID3D12Resource* resource, ID3D12Resource* counter,
                                       const D3D12_UNORDERED_ACCESS_VIEW_DESC* desc,
                                       D3D12_CPU_DESCRIPTOR_HANDLE dest) {
  if (counter) Unsupported("a UAV with a counter");
  // With a counter the descriptor becomes null instead of keeping its earlier view, which a shader
  // could otherwise still reach.
  Descriptor::At(dest).Write(counter ? nullptr : views_->Make(ToResource(resource), desc));
}

void Device::CreateRenderTargetView(ID3D12Resource* resource,
                                    const D3D12_RENDER_TARGET_VIEW_DESC* desc,
                                    D3D12_CPU_DESCRIPTOR_HANDLE dest) {
  Descriptor::At(dest).Write(views_->Make(ToResource(resource), desc));
}

void Device::CreateDepthStencilView(ID3D12Resource* resource,
                                    const D3D12_DEPTH_STENCIL_VIEW_DESC* desc,
                                    D3D12_CPU_DESCRIPTOR_HANDLE dest) {
  Descriptor::At(dest).Write(views_->Make(ToResource(resource), desc));
}

void Device::CreateSampler(const D3D12_SAMPLER_DESC* desc, D3D12_CPU_DESCRIPTOR_HANDLE dest) {
  // Equal to the other view methods from here on: the heap stores the view and updates its set if
  // it has one.
  Descriptor::At(dest).Write(samplers_.Get(*desc));
}

void Device::CopyDescriptorsSimple(u32 count, D3D12_CPU_DESCRIPTOR_HANDLE dest,
                                   D3D12_CPU_DESCRIPTOR_HANDLE source,
                                   D3D12_DESCRIPTOR_HEAP_TYPE type) {
  // Only the view is copied. The destination keeps its own heap pointer, and going through Write
  // brings that heap's set up to date, which a plain copy of the memory would not do.
  for (u32 i = 0; i < count; ++i) Descriptor::At(dest, i).Write(Descriptor::At(source, i).view);
}

}  // namespace qel::d3d12_vulkan
