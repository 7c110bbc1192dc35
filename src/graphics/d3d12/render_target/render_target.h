#pragma once

#include <qel/ui/d3d12/d3d12_cpu_descriptor_pool.h>

#include <memory>

#include "graphics/d3d12/render_target/pass.h"
#include "graphics/pipeline/render_target/cache.h"

namespace qel::graphics::d3d12 {

// The texture of one EDRAM surface, with its views and its tracked state.
class D3D12RenderTarget final : public RenderTarget {
 public:
  using RenderTarget::RenderTarget;

  // The render target view of guest draws, or the depth-stencil view.
  D3D12_CPU_DESCRIPTOR_HANDLE draw_view() const { return draw_view_.GetHandle(); }
  // The view that transfers and clears write through.
  D3D12_CPU_DESCRIPTOR_HANDLE bit_exact_view() const {
    return (bit_exact_view_.IsValid() ? bit_exact_view_ : draw_view_).GetHandle();
  }
  // Of the color in the bit-exact format, or of the depth plane.
  D3D12_CPU_DESCRIPTOR_HANDLE srv() const { return srv_.GetHandle(); }
  D3D12_CPU_DESCRIPTOR_HANDLE stencil_srv() const { return stencil_srv_.GetHandle(); }

  u64 last_used_frame() const { return last_used_frame_; }
  u64 last_used_time_ms() const { return last_used_time_ms_; }

  // Adds the views that shaders read it through.
  void AddSourceViews(PassViews& views) const;

  // This precedes every use.
  void Transition(D3D12CommandProcessor& command_processor, D3D12_RESOURCE_STATES state);
  void TransitionForDrawing(D3D12CommandProcessor& command_processor) {
    Transition(command_processor, drawing_state());
  }

 private:
  friend class RenderTargetFactory;
  using Descriptor = ui::d3d12::D3D12CpuDescriptorPool::Descriptor;

  void MarkUsed(const D3D12CommandProcessor& command_processor);
  D3D12_RESOURCE_STATES drawing_state() const {
    return key().is_depth ? D3D12_RESOURCE_STATE_DEPTH_WRITE : D3D12_RESOURCE_STATE_RENDER_TARGET;
  }

  ComPtr<ID3D12Resource> texture_;
  D3D12_RESOURCE_STATES state_ = drawing_state();
  u64 last_used_frame_ = 0;
  u64 last_used_time_ms_ = 0;
  Descriptor draw_view_;
  Descriptor bit_exact_view_;  // only where its format differs
  Descriptor srv_;
  Descriptor stencil_srv_;
};

// The Direct3D 12 cache creates no other kind.
inline D3D12RenderTarget* AsD3D12(RenderTarget* target) {
  return static_cast<D3D12RenderTarget*>(target);
}

// Creates render targets and owns the pools of their views.
class RenderTargetFactory {
 public:
  explicit RenderTargetFactory(const PassContext& context);

  // `height` is in guest pixels. Returns null on failure.
  std::unique_ptr<D3D12RenderTarget> Create(EdramSurfaceKey key, u32 height);
  // For the gaps between bound color targets. Invalid on failure.
  ui::d3d12::D3D12CpuDescriptorPool::Descriptor CreateNullView(bool is_multisampled);

 private:
  using Pool = ui::d3d12::D3D12CpuDescriptorPool;

  bool CreateTexture(D3D12RenderTarget& target, u32 height, DXGI_FORMAT format,
                     const D3D12_CLEAR_VALUE& clear_value);
  bool CreateColor(D3D12RenderTarget& target, u32 height);
  bool CreateDepth(D3D12RenderTarget& target, u32 height);
  Pool::Descriptor CreateRTV(ID3D12Resource* texture, DXGI_FORMAT format, bool is_multisampled);
  Pool::Descriptor CreateSRV(const D3D12RenderTarget& target, DXGI_FORMAT format, u32 plane = 0);

  const RenderTargetOptions& options_;
  D3D12CommandProcessor& command_processor_;
  ID3D12Device* const device_;
  const std::shared_ptr<Pool> rtv_pool_;
  const std::shared_ptr<Pool> dsv_pool_;
  const std::shared_ptr<Pool> srv_pool_;
};

}  // namespace qel::graphics::d3d12
