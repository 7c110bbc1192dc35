/*
 * Paints a guest output texture as a filtered rectangle on the bound render target, with one
 * pipeline per paint effect. Initialize builds the root signature first because the pipelines
 * refer to it, then the descriptor heap that holds the texture views. Draw finds or creates a view
 * through AcquireSrvSlot, which also stamps the slot with the current paint submission. Those
 * stamps decide when a slot may be overwritten and when ReleaseUnusedTextures may let go of a
 * texture.
 */
#include "ui/d3d12/d3d12_guest_output_painter.h"

#include <qel/logging.h>

#include <algorithm>
#include <utility>

#include "shaders/guest_output_dither_frag.h"
#include "shaders/guest_output_frag.h"
#include "shaders/guest_output_vert.h"
#include "ui/d3d12/d3d12_swap_chain_pipeline.h"

namespace qel::ui::d3d12 {
namespace {

// The values are positions in the parameter array of CreateRootSignature, so the two must change
// together.
enum RootParameter : u32 { kSource, kRectangleConstants, kBilinearConstants };

// In clip space.
struct RectangleConstants {
  // The offset is the top left corner. The height is negative because Y points up in clip space
  // but down in pixels.
  float offset_x, offset_y;
  float size_x, size_y;
};

struct BilinearConstants {
  i32 output_offset_x, output_offset_y;
  float output_size_inv_x, output_size_inv_y;
};

// Root constants are counted in 32-bit words, so each of the two structures above takes 4.
template <typename Constants>
constexpr u32 kWordCount = sizeof(Constants) / sizeof(u32);

// Indexed by GuestOutputPaintEffect.
constexpr std::span<const u32> kPixelShaders[kGuestOutputPaintEffectCount] = {
    shaders::guest_output_frag, shaders::guest_output_dither_frag};

}  // namespace

// Draw needs everything created here, so the painter must not be used after a false return.
bool D3D12GuestOutputPainter::Initialize() {
  if (!CreateRootSignature()) {
    QEL_LOG_ERROR(log::core,
                  "D3D12Presenter: Failed to create the guest output bilinear filtering "
                  "presentation root signature");
    return false;
  }
  ID3D12Device* device = provider_.GetDevice();
  for (u32 effect = 0; effect < kGuestOutputPaintEffectCount; ++effect) {
    const D3D12_GRAPHICS_PIPELINE_STATE_DESC desc = SwapChainPipelineDesc(
        root_signature_.Get(), shaders::guest_output_vert, kPixelShaders[effect]);
    if (FAILED(device->CreateGraphicsPipelineState(&desc, IID_PPV_ARGS(&pipelines_[effect])))) {
      QEL_LOG_ERROR(log::core,
                    "D3D12Presenter: Failed to create the guest output painting pipeline for "
                    "effect {} writing to a swap chain buffer",
                    effect);
      return false;
    }
  }
  // One descriptor per slot, since a slot's position in the array is also its position in this
  // heap.
  const D3D12_DESCRIPTOR_HEAP_DESC heap = {D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV,
                                           static_cast<u32>(srv_slots_.size()),
                                           D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE};
  if (FAILED(device->CreateDescriptorHeap(&heap, IID_PPV_ARGS(&view_heap_)))) {
    QEL_LOG_ERROR(log::core,
                  "D3D12Presenter: Failed to create a shader-visible CBV/SRV/UAV descriptor heap "
                  "with {} descriptors",
                  heap.NumDescriptors);
    return false;
  }
  return true;
}

bool D3D12GuestOutputPainter::CreateRootSignature() {
  const D3D12_DESCRIPTOR_RANGE source = {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1};
  // Both constant blocks use register 0. They don't collide because one is visible to the vertex
  // shader only and the other to the pixel shader only.
  const D3D12_ROOT_PARAMETER parameters[] = {
      util::RootTable(source, D3D12_SHADER_VISIBILITY_PIXEL),
      util::RootConstants(0, kWordCount<RectangleConstants>, D3D12_SHADER_VISIBILITY_VERTEX),
      util::RootConstants(0, kWordCount<BilinearConstants>, D3D12_SHADER_VISIBILITY_PIXEL),
  };
  const D3D12_STATIC_SAMPLER_DESC sampler =
      util::ClampSampler(D3D12_FILTER_MIN_MAG_LINEAR_MIP_POINT, D3D12_SHADER_VISIBILITY_PIXEL);
  root_signature_ =
      util::CreateRootSignature(provider_, {std::size(parameters), parameters, 1, &sampler});
  return static_cast<bool>(root_signature_);
}

// Returns the slot that already holds the texture, so repainting it writes no descriptor.
// Otherwise it takes over a slot, which may block the CPU until that slot's last paint is
// finished.
u32 D3D12GuestOutputPainter::AcquireSrvSlot(ID3D12Resource* texture) {
  const auto index_of = [this](auto slot) { return static_cast<u32>(slot - srv_slots_.begin()); };
  auto slot = std::ranges::find_if(srv_slots_, [&](SrvSlot& s) { return s.resource == texture; });
  if (slot == srv_slots_.end()) {
    // The least recently painted one. An empty slot's paint has finished, so it needs no wait.
    slot = std::ranges::min_element(srv_slots_, {}, [](const SrvSlot& candidate) {
      return candidate.resource ? candidate.last_paint_submission : 0;
    });
    // The wait must precede the lines below: the GPU may still be reading through this descriptor,
    // and the assignment drops what may be the last reference to the old texture.
    paint_tracker_.AwaitSubmissionCompletion(slot->last_paint_submission);
    slot->resource = texture;
    const D3D12_SHADER_RESOURCE_VIEW_DESC view = {
        .Format = D3D12Presenter::kGuestOutputFormat,
        .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D,
        .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
        .Texture2D = {.MipLevels = 1},
    };
    provider_.GetDevice()->CreateShaderResourceView(
        texture, &view,
        provider_.OffsetViewDescriptor(view_heap_->GetCPUDescriptorHandleForHeapStart(),
                                       index_of(slot)));
  }
  // Stamped on reuse too, otherwise a texture that is painted repeatedly would look finished after
  // its first paint.
  slot->last_paint_submission = paint_tracker_.GetCurrentSubmission();
  return index_of(slot);
}

void D3D12GuestOutputPainter::Draw(ID3D12GraphicsCommandList* command_list, ID3D12Resource* texture,
                                   const GuestOutputPaintFlow& flow, PixelSize render_target) {
  const auto target_width = static_cast<float>(render_target.width);
  const auto target_height = static_cast<float>(render_target.height);
  const D3D12_VIEWPORT viewport = {0, 0, target_width, target_height, 0, 1};
  const D3D12_RECT scissor = {0, 0, static_cast<i32>(render_target.width),
                              static_cast<i32>(render_target.height)};
  const auto [width, height] = flow.output_size;
  // On a 1280x720 target, a 960x720 output at (160, 0) gets offset (-0.75, 1) and size (1.5, -2),
  // so it spans X from -0.75 to 0.75 and Y from 1 down to -1.
  const RectangleConstants rectangle = {
      flow.output_x * 2.0f / target_width - 1, 1 - flow.output_y * 2.0f / target_height,
      width * 2.0f / target_width, height * -2.0f / target_height};
  const BilinearConstants bilinear = {flow.output_x, flow.output_y, 1.0f / width, 1.0f / height};
  const D3D12_GPU_DESCRIPTOR_HANDLE source = provider_.OffsetViewDescriptor(
      view_heap_->GetGPUDescriptorHandleForHeapStart(), AcquireSrvSlot(texture));

  // The heap has to be set before the table that points into it, and the root signature before any
  // root argument.
  command_list->SetDescriptorHeaps(1, view_heap_.GetAddressOf());
  command_list->RSSetViewports(1, &viewport);
  command_list->RSSetScissorRects(1, &scissor);
  command_list->SetPipelineState(pipelines_[std::to_underlying(*flow.effect)].Get());
  command_list->SetGraphicsRootSignature(root_signature_.Get());
  command_list->SetGraphicsRootDescriptorTable(kSource, source);
  command_list->SetGraphicsRoot32BitConstants(kRectangleConstants, kWordCount<RectangleConstants>,
                                              &rectangle, 0);
  command_list->SetGraphicsRoot32BitConstants(kBilinearConstants, kWordCount<BilinearConstants>,
                                              &bilinear, 0);
  command_list->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP);
  // Four strip vertices form the two triangles of the rectangle. No vertex buffer is bound here.
  command_list->DrawInstanced(4, 1, 0, 0);
}

void D3D12GuestOutputPainter::ReleaseUnusedTextures(ID3D12Resource* current) {
  const u64 completed = paint_tracker_.GetCompletedSubmission();
  for (SrvSlot& slot : srv_slots_) {
    // The slot's descriptor goes stale but is not used again: the slot no longer matches the
    // texture, and AcquireSrvSlot writes a new view when it refills the slot.
    if (slot.resource != current && slot.last_paint_submission <= completed) slot.resource.Reset();
  }
}

}  // namespace qel::ui::d3d12
