#pragma once

#include <qel/ui/d3d12/d3d12_provider.h>
#include <qel/ui/d3d12/d3d12_submission_tracker.h>

#include "graphics/pipeline/shader/dxbc/system_constants.h"
#include "graphics/pipeline/shader/shader.h"
#include "ucode/shader_inputs.h"

namespace qel::ucode_tool {

// Draws points with a translated vertex shader and reads back their interpolators. The graphics
// layer has no stream output, so a geometry shader stores them. Failures throw std::runtime_error.
class GpuRunner {
 public:
  GpuRunner();

  // With these, r0.x is the number of the vertex.
  static graphics::SystemConstants GetDefaultSystemConstants();

  // The translation must be bindful, without textures, and write all 16 interpolators.
  std::vector<Interpolators> Run(
      const graphics::Shader::Translation& translation, const ShaderInputs& inputs,
      graphics::SystemConstants system_constants = GetDefaultSystemConstants());

  ComPtr<ID3D12PipelineState> CreatePipeline(std::span<const u8> vertex_shader) const;

 private:
  ID3D12Device* device() const { return provider_->GetDevice(); }
  // The buffers live until the next run.
  ID3D12Resource* CreateBuffer(D3D12_HEAP_TYPE heap, u64 size, D3D12_RESOURCE_STATES state);
  ID3D12Resource* Upload(std::span<const std::byte> bytes);
  void BindConstants(const graphics::Shader& shader, const graphics::RegisterFile& registers,
                     const graphics::SystemConstants& system_constants);
  void BindViews(const ShaderInputs& inputs, ID3D12Resource* results);
  void Transition(ID3D12Resource* buffer, D3D12_RESOURCE_STATES from, D3D12_RESOURCE_STATES to);
  void SubmitAndWait();

  const std::unique_ptr<ui::d3d12::D3D12Provider> provider_ = ui::d3d12::D3D12Provider::Create();
  ComPtr<ID3D12RootSignature> root_signature_;
  ComPtr<ID3D12DescriptorHeap> view_heap_;
  ComPtr<ID3D12CommandAllocator> allocator_;
  ComPtr<ID3D12GraphicsCommandList> list_;
  std::vector<ComPtr<ID3D12Resource>> buffers_;
  ui::d3d12::D3D12SubmissionTracker tracker_;
};

}  // namespace qel::ucode_tool
