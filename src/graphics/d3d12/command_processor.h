#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>

#include <array>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "graphics/command_processor.h"
#include "graphics/d3d12/deferred_command_list.h"
#include "graphics/d3d12/descriptor_handles.h"

namespace qel::ui::d3d12 {
class D3D12Provider;
}

namespace qel::graphics::d3d12 {

class D3D12GraphicsSystem;
class D3D12PrimitiveProcessor;
class D3D12RenderTargetCache;
class D3D12SharedMemory;
class D3D12TextureCache;

class D3D12CommandProcessor final : public CommandProcessor {
 public:
  D3D12CommandProcessor(D3D12GraphicsSystem* graphics_system, system::KernelState* kernel_state);
  ~D3D12CommandProcessor() override;

  std::string GetWindowTitleText() const;

  ui::d3d12::D3D12Provider& provider() const;
  ID3D12Device* device() const;
  bool bindless_resources_used() const;
  DeferredCommandList& deferred_command_list();

  D3D12SharedMemory& shared_memory() const;
  D3D12RenderTargetCache& render_target_cache() const;
  D3D12PrimitiveProcessor& primitive_processor() const;
  D3D12TextureCache& texture_cache() const;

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
};

}  // namespace qel::graphics::d3d12
