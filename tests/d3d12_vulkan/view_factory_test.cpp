#include <catch2/generators/catch_generators.hpp>

#include "d3d12_vulkan/compute_fixture.h"
#include "shaders/copy_word_comp.h"
#include "shaders/fill_image_comp.h"
#include "shaders/sample_2d.h"
#include "shaders/sample_3d.h"
#include "shaders/sample_cube.h"
#include "shaders/sample_heap.h"

namespace qel::test {
namespace {

using namespace ui::d3d12::util;
using Words = std::vector<u32>;

struct Sample {
  float u, v, w;
  u32 result = 0;
  u32 element = 0;
};

constexpr u32 kIdentity = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;

class Sampling : public LayerCompute {
 public:
  using LayerCompute::LayerCompute;

  void ViewAsArray(D3D12_CPU_DESCRIPTOR_HANDLE dest, ID3D12Resource* texture,
                   DXGI_FORMAT format = DXGI_FORMAT_R8G8B8A8_UNORM, u32 mapping = kIdentity) {
    const D3D12_SHADER_RESOURCE_VIEW_DESC desc = {format,
                                                  D3D12_SRV_DIMENSION_TEXTURE2DARRAY,
                                                  mapping,
                                                  {.Texture2DArray = {0, UINT32_MAX, 0, 1}}};
    device()->CreateShaderResourceView(texture, &desc, dest);
  }

  ID3D12Resource* CreateTexel(u32 color) {
    ID3D12Resource* texture = CreateResource(Texture2DDesc(DXGI_FORMAT_R8G8B8A8_UNORM, 1, 1));
    WriteTexture(texture, Words{color});
    return texture;
  }

  u32 SampleOnce(std::span<const u32> shader, const Sample& sample) {
    Bind(shader);
    Run(sample);
    return ReadBuffer(results, 1)[0];
  }
};

TEST_CASE_METHOD(LayerCompute,
                 "a raw view reaches the last word of 512 MiB, and nothing outside itself") {
  constexpr u32 kBytes = 512 << 20, kLast = kBytes / 4 - 1;
  ComPtr<ID3D12Resource> reserved;
  const D3D12_RESOURCE_DESC desc = BufferDesc(kBytes, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  device()->CreateReservedResource(&desc, D3D12_RESOURCE_STATE_COMMON, nullptr,
                                   IID_PPV_ARGS(&reserved));
  ID3D12Resource* memory = Keep(reserved);
  list()->CopyBufferRegion(memory, kBytes - 32, Upload(Words{1, 2, 3, 4, 5, 6, 7, 8}), 0, 32);
  list()->CopyBufferRegion(results, 0, Upload(Words(5, 99)), 0, 20);
  Barrier();
  CreateBufferRawSRV(device(), views.cpu(1), memory, kBytes);
  CreateBufferRawSRV(device(), views.cpu(2), memory, 16, kBytes - 32);
  CreateBufferRawSRV(device(), views.cpu(3), memory, 4096, kBytes - 16);  // Longer than the buffer.
  CreateBufferRawSRV(device(), views.cpu(4), nullptr, 0);
  CreateBufferRawUAV(device(), views.cpu(5), memory, 16, kBytes - 32);

  Bind(shaders::copy_word_comp);
  const auto copy = [&](u32 view, u32 from, u32 to) {
    list()->SetComputeRootDescriptorTable(kSource, views.gpu(view));
    Run(std::array{from, to});
  };
  copy(1, kLast, 0);
  copy(2, 3, 1);
  copy(2, 4, 2);
  copy(3, 3, 3);
  copy(4, 0, 4);
  list()->SetComputeRootDescriptorTable(kResults, views.gpu(5));
  copy(1, kLast, 0);
  copy(1, kLast, 4);
  CHECK(ReadBuffer(results, 5) == Words{8, 4, 0, 8, 0});
  CHECK(ReadBuffer(memory, 5, kBytes - 32) == Words{8, 2, 3, 4, 5});
}

TEST_CASE_METHOD(Sampling, "formats keep Direct3D's order of components") {
  const struct {
    DXGI_FORMAT storage, view;
    std::vector<u8> texel;
    u32 abgr;
  } cases[] = {
      {DXGI_FORMAT_B5G6R5_UNORM, {}, {0x00, 0xF8}, 0xFF0000FF},
      {DXGI_FORMAT_B5G5R5A1_UNORM, {}, {0x1F, 0x80}, 0xFFFF0000},
      {DXGI_FORMAT_B4G4R4A4_UNORM, {}, {0x21, 0x43}, 0x44112233},
      {DXGI_FORMAT_B8G8R8A8_UNORM, {}, {1, 2, 3, 4}, 0x04010203},
      {DXGI_FORMAT_R10G10B10A2_TYPELESS,
       DXGI_FORMAT_R10G10B10A2_UNORM,
       {0xFF, 0x03, 0x00, 0x40},
       0x550000FF},
      {DXGI_FORMAT_R8G8_TYPELESS, DXGI_FORMAT_R8G8_SNORM, {0x7F, 0x81}, 0xFF0000FF},
      {DXGI_FORMAT_R16_TYPELESS, DXGI_FORMAT_R16_FLOAT, {0x00, 0x3C}, 0xFF0000FF},
      // With the smaller colour first, index 3 is transparent black.
      {DXGI_FORMAT_BC1_UNORM, {}, {0, 0, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, 0},
      {DXGI_FORMAT_BC4_UNORM, {}, {0x80, 0, 0, 0, 0, 0, 0, 0}, 0xFF000080},
  };
  for (const auto& [storage, view, texel, abgr] : cases) {
    CAPTURE(storage);
    ID3D12Resource* texture = CreateResource(Texture2DDesc(storage, 1, 1));
    WriteTexture(texture, texel);
    ViewAsArray(views.cpu(1), texture, view ? view : storage);
    CHECK(SampleOnce(shaders::sample_2d, {0.5f, 0.5f}) == abgr);
  }
}

TEST_CASE_METHOD(Sampling,
                 "the component mapping applies to textures, null views and border colours") {
  constexpr u32 kGreenRedZeroOne = D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(1, 0, 4, 5);
  ViewAsArray(views.cpu(1), nullptr, DXGI_FORMAT_R8G8B8A8_UNORM, kGreenRedZeroOne);
  CHECK(SampleOnce(shaders::sample_2d, {}) == 0xFF000000);
  ViewAsArray(views.cpu(1), CreateTexel(0x04030201), DXGI_FORMAT_R8G8B8A8_UNORM, kGreenRedZeroOne);
  CHECK(SampleOnce(shaders::sample_2d, {}) == 0xFF000102);

  const D3D12_SAMPLER_DESC border = {.AddressU = D3D12_TEXTURE_ADDRESS_MODE_BORDER,
                                     .AddressV = D3D12_TEXTURE_ADDRESS_MODE_WRAP,
                                     .AddressW = D3D12_TEXTURE_ADDRESS_MODE_WRAP,
                                     .BorderColor = {0.2f, 0.4f, 1, 0}};
  device()->CreateSampler(&border, samplers.cpu(0));
  CHECK(SampleOnce(shaders::sample_2d, {-1, 0}) == 0xFF003366);
}

TEST_CASE_METHOD(Sampling, "samplers address and filter as described") {
  ID3D12Resource* texture = CreateResource(Texture2DDesc(DXGI_FORMAT_R8_UNORM, 4, 1));
  WriteTexture(texture, std::array<u8, 4>{10, 20, 30, 40});
  ViewAsArray(views.cpu(1), texture, DXGI_FORMAT_R8_UNORM);
  const struct {
    D3D12_TEXTURE_ADDRESS_MODE mode;
    float u;
    u32 red;
    D3D12_FILTER filter = D3D12_FILTER_MIN_MAG_MIP_POINT;
    float min_lod = 0;  // Above 0 the texture is minified.
  } cases[] = {
      {D3D12_TEXTURE_ADDRESS_MODE_WRAP, 1.4f, 20},
      {D3D12_TEXTURE_ADDRESS_MODE_MIRROR, 1.4f, 30},
      {D3D12_TEXTURE_ADDRESS_MODE_CLAMP, -0.4f, 10},
      {D3D12_TEXTURE_ADDRESS_MODE_MIRROR_ONCE, -0.4f, 20},
      {D3D12_TEXTURE_ADDRESS_MODE_MIRROR_ONCE, 1.4f, 40},
      {D3D12_TEXTURE_ADDRESS_MODE_CLAMP, 0.5f, 25, D3D12_FILTER_MIN_POINT_MAG_LINEAR_MIP_POINT},
      {D3D12_TEXTURE_ADDRESS_MODE_CLAMP, 0.51f, 30, D3D12_FILTER_MIN_LINEAR_MAG_MIP_POINT},
      {D3D12_TEXTURE_ADDRESS_MODE_CLAMP, 0.5f, 25, D3D12_FILTER_MIN_LINEAR_MAG_MIP_POINT, 1},
  };
  for (const auto& [mode, u, red, filter, min_lod] : cases) {
    CAPTURE(mode, u, filter, min_lod);
    const D3D12_SAMPLER_DESC desc = {.Filter = filter,
                                     .AddressU = mode,
                                     .AddressV = mode,
                                     .AddressW = mode,
                                     .MinLOD = min_lod,
                                     .MaxLOD = D3D12_FLOAT32_MAX};
    device()->CreateSampler(&desc, samplers.cpu(0));
    CHECK((SampleOnce(shaders::sample_2d, {u, 0.5f}) & 0xFF) == red);
  }
}

TEST_CASE_METHOD(Sampling,
                 "cube and 3D views find their face and slice; an impossible cube view is null") {
  D3D12_RESOURCE_DESC desc = Texture2DDesc(DXGI_FORMAT_R8G8B8A8_UNORM, 1, 1);
  desc.DepthOrArraySize = 6;
  ID3D12Resource* cube = CreateResource(desc);
  for (u32 face = 0; face < 6; ++face) WriteTexture(cube, Words{face + 1}, face);
  const D3D12_SHADER_RESOURCE_VIEW_DESC cube_view = {
      desc.Format, D3D12_SRV_DIMENSION_TEXTURECUBE, kIdentity, {.TextureCube = {0, 1}}};
  device()->CreateShaderResourceView(cube, &cube_view, views.cpu(1));
  CHECK(SampleOnce(shaders::sample_cube, {0, -1, 0}) == 4);
  device()->CreateShaderResourceView(CreateTexel(7), &cube_view, views.cpu(1));
  CHECK(SampleOnce(shaders::sample_cube, {1, 0, 0}) == 0);

  desc.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE3D;
  ID3D12Resource* volume = CreateResource(desc);
  WriteTexture(volume, Words{1, 2, 3, 4, 5, 6});
  device()->CreateShaderResourceView(volume, nullptr, views.cpu(1));
  CHECK(SampleOnce(shaders::sample_3d, {0, 0, 0.75f}) == 5);
}

TEST_CASE_METHOD(LayerCompute, "a compute shader writes a texture through a UAV") {
  ID3D12Resource* texture = CreateResource(Texture2DDesc(
      DXGI_FORMAT_R10G10B10A2_UNORM, 2, 2, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS));
  device()->CreateUnorderedAccessView(texture, nullptr, nullptr, views.cpu(0));
  Bind(shaders::fill_image_comp);
  list()->Dispatch(2, 2, 1);
  CHECK(ReadTexture(texture) == Words{0xC0000000, 0xC00003FF, 0xC00FFC00, 0xC00FFFFF});
}

TEST_CASE(
    "shaders index the heaps: the last descriptor, a table's base, a late write, another heap") {
  constexpr u32 kLast = 262143;
  Sampling gpu(UINT32_MAX, kLast + 1);
  const D3D12_SAMPLER_DESC white_border = {.AddressU = D3D12_TEXTURE_ADDRESS_MODE_BORDER,
                                           .BorderColor = {1, 1, 1, 1}};
  const D3D12_SAMPLER_DESC clamp = {.AddressU = D3D12_TEXTURE_ADDRESS_MODE_CLAMP};
  gpu.device()->CreateSampler(&clamp, gpu.samplers.cpu(1));
  gpu.device()->CreateSampler(&white_border, gpu.samplers.cpu(4));
  gpu.ViewAsArray(gpu.views.cpu(kLast), gpu.CreateTexel(11));
  ID3D12Resource* late = gpu.CreateTexel(22);
  const GpuDevice::Heap other = gpu.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 4);
  gpu.device()->CopyDescriptorsSimple(1, other.cpu(0), gpu.views.cpu(0),
                                      D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
  gpu.ViewAsArray(other.cpu(3), gpu.CreateTexel(33));

  gpu.Bind(shaders::sample_heap);
  gpu.Run(Sample{-1, 0, 0, 0, kLast - 1});
  gpu.list()->SetComputeRootDescriptorTable(gpu.kSource, gpu.views.gpu(1000));
  gpu.Run(Sample{-1, 0, 0, 1, 199});
  ID3D12DescriptorHeap* heaps[] = {other.heap, gpu.samplers.heap};
  gpu.list()->SetDescriptorHeaps(2, heaps);
  gpu.list()->SetComputeRootDescriptorTable(gpu.kResults, other.gpu(0));
  gpu.list()->SetComputeRootDescriptorTable(gpu.kSource, other.gpu(1));
  gpu.Run(Sample{-1, 0, 0, 2, 2});
  gpu.list()->SetComputeRootDescriptorTable(gpu.kSampler, gpu.samplers.gpu(3));
  gpu.Run(Sample{-1, 0, 0, 3, 2});
  gpu.ViewAsArray(gpu.views.cpu(1199), late);
  CHECK(gpu.ReadBuffer(gpu.results, 4) == Words{11, 22, 33, 0xFFFFFFFF});
}

TEST_CASE_METHOD(Sampling,
                 "a texture may be released before its descriptors, and before any submission") {
  const D3D12_RESOURCE_DESC desc = Texture2DDesc(DXGI_FORMAT_R8G8B8A8_UNORM, 4, 4);
  ComPtr<ID3D12Resource> texture;
  REQUIRE(device()->CreateCommittedResource(&kHeapPropertiesDefault, D3D12_HEAP_FLAG_NONE, &desc,
                                            D3D12_RESOURCE_STATE_COMMON, nullptr,
                                            IID_PPV_ARGS(&texture)) == S_OK);
  ViewAsArray(views.cpu(1), texture.Get());
  if (GENERATE(false, true)) Submit();
  CHECK(texture.Detach()->Release() == 0);
  ViewAsArray(views.cpu(1), CreateTexel(5));
  CHECK(SampleOnce(shaders::sample_2d, {}) == 5);
}

TEST_CASE("a heap may hold a released texture's descriptor when a shader first indexes it") {
  Sampling gpu(UINT32_MAX);
  const D3D12_RESOURCE_DESC desc = Texture2DDesc(DXGI_FORMAT_R8G8B8A8_UNORM, 4, 4);
  ComPtr<ID3D12Resource> texture;
  REQUIRE(gpu.device()->CreateCommittedResource(&kHeapPropertiesDefault, D3D12_HEAP_FLAG_NONE,
                                                &desc, D3D12_RESOURCE_STATE_COMMON, nullptr,
                                                IID_PPV_ARGS(&texture)) == S_OK);
  gpu.ViewAsArray(gpu.views.cpu(2), texture.Get());
  texture.Reset();
  gpu.ViewAsArray(gpu.views.cpu(1), gpu.CreateTexel(5));
  const D3D12_SAMPLER_DESC sampler = {};
  gpu.device()->CreateSampler(&sampler, gpu.samplers.cpu(1));
  CHECK(gpu.SampleOnce(shaders::sample_heap, {}) == 5);
}

}  // namespace
}  // namespace qel::test
