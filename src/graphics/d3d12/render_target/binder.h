#pragma once

#include <array>
#include <optional>

#include "graphics/d3d12/render_target/render_target.h"

namespace qel::graphics::d3d12 {

// Sets the command list's render targets and remembers them, so that a run of guest draws with the
// same targets sets them once.
class RenderTargetBinder {
 public:
  using Targets = RenderTargetCache::Slots<RenderTarget*>;

  explicit RenderTargetBinder(D3D12CommandProcessor& command_processor)
      : command_processor_(command_processor) {}

  bool Initialize(RenderTargetFactory& factory);

  void BindRenderTargets(const Targets& targets);
  // Binds one target through its bit-exact view, for a transfer or a clear.
  void BindAlone(D3D12RenderTarget& target);
  // For a new command list.
  void Forget() { bound_.reset(); }

 private:
  D3D12CommandProcessor& command_processor_;
  // With one sample, and with several.
  std::array<ui::d3d12::D3D12CpuDescriptorPool::Descriptor, 2> null_views_;
  std::optional<Targets> bound_;
};

}  // namespace qel::graphics::d3d12
