#pragma once

#include <array>

#include "gpu_device.h"
#include "graphics/pipeline/shader/dxbc/translated.h"

namespace qel::test {

using Float4 = std::array<float, 4>;

// Draws one triangle over a small viewport with a translated guest pixel shader. The members are
// the draw's state and may be changed between draws; a pipeline is created once per shader.
class DrawFixture {
 public:
  static constexpr u32 kMemoryWords = 64;
  // In no channel of any result, so a pixel that has it was not written.
  static constexpr float kBackground = -77;

  struct Options {
    bool interlock = false;
    bool shader_gamma = false;
    u32 samples = 1;  // only with the interlock
    u32 scale = 1;
    u32 width = 2;
    u32 height = 2;
    graphics::PixelShaderModification modification = {.interpolator_mask = 1};
    graphics::VertexShaderModification vertex_modification = {.interpolator_mask = 1};
  };

  // RGBA32F texels, by slices. The signed view has the same texels negated.
  struct Texture {
    u32 width = 1, height = 1, depth = 1;
    std::vector<Float4> texels = {{}};
    // In the first layer, every texel of a mip after the first holds the mip's number.
    u32 mip_count = 1;
  };

  DrawFixture(std::string_view pixel_shader, const Options& options);
  explicit DrawFixture(std::string_view pixel_shader) : DrawFixture(pixel_shader, Options{}) {}

  // Fills `colors` and `depths`, and updates `memory` and `edram`.
  void Draw();

  graphics::SystemConstants system{};
  std::array<Float4, 8> constants{};  // the shader must use c0 and up, without gaps
  graphics::xenos::pl_gpu_texture_fetch_t fetch_constant{};
  u32 fetch_constant_index = 0;  // the other fetch constants are zero
  Texture texture;
  std::array<float, 3> vertex_depths = {0.5f, 0.5f, 0.5f};
  std::array<float, 3> vertex_kills = {};
  float vertex_w = 1;
  bool is_back_face = false;

  std::vector<u32> memory = std::vector<u32>(kMemoryWords);
  std::vector<u32> edram;  // the first few tiles
  std::vector<Float4> colors;
  std::vector<float> depths;

 private:
  void CreatePipeline();
  void BindConstants();
  void BindTextures();
  ID3D12Resource* CreateBuffer(const std::vector<u32>& words);

  const Options options_;
  GpuDevice gpu_;
  graphics::DxbcShaderTranslator translator_;
  const Translated vertex_shader_;
  const Translated pixel_shader_;
  ID3D12RootSignature* root_signature_;
  ID3D12PipelineState* pipeline_;
  const GpuDevice::Heap views_;
  const GpuDevice::Heap samplers_;
  const GpuDevice::Heap render_targets_;
  const GpuDevice::Heap depth_targets_;
};

}  // namespace qel::test
