#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>

#include <array>
#include <initializer_list>
#include <unordered_map>

namespace qel::ui::d3d12 {
class D3D12Provider;
}

namespace qel::graphics::d3d12 {

class D3D12Shader;

// Arrays with an element for each guest shader stage are indexed by these.
enum ShaderStage : u32 { kVertexStage, kPixelStage, kStageCount };

struct BindingCounts {
  // All zero for a missing shader.
  static BindingCounts Of(const D3D12Shader* translated_shader);

  u32 textures = 0;
  u32 samplers = 0;
};
using StageBindingCounts = std::array<BindingCounts, kStageCount>;

// The parameter numbers of a guest draw's root signature.
struct RootLayout {
  static constexpr u32 kAbsent = 0xFFFFFFFF;
  using PerStage = std::array<u32, kStageCount>;

  static RootLayout Bindless();
  static RootLayout Bindful(const StageBindingCounts& counts);

  u32 fetch_constants = 0;
  PerStage float_constants = {1, 2};
  u32 system_constants;
  u32 bool_loop_constants;
  u32 shared_memory;  // in bindful mode also the EDRAM

  // Bindless mode.
  PerStage descriptor_indices = {kAbsent, kAbsent};
  u32 sampler_heap = kAbsent;
  u32 view_heap = kAbsent;

  // Bindful mode, where the shader has such bindings.
  PerStage textures = {kAbsent, kAbsent};
  PerStage samplers = {kAbsent, kAbsent};

  u32 parameter_count;
};

// The root signatures of guest draws: two in bindless mode, one for each combination of binding
// counts in bindful mode.
class RootSignatures {
 public:
  RootSignatures(const ui::d3d12::D3D12Provider& provider, bool bindless,
                 bool pixel_shader_interlock);
  bool Initialize();

  // The shaders must have been translated. With tessellation the guest's vertex shader runs as the
  // domain shader. Returns null on failure.
  ID3D12RootSignature* GetRootSignature(const D3D12Shader& vertex_shader,
                                        const D3D12Shader* pixel_shader, bool tessellated);

 private:
  ComPtr<ID3D12RootSignature> Create(const StageBindingCounts& counts, bool tessellated) const;

  const ui::d3d12::D3D12Provider& provider_;
  const bool bindless_;
  const bool pixel_shader_interlock_;
  std::array<ComPtr<ID3D12RootSignature>, 2> bindless_signatures_;  // by `tessellated`
  std::unordered_map<u32, ComPtr<ID3D12RootSignature>> bindful_signatures_;
};

struct SingleViewTable {
  D3D12_DESCRIPTOR_RANGE_TYPE type;
  u32 shader_register;
};

// Parameter 0 is the root constants at b0, and the tables follow in order.
ComPtr<ID3D12RootSignature> CreateComputeRootSignature(
    const ui::d3d12::D3D12Provider& provider, u32 constant_count,
    std::initializer_list<SingleViewTable> tables,
    const D3D12_STATIC_SAMPLER_DESC* sampler = nullptr);

}  // namespace qel::graphics::d3d12
