/*
 * Gives the caches barriers, descriptors, a shared scratch buffer, graphics state and debug
 * markers for the submission being recorded. Barriers gather in barriers_ until SubmitBarriers
 * records them in one call, so it has to come before the commands that rely on them. Descriptor
 * requests go to the bindless heaps if these exist, otherwise to the bindful ones. Pipelines, root
 * signatures and other state pass through state_, which keeps the caches' passes and the guest's
 * draws from relying on each other's leftovers.
 */
#include <qel/bits.h>
#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_provider.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <cstdarg>
#include <cstdio>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/descriptor_heaps.h"

// What the command processor offers to the caches that record into its command list.
namespace qel::graphics::d3d12 {
namespace {

constexpr u64 kScratchBufferStep = 16 << 20;

// Typed views come in threes, for elements of 4, 8 and 16 bytes.
u32 UintPow2View(SystemBindlessView first, u32 element_size_log2) {
  // The argument is the logarithm of the size: 3 means 8 bytes and picks the second view, 4 means
  // 16 bytes and picks the third. Other values give the first.
  return static_cast<u32>(first) + (element_size_log2 == 4 ? 2 : element_size_log2 == 3 ? 1 : 0);
}

// Longer text is cut to 255 characters, which leaves room for the terminating zero.
std::array<char, 256> FormatDebugText(const char* format, std::va_list arguments) {
  std::array<char, 256> text{};
  std::vsnprintf(text.data(), text.size(), format, arguments);
  return text;
}

}  // namespace

// Returns false if the states are equal and nothing was queued. A resource that stays in the
// unordered access state gets no barrier here, so ordering its writes takes PushUAVBarrier.
bool D3D12CommandProcessor::PushTransitionBarrier(ID3D12Resource* resource,
                                                  D3D12_RESOURCE_STATES before,
                                                  D3D12_RESOURCE_STATES after, u32 subresource) {
  if (before == after) return false;
  barriers_.push_back({.Type = D3D12_RESOURCE_BARRIER_TYPE_TRANSITION,
                       .Transition = {resource, subresource, before, after}});
  return true;
}

void D3D12CommandProcessor::PushAliasingBarrier(ID3D12Resource* before, ID3D12Resource* after) {
  barriers_.push_back({.Type = D3D12_RESOURCE_BARRIER_TYPE_ALIASING, .Aliasing = {before, after}});
}

void D3D12CommandProcessor::PushUAVBarrier(ID3D12Resource* resource) {
  barriers_.push_back({.Type = D3D12_RESOURCE_BARRIER_TYPE_UAV, .UAV = {resource}});
}

// Clearing the list keeps a later call from recording the same transitions again, when their
// before states would no longer hold.
void D3D12CommandProcessor::SubmitBarriers() {
  if (barriers_.empty()) return;
  commands_.ResourceBarrier(static_cast<u32>(barriers_.size()), barriers_.data());
  barriers_.clear();
}

// The caller provides room for count handles. A count of zero succeeds and leaves handles_out
// untouched.
bool D3D12CommandProcessor::RequestOneUseSingleViewDescriptors(u32 count,
                                                               DescriptorHandlePair* handles_out) {
  if (!count) return true;
  const std::span views(handles_out, count);
  return bindless_heaps_ ? bindless_heaps_->RequestOneUseViews(views)
                         : bindful_heaps_->RequestOneUseViews(views);
}

// This and the other bindless view methods use bindless_heaps_ without a check, so they may be
// called only in bindless mode.
u32 D3D12CommandProcessor::AllocateBindlessView() { return bindless_heaps_->AllocateView(); }

void D3D12CommandProcessor::ReleaseBindlessView(u32 index) { bindless_heaps_->ReleaseView(index); }

DescriptorHandlePair D3D12CommandProcessor::GetBindlessViewHandlePair(u32 index) const {
  return bindless_heaps_->GetView(index);
}

DescriptorHandlePair D3D12CommandProcessor::GetSystemBindlessViewHandlePair(
    SystemBindlessView view) const {
  return GetBindlessViewHandlePair(static_cast<u32>(view));
}

DescriptorHandlePair D3D12CommandProcessor::GetSharedMemoryUintPow2BindlessSRVHandlePair(
    u32 element_size_log2) const {
  return GetBindlessViewHandlePair(
      UintPow2View(SystemBindlessView::kSharedMemoryR32UintSRV, element_size_log2));
}

DescriptorHandlePair D3D12CommandProcessor::GetSharedMemoryUintPow2BindlessUAVHandlePair(
    u32 element_size_log2) const {
  return GetBindlessViewHandlePair(
      UintPow2View(SystemBindlessView::kSharedMemoryR32UintUAV, element_size_log2));
}

DescriptorHandlePair D3D12CommandProcessor::GetEdramUintPow2BindlessSRVHandlePair(
    u32 element_size_log2) const {
  return GetBindlessViewHandlePair(
      UintPow2View(SystemBindlessView::kEdramR32UintSRV, element_size_log2));
}

DescriptorHandlePair D3D12CommandProcessor::GetEdramUintPow2BindlessUAVHandlePair(
    u32 element_size_log2) const {
  return GetBindlessViewHandlePair(
      UintPow2View(SystemBindlessView::kEdramR32UintUAV, element_size_log2));
}

// There is one scratch buffer with one user at a time, so a second request before
// ReleaseScratchGPUBuffer gets null, as does one outside a submission. If the buffer is reused,
// its transition is only queued, and the caller must submit the barriers before using it.
ID3D12Resource* D3D12CommandProcessor::RequestScratchGPUBuffer(u32 size,
                                                               D3D12_RESOURCE_STATES state) {
  if (!submission_open_ || !size || scratch_.in_use) return nullptr;
  if (size <= scratch_.size) {
    PushTransitionBarrier(scratch_.resource.Get(), scratch_.state, state);
  } else {
    // Growing in 16 MB steps avoids a new buffer for each slightly larger request: 17 MB gives 32
    // MB.
    const u64 new_size = round_up(size, kScratchBufferStep);
    ComPtr<ID3D12Resource> buffer = CreateVideoResource(
        ui::d3d12::util::BufferDesc(new_size, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS),
        provider().GetHeapFlagCreateNotZeroed(), state);
    // On failure the old buffer, its state and in_use are unchanged, so a smaller request can
    // still succeed.
    if (!buffer) {
      QEL_LOG_ERROR(log::gpu, "Failed to create a {} MB scratch GPU buffer", new_size >> 20);
      return nullptr;
    }
    // Commands already recorded in this submission may use the old buffer, so it must outlive
    // them.
    ReleaseAfterCurrentSubmission(scratch_.resource.Detach());
    scratch_ = {std::move(buffer), new_size};
  }
  scratch_.state = state;
  scratch_.in_use = true;
  return scratch_.resource.Get();
}

// new_state must be the state in which the caller's commands leave the buffer, because the next
// request starts its transition from there.
void D3D12CommandProcessor::ReleaseScratchGPUBuffer(ID3D12Resource* buffer,
                                                    D3D12_RESOURCE_STATES new_state) {
  scratch_.in_use = false;
  if (scratch_.resource == buffer) scratch_.state = new_state;
}

// Since state_ remembers this pipeline, the next guest draw sees a different one and records its
// own again.
void D3D12CommandProcessor::SetExternalPipeline(ID3D12PipelineState* pipeline) {
  state_.SetPipeline(pipeline);
}

void D3D12CommandProcessor::SetExternalGraphicsRootSignature(ID3D12RootSignature* root_signature) {
  state_.SetRootSignature(root_signature);
  // SetRootSignature forgets the arguments only if the signature changes. The pass records its
  // arguments past state_, so with an unchanged signature a later draw could otherwise skip an
  // argument that the pass has overwritten.
  state_.ForgetRootArguments();
}

void D3D12CommandProcessor::SetViewport(const D3D12_VIEWPORT& viewport) {
  state_.SetViewport(viewport);
}

void D3D12CommandProcessor::SetScissorRect(const D3D12_RECT& rect) { state_.SetScissorRect(rect); }

void D3D12CommandProcessor::SetStencilReference(u32 reference) {
  state_.SetStencilReference(reference);
}

void D3D12CommandProcessor::SetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY topology) {
  state_.SetPrimitiveTopology(topology);
}

void D3D12CommandProcessor::BeginDebugEvent(const char* format, ...) {
  if (!debug_markers_enabled_) return;
  std::va_list arguments;
  va_start(arguments, format);
  commands_.BeginEvent(FormatDebugText(format, arguments).data());
  va_end(arguments);
}

void D3D12CommandProcessor::EndDebugEvent() {
  if (debug_markers_enabled_) commands_.EndEvent();
}

void D3D12CommandProcessor::SetDebugMarker(const char* format, ...) {
  if (!debug_markers_enabled_) return;
  std::va_list arguments;
  va_start(arguments, format);
  commands_.SetMarker(FormatDebugText(format, arguments).data());
  va_end(arguments);
}

}  // namespace qel::graphics::d3d12
