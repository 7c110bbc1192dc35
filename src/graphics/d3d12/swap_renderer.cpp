/*
 * Records the compute work that turns a source texture into the output image: a gamma pass through
 * one of two ramps, then an FXAA pass if asked for. Initialize has to succeed before Render, since
 * it makes the ramp buffers, root signatures and pipelines. Render gets descriptors, uploads the
 * chosen ramp if it is marked stale, and sends the gamma pass either straight to the output or to
 * an intermediate texture that the FXAA pass reads. Both passes end in Dispatch, which writes the
 * destination view and puts state transitions around the work. The two ramps share one GPU buffer,
 * whose state ramp_buffer_state_ tracks.
 */
#include "graphics/d3d12/swap_renderer.h"

#include <qel/bits.h>
#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_presenter.h>

#include <algorithm>
#include <cstring>
#include <span>

#include "graphics/d3d12/buffer.h"
#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/root_signatures.h"
#include "graphics/d3d12/submission_queue.h"
#include "shaders/apply_gamma_pwl.h"
#include "shaders/apply_gamma_pwl_luma.h"
#include "shaders/apply_gamma_table.h"
#include "shaders/apply_gamma_table_luma.h"
#include "shaders/fxaa.h"
#include "shaders/fxaa_extreme.h"

namespace qel::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;
using ui::d3d12::D3D12Presenter;

// Where each ramp is in the ramp buffer.
struct RampLayout {
  // In bytes, like the size. Both have to be multiples of 4, because WriteGammaRampSRV divides
  // them by 4 to count elements.
  u32 offset;
  u32 size;
  DXGI_FORMAT format;  // of 4 bytes
};
// Indexed by SwapRenderer::Ramp, so the order has to follow that enumeration.
constexpr RampLayout kRampLayouts[] = {
    {0, sizeof(GammaRamp::table), DXGI_FORMAT_R10G10B10A2_UNORM},
    {sizeof(GammaRamp::table), sizeof(GammaRamp::pwl), DXGI_FORMAT_R16G16_UINT},
};
constexpr u32 kRampBufferSize = sizeof(GammaRamp::table) + sizeof(GammaRamp::pwl);

// The gamma pass stores luma in alpha for FXAA, so the format needs a full alpha channel.
constexpr DXGI_FORMAT kFxaaInputFormat = DXGI_FORMAT_R16G16B16A16_UNORM;
// Both passes are compute shaders, hence the non-pixel state. EnsureFxaaInput creates its texture
// in this state and Render names it as the resting state, and the two have to agree.
constexpr auto kShaderRead = D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;

// Common to both passes. Only the gamma pass has a ramp.
enum Parameter : u32 { kConstantsParameter, kDestParameter, kSourceParameter, kRampParameter };
// Indexes into the views that a pass is given. The ramp is last so that a bindless gamma pass,
// which takes its ramp from the system views, can do with the first two.
enum View : u32 { kDestView, kSourceView, kRampView };
// Has to match the thread group size in the shaders, or Dispatch would cover too much or too
// little of the image.
constexpr u32 kGroupWidth = 16;
constexpr u32 kGroupHeight = 8;

// Goes in as 32-bit root constants, so its size also sets the constant count in the root
// signature.
struct GammaConstants {
  u32 size[2];
};
struct FxaaConstants {
  u32 size[2];
  float size_inverse[2];
};

bool CreatePipeline(ID3D12Device* device, ID3D12RootSignature* root_signature,
                    std::span<const u32> code, const char* what,
                    ComPtr<ID3D12PipelineState>& pipeline) {
  pipeline = util::CreateComputePipeline(device, code.data(), code.size_bytes(), root_signature);
  if (!pipeline) QEL_LOG_ERROR(log::gpu, "Failed to create the {}", what);
  return pipeline != nullptr;
}

}  // namespace

// Scales the visible guest length by host_texture / guest_texture and rounds to the nearest pixel.
// With 1920 host and 1280 guest pixels, a front buffer of 853 would be 1279.5, and (1637760 + 640)
// / 1280 gives 1280. A front buffer length of 0 means the whole texture.
u32 SwapRenderer::GetOutputExtent(u32 host_texture, u32 guest_texture, u32 front_buffer) {
  if (!front_buffer) front_buffer = guest_texture;
  // There is no ratio to apply, so the length that is known is returned, or 0 if neither is.
  if (!host_texture || !front_buffer) return std::max(host_texture, front_buffer);
  // Without the guest's length, the scale is taken as 1.
  if (!guest_texture) return std::min(host_texture, front_buffer);
  // The product of two 32-bit lengths may need 64 bits. The minimum keeps a front buffer longer
  // than its texture from reaching past the end.
  const u64 scaled =
      (u64{host_texture} * std::min(guest_texture, front_buffer) + guest_texture / 2) /
      guest_texture;
  // A small part of a downscaled texture can round to 0: with 100 host and 1000 guest pixels, a
  // length of 4 gives (400 + 500) / 1000 = 0, which becomes 1.
  return std::clamp<u64>(scaled, 1, host_texture);
}

bool SwapRenderer::Initialize() {
  return CreateRampBuffers() && CreateGammaPipelines() && CreateFxaaPipelines();
}

bool SwapRenderer::CreateRampBuffers() {
  const auto& provider = command_processor_.provider();
  ramp_buffer_ =
      CreateBuffer(provider, D3D12_HEAP_TYPE_DEFAULT, kRampBufferSize, ramp_buffer_state_);
  if (!ramp_buffer_) {
    QEL_LOG_ERROR(log::gpu, "Failed to create the gamma ramp buffer");
    return false;
  }
  // Split by frame, so that a new ramp does not overwrite one that the copy of an earlier frame
  // has yet to read.
  ramp_upload_buffer_ = CreateBuffer(provider, D3D12_HEAP_TYPE_UPLOAD,
                                     kRampBufferSize * SubmissionQueue::kMaxFramesInFlight,
                                     D3D12_RESOURCE_STATE_GENERIC_READ);
  if (!ramp_upload_buffer_) {
    QEL_LOG_ERROR(log::gpu, "Failed to create the gamma ramp upload buffer");
    return false;
  }
  // Stays mapped, as UploadRamp writes through this pointer.
  ramp_upload_mapping_ = MapBuffer<u8>(*ramp_upload_buffer_);
  if (!ramp_upload_mapping_) QEL_LOG_ERROR(log::gpu, "Failed to map the gamma ramp upload buffer");
  return ramp_upload_mapping_ != nullptr;
}

bool SwapRenderer::CreateGammaPipelines() {
  // After the constants, the ranges have to follow the order of Parameter: destination, source,
  // ramp. The source is in register 1 and the ramp in register 0, so the numbers do not follow
  // that order.
  gamma_root_signature_ = CreateComputeRootSignature(command_processor_.provider(),
                                                     sizeof(GammaConstants) / sizeof(u32),
                                                     {{D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 0},
                                                      {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1},
                                                      {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 0}});
  if (!gamma_root_signature_) {
    QEL_LOG_ERROR(log::gpu, "Failed to create the gamma ramp application root signature");
    return false;
  }
  const auto create = [this](Ramp ramp, bool luma, std::span<const u32> code) {
    const std::string what = fmt::format("{} gamma ramp application compute pipeline{}",
                                         ramp == kPwl ? "PWL" : "256-entry table",
                                         luma ? " with perceptual luma output" : "");
    return CreatePipeline(command_processor_.device(), gamma_root_signature_.Get(), code,
                          what.c_str(), gamma_pipelines_[ramp][luma]);
  };
  return create(kTable, false, shaders::apply_gamma_table) &&
         create(kTable, true, shaders::apply_gamma_table_luma) &&
         create(kPwl, false, shaders::apply_gamma_pwl) &&
         create(kPwl, true, shaders::apply_gamma_pwl_luma);
}

bool SwapRenderer::CreateFxaaPipelines() {
  const D3D12_STATIC_SAMPLER_DESC linear_clamp =
      util::ClampSampler(D3D12_FILTER_MIN_MAG_MIP_LINEAR);
  // The parameter numbers are those of the gamma pass without the ramp, which lets Dispatch set
  // the destination for both.
  fxaa_root_signature_ = CreateComputeRootSignature(
      command_processor_.provider(), sizeof(FxaaConstants) / sizeof(u32),
      {{D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 0}, {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 0}}, &linear_clamp);
  if (!fxaa_root_signature_) {
    QEL_LOG_ERROR(log::gpu, "Failed to create the FXAA root signature");
    return false;
  }
  ID3D12Device* device = command_processor_.device();
  return CreatePipeline(device, fxaa_root_signature_.Get(), shaders::fxaa, "FXAA compute pipeline",
                        fxaa_pipelines_[0]) &&
         CreatePipeline(device, fxaa_root_signature_.Get(), shaders::fxaa_extreme,
                        "extreme-quality FXAA compute pipeline", fxaa_pipelines_[1]);
}

// With 256 table entries of 4 bytes, the view of the PWL ramp starts at element 1024 / 4 = 256. A
// view refers to the buffer and not to its contents, so it stays valid after an upload.
void SwapRenderer::WriteGammaRampSRV(Ramp ramp, D3D12_CPU_DESCRIPTOR_HANDLE handle) const {
  const RampLayout& layout = kRampLayouts[ramp];
  util::CreateBufferTypedSRV(command_processor_.device(), handle, ramp_buffer_.Get(), layout.format,
                             layout.size / 4, layout.offset / 4);
}

// If the intermediate texture or the larger descriptor request is unavailable, the picture is
// rendered without FXAA. The call fails only when the smaller request fails too.
bool SwapRenderer::Render(const Source& source, CommandProcessor::SwapPostEffect effect,
                          ID3D12Resource* output, bool& is_8bpc) {
  using enum CommandProcessor::SwapPostEffect;
  // All views come from one request: a second one could bind another heap.
  DescriptorHandlePair views[5];
  // The FXAA pass adds a destination and a source, so 3 + 2 is the most that the array has to
  // hold.
  const u32 gamma_view_count = command_processor_.bindless_resources_used() ? 2 : 3;
  const bool fxaa =
      effect != kNone && EnsureFxaaInput(source.width, source.height) &&
      command_processor_.RequestOneUseSingleViewDescriptors(gamma_view_count + 2, views);
  if (!fxaa && !command_processor_.RequestOneUseSingleViewDescriptors(gamma_view_count, views))
    return false;

  const bool is_10bpc = source.format == xenos::TextureFormat::k_2_10_10_10 ||
                        source.format == xenos::TextureFormat::k_2_10_10_10_AS_16_16_16_16;
  const Ramp ramp = is_10bpc ? kPwl : kTable;
  // OnRampWritten just clears the flag, so several writes between two swaps cost one copy, and a
  // ramp that is not in use costs none.
  if (!ramp_up_to_date_[ramp]) UploadRamp(ramp);

  const Target final_target{output, D3D12Presenter::kGuestOutputFormat,
                            D3D12Presenter::kGuestOutputState};
  if (fxaa) {
    RecordGammaPass(source, ramp, true, {fxaa_input_.Get(), kFxaaInputFormat, kShaderRead}, views);
    // The FXAA views follow those of the gamma pass, from index 2 with bindless resources and 3
    // without.
    RecordFxaaPass(source, effect == kFxaaExtreme, final_target, views + gamma_view_count);
  } else {
    RecordGammaPass(source, ramp, false, final_target, views);
  }
  // FXAA mixes neighboring pixels, so its result can lie between the steps of an 8-bit source.
  is_8bpc = !is_10bpc && !fxaa;
  return true;
}

// The size has to match exactly, not merely suffice, because the FXAA pass views the whole texture
// and steps through it by the inverse of the source size.
bool SwapRenderer::EnsureFxaaInput(u32 width, u32 height) {
  if (fxaa_input_) {
    const D3D12_RESOURCE_DESC desc = fxaa_input_->GetDesc();
    if (desc.Width == width && desc.Height == height) return true;
    // Earlier work may still use the old texture, so its reference is handed over instead of
    // dropped. This also leaves the member null if creation fails below, and the next call tries
    // again.
    command_processor_.ReleaseAfterCurrentSubmission(fxaa_input_.Detach());
  }
  const D3D12_RESOURCE_DESC desc = util::Texture2DDesc(kFxaaInputFormat, width, height,
                                                       D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  // The contents need no clearing, as the gamma pass writes the full size before FXAA reads it.
  fxaa_input_ = command_processor_.CreateVideoResource(
      desc, command_processor_.provider().GetHeapFlagCreateNotZeroed(), kShaderRead);
  if (!fxaa_input_) {
    QEL_LOG_ERROR(log::gpu, "Failed to create the FXAA input texture");
    return false;
  }
  return true;
}

// Copies through the current frame's part of the upload buffer. If there were 3 frames in flight,
// frame 7 would use part 7 % 3 = 1.
void SwapRenderer::UploadRamp(Ramp ramp) {
  const RampLayout& layout = kRampLayouts[ramp];
  const u64 upload_offset =
      command_processor_.current_frame() % SubmissionQueue::kMaxFramesInFlight * kRampBufferSize +
      layout.offset;
  const void* data =
      ramp == kPwl ? static_cast<const void*>(ramps_.pwl.data()) : ramps_.table.data();
  std::memcpy(ramp_upload_mapping_ + upload_offset, data, layout.size);
  TransitionRampBuffer(D3D12_RESOURCE_STATE_COPY_DEST);
  // The copy needs its destination in the copy state, so the barrier has to be in the command list
  // before it.
  command_processor_.SubmitBarriers();
  command_processor_.deferred_command_list().CopyBufferRegion(
      ramp_buffer_.Get(), layout.offset, ramp_upload_buffer_.Get(), upload_offset, layout.size);
  ramp_up_to_date_[ramp] = true;
}

// The exchange gives the old state to the barrier and stores the new one, so the tracked state
// follows the order of recording. A transition made elsewhere would break that.
void SwapRenderer::TransitionRampBuffer(D3D12_RESOURCE_STATES state) {
  command_processor_.PushTransitionBarrier(ramp_buffer_.Get(),
                                           std::exchange(ramp_buffer_state_, state), state);
}

void SwapRenderer::RecordGammaPass(const Source& source, Ramp ramp, bool before_fxaa,
                                   const Target& target, const DescriptorHandlePair* views) {
  DescriptorHandlePair ramp_view;
  if (command_processor_.bindless_resources_used()) {
    ramp_view = command_processor_.GetSystemBindlessViewHandlePair(
        ramp == kPwl ? SystemBindlessView::kGammaRampPWLSRV
                     : SystemBindlessView::kGammaRampTableSRV);
  } else {
    ramp_view = views[kRampView];
    WriteGammaRampSRV(ramp, ramp_view.cpu);
  }
  // Not submitted yet: Dispatch sends it together with the target's transition.
  TransitionRampBuffer(kShaderRead);
  command_processor_.device()->CreateShaderResourceView(source.texture, &source.view,
                                                        views[kSourceView].cpu);

  const GammaConstants constants{{source.width, source.height}};
  DeferredCommandList& commands = command_processor_.deferred_command_list();
  // Has to come before the arguments, which a change of root signature invalidates.
  commands.SetComputeRootSignature(gamma_root_signature_.Get());
  commands.SetComputeRoot32BitConstants(kConstantsParameter, sizeof(constants) / sizeof(u32),
                                        &constants, 0);
  commands.SetComputeRootDescriptorTable(kSourceParameter, views[kSourceView].gpu);
  commands.SetComputeRootDescriptorTable(kRampParameter, ramp_view.gpu);
  Dispatch(source, gamma_pipelines_[ramp][before_fxaa].Get(), target, views[kDestView]);
}

void SwapRenderer::RecordFxaaPass(const Source& source, bool extreme, const Target& target,
                                  const DescriptorHandlePair* views) {
  // Without a description, the view covers the whole texture in its own format.
  command_processor_.device()->CreateShaderResourceView(fxaa_input_.Get(), nullptr,
                                                        views[kSourceView].cpu);

  const FxaaConstants constants{{source.width, source.height},
                                {1.0f / source.width, 1.0f / source.height}};
  DeferredCommandList& commands = command_processor_.deferred_command_list();
  commands.SetComputeRootSignature(fxaa_root_signature_.Get());
  commands.SetComputeRoot32BitConstants(kConstantsParameter, sizeof(constants) / sizeof(u32),
                                        &constants, 0);
  commands.SetComputeRootDescriptorTable(kSourceParameter, views[kSourceView].gpu);
  Dispatch(source, fxaa_pipelines_[extreme].Get(), target, views[kDestView]);
}

// Expects the caller to have set the root signature and the other arguments, and adds the
// destination and the pipeline.
void SwapRenderer::Dispatch(const Source& source, ID3D12PipelineState* pipeline,
                            const Target& target, DescriptorHandlePair target_view) {
  const D3D12_UNORDERED_ACCESS_VIEW_DESC view{target.format, D3D12_UAV_DIMENSION_TEXTURE2D};
  command_processor_.device()->CreateUnorderedAccessView(target.texture, nullptr, &view,
                                                         target_view.cpu);
  DeferredCommandList& commands = command_processor_.deferred_command_list();
  commands.SetComputeRootDescriptorTable(kDestParameter, target_view.gpu);
  command_processor_.SetExternalPipeline(pipeline);

  command_processor_.PushTransitionBarrier(target.texture, target.resting_state,
                                           D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  // Also sends what was pushed before: the ramp's transition and, for FXAA, the input's return to
  // the readable state, which makes the gamma pass finish its writes first.
  command_processor_.SubmitBarriers();
  // Rounded up to cover the edges: 1366x768 takes 86x96 groups. The 10 columns past the edge do no
  // harm, as D3D12 drops writes outside a texture.
  commands.Dispatch(divide_round_up(source.width, kGroupWidth),
                    divide_round_up(source.height, kGroupHeight), 1);
  // Left pending, to go out with whichever barriers are submitted next.
  command_processor_.PushTransitionBarrier(target.texture, D3D12_RESOURCE_STATE_UNORDERED_ACCESS,
                                           target.resting_state);
}

}  // namespace qel::graphics::d3d12
