// ID3D12GraphicsCommandList1, recorded straight into a Vulkan command buffer.
//
// Resource states are ignored: any barrier becomes one global memory barrier before the next work.
// State setters only note their values, and a draw applies what has changed. A rendering scope
// begins at the first draw or clear that needs it, and ends at a barrier, at other work, or when
// the attachments change.
#pragma once

#include "d3d12_vulkan/resource.h"
#include "d3d12_vulkan/root_arguments.h"

namespace qel::d3d12_vulkan {

// Keeps all recording progress in one State value, which draws, clears and copies share. A setter
// stores its value and sets a Changed bit; BeginDraw then binds the pipeline, makes sure that a
// fitting scope is open and applies the marked values. Copies pass through BeginCopy, which leaves
// the scope and tracks what has been written. A failure sticks: after Fail, can_record stays false
// until Reset, so later draws, clears and copies record nothing and Close reports the error.
class CommandList final
    : public DeviceChild<ID3D12GraphicsCommandList1, ID3D12GraphicsCommandList, ID3D12CommandList> {
 public:
  explicit CommandList(Device& device) : DeviceChild(device), vk_(device.logical().vk()) {}

  // Null unless the last recording was closed successfully.
  VkCommandBuffer closed_commands() const { return closed_commands_; }

  HRESULT Close() override;
  HRESULT Reset(ID3D12CommandAllocator* allocator, ID3D12PipelineState* initial_state) override;

  void DrawInstanced(u32 vertex_count, u32 instance_count, u32 start_vertex,
                     u32 start_instance) override;
  void DrawIndexedInstanced(u32 index_count, u32 instance_count, u32 start_index, i32 base_vertex,
                            u32 start_instance) override;
  void Dispatch(u32 x, u32 y, u32 z) override;

  void CopyBufferRegion(ID3D12Resource* dest, u64 dest_offset, ID3D12Resource* source,
                        u64 source_offset, u64 size) override;
  void CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* dest, u32 x, u32 y, u32 z,
                         const D3D12_TEXTURE_COPY_LOCATION* source,
                         const D3D12_BOX* source_box) override;
  void CopyResource(ID3D12Resource* dest, ID3D12Resource* source) override;
  void ResourceBarrier(u32 count, const D3D12_RESOURCE_BARRIER* barriers) override;

  void ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view, D3D12_CLEAR_FLAGS flags, float depth,
                             u8 stencil, u32 rect_count, const D3D12_RECT* rects) override;
  void ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view, const float color[4], u32 rect_count,
                             const D3D12_RECT* rects) override;

  void SetPipelineState(ID3D12PipelineState* pipeline) override;
  void IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY topology) override;
  void IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view) override;
  void IASetVertexBuffers(u32 start_slot, u32 count,
                          const D3D12_VERTEX_BUFFER_VIEW* views) override;
  void RSSetViewports(u32 count, const D3D12_VIEWPORT* viewports) override;
  void RSSetScissorRects(u32 count, const D3D12_RECT* rects) override;
  void OMSetBlendFactor(const float factor[4]) override;
  void OMSetStencilRef(u32 reference) override;
  void OMSetRenderTargets(u32 count, const D3D12_CPU_DESCRIPTOR_HANDLE* render_targets,
                          BOOL single_handle_to_range,
                          const D3D12_CPU_DESCRIPTOR_HANDLE* depth_stencil) override;

  void SetDescriptorHeaps(u32 count, ID3D12DescriptorHeap* const* heaps) override;
  void SetComputeRootSignature(ID3D12RootSignature* root_signature) override;
  void SetGraphicsRootSignature(ID3D12RootSignature* root_signature) override;
  void SetComputeRootDescriptorTable(u32 parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) override;
  void SetGraphicsRootDescriptorTable(u32 parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) override;
  void SetComputeRoot32BitConstants(u32 parameter, u32 count, const void* values,
                                    u32 dest_offset) override;
  void SetGraphicsRoot32BitConstants(u32 parameter, u32 count, const void* values,
                                     u32 dest_offset) override;
  void SetComputeRootConstantBufferView(u32 parameter, D3D12_GPU_VIRTUAL_ADDRESS address) override;
  void SetGraphicsRootConstantBufferView(u32 parameter, D3D12_GPU_VIRTUAL_ADDRESS address) override;

  void BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, u32 index) override;
  void EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, u32 index) override;
  void ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, u32 start_index, u32 count,
                        ID3D12Resource* dest, u64 dest_offset) override;
  void SetMarker(u32 metadata, const void* data, u32 size) override;
  void BeginEvent(u32 metadata, const void* data, u32 size) override;
  void EndEvent() override;
  void ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE gpu_view,
                                    D3D12_CPU_DESCRIPTOR_HANDLE cpu_view, ID3D12Resource* resource,
                                    const u32 values[4], u32 rect_count,
                                    const D3D12_RECT* rects) override;
  void SetComputeRootShaderResourceView(u32 parameter, D3D12_GPU_VIRTUAL_ADDRESS address) override;
  void SetGraphicsRootShaderResourceView(u32 parameter, D3D12_GPU_VIRTUAL_ADDRESS address) override;
  void SetComputeRootUnorderedAccessView(u32 parameter, D3D12_GPU_VIRTUAL_ADDRESS address) override;
  void SetGraphicsRootUnorderedAccessView(u32 parameter,
                                          D3D12_GPU_VIRTUAL_ADDRESS address) override;
  void SetSamplePositions(u32 samples_per_pixel, u32 pixel_count,
                          const D3D12_SAMPLE_POSITION* positions) override;

 private:
  // The attachments of a rendering scope.
  struct Scope {
    // EnterScope uses this to decide whether the open scope can go on. Views compare by address,
    // so two views of one image count as different attachments.
    bool operator==(const Scope&) const = default;

    // A null entry is a slot that the pipeline does not write or that has no target. It still
    // takes up its index, so the later targets keep their numbers.
    std::array<const View*, kMaxRenderTargets> colors = {};
    // Counts slots up to the last one in use, null ones included.
    u32 color_count = 0;
    const View* depth = nullptr;
    // VkRenderingInfo has no field for this. It is here so that a change of sample count alone
    // starts a new scope.
    VkSampleCountFlagBits samples = VK_SAMPLE_COUNT_1_BIT;
  };

  // Bytes of a buffer, or subresources of a texture, that copies have written since the last
  // barrier.
  struct CopiedRange {
    // The key of the list: BeginCopy keeps at most one entry for each resource.
    const Resource* resource;
    // The range is half open. A copy into subresource 3 is [3, 4), and 256 bytes written at offset
    // 512 are [512, 768).
    u64 begin;
    u64 end;
  };

  // One bit for each group of values that the command buffer may not have yet. Setters add bits,
  // and ApplyDrawState clears them as it records the values.
  enum Changed : u32 {
    kViewport = 1 << 0,
    // Also set with a new viewport or a new scope, as the recorded scissor depends on both.
    kScissor = 1 << 1,
    kBlendFactor = 1 << 2,
    kStencilReference = 1 << 3,
    kTopology = 1 << 4,
    kVertexBuffers = 1 << 5,
    // Outlives draws without indices: only ApplyIndexBuffer clears it.
    kIndexBuffer = 1 << 6,
    // Asks the next draw to compare its attachments with the open scope. Besides
    // OMSetRenderTargets, clears and the end of a scope set it.
    kTargets = 1 << 7,
  };

  // Everything that Reset forgets.
  struct State {
    RootArguments::Recording recording;
    bool has_failed = false;
    u32 open_labels = 0;
    // Set when a scope ends or a copy overlaps an earlier one, and used up by the next work
    // outside a scope. Several causes in a row thus share one barrier.
    bool is_barrier_pending = false;
    std::vector<CopiedRange> copied_ranges;

    const Pipeline* pipeline = nullptr;
    std::array<const Pipeline*, 2> bound_pipelines = {};  // By VkPipelineBindPoint.
    RootArguments graphics_arguments;
    RootArguments compute_arguments;

    // All bits start set, because a fresh command buffer inherits no dynamic state and the first
    // draw must record all of it.
    u32 changed = ~0u;
    // A zero size counts as empty, so draws before the first RSSetViewports run with an empty
    // scissor.
    D3D12_VIEWPORT viewport = {};
    D3D12_RECT scissor = {};
    // The same value that OMSetBlendFactor takes for a null factor.
    std::array<float, 4> blend_factor = {1, 1, 1, 1};
    u32 stencil_reference = 0;
    // Has no Vulkan counterpart, so a draw fails unless a topology was set first.
    D3D_PRIMITIVE_TOPOLOGY topology = D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
    // Indexed by slot. A draw binds only the slots in its pipeline's vertex_buffer_mask.
    std::array<D3D12_VERTEX_BUFFER_VIEW, kMaxVertexBuffers> vertex_buffers = {};
    D3D12_INDEX_BUFFER_VIEW index_buffer = {};
    // Plain pointers, obtained through the allocator's Retain. They are what the application set,
    // while Scope holds what the pipeline really uses of them.
    std::array<const View*, kMaxRenderTargets> color_targets = {};
    const View* depth_target = nullptr;

    // Has a value exactly while a CmdBeginRendering waits for its CmdEndRendering.
    std::optional<Scope> scope;
    // Only meaningful while a scope is open. The scissor is clipped to it, so it must be up to
    // date before ApplyDrawState runs.
    VkExtent2D scope_extent = {};
  };

  ~CommandList() override;

  VkCommandBuffer commands() const { return state_.recording.commands; }
  // False when the list is closed or has failed.
  bool can_record() const { return commands() && !state_.has_failed; }
  // Logs the text once and makes Close fail. Returns false.
  bool Fail(std::string_view what);
  void CheckRootArgument(bool is_in_range);

  // Ends the scope and records a pending barrier. False when the list cannot record.
  bool BeginWorkOutsideScope();
  // Comes first in a draw: the steps after it read state_.pipeline without a null check, so true
  // must mean that a pipeline is set.
  bool BindPipeline(VkPipelineBindPoint bind_point, RootArguments& arguments);

  // command_list_copies.cpp
  bool BeginCopy(const CopiedRange& written);
  void CopyBetweenImages(const D3D12_TEXTURE_COPY_LOCATION& dest, VkOffset3D dest_offset,
                         const D3D12_TEXTURE_COPY_LOCATION& source, const D3D12_BOX* box);

  // command_list_draws.cpp
  bool BeginDraw();
  void EnterDrawScope();
  void EnterScope(const Scope& scope, VkExtent2D extent);
  void EndScope();
  VkRect2D GetScissor(VkExtent2D limit) const;
  bool ApplyDrawState();
  void ApplyViewport();
  bool ApplyTopology();
  void ApplyVertexBuffers();
  bool ApplyIndexBuffer();
  void Clear(const View& view, const VkClearAttachment& clear, std::span<const D3D12_RECT> rects);

  const VulkanApi& vk_;
  // Must be set while the list can record, since target setters and clears call Retain on it.
  ComPtr<CommandAllocator> allocator_;
  VkCommandBuffer closed_commands_ = VK_NULL_HANDLE;
  State state_;
};

}  // namespace qel::d3d12_vulkan
