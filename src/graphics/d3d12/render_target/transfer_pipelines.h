#pragma once

#include <array>
#include <span>
#include <unordered_map>
#include <vector>

#include "graphics/d3d12/render_target/pass.h"
#include "graphics/d3d12/render_target/transfer_key.h"

namespace qel::graphics::d3d12 {

// The root signatures of ownership transfers, and their pipelines, each built at its first use.
class TransferPipelines {
 public:
  using Pipeline = ComPtr<ID3D12PipelineState>;

  explicit TransferPipelines(const PassContext& context) : context_(context) {}

  bool Initialize();

  ID3D12RootSignature* root_signature(TransferMode mode) const {
    return root_signatures_[static_cast<u32>(mode)].Get();
  }

  // Returns one pipeline, or one for each stencil bit. Returns none after a failure, which is
  // logged once and not retried.
  std::span<const Pipeline> GetOrCreateTransferPipelines(TransferPipelineKey key);

 private:
  ComPtr<ID3D12RootSignature> CreateRootSignature(TransferBindings bindings) const;
  std::vector<Pipeline> CreatePipelines(TransferPipelineKey key);

  const PassContext& context_;
  // By mode. Modes with the same bindings share one.
  std::array<ComPtr<ID3D12RootSignature>, std::size(kTransferModes)> root_signatures_;
  std::unordered_map<u32, std::vector<Pipeline>> pipelines_;  // by the bits of the key
  std::vector<u32> built_shader_;
};

}  // namespace qel::graphics::d3d12
