// ID3D12Device on Vulkan 1.3.
//
// The device owns the Vulkan device and what its children share. Every child object holds a
// reference to it, so none of the members below may hold a child.
#pragma once

#include "d3d12_vulkan/address_table.h"
#include "d3d12_vulkan/com_object.h"
#include "d3d12_vulkan/pipeline_layouts.h"
#include "d3d12_vulkan/queue.h"
#include "d3d12_vulkan/sampler_cache.h"
#include "d3d12_vulkan/view_factory.h"

namespace qel::d3d12_vulkan {

// Create is the way to a usable device. The constructor alone leaves the queue, layouts, views and
// default sampler empty, and the accessors dereference them without a check.
class Device final : public ComObject<ID3D12Device, ID3D12Object> {
 public:
  // Null on failure.
  static ComPtr<Device> Create(std::shared_ptr<Instance> instance, const PhysicalDevice& physical);

  // samplers_ is built from the member, since the argument has been moved from by then. This works
  // because logical_ is declared before samplers_.
  explicit Device(std::unique_ptr<LogicalDevice> logical)
      : logical_(std::move(logical)), samplers_(*logical_) {}

  const LogicalDevice& logical() const { return *logical_; }
  Queue& queue() const { return *queue_; }
  PipelineLayouts& layouts() const { return *layouts_; }
  AddressTable& addresses() { return addresses_; }
  SamplerCache& samplers() { return samplers_; }
  // For a sampler descriptor that was never written; Vulkan has no null sampler.
  VkSampler default_sampler() const { return default_sampler_->sampler; }
  // True unless a test switch denies it. CheckFeatureSupport reports this same value to callers.
  bool has_unaligned_block_textures() const {
    return !(test_switches_ && test_switches_->deny_unaligned_blocks);
  }
  // Unlike the other switch, this one is read afresh on each call.
  bool ShouldFailPipelineForTest() const;

  // Adds the info queue to the interfaces of the base class when validation messages are being
  // logged.
  HRESULT QueryInterface(const IID& iid, void** object) override;
  // The name is accepted and dropped.
  HRESULT SetName(const char16_t* name) override { return S_OK; }

  HRESULT CheckFeatureSupport(D3D12_FEATURE feature, void* data, u32 size) override;
  // Also the result of CommandQueue::Signal, so a lost queue shows up there as well.
  HRESULT GetDeviceRemovedReason() override;

  HRESULT CreateCommandQueue(const D3D12_COMMAND_QUEUE_DESC* desc, const IID& iid,
                             void** queue) override;
  HRESULT CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE type, const IID& iid,
                                 void** allocator) override;
  HRESULT CreateCommandList(u32 node_mask, D3D12_COMMAND_LIST_TYPE type,
                            ID3D12CommandAllocator* allocator, ID3D12PipelineState* initial_state,
                            const IID& iid, void** list) override;
  HRESULT CreateFence(u64 initial_value, D3D12_FENCE_FLAGS flags, const IID& iid,
                      void** fence) override;
  HRESULT CreateQueryHeap(const D3D12_QUERY_HEAP_DESC* desc, const IID& iid, void** heap) override;

  HRESULT CreateRootSignature(u32 node_mask, const void* blob, size_t size, const IID& iid,
                              void** root_signature) override;
  HRESULT CreateGraphicsPipelineState(const D3D12_GRAPHICS_PIPELINE_STATE_DESC* desc,
                                      const IID& iid, void** pipeline) override;
  HRESULT CreateComputePipelineState(const D3D12_COMPUTE_PIPELINE_STATE_DESC* desc, const IID& iid,
                                     void** pipeline) override;

  HRESULT CreateCommittedResource(const D3D12_HEAP_PROPERTIES* heap_properties,
                                  D3D12_HEAP_FLAGS heap_flags, const D3D12_RESOURCE_DESC* desc,
                                  D3D12_RESOURCE_STATES initial_state,
                                  const D3D12_CLEAR_VALUE* clear_value, const IID& iid,
                                  void** resource) override;
  // Ignores the initial state and the clear value.
  HRESULT CreateReservedResource(const D3D12_RESOURCE_DESC* desc,
                                 D3D12_RESOURCE_STATES initial_state,
                                 const D3D12_CLEAR_VALUE* clear_value, const IID& iid,
                                 void** resource) override;
  HRESULT CreateHeap(const D3D12_HEAP_DESC* desc, const IID& iid, void** heap) override;
  // The objects must all be heaps. Stops at the first failure and returns its result.
  HRESULT MakeResident(u32 count, ID3D12Pageable* const* heaps) override;
  D3D12_RESOURCE_ALLOCATION_INFO GetResourceAllocationInfo(
      u32 visible_mask, u32 count, const D3D12_RESOURCE_DESC* descs) override;
  // Null is allowed for each of the four outputs.
  void GetCopyableFootprints(const D3D12_RESOURCE_DESC* desc, u32 first_subresource, u32 count,
                             u64 base_offset, D3D12_PLACED_SUBRESOURCE_FOOTPRINT* layouts,
                             u32* row_counts, u64* row_sizes, u64* total_size) override;

  HRESULT CreateDescriptorHeap(const D3D12_DESCRIPTOR_HEAP_DESC* desc, const IID& iid,
                               void** heap) override;
  // The same for each type of heap.
  u32 GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE type) override;
  void CreateShaderResourceView(ID3D12Resource* resource,
                                const D3D12_SHADER_RESOURCE_VIEW_DESC* desc,
                                D3D12_CPU_DESCRIPTOR_HANDLE dest) override;
  // A counter is not supported; passing one reports it and writes a null view.
  void CreateUnorderedAccessView(ID3D12Resource* resource, ID3D12Resource* counter,
                                 const D3D12_UNORDERED_ACCESS_VIEW_DESC* desc,
                                 D3D12_CPU_DESCRIPTOR_HANDLE dest) override;
  void CreateRenderTargetView(ID3D12Resource* resource, const D3D12_RENDER_TARGET_VIEW_DESC* desc,
                              D3D12_CPU_DESCRIPTOR_HANDLE dest) override;
  void CreateDepthStencilView(ID3D12Resource* resource, const D3D12_DEPTH_STENCIL_VIEW_DESC* desc,
                              D3D12_CPU_DESCRIPTOR_HANDLE dest) override;
  void CreateSampler(const D3D12_SAMPLER_DESC* desc, D3D12_CPU_DESCRIPTOR_HANDLE dest) override;
  // Source and destination handles must point at descriptors with at least count elements from
  // there on. The type is not used.
  void CopyDescriptorsSimple(u32 count, D3D12_CPU_DESCRIPTOR_HANDLE dest,
                             D3D12_CPU_DESCRIPTOR_HANDLE source,
                             D3D12_DESCRIPTOR_HEAP_TYPE type) override;

 private:
  // Private, so that outside code cannot delete a device or place one on the stack; its life ends
  // with its last reference.
  ~Device() override;

  // Empty if no switches were set when the device was created.
  const std::optional<TestSwitches> test_switches_ = TestSwitches::Read();
  // Members are destroyed in reverse order, so the logical device must stay above those that hold
  // Vulkan objects made from it.
  const std::unique_ptr<LogicalDevice> logical_;
  // This and the next two are filled in by Create, after the constructor. The destructor allows
  // for a null queue, which remains when Create fails early.
  std::unique_ptr<Queue> queue_;
  std::unique_ptr<PipelineLayouts> layouts_;
  std::unique_ptr<ViewFactory> views_;
  AddressTable addresses_;
  SamplerCache samplers_;
  // Held for the device's whole life, because descriptor sets may refer to its sampler.
  ViewPtr default_sampler_;
};

// The base of everything that a device creates.
template <typename Interface, typename... Bases>
class DeviceChild : public ComObject<Interface, ID3D12Object, Bases...> {
 public:
  // Takes a reference, so the device is destroyed only after its last child has gone.
  explicit DeviceChild(Device& device) : device_(&device) {}

  // Overridden by the objects that have a Vulkan counterpart worth naming.
  HRESULT SetName(const char16_t* name) override { return S_OK; }

  Device& device() const { return *device_; }

 protected:
  // Shortcuts for derived classes, valid as long as the child exists.
  const LogicalDevice& logical() const { return device_->logical(); }
  const VulkanApi& vk() const { return logical().vk(); }

 private:
  // As a member of the base class, this is released after the members of the derived class. Their
  // destructors, such as that of a heap's descriptor pool, therefore still find a living Vulkan
  // device.
  const ComPtr<Device> device_;
};

}  // namespace qel::d3d12_vulkan
