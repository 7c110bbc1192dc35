#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>

#include <array>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "graphics/command_processor.h"
#include "graphics/d3d12/command_state.h"
#include "graphics/d3d12/deferred_command_list.h"
#include "graphics/d3d12/descriptor_handles.h"
#include "graphics/util/draw.h"

namespace qel::ui::d3d12 {
class D3D12Provider;
}

namespace qel::graphics::d3d12 {

class BindfulHeaps;
class BindlessHeaps;
class ConstantBuffers;
class D3D12GraphicsSystem;
class D3D12PrimitiveProcessor;
class D3D12RenderTargetCache;
class D3D12SharedMemory;
class D3D12TextureCache;
class OcclusionQueries;
class PipelineCache;
class Readback;
class ResourceBindings;
class RootSignatures;
class SubmissionQueue;
class SwapRenderer;
class VertexBufferResidency;

// Turns the guest's draws, resolves and swaps into Direct3D 12 work. It owns the caches that do
// most of that, tells them when submissions and frames begin and complete, and offers them the
// services below. All GPU work is recorded into the deferred command list of the open submission.
//
// Everything runs on the "GPU Commands" thread. The owned objects exist between SetupContext and
// ShutdownContext.
class D3D12CommandProcessor final : public CommandProcessor {
 public:
  D3D12CommandProcessor(D3D12GraphicsSystem* graphics_system, system::KernelState* kernel_state);
  ~D3D12CommandProcessor() override;

  // Any thread may call this.
  std::string GetWindowTitleText() const;

  void ClearCaches() override;
  void InvalidateGpuMemory() override;
  void IssueSwap(u32 frontbuffer_ptr, u32 frontbuffer_width, u32 frontbuffer_height) override;
  void InitializeShaderStorage(const std::filesystem::path& cache_root, u32 title_id,
                               bool blocking) override;

  ui::d3d12::D3D12Provider& provider() const;
  ID3D12Device* device() const;
  bool bindless_resources_used() const { return bindless_resources_used_; }
  DeferredCommandList& deferred_command_list() { return commands_; }

  D3D12SharedMemory& shared_memory() const { return *shared_memory_; }
  D3D12RenderTargetCache& render_target_cache() const { return *render_target_cache_; }
  D3D12TextureCache& texture_cache() const { return *texture_cache_; }
  OcclusionQueries& occlusion_queries() const { return *occlusion_queries_; }

  // Submissions and frames are numbered from 1.
  u64 current_submission() const;
  u64 completed_submission() const;
  u64 current_frame() const;
  u64 completed_frame() const;

  // Opens a submission if none is open and, for a guest command, a frame. False after device loss.
  bool BeginSubmission(bool is_guest_command);
  // Submits the open submission, if any; a swap also closes the frame.
  bool EndSubmission(bool is_swap);
  // Waits for that submission (0 never blocks) and reclaims what has completed. The current index
  // or a later one ends the open submission and waits for everything.
  void CheckSubmissionFence(u64 await_submission);
  // The same for everything; returns whether all of it has completed.
  bool AwaitAllSubmissions();
  // Both bracket work that is put on the direct queue outside a submission, such as tile mapping.
  void AwaitAsyncSubmissionIdle();
  void NotifyQueueOperationsDoneDirectly();
  // Takes over the reference and releases it when the current submission has completed.
  void ReleaseAfterCurrentSubmission(IUnknown* object);

  // False, with nothing queued, when the states are equal.
  bool PushTransitionBarrier(ID3D12Resource* resource, D3D12_RESOURCE_STATES before,
                             D3D12_RESOURCE_STATES after,
                             u32 subresource = D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES);
  void PushAliasingBarrier(ID3D12Resource* before, ID3D12Resource* after);
  void PushUAVBarrier(ID3D12Resource* resource);
  void SubmitBarriers();

  // Views that are valid for the current submission. They need not be adjacent.
  bool RequestOneUseSingleViewDescriptors(u32 count, DescriptorHandlePair* handles_out);

  // Bindless mode only. A view must be out of the GPU's use before it is released.
  u32 AllocateBindlessView();
  void ReleaseBindlessView(u32 index);
  DescriptorHandlePair GetBindlessViewHandlePair(u32 index) const;
  DescriptorHandlePair GetSystemBindlessViewHandlePair(SystemBindlessView view) const;
  DescriptorHandlePair GetSharedMemoryUintPow2BindlessSRVHandlePair(u32 element_size_log2) const;
  DescriptorHandlePair GetSharedMemoryUintPow2BindlessUAVHandlePair(u32 element_size_log2) const;
  DescriptorHandlePair GetEdramUintPow2BindlessSRVHandlePair(u32 element_size_log2) const;
  DescriptorHandlePair GetEdramUintPow2BindlessUAVHandlePair(u32 element_size_log2) const;

  // A committed resource on the default heap, or null. If video memory is full, it takes the place
  // of textures that the last frames have not used. For one that is not dispensable, the next frame
  // finds room even among those in use.
  ComPtr<ID3D12Resource> CreateVideoResource(const D3D12_RESOURCE_DESC& desc,
                                             D3D12_HEAP_FLAGS heap_flags,
                                             D3D12_RESOURCE_STATES state,
                                             const D3D12_CLEAR_VALUE* clear_value = nullptr,
                                             bool is_dispensable = false);
  // A resident heap, or null. It finds room like a resource that is not dispensable.
  ComPtr<ID3D12Heap> CreateVideoHeap(const D3D12_HEAP_DESC& desc);

  // There is one scratch buffer: release it, with the state it was left in, on every path.
  ID3D12Resource* RequestScratchGPUBuffer(u32 size, D3D12_RESOURCE_STATES state);
  void ReleaseScratchGPUBuffer(ID3D12Resource* buffer, D3D12_RESOURCE_STATES new_state);

  // State that guest draws also set. Each records a command only when the value changes.
  void SetExternalPipeline(ID3D12PipelineState* pipeline);
  void SetExternalGraphicsRootSignature(ID3D12RootSignature* root_signature);
  void SetViewport(const D3D12_VIEWPORT& viewport);
  void SetScissorRect(const D3D12_RECT& rect);
  void SetStencilReference(u32 reference);
  void SetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY topology);

  // These record nothing unless debug markers are enabled.
  [[gnu::format(printf, 2, 3)]] void BeginDebugEvent(const char* format, ...);
  void EndDebugEvent();
  [[gnu::format(printf, 2, 3)]] void SetDebugMarker(const char* format, ...);

 protected:
  bool SetupContext() override;
  void ShutdownContext() override;
  void WriteRegister(u32 index, u32 value) override;
  void WriteRegistersFromMem(u32 start_index, const u32* values, u32 count) override;
  void OnGammaRamp256EntryTableWritten() override;
  void OnGammaRampPWLWritten() override;
  void OnPrimaryBufferEnd() override;
  void OnMemoryWrite(u32 address, u32 length) override;
  bool ExecutePacketType3_EVENT_WRITE_ZPD(memory::RingBuffer* reader, u32 packet,
                                          u32 count) override;
  Shader* LoadShader(xenos::ShaderType shader_type, u32 guest_address, const u32* host_ucode,
                     u32 dword_count) override;
  // Both return true also for work that was dropped because it has no effect.
  bool IssueDraw(xenos::PrimitiveType primitive_type, u32 index_count,
                 const IndexBufferInfo* index_buffer_info, bool major_mode_explicit) override;
  bool IssueCopy() override;

 private:
  struct GuestDraw;

  // command_processor.cpp
  bool CreateMemoryCaches();
  bool CreateDescriptorHeaps();
  bool CreateDrawCaches();
  void WriteSystemBindlessViews();

  // command_processor_submission.cpp
  bool CheckDeviceRemoval();
  void OpenSubmission();
  void OpenFrame();
  void ClearCachesNow();

  // command_processor_memory.cpp
  void ReportFullVideoMemory(bool is_dispensable);
  void ReclaimVideoMemory();

  // command_processor_registers.cpp
  void OnConstantsWritten(u32 first_index, u32 last_index);

  // command_processor_draw.cpp. The first returns the draw's result when it goes no further.
  std::optional<bool> SelectShaders(GuestDraw& draw);
  bool SelectPipeline(GuestDraw& draw);
  const draw_util::ViewportInfo& GetHostViewport(const GuestDraw& draw);
  void UpdateFixedFunctionState(const GuestDraw& draw, const draw_util::ViewportInfo& viewport);
  void UpdateSystemConstants(const GuestDraw& draw, const draw_util::ViewportInfo& viewport);
  bool UpdateBindings(const GuestDraw& draw);
  void FindMemExportRanges(const GuestDraw& draw);
  bool RequestMemExportRanges();
  bool BindIndexBuffer(GuestDraw& draw);
  bool RecordDraw(GuestDraw& draw);
  bool RecordMemExport(GuestDraw& draw);

  mutable std::mutex title_mutex_;
  std::string title_ = "Direct3D 12";

  bool context_ready_ = false;
  bool bindless_resources_used_ = false;
  bool debug_markers_enabled_ = false;
  bool device_removed_ = false;
  bool submission_open_ = false;
  bool frame_open_ = false;
  bool cache_clear_requested_ = false;

  struct TextureMemory {
    u64 limit = UINT64_MAX;    // known once video memory has run out
    u64 retry_frame = 0;       // when the limit is lifted
    bool must_shrink = false;  // something indispensable has found no room in this frame
  } texture_memory_;

  DeferredCommandList commands_;
  CommandState state_{commands_};
  std::vector<D3D12_RESOURCE_BARRIER> barriers_;
  struct ScratchBuffer {
    ComPtr<ID3D12Resource> resource;
    u64 size = 0;
    D3D12_RESOURCE_STATES state{};
    bool in_use = false;
  } scratch_;

  // In the order of their creation.
  std::unique_ptr<SubmissionQueue> submissions_;
  std::unique_ptr<D3D12SharedMemory> shared_memory_;
  std::unique_ptr<D3D12RenderTargetCache> render_target_cache_;
  std::unique_ptr<ConstantBuffers> constant_buffers_;
  std::unique_ptr<BindlessHeaps> bindless_heaps_;  // one of these two
  std::unique_ptr<BindfulHeaps> bindful_heaps_;
  std::unique_ptr<RootSignatures> root_signatures_;
  std::unique_ptr<D3D12PrimitiveProcessor> primitive_processor_;
  std::unique_ptr<D3D12TextureCache> texture_cache_;
  std::unique_ptr<PipelineCache> pipeline_cache_;
  std::unique_ptr<ResourceBindings> resource_bindings_;
  std::unique_ptr<VertexBufferResidency> vertex_buffers_;
  std::unique_ptr<SwapRenderer> swap_renderer_;
  std::unique_ptr<Readback> readback_;
  std::unique_ptr<OcclusionQueries> occlusion_queries_;

  // The last viewport, with all the state that it was computed from.
  std::optional<std::array<u32, 13>> viewport_key_;
  draw_util::ViewportInfo viewport_{};
  std::vector<draw_util::MemExportRange> memexport_ranges_;  // of the current draw
};

}  // namespace qel::graphics::d3d12
