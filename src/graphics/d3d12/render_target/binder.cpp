/*
 * Moves the render targets of a guest draw into their drawing state and sets them on the deferred
 * command list, skipping the set while the same targets stay bound. BindAlone() takes over the
 * output for one target and drops the remembered set, so the next BindRenderTargets() sets the
 * guest's targets again.
 */
#include "graphics/d3d12/render_target/binder.h"

#include "graphics/d3d12/command_processor.h"

namespace qel::graphics::d3d12 {

bool RenderTargetBinder::Initialize(RenderTargetFactory& factory) {
  null_views_ = {factory.CreateNullView(false), factory.CreateNullView(true)};
  return null_views_[0].IsValid() && null_views_[1].IsValid();
}

void RenderTargetBinder::BindRenderTargets(const Targets& targets) {
  // A resolve changes the state of a target that stays bound.
  for (RenderTarget* target : targets) {
    if (target) AsD3D12(target)->TransitionForDrawing(command_processor_);
  }
  if (bound_ == targets) return;
  bound_ = targets;

  std::array<D3D12_CPU_DESCRIPTOR_HANDLE, xenos::kMaxColorRenderTargets> color_views;
  u32 count = 0;
  for (u32 i = 0; i < color_views.size(); ++i) {
    const D3D12RenderTarget* target = AsD3D12(targets[1 + i]);
    if (!target) continue;
    // Outputs are matched by slot, so a gap below a used slot is filled with a null view of the
    // same kind of sample count. With targets in slots 0 and 3, slots 1 and 2 get null views and
    // count ends at 4; empty slots after the last target are not passed.
    const bool is_multisampled = target->key().msaa != xenos::MsaaSamples::k1X;
    while (count < i) color_views[count++] = null_views_[is_multisampled].GetHandle();
    color_views[count++] = target->draw_view();
  }
  const D3D12RenderTarget* depth = AsD3D12(targets[RenderTargetCache::kDepthSlot]);
  const auto depth_view = depth ? depth->draw_view() : D3D12_CPU_DESCRIPTOR_HANDLE{};
  command_processor_.deferred_command_list().OMSetRenderTargets(count, color_views.data(), false,
                                                                depth ? &depth_view : nullptr);
}

void RenderTargetBinder::BindAlone(D3D12RenderTarget& target) {
  Forget();
  target.TransitionForDrawing(command_processor_);
  const D3D12_CPU_DESCRIPTOR_HANDLE view = target.bit_exact_view();
  DeferredCommandList& list = command_processor_.deferred_command_list();
  if (target.key().is_depth) {
    list.OMSetRenderTargets(0, nullptr, false, &view);
  } else {
    list.OMSetRenderTargets(1, &view, false, nullptr);
  }
}

}  // namespace qel::graphics::d3d12
