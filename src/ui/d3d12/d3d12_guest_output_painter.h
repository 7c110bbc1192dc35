#pragma once

#include <qel/ui/d3d12/d3d12_provider.h>
#include <qel/ui/d3d12/d3d12_submission_tracker.h>
#include <qel/ui/guest_output_paint_flow.h>

#include <array>

namespace qel::ui::d3d12 {

// Records the draw that puts a guest output texture on the render target, and keeps the texture
// alive until the GPU has finished that paint.
class D3D12GuestOutputPainter {
 public:
  D3D12GuestOutputPainter(const D3D12Provider& provider, D3D12SubmissionTracker& paint_tracker)
      : provider_(provider), paint_tracker_(paint_tracker) {}

  bool Initialize();

  // The flow must have an effect, and the render target must be bound.
  void Draw(ID3D12GraphicsCommandList* command_list, ID3D12Resource* texture,
            const GuestOutputPaintFlow& flow, PixelSize render_target);
  // Drops the textures of finished paints, except `current`, which may be painted again.
  void ReleaseUnusedTextures(ID3D12Resource* current);

 private:
  // Slot N owns descriptor N of the view heap.
  struct SrvSlot {
    u64 last_paint_submission = 0;
    ComPtr<ID3D12Resource> resource;
  };

  bool CreateRootSignature();
  u32 AcquireSrvSlot(ID3D12Resource* texture);

  const D3D12Provider& provider_;
  D3D12SubmissionTracker& paint_tracker_;
  ComPtr<ID3D12RootSignature> root_signature_;
  std::array<ComPtr<ID3D12PipelineState>, kGuestOutputPaintEffectCount> pipelines_;
  ComPtr<ID3D12DescriptorHeap> view_heap_;
  std::array<SrvSlot, 3> srv_slots_;
};

}  // namespace qel::ui::d3d12
