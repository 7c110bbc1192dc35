#pragma once

// The part of Direct3D 12 that the presenter and the GPU plug-in use, implemented on Vulkan in
// src/d3d12_vulkan. Structures omit the fields that nobody sets. A call that the layer does not
// support logs its name once and fails; an unsupported command fails its list's Close.

#include <qel/d3d12/com.h>
#include <qel/d3d12/d3d12_structs.h>
#include <qel/d3d12/dxgi.h>

namespace qel::thread {
class Event;
}

struct ID3DBlob : IUnknown {
  static constexpr IID kIid{"ID3DBlob"};
  virtual void* GetBufferPointer() = 0;
  virtual size_t GetBufferSize() = 0;
};

struct ID3D12Object : IUnknown {
  static constexpr IID kIid{"ID3D12Object"};
  // The name appears in validation messages and graphics debuggers.
  virtual HRESULT SetName(const char16_t* name) = 0;
};

struct ID3D12RootSignature : ID3D12Object {
  static constexpr IID kIid{"ID3D12RootSignature"};
};

struct ID3D12PipelineState : ID3D12Object {
  static constexpr IID kIid{"ID3D12PipelineState"};
};

struct ID3D12Pageable : ID3D12Object {
  static constexpr IID kIid{"ID3D12Pageable"};
};

struct ID3D12Heap : ID3D12Pageable {
  static constexpr IID kIid{"ID3D12Heap"};
};

struct ID3D12QueryHeap : ID3D12Object {
  static constexpr IID kIid{"ID3D12QueryHeap"};
};

struct ID3D12Resource : ID3D12Object {
  static constexpr IID kIid{"ID3D12Resource"};
  // Buffers on upload and readback heaps only. They are always mapped, and coherent.
  virtual HRESULT Map(uint32_t subresource, const D3D12_RANGE* read_range, void** data) = 0;
  virtual void Unmap(uint32_t subresource, const D3D12_RANGE* written_range) = 0;
  virtual D3D12_RESOURCE_DESC GetDesc() = 0;
  virtual D3D12_GPU_VIRTUAL_ADDRESS GetGPUVirtualAddress() = 0;
};

struct ID3D12DescriptorHeap : ID3D12Object {
  static constexpr IID kIid{"ID3D12DescriptorHeap"};
  virtual D3D12_CPU_DESCRIPTOR_HANDLE GetCPUDescriptorHandleForHeapStart() = 0;
  virtual D3D12_GPU_DESCRIPTOR_HANDLE GetGPUDescriptorHandleForHeapStart() = 0;
};

struct ID3D12Fence : ID3D12Object {
  static constexpr IID kIid{"ID3D12Fence"};
  // UINT64_MAX once the device is removed.
  virtual uint64_t GetCompletedValue() = 0;
  // Blocks until the fence reaches `value` or the device is removed, then sets `event` unless it is
  // null. Another thread may queue the signal later.
  virtual HRESULT SetEventOnCompletion(uint64_t value, qel::thread::Event* event) = 0;
};

struct ID3D12CommandAllocator : ID3D12Object {
  static constexpr IID kIid{"ID3D12CommandAllocator"};
  // The GPU must have finished every list recorded with this allocator.
  virtual HRESULT Reset() = 0;
};

struct ID3D12CommandList : ID3D12Object {
  static constexpr IID kIid{"ID3D12CommandList"};
};

struct ID3D12GraphicsCommandList : ID3D12CommandList {
  static constexpr IID kIid{"ID3D12GraphicsCommandList"};
  virtual HRESULT Close() = 0;
  virtual HRESULT Reset(ID3D12CommandAllocator* allocator, ID3D12PipelineState* initial_state) = 0;

  virtual void DrawInstanced(uint32_t vertex_count, uint32_t instance_count, uint32_t start_vertex,
                             uint32_t start_instance) = 0;
  virtual void DrawIndexedInstanced(uint32_t index_count, uint32_t instance_count,
                                    uint32_t start_index, int32_t base_vertex,
                                    uint32_t start_instance) = 0;
  virtual void Dispatch(uint32_t x, uint32_t y, uint32_t z) = 0;

  virtual void CopyBufferRegion(ID3D12Resource* dest, uint64_t dest_offset, ID3D12Resource* source,
                                uint64_t source_offset, uint64_t size) = 0;
  virtual void CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* dest, uint32_t x, uint32_t y,
                                 uint32_t z, const D3D12_TEXTURE_COPY_LOCATION* source,
                                 const D3D12_BOX* source_box) = 0;
  virtual void CopyResource(ID3D12Resource* dest, ID3D12Resource* source) = 0;
  virtual void ResourceBarrier(uint32_t count, const D3D12_RESOURCE_BARRIER* barriers) = 0;

  virtual void ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view, D3D12_CLEAR_FLAGS flags,
                                     float depth, uint8_t stencil, uint32_t rect_count,
                                     const D3D12_RECT* rects) = 0;
  virtual void ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view, const float color[4],
                                     uint32_t rect_count, const D3D12_RECT* rects) = 0;

  virtual void SetPipelineState(ID3D12PipelineState* pipeline) = 0;
  virtual void IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY topology) = 0;
  virtual void IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view) = 0;
  virtual void IASetVertexBuffers(uint32_t start_slot, uint32_t count,
                                  const D3D12_VERTEX_BUFFER_VIEW* views) = 0;
  // One viewport, at most 16384 x 16384, and one scissor rectangle.
  virtual void RSSetViewports(uint32_t count, const D3D12_VIEWPORT* viewports) = 0;
  virtual void RSSetScissorRects(uint32_t count, const D3D12_RECT* rects) = 0;
  virtual void OMSetBlendFactor(const float factor[4]) = 0;
  virtual void OMSetStencilRef(uint32_t reference) = 0;
  virtual void OMSetRenderTargets(uint32_t count, const D3D12_CPU_DESCRIPTOR_HANDLE* render_targets,
                                  BOOL single_handle_to_range,
                                  const D3D12_CPU_DESCRIPTOR_HANDLE* depth_stencil) = 0;

  virtual void SetDescriptorHeaps(uint32_t count, ID3D12DescriptorHeap* const* heaps) = 0;
  virtual void SetComputeRootSignature(ID3D12RootSignature* root_signature) = 0;
  virtual void SetGraphicsRootSignature(ID3D12RootSignature* root_signature) = 0;
  virtual void SetComputeRootDescriptorTable(uint32_t parameter,
                                             D3D12_GPU_DESCRIPTOR_HANDLE base) = 0;
  virtual void SetGraphicsRootDescriptorTable(uint32_t parameter,
                                              D3D12_GPU_DESCRIPTOR_HANDLE base) = 0;
  virtual void SetComputeRoot32BitConstants(uint32_t parameter, uint32_t count, const void* values,
                                            uint32_t dest_offset) = 0;
  virtual void SetGraphicsRoot32BitConstants(uint32_t parameter, uint32_t count, const void* values,
                                             uint32_t dest_offset) = 0;
  // The view covers 4 KiB from the address, or up to the end of the buffer.
  virtual void SetComputeRootConstantBufferView(uint32_t parameter,
                                                D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
  virtual void SetGraphicsRootConstantBufferView(uint32_t parameter,
                                                 D3D12_GPU_VIRTUAL_ADDRESS address) = 0;

  virtual void BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, uint32_t index) = 0;
  virtual void EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, uint32_t index) = 0;
  virtual void ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, uint32_t start_index,
                                uint32_t count, ID3D12Resource* dest, uint64_t dest_offset) = 0;

  // `data` is null-terminated text (metadata 1).
  virtual void SetMarker(uint32_t metadata, const void* data, uint32_t size) = 0;
  virtual void BeginEvent(uint32_t metadata, const void* data, uint32_t size) = 0;
  virtual void EndEvent() = 0;

  // Not supported by the layer.
  virtual void ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE gpu_view,
                                            D3D12_CPU_DESCRIPTOR_HANDLE cpu_view,
                                            ID3D12Resource* resource, const uint32_t values[4],
                                            uint32_t rect_count, const D3D12_RECT* rects) = 0;
  virtual void SetComputeRootShaderResourceView(uint32_t parameter,
                                                D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
  virtual void SetGraphicsRootShaderResourceView(uint32_t parameter,
                                                 D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
  virtual void SetComputeRootUnorderedAccessView(uint32_t parameter,
                                                 D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
  virtual void SetGraphicsRootUnorderedAccessView(uint32_t parameter,
                                                  D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
};

struct ID3D12GraphicsCommandList1 : ID3D12GraphicsCommandList {
  static constexpr IID kIid{"ID3D12GraphicsCommandList1"};
  // Not supported by the layer.
  virtual void SetSamplePositions(uint32_t samples_per_pixel, uint32_t pixel_count,
                                  const D3D12_SAMPLE_POSITION* positions) = 0;
};

// Any thread may call these; the work runs in call order.
struct ID3D12CommandQueue : ID3D12Object {
  static constexpr IID kIid{"ID3D12CommandQueue"};
  virtual void ExecuteCommandLists(uint32_t count, ID3D12CommandList* const* lists) = 0;
  virtual HRESULT Signal(ID3D12Fence* fence, uint64_t value) = 0;
  // Maps one region of a reserved buffer to a whole resident heap, which is zeroed the first time.
  // Has no effect on a buffer that has had all its memory from the start.
  virtual void UpdateTileMappings(ID3D12Resource* resource, uint32_t region_count,
                                  const D3D12_TILED_RESOURCE_COORDINATE* region_starts,
                                  const D3D12_TILE_REGION_SIZE* region_sizes, ID3D12Heap* heap,
                                  uint32_t range_count, const D3D12_TILE_RANGE_FLAGS* range_flags,
                                  const uint32_t* heap_range_starts,
                                  const uint32_t* range_tile_counts,
                                  D3D12_TILE_MAPPING_FLAGS flags) = 0;
};

// Any thread may call these.
struct ID3D12Device : ID3D12Object {
  static constexpr IID kIid{"ID3D12Device"};
  virtual HRESULT CheckFeatureSupport(D3D12_FEATURE feature, void* data, uint32_t size) = 0;
  virtual HRESULT GetDeviceRemovedReason() = 0;

  virtual HRESULT CreateCommandQueue(const D3D12_COMMAND_QUEUE_DESC* desc, const IID& iid,
                                     void** queue) = 0;
  virtual HRESULT CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE type, const IID& iid,
                                         void** allocator) = 0;
  // The new list is open for recording.
  virtual HRESULT CreateCommandList(uint32_t node_mask, D3D12_COMMAND_LIST_TYPE type,
                                    ID3D12CommandAllocator* allocator,
                                    ID3D12PipelineState* initial_state, const IID& iid,
                                    void** list) = 0;
  virtual HRESULT CreateFence(uint64_t initial_value, D3D12_FENCE_FLAGS flags, const IID& iid,
                              void** fence) = 0;
  virtual HRESULT CreateQueryHeap(const D3D12_QUERY_HEAP_DESC* desc, const IID& iid,
                                  void** heap) = 0;

  virtual HRESULT CreateRootSignature(uint32_t node_mask, const void* blob, size_t size,
                                      const IID& iid, void** root_signature) = 0;
  virtual HRESULT CreateGraphicsPipelineState(const D3D12_GRAPHICS_PIPELINE_STATE_DESC* desc,
                                              const IID& iid, void** pipeline) = 0;
  virtual HRESULT CreateComputePipelineState(const D3D12_COMPUTE_PIPELINE_STATE_DESC* desc,
                                             const IID& iid, void** pipeline) = 0;

  virtual HRESULT CreateCommittedResource(const D3D12_HEAP_PROPERTIES* heap_properties,
                                          D3D12_HEAP_FLAGS heap_flags,
                                          const D3D12_RESOURCE_DESC* desc,
                                          D3D12_RESOURCE_STATES initial_state,
                                          const D3D12_CLEAR_VALUE* clear_value, const IID& iid,
                                          void** resource) = 0;
  // Buffers only; never zeroed. Up to 512 MiB, and on drivers without sparse buffers, the buffer
  // has all its memory from the start.
  virtual HRESULT CreateReservedResource(const D3D12_RESOURCE_DESC* desc,
                                         D3D12_RESOURCE_STATES initial_state,
                                         const D3D12_CLEAR_VALUE* clear_value, const IID& iid,
                                         void** resource) = 0;
  virtual HRESULT CreateHeap(const D3D12_HEAP_DESC* desc, const IID& iid, void** heap) = 0;
  // Heaps only, which have no memory until then: most reserved buffers need none. E_OUTOFMEMORY if
  // there is not enough.
  virtual HRESULT MakeResident(uint32_t count, ID3D12Pageable* const* heaps) = 0;
  virtual D3D12_RESOURCE_ALLOCATION_INFO GetResourceAllocationInfo(
      uint32_t visible_mask, uint32_t count, const D3D12_RESOURCE_DESC* descs) = 0;
  // Every output may be null.
  virtual void GetCopyableFootprints(const D3D12_RESOURCE_DESC* desc, uint32_t first_subresource,
                                     uint32_t count, uint64_t base_offset,
                                     D3D12_PLACED_SUBRESOURCE_FOOTPRINT* layouts,
                                     uint32_t* row_counts, uint64_t* row_sizes,
                                     uint64_t* total_size) = 0;

  virtual HRESULT CreateDescriptorHeap(const D3D12_DESCRIPTOR_HEAP_DESC* desc, const IID& iid,
                                       void** heap) = 0;
  virtual uint32_t GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE type) = 0;
  // A null resource makes a null view; a null description views the whole texture in its own
  // format. A view does not keep its resource alive.
  virtual void CreateShaderResourceView(ID3D12Resource* resource,
                                        const D3D12_SHADER_RESOURCE_VIEW_DESC* desc,
                                        D3D12_CPU_DESCRIPTOR_HANDLE dest) = 0;
  virtual void CreateUnorderedAccessView(ID3D12Resource* resource, ID3D12Resource* counter,
                                         const D3D12_UNORDERED_ACCESS_VIEW_DESC* desc,
                                         D3D12_CPU_DESCRIPTOR_HANDLE dest) = 0;
  virtual void CreateRenderTargetView(ID3D12Resource* resource,
                                      const D3D12_RENDER_TARGET_VIEW_DESC* desc,
                                      D3D12_CPU_DESCRIPTOR_HANDLE dest) = 0;
  virtual void CreateDepthStencilView(ID3D12Resource* resource,
                                      const D3D12_DEPTH_STENCIL_VIEW_DESC* desc,
                                      D3D12_CPU_DESCRIPTOR_HANDLE dest) = 0;
  virtual void CreateSampler(const D3D12_SAMPLER_DESC* desc, D3D12_CPU_DESCRIPTOR_HANDLE dest) = 0;
  virtual void CopyDescriptorsSimple(uint32_t count, D3D12_CPU_DESCRIPTOR_HANDLE dest,
                                     D3D12_CPU_DESCRIPTOR_HANDLE source,
                                     D3D12_DESCRIPTOR_HEAP_TYPE type) = 0;
};

// Entry points, looked up by name in the layer's library. D3D12CreateDevice with a null output only
// tests the adapter.
using PFN_D3D12_CREATE_DEVICE = HRESULT (*)(IUnknown* adapter, D3D_FEATURE_LEVEL level,
                                            const IID& iid, void** device);
using PFN_D3D12_GET_DEBUG_INTERFACE = HRESULT (*)(const IID& iid, void** debug);
using PFN_D3D12_SERIALIZE_ROOT_SIGNATURE = HRESULT (*)(const D3D12_ROOT_SIGNATURE_DESC* desc,
                                                       D3D_ROOT_SIGNATURE_VERSION version,
                                                       ID3DBlob** blob, ID3DBlob** error_blob);
