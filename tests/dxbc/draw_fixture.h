#pragma once

#include <array>

#include "dxbc/test_shader.h"
#include "gpu_device.h"

namespace qel::test {

using Float4 = std::array<float, 4>;

// Draws into a target of 8 x 8 float pixels that starts as zero. The vertex shader is generated: it
// copies each vertex's registers from b1. All stages see `constants` at b0.
class DrawFixture {
 public:
  static constexpr u32 kSize = 8;

  struct Picture {
    const Float4& at(u32 x, u32 y) const { return pixels[y * kSize + x]; }
    std::vector<Float4> pixels;
  };

  // Clip space for a position in pixels.
  static Float4 Position(float x, float y, float w = 1) {
    return {(2 * x / kSize - 1) * w, (1 - 2 * y / kSize) * w, 0.5f * w, w};
  }

  // A pixel shader that has SV_Target 0, for the test to write its code.
  static TestShader PixelShader(graphics::dxbc::Signature inputs) {
    TestShader shader(graphics::dxbc::ProgramType::kPixel);
    shader.contents.inputs = std::move(inputs);
    shader.contents.outputs = {{"SV_Target"}};
    return shader;
  }

  // `registers` has all output registers of the first vertex, then those of the next. A test may
  // change the public members before this. For a multisampled target the picture is empty.
  Picture Draw(D3D_PRIMITIVE_TOPOLOGY topology, const graphics::dxbc::Signature& vertex_outputs,
               const std::vector<Float4>& registers, const TestShader& pixel_shader) {
    namespace util = ui::d3d12::util;
    const u32 stride = vertex_outputs.back().register_index + 1;
    const std::vector<u32> vs = VertexShader(vertex_outputs, stride).Container();
    const std::vector<u32> ps = pixel_shader.Container();
    std::vector<D3D12_ROOT_PARAMETER> parameters = {util::RootCBV(0), util::RootCBV(1)};
    const D3D12_DESCRIPTOR_RANGE texture_range = {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1};
    parameters.push_back(util::RootTable(texture_range));
    constexpr auto kWrap = D3D12_TEXTURE_ADDRESS_MODE_WRAP;
    const D3D12_STATIC_SAMPLER_DESC point = {
        D3D12_FILTER_MIN_MAG_MIP_POINT, kWrap, kWrap, kWrap, 0, 1, {}, {}, 0, 16};
    pipeline.pRootSignature = gpu.CreateRootSignature(parameters, {point});
    pipeline.VS = util::Bytecode(vs);
    pipeline.PS = util::Bytecode(ps);
    pipeline.PrimitiveTopologyType = TopologyType(topology);

    target = gpu.CreateResource(util::Texture2DDesc(pipeline.RTVFormats[0], kSize, kSize,
                                                    D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET,
                                                    pipeline.SampleDesc.Count));
    const D3D12_CPU_DESCRIPTOR_HANDLE view =
        gpu.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1).cpu(0);
    gpu.device()->CreateRenderTargetView(target, nullptr, view);
    const D3D12_VIEWPORT viewport = {0, 0, kSize, kSize, 0, 1};
    const D3D12_RECT scissor = {0, 0, kSize, kSize};
    ID3D12GraphicsCommandList* list = gpu.list();
    list->OMSetRenderTargets(1, &view, false, depth_view.ptr ? &depth_view : nullptr);
    list->RSSetViewports(1, &viewport);
    list->RSSetScissorRects(1, &scissor);
    list->SetDescriptorHeaps(1, &texture.heap);
    list->SetGraphicsRootSignature(pipeline.pRootSignature);
    list->SetPipelineState(gpu.CreatePipeline(pipeline));
    list->SetGraphicsRootConstantBufferView(0, gpu.Upload(constants)->GetGPUVirtualAddress());
    list->SetGraphicsRootConstantBufferView(1, gpu.Upload(registers)->GetGPUVirtualAddress());
    list->SetGraphicsRootDescriptorTable(2, texture.gpu(0));
    list->IASetPrimitiveTopology(topology);
    // SV_VertexID does not include the first vertex.
    list->DrawInstanced(u32(registers.size() / stride), 1, 100, 0);
    if (pipeline.SampleDesc.Count == 1) return {gpu.ReadTexture<Float4>(target)};
    gpu.Submit();
    return {};
  }

  GpuDevice gpu;
  D3D12_GRAPHICS_PIPELINE_STATE_DESC pipeline = {
      .BlendState = {.RenderTarget = {{.RenderTargetWriteMask = 0b1111}}},
      .SampleMask = ~0u,
      .RasterizerState = {.FillMode = D3D12_FILL_MODE_SOLID,
                          .CullMode = D3D12_CULL_MODE_NONE,
                          .DepthClipEnable = true},
      .NumRenderTargets = 1,
      .RTVFormats = {DXGI_FORMAT_R32G32B32A32_FLOAT},
      .SampleDesc = {1}};
  std::vector<Float4> constants = std::vector<Float4>(16);
  // t0; s0 is a point sampler.
  GpuDevice::Heap texture = gpu.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 1);
  D3D12_CPU_DESCRIPTOR_HANDLE depth_view = {};
  ID3D12Resource* target = nullptr;  // That of the last draw.

 private:
  static TestShader VertexShader(const graphics::dxbc::Signature& outputs, u32 stride) {
    using namespace graphics::dxbc;
    TestShader shader(ProgramType::kVertex);
    shader.contents.inputs = {{"SV_VertexID", 0, Name::kVertexID, ComponentType::kUInt, 0, 1, 1}};
    shader.contents.outputs = outputs;
    Assembler a = shader.assembler();
    a.OpDclConstantBuffer(Src::DclCB(0, 1, 1), 256, ConstantBufferAccessPattern::kDynamicIndexed);
    a.OpDclTemps(1);
    a.OpUMul(Dest::Null(), Dest::R(0, 1), Src::V(0), Src::LU(stride));
    for (u32 i = 0; i < stride; ++i) a.OpMov(Dest::O(i), Src::CB(0, 1, Index::Relative(0, 0, i)));
    a.OpRet();
    return shader;
  }

  static D3D12_PRIMITIVE_TOPOLOGY_TYPE TopologyType(D3D_PRIMITIVE_TOPOLOGY topology) {
    if (topology == D3D_PRIMITIVE_TOPOLOGY_POINTLIST) return D3D12_PRIMITIVE_TOPOLOGY_TYPE_POINT;
    if (topology == D3D_PRIMITIVE_TOPOLOGY_LINELIST_ADJ) return D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE;
    return D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE;
  }
};

}  // namespace qel::test
