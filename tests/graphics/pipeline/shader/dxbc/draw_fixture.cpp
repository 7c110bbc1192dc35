/*
 * Draws one triangle over the whole viewport with a translated guest pixel shader and reads back
 * what the shader wrote. The constructor translates both shaders and builds the pipeline. Draw
 * then uploads the current member values as constants, textures and buffers, records the draw and
 * replaces the result members. With interlock the shader writes colors to the EDRAM buffer itself;
 * without it they go to a host render target and a depth buffer.
 */
#include "graphics/pipeline/shader/dxbc/draw_fixture.h"

namespace qel::test {
namespace {

using namespace graphics;
namespace util = ui::d3d12::util;

// The position, the interpolator and the kill flag are constants. The interpolator runs from 0 to 1
// across the viewport.
constexpr std::string_view kVertexShader = R"(
  exec
    maxas r1._, r0.xx
  alloc position
  exec
    max oPos, c[0+a0], c[0+a0]
    max oPts.z, c[6+a0].x, c[6+a0].x
  alloc interpolators
  exece
    max o0, c[3+a0], c[3+a0])";

// The values are root parameter indices, so their order must match the list passed to
// CreateRootSignature.
enum RootParameter : u32 {
  kSystemConstants,
  kVertexConstants,
  kPixelConstants,
  kFetchConstants,
  kMemory,
  kEdram,
  kTextures,
  kSamplers,
};

// Positions in the view heap.
constexpr u32 kMemoryView = 0, kEdramView = 1, kFirstTextureView = 2;
// A pixel shader may have at most this many texture bindings, since the view heap and the
// descriptor range are sized by it.
constexpr u32 kTextureCount = 4;
constexpr u32 kSamplerCount = 2;
constexpr u32 kEdramTiles = 4;

}  // namespace

// An EDRAM tile has 80 * 16 = 1280 words, and the scale applies to both dimensions. At scale 2 the
// four tiles take 4 * 1280 * 4 = 20480 words.
DrawFixture::DrawFixture(std::string_view pixel_shader, const Options& options)
    : edram(kEdramTiles * 1280 * options.scale * options.scale),
      options_(options),
      translator_(0, false, options.interlock, options.shader_gamma, true, options.scale,
                  options.scale),
      vertex_shader_(translator_, kVertexShader, xenos::ShaderType::kVertex,
                     options.vertex_modification.value()),
      pixel_shader_(translator_, pixel_shader, xenos::ShaderType::kPixel,
                    options.modification.value()),
      views_(gpu_.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV,
                             kFirstTextureView + kTextureCount)),
      samplers_(gpu_.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, kSamplerCount)),
      render_targets_(gpu_.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1)),
      depth_targets_(gpu_.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1)) {
  // The pipeline needs the translated bytes, so a failed translation has to stop the test here.
  REQUIRE(pixel_shader_.translation.is_valid());
  CreatePipeline();

  // Passing on less, equal and greater together makes the alpha test accept every ordinary value
  // until a test changes the flags.
  system.flags = SystemFlagVtxW0Fmt | SystemFlagPrimitivePolygonal | SystemFlagSharedMemoryIsUav |
                 SystemFlagAlphaPassIfLess | SystemFlagAlphaPassIfEqual |
                 SystemFlagAlphaPassIfGreater;
  system.line_loop_closing_index = ~0u;
  // Limits the vertex index to the three vertices of the triangle.
  system.vertex_index_min_max = {0, 2};
  system.ndc_scale = {1, 1, 1};
  system.color_exp_bias = system.alpha_exp_bias = {1, 1, 1, 1};
  // The pitch is that of a single tile, so the surface is one tile wide.
  system.edram_32bpp_tile_pitch_dwords_scaled = 1280 * options.scale * options.scale;
}

void DrawFixture::CreatePipeline() {
  const D3D12_DESCRIPTOR_RANGE memory_range = {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1, 0};
  const D3D12_DESCRIPTOR_RANGE edram_range = {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1, 1};
  const D3D12_DESCRIPTOR_RANGE textures = {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, kTextureCount, 1};
  const D3D12_DESCRIPTOR_RANGE samplers = {D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, kSamplerCount, 0};
  constexpr auto kPixel = D3D12_SHADER_VISIBILITY_PIXEL;
  // Register b1 occurs twice with different visibility: each stage sees its own float constants
  // there.
  root_signature_ = gpu_.CreateRootSignature(
      {util::RootCBV(0), util::RootCBV(1, D3D12_SHADER_VISIBILITY_VERTEX), util::RootCBV(1, kPixel),
       util::RootCBV(3), util::RootTable(memory_range, kPixel),
       util::RootTable(edram_range, kPixel), util::RootTable(textures, kPixel),
       util::RootTable(samplers, kPixel)});

  D3D12_GRAPHICS_PIPELINE_STATE_DESC desc = {
      .pRootSignature = root_signature_,
      .VS = {vertex_shader_.bytes().data(), vertex_shader_.bytes().size()},
      .PS = {pixel_shader_.bytes().data(), pixel_shader_.bytes().size()},
      .SampleMask = ~0u,
      .RasterizerState = {D3D12_FILL_MODE_SOLID, D3D12_CULL_MODE_NONE},
      .PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE,
      .SampleDesc = {1}};
  if (options_.interlock) {
    // There is no render target to set the sample count, so the rasterizer is told it directly.
    desc.RasterizerState.ForcedSampleCount = options_.samples;
  } else {
    desc.BlendState.RenderTarget[0].RenderTargetWriteMask = 0b1111;
    // The comparison passes for every pixel, so the buffer receives the depth that the pipeline
    // produces. The 32-bit float formats below avoid rounding to a narrow format.
    desc.DepthStencilState = {true, D3D12_DEPTH_WRITE_MASK_ALL, D3D12_COMPARISON_FUNC_ALWAYS};
    desc.NumRenderTargets = 1;
    desc.RTVFormats[0] = DXGI_FORMAT_R32G32B32A32_FLOAT;
    desc.DSVFormat = DXGI_FORMAT_D32_FLOAT;
  }
  pipeline_ = gpu_.CreatePipeline(desc);
}

// The layout is the one kVertexShader indexes by vertex number: positions from c0, interpolators
// from c3 and kill flags from c6. With w = 1 the corners (-1, 1), (3, 1) and (-1, -3) enclose the
// viewport. The interpolator reaches 2 at the far corners, and thus 1 at the viewport's edge.
void DrawFixture::BindConstants() {
  std::array<Float4, 256> vertices = {{{-1, 1, vertex_depths[0], vertex_w},
                                       {3, 1, vertex_depths[1], vertex_w},
                                       {-1, -3, vertex_depths[2], vertex_w},
                                       {0, 0, 0, 1},
                                       {2, 0, 0, 1},
                                       {0, 2, 0, 1},
                                       {vertex_kills[0]},
                                       {vertex_kills[1]},
                                       {vertex_kills[2]}}};
  // Swapping two vertices reverses the winding. Their interpolators are swapped with them, so each
  // pixel still gets the same value.
  if (is_back_face) {
    std::swap(vertices[1], vertices[2]);
    std::swap(vertices[4], vertices[5]);
  }
  std::array<xenos::pl_gpu_texture_fetch_t, 32> fetch_constants{};
  // The other 31 fetch constants stay zero, so a shader has to fetch through this index to find
  // the texture.
  fetch_constants[fetch_constant_index] = fetch_constant;
  const auto bind = [&](RootParameter parameter, const auto& values) {
    gpu_.list()->SetGraphicsRootConstantBufferView(parameter,
                                                   gpu_.Upload(values)->GetGPUVirtualAddress());
  };
  bind(kSystemConstants, std::array{system});
  bind(kVertexConstants, vertices);
  bind(kPixelConstants, constants);
  bind(kFetchConstants, fetch_constants);
}

// Creates a separate resource for each binding of the translated shader. The views go into the
// heap in the order of the bindings, which is the order the shader expects.
void DrawFixture::BindTextures() {
  const DxbcShader& shader = *pixel_shader_.shader;
  u32 view = kFirstTextureView;
  for (const ShaderTextureBinding& binding : shader.GetTextureBindingsAfterTranslation()) {
    const bool is_3d = binding.dimension == ucode::FetchDimension::k3D;
    D3D12_RESOURCE_DESC desc =
        util::Texture2DDesc(DXGI_FORMAT_R32G32B32A32_FLOAT, texture.width, texture.height);
    desc.DepthOrArraySize = texture.depth;
    desc.MipLevels = texture.mip_count;
    if (is_3d) desc.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE3D;
    ID3D12Resource* resource = gpu_.CreateResource(desc);

    std::vector<Float4> texels = texture.texels;
    for (Float4& texel : texels) {
      // Signed bindings get negated texels, so the result shows which of the two views the shader
      // sampled.
      for (float& value : texel) value *= binding.is_signed ? -1 : 1;
    }
    // A 3D texture is a single subresource per mip, whereas array layers and cube faces have one
    // each. The texels hold the layers one after another.
    const u32 subresources = is_3d ? 1 : texture.depth;
    const std::size_t count = texels.size() / subresources;
    for (u32 i = 0; i < subresources; ++i) {
      // Subresources are numbered by mip first, so the top mip of layer i is i * mip_count.
      gpu_.WriteTexture(resource, std::span(texels).subspan(i * count, count),
                        i * texture.mip_count);
    }
    for (u32 mip = 1; mip < texture.mip_count; ++mip) {
      // Each lower mip is filled with its own number, so a sampled value reveals the level. Sizes
      // are halved per level but never fall below 1.
      const float value = mip;
      const u32 size = std::max(texture.width >> mip, 1u) * std::max(texture.height >> mip, 1u) *
                       (is_3d ? std::max(texture.depth >> mip, 1u) : 1);
      gpu_.WriteTexture(resource, std::vector(size, Float4{value, value, value, value}), mip);
    }

    D3D12_SHADER_RESOURCE_VIEW_DESC srv = {desc.Format, D3D12_SRV_DIMENSION_TEXTURE2DARRAY,
                                           D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING};
    if (binding.dimension == ucode::FetchDimension::k2D) {
      srv.Texture2DArray = {0, texture.mip_count, 0, texture.depth};
    } else {
      srv.ViewDimension = is_3d ? D3D12_SRV_DIMENSION_TEXTURE3D : D3D12_SRV_DIMENSION_TEXTURECUBE;
      // The cube view has the same first two fields in the union, the first mip and the mip count,
      // so this assignment serves both dimensions.
      srv.Texture3D = {0, texture.mip_count};
    }
    gpu_.device()->CreateShaderResourceView(resource, &srv, views_.cpu(view++));
  }

  constexpr auto kClamp = D3D12_TEXTURE_ADDRESS_MODE_CLAMP;
  // Point filtering returns texels unblended, and the maximum LOD of 16 leaves all mips reachable.
  const D3D12_SAMPLER_DESC sampler = {.Filter = D3D12_FILTER_MIN_MAG_MIP_POINT,
                                      .AddressU = kClamp,
                                      .AddressV = kClamp,
                                      .AddressW = kClamp,
                                      .MaxLOD = 16};
  for (u32 i = 0; i < kSamplerCount; ++i) gpu_.device()->CreateSampler(&sampler, samplers_.cpu(i));
}

ID3D12Resource* DrawFixture::CreateBuffer(const std::vector<u32>& words) {
  ID3D12Resource* buffer = gpu_.CreateBuffer(words.size() * sizeof(u32));
  gpu_.list()->CopyBufferRegion(buffer, 0, gpu_.Upload(words), 0, words.size() * sizeof(u32));
  // The copy must be finished before the draw accesses the buffer.
  gpu_.Barrier();
  return buffer;
}

// Memory and, with interlock, EDRAM are read back into the vectors they were uploaded from, so a
// second call continues from the results of the first.
void DrawFixture::Draw() {
  ID3D12Device* device = gpu_.device();
  ID3D12GraphicsCommandList* list = gpu_.list();
  const u32 width = options_.width, height = options_.height;

  ID3D12Resource* memory_buffer = CreateBuffer(memory);
  ID3D12Resource* edram_buffer = CreateBuffer(edram);
  util::CreateBufferRawUAV(device, views_.cpu(kMemoryView), memory_buffer, kMemoryWords * 4);
  util::CreateBufferTypedUAV(device, views_.cpu(kEdramView), edram_buffer, DXGI_FORMAT_R32_UINT,
                             edram.size());
  BindTextures();

  ID3D12Resource* color = gpu_.CreateResource(util::Texture2DDesc(
      DXGI_FORMAT_R32G32B32A32_FLOAT, width, height, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET));
  ID3D12Resource* depth = gpu_.CreateResource(util::Texture2DDesc(
      DXGI_FORMAT_D32_FLOAT, width, height, D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL));
  if (!options_.interlock) {
    const D3D12_CPU_DESCRIPTOR_HANDLE rtv = render_targets_.cpu(0), dsv = depth_targets_.cpu(0);
    device->CreateRenderTargetView(color, nullptr, rtv);
    device->CreateDepthStencilView(depth, nullptr, dsv);
    // Pixels that the shader discards keep this value, by which a test can recognize them.
    const Float4 background = {kBackground, kBackground, kBackground, kBackground};
    list->ClearRenderTargetView(rtv, background.data(), 0, nullptr);
    list->OMSetRenderTargets(1, &rtv, false, &dsv);
  }

  ID3D12DescriptorHeap* heaps[] = {views_.heap, samplers_.heap};
  // The heaps must be set before the descriptor tables that point into them, and the root
  // signature before any root argument, since changing it discards the arguments.
  list->SetDescriptorHeaps(2, heaps);
  list->SetGraphicsRootSignature(root_signature_);
  list->SetPipelineState(pipeline_);
  BindConstants();
  list->SetGraphicsRootDescriptorTable(kMemory, views_.gpu(kMemoryView));
  list->SetGraphicsRootDescriptorTable(kEdram, views_.gpu(kEdramView));
  list->SetGraphicsRootDescriptorTable(kTextures, views_.gpu(kFirstTextureView));
  list->SetGraphicsRootDescriptorTable(kSamplers, samplers_.gpu(0));
  const D3D12_VIEWPORT viewport = {0, 0, float(width), float(height), 0, 1};
  const D3D12_RECT scissor = {0, 0, i32(width), i32(height)};
  list->RSSetViewports(1, &viewport);
  list->RSSetScissorRects(1, &scissor);
  list->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
  // No vertex buffer is bound: the vertex shader finds everything by its vertex number.
  list->DrawInstanced(3, 1, 0, 0);

  // Memory is read back in both modes, as the shader can write to it in either.
  memory = gpu_.ReadBuffer(memory_buffer, memory.size());
  if (options_.interlock) {
    edram = gpu_.ReadBuffer(edram_buffer, edram.size());
  } else {
    colors = gpu_.ReadTexture<Float4>(color);
    depths = gpu_.ReadTexture<float>(depth);
  }
}

}  // namespace qel::test
