#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>

#include <array>
#include <bit>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "graphics/d3d12/descriptor_handles.h"
#include "graphics/d3d12/render_target/edram_buffer.h"
#include "graphics/d3d12/render_target/options.h"

// What the cache's own draws and dispatches have in common.
namespace qel::graphics::d3d12 {

struct PassContext {
  D3D12CommandProcessor& command_processor;
  const RenderTargetOptions& options;
  EdramBuffer& edram;
  bool bindless_resources_used;

  // The creating functions return null on failure.
  ComPtr<ID3D12RootSignature> CreateRootSignature(
      std::span<const D3D12_ROOT_PARAMETER> parameters,
      D3D12_ROOT_SIGNATURE_FLAGS flags = D3D12_ROOT_SIGNATURE_FLAG_NONE) const;
  // `name` is for debugging tools.
  ComPtr<ID3D12PipelineState> CreateComputePipeline(ID3D12RootSignature* root_signature,
                                                    std::span<const u32> shader,
                                                    std::string_view name) const;
  // The state of a draw that fills rectangles: no culling, blending, depth test or targets.
  D3D12_GRAPHICS_PIPELINE_STATE_DESC DescribeFillPipeline(ID3D12RootSignature* root_signature,
                                                          std::span<const u32> vertex_shader,
                                                          std::span<const u32> pixel_shader,
                                                          xenos::MsaaSamples msaa) const;
  ComPtr<ID3D12PipelineState> CreateGraphicsPipeline(
      const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc) const;

  D3D12_RECT ToHostRect(const PixelRect& rect) const;
  void Dispatch(u32 groups_x, u32 groups_y) const;
};

// Logs "Failed to create `what`" and returns false when `object` is null.
bool CheckCreated(const ComPtr<ID3D12Object>& object, std::string_view what);

void SetDebugName(ID3D12Object& object, std::string_view name);

// Ranges of one descriptor, for root tables.
inline constexpr D3D12_DESCRIPTOR_RANGE kRangeU0 = {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1, 0};
inline constexpr D3D12_DESCRIPTOR_RANGE kRangeT[] = {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 0},
                                                     {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 1},
                                                     {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 2},
                                                     {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 3}};

// Makes the views of a pass visible to shaders. They are requested all at once, because a request
// may switch to another heap, which invalidates earlier ones.
class PassViews {
 public:
  explicit PassViews(const PassContext& context) : context_(context) {}

  void Clear() { sources_.clear(); }
  // Adding a view twice costs nothing.
  void Add(D3D12_CPU_DESCRIPTOR_HANDLE view);
  void Add(EdramView view);
  // Copies the added views and reserves `extra_count` more descriptors for the caller to write.
  // Returns false when the descriptors have run out.
  bool Commit(u32 extra_count = 0);

  D3D12_GPU_DESCRIPTOR_HANDLE operator[](D3D12_CPU_DESCRIPTOR_HANDLE view) const;
  D3D12_GPU_DESCRIPTOR_HANDLE operator[](EdramView view) const;
  DescriptorHandlePair extra(u32 index) const { return copies_[sources_.size() + index]; }

 private:
  const PassContext& context_;
  std::vector<std::size_t> sources_;
  std::vector<DescriptorHandlePair> copies_;
};

// Sets root signatures and their single-value parameters, skipping those that have not changed. It
// must not outlive a run of commands that nobody else records into.
class RootArguments {
 public:
  enum class Pipeline { kGraphics, kCompute };

  RootArguments(D3D12CommandProcessor& command_processor, Pipeline pipeline)
      : command_processor_(command_processor), pipeline_(pipeline) {}

  void SetSignature(ID3D12RootSignature* root_signature);
  void SetTable(u32 parameter, D3D12_GPU_DESCRIPTOR_HANDLE table);
  void SetConstant(u32 parameter, const auto& value) {
    SetWord(parameter, std::bit_cast<u32>(value));
  }

 private:
  void SetWord(u32 parameter, u32 value);

  D3D12CommandProcessor& command_processor_;
  const Pipeline pipeline_;
  ID3D12RootSignature* root_signature_ = nullptr;
  std::array<std::optional<u64>, 8> values_;
};

}  // namespace qel::graphics::d3d12
