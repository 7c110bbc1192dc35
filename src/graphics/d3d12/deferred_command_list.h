#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>

#include <atomic>
#include <cstddef>
#include <span>
#include <string_view>
#include <vector>

namespace qel::graphics::d3d12 {

// The commands of one submission as a flat stream of records, replayed onto a real command list
// when the submission ends. Deferring them lets a worker thread pay for the driver's recording, and
// lets a draw refer to a pipeline that is still being created.
//
// The recording methods mirror those of ID3D12GraphicsCommandList and copy their arguments. The
// objects that they name must live until the GPU has finished the submission.
class DeferredCommandList {
 public:
  static constexpr std::size_t kDefaultCapacityBytes = 1 << 20;

  explicit DeferredCommandList(std::size_t capacity_bytes = kDefaultCapacityBytes);

  // Empties the list and keeps its capacity.
  void Reset() {
    stream_.clear();
    first_copies_.clear();
  }
  void Swap(DeferredCommandList& other) {
    stream_.swap(other.stream_);
    first_copies_.swap(other.first_copies_);
  }
  std::size_t size_bytes() const { return stream_.size() * sizeof(u64); }

  // Draws and dispatches are skipped while the current pipeline is null. `list_1` may be null.
  void Execute(ID3D12GraphicsCommandList* list, ID3D12GraphicsCommandList1* list_1);

  void ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view, D3D12_CLEAR_FLAGS flags, float depth,
                             u8 stencil, u32 rect_count, const D3D12_RECT* rects);
  void ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view, const float color[4], u32 rect_count,
                             const D3D12_RECT* rects);
  void ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE gpu_view,
                                    D3D12_CPU_DESCRIPTOR_HANDLE cpu_view, ID3D12Resource* resource,
                                    const u32 values[4], u32 rect_count, const D3D12_RECT* rects);

  void CopyBufferRegion(ID3D12Resource* dest, u64 dest_offset, ID3D12Resource* source,
                        u64 source_offset, u64 size);
  // A copy that runs before all other commands, which find its destination in the state for copies.
  // All of these go to one buffer, and to different places in it.
  void CopyBufferRegionFirst(ID3D12Resource* dest, u64 dest_offset, ID3D12Resource* source,
                             u64 source_offset, u64 size);
  void CopyResource(ID3D12Resource* dest, ID3D12Resource* source);
  // Copies a whole subresource.
  void CopyTexture(const D3D12_TEXTURE_COPY_LOCATION& dest,
                   const D3D12_TEXTURE_COPY_LOCATION& source);
  void CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* dest, u32 x, u32 y, u32 z,
                         const D3D12_TEXTURE_COPY_LOCATION* source, const D3D12_BOX* source_box);

  void Dispatch(u32 x, u32 y, u32 z);
  void DrawIndexedInstanced(u32 index_count, u32 instance_count, u32 start_index, i32 base_vertex,
                            u32 start_instance);
  void DrawInstanced(u32 vertex_count, u32 instance_count, u32 start_vertex, u32 start_instance);

  void BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, u32 index);
  void EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, u32 index);
  void ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, u32 start_index, u32 count,
                        ID3D12Resource* dest, u64 dest_offset);

  // A null view unbinds the index buffer.
  void IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view);
  void IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY topology);
  void IASetVertexBuffers(u32 start_slot, u32 count, const D3D12_VERTEX_BUFFER_VIEW* views);
  void OMSetBlendFactor(const float factor[4]);
  void OMSetRenderTargets(u32 count, const D3D12_CPU_DESCRIPTOR_HANDLE* render_targets,
                          bool single_handle_to_range,
                          const D3D12_CPU_DESCRIPTOR_HANDLE* depth_stencil);
  void OMSetStencilRef(u32 reference);
  void ResourceBarrier(u32 count, const D3D12_RESOURCE_BARRIER* barriers);
  void RSSetScissorRect(const D3D12_RECT& rect);
  void RSSetViewport(const D3D12_VIEWPORT& viewport);

  void SetComputeRoot32BitConstants(u32 parameter, u32 count, const void* values, u32 offset);
  void SetGraphicsRoot32BitConstants(u32 parameter, u32 count, const void* values, u32 offset);
  void SetComputeRootConstantBufferView(u32 parameter, D3D12_GPU_VIRTUAL_ADDRESS address);
  void SetGraphicsRootConstantBufferView(u32 parameter, D3D12_GPU_VIRTUAL_ADDRESS address);
  void SetComputeRootDescriptorTable(u32 parameter, D3D12_GPU_DESCRIPTOR_HANDLE table);
  void SetGraphicsRootDescriptorTable(u32 parameter, D3D12_GPU_DESCRIPTOR_HANDLE table);
  void SetComputeRootShaderResourceView(u32 parameter, D3D12_GPU_VIRTUAL_ADDRESS address);
  void SetGraphicsRootShaderResourceView(u32 parameter, D3D12_GPU_VIRTUAL_ADDRESS address);
  void SetComputeRootSignature(ID3D12RootSignature* root_signature);
  void SetGraphicsRootSignature(ID3D12RootSignature* root_signature);
  void SetComputeRootUnorderedAccessView(u32 parameter, D3D12_GPU_VIRTUAL_ADDRESS address);
  void SetGraphicsRootUnorderedAccessView(u32 parameter, D3D12_GPU_VIRTUAL_ADDRESS address);

  // Either heap may be null.
  void SetDescriptorHeaps(ID3D12DescriptorHeap* views, ID3D12DescriptorHeap* samplers);
  void SetPipelineState(ID3D12PipelineState* pipeline);
  // The pipeline is read from `slot` at replay time, so it may be created after this call.
  void SetPipelineStateHandle(const std::atomic<ID3D12PipelineState*>* slot);
  void SetSamplePositions(u32 samples_per_pixel, u32 pixel_count,
                          const D3D12_SAMPLE_POSITION* positions);

  void BeginEvent(std::string_view text);
  void EndEvent();
  void SetMarker(std::string_view text);

 private:
  enum class Command : u32;
  struct BufferCopy {
    ID3D12Resource* dest;
    u64 dest_offset;
    ID3D12Resource* source;
    u64 source_offset;
    u64 size;
  };

  void ExecuteFirstCopies(ID3D12GraphicsCommandList* list);
  // Appends a zero-filled record and returns its argument area, valid until the next append.
  void* WriteCommand(Command command, std::size_t argument_bytes);
  template <typename Arguments>
  void Write(Command command, const Arguments& arguments);
  template <typename Arguments, typename Element>
  void Write(Command command, const Arguments& arguments, std::span<const Element> tail);
  void WriteText(Command command, std::string_view text);

  std::vector<u64> stream_;
  std::vector<BufferCopy> first_copies_;
};

}  // namespace qel::graphics::d3d12
