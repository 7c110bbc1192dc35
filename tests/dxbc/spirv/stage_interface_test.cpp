/*
 * Draws with small hand-assembled shaders and compares single pixels of the result, to check how a
 * translated shader's inputs, outputs and system values meet the rest of the pipeline. A test
 * declares signature elements, appends instructions through the shader's assembler, draws, and
 * looks up the picture by column and row. Pipeline state, descriptors and constants belong to the
 * fixture and persist between the draws of one test, so a test that writes a resource and then
 * reads it has to change them in between.
 */
#include <cmath>

#include "dxbc/draw_fixture.h"

namespace qel::graphics::dxbc {
namespace {

namespace util = ui::d3d12::util;
using test::Float4;
using enum ComponentType;

const SignatureElement kPosition = {"SV_Position", 0, Name::kPosition};

struct FullScreenFixture : test::DrawFixture {
  // One clockwise triangle with only a position.
  Picture DrawFullScreen(const test::TestShader& pixel_shader, float w = 1) {
    // Legs of 16 pixels put the long edge on x + y = 16, so the pixel centres of a target up to 8
    // by 8 lie inside. All corners share one w, so interpolation leaves it unchanged.
    return Draw(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST, {kPosition},
                {Position(0, 0, w), Position(16, 0, w), Position(0, 16, w)}, pixel_shader);
  }
};

TEST_CASE_METHOD(FullScreenFixture, "inputs link by semantic, and read 0 without a partner") {
  // FIRST and TEXCOORD1 share output register 2, where the vertex puts {5, 6, 7, 8}: FIRST is 5
  // and TEXCOORD1 is 6 and 7. The inputs below place both in other registers and components and
  // spell one name in lower case, so a link by register number or by exact case fails.
  const Signature outputs = {kPosition,
                             {"TEXCOORD", 0, Name::kUndefined, kFloat, 1},
                             {"FIRST", 0, Name::kUndefined, kFloat, 2, 0b0001},
                             {"TEXCOORD", 1, Name::kUndefined, kFloat, 2, 0b0110}};
  test::TestShader shader = PixelShader({{"texcoord", 1, Name::kUndefined, kFloat, 0, 0b0011},
                                         {"MISSING", 0, Name::kUndefined, kFloat, 1},
                                         {"FIRST", 0, Name::kUndefined, kFloat, 3, 0b1000}});
  Assembler a = shader.assembler();
  a.OpMov(Dest::O(0, 0b0011), Src::V(0));
  a.OpMov(Dest::O(0, 0b0100), Src::V(1));
  a.OpMov(Dest::O(0, 0b1000), Src::V(3));
  const Picture picture = Draw(D3D_PRIMITIVE_TOPOLOGY_POINTLIST, outputs,
                               {Position(2.5f, 1.5f), {1, 2, 3, 4}, {5, 6, 7, 8}}, shader);
  CHECK(picture.at(2, 1) == Float4{6, 7, 0, 5});
}

TEST_CASE_METHOD(FullScreenFixture, "a pixel shader sees its position with w, and its face") {
  test::TestShader shader =
      PixelShader({kPosition, {"SV_IsFrontFace", 0, Name::kIsFrontFace, kUInt, 1, 0b0010}});
  Assembler a = shader.assembler();
  a.OpMov(Dest::O(0), Src::V(0));
  // The face is all ones or zero, so as a signed integer it converts to -1 or 0. It replaces the z
  // that the mov above wrote.
  a.OpIToF(Dest::O(0, 0b0100), Src::V(1, Src::kYYYY));
  // Vulkan's FragCoord.w holds 1/w, which would show as 0.25 here, but the shader must see 4.
  CHECK(DrawFullScreen(shader, 4).at(5, 2) == Float4{5.5f, 2.5f, -1, 4});
  pipeline.RasterizerState.FrontCounterClockwise = true;
  CHECK(DrawFullScreen(shader).at(5, 2) == Float4{5.5f, 2.5f, 0, 1});
}

TEST_CASE_METHOD(FullScreenFixture,
                 "a discarded pixel writes nothing but serves its neighbours' derivatives") {
  test::TestShader shader = PixelShader({kPosition});
  Assembler a = shader.assembler();
  a.OpDclTemps(1);
  // Only column 0, with its centre at 0.5, passes x < 1 and is discarded. Its r0 is filled after
  // the discard, and the derivatives in column 1 subtract it, so the discarded pixel has to keep
  // computing.
  a.OpLT(Dest::R(0, 1), Src::V(0), Src::LF(1));
  a.OpDiscard(true, Src::R(0));
  a.OpMul(Dest::R(0, 1), Src::V(0), Src::V(0, Src::kYYYY));
  a.OpAdd(Dest::R(0, 2), Src::V(0, Src::kXXXX), Src::V(0, Src::kXXXX));
  a.OpMul(Dest::R(0, 4), Src::V(0, Src::kYYYY), Src::LF(3));
  a.OpDerivRTXFine(Dest::O(0, 1), Src::R(0));
  a.OpDerivRTXCoarse(Dest::O(0, 2), Src::R(0));
  a.OpDerivRTYCoarse(Dest::O(0, 4), Src::R(0));
  const Picture picture = DrawFullScreen(shader);
  CHECK(picture.at(0, 1) == Float4{});
  // On row 1 the fine derivative of x * y is 1.5 * 1.5 - 0.5 * 1.5 = 1.5, while row 0 would give
  // 0.5. The slopes of 2x and 3y are the same in the whole quad, so the coarse forms may use
  // either row or column.
  CHECK(picture.at(1, 1) == Float4{1.5f, 2, 3, 0});
}

TEST_CASE_METHOD(FullScreenFixture,
                 "lod gives the clamped and the unclamped level, and sample_b shifts it") {
  D3D12_RESOURCE_DESC desc = util::Texture2DDesc(DXGI_FORMAT_R32_FLOAT, 2, 2);
  desc.MipLevels = 2;
  ID3D12Resource* levels = gpu.CreateResource(desc);
  // Each level holds a single value, so the sampled number tells the level, whichever texel is
  // hit.
  gpu.WriteTexture(levels, Float4{10, 10, 10, 10}, 0);
  gpu.WriteTexture(levels, std::array{11.0f}, 1);
  gpu.device()->CreateShaderResourceView(levels, nullptr, texture.cpu(0));
  test::TestShader shader = PixelShader({kPosition});
  Assembler a = shader.assembler();
  a.OpDclResource(ResourceDimension::kTexture2D, ResourceReturnType::kFloat, Src::DclT(0, 0, 0));
  a.OpDclSampler(Src::DclS(0, 0, 0));
  a.OpDclTemps(1);
  // Eight texels for each pixel: level 3.
  a.OpMul(Dest::R(0), Src::V(0), Src::LF(4));
  a.OpLOD(Dest::O(0, 0b0011), Src::R(0), 2, Src::T(0, 0), Src::S(0, 0));
  a.OpSampleB(Dest::O(0, 0b0100), Src::R(0), 2, Src::T(0, 0, Src::kXXXX), Src::S(0, 0), Src::LF(0));
  a.OpSampleB(Dest::O(0, 0b1000), Src::R(0), 2, Src::T(0, 0, Src::kXXXX), Src::S(0, 0),
              Src::LF(-3));
  // Level 3 is clamped to 1, the last level, while y keeps 3. Without a bias the sample comes from
  // level 1 and gives 11; a bias of -3 leads to level 0 and gives 10.
  CHECK(DrawFullScreen(shader).at(3, 3) == Float4{1, 3, 11, 10});
}

TEST_CASE_METHOD(
    FullScreenFixture,
    "the sample index shades each sample, the coverage output masks it, and ld2dms reads it") {
  test::TestShader writer =
      PixelShader({{"SV_SampleIndex", 0, Name::kSampleIndex, kUInt, 0, 0b0010}});
  Assembler a = writer.assembler();
  a.OpDclInputPSSGV(Dest::V(0, 0b0010), Name::kIsFrontFace);
  a.OpDclTemps(1);
  // The added 1 makes sample 0 differ from a sample that was not written.
  a.OpIAdd(Dest::R(0), Src::V(0, Src::kYYYY), Src::LU(1));
  a.OpUToF(Dest::O(0), Src::R(0));
  // The mask lacks bit 2, so sample 2 keeps its 0.
  a.OpAnd(Dest::OMask(), Src::VCoverage(), Src::LU(0b1011));
  pipeline.SampleDesc.Count = 4;
  DrawFullScreen(writer);

  gpu.device()->CreateShaderResourceView(target, nullptr, texture.cpu(0));
  test::TestShader reader = PixelShader({});
  a = reader.assembler();
  a.OpDclResource(ResourceDimension::kTexture2DMS, ResourceReturnType::kFloat, Src::DclT(0, 0, 0));
  // Sample i of one fixed texel goes to component i, so a single pixel shows all four samples.
  for (u32 i = 0; i < 4; ++i) a.OpLdMS(Dest::O(0, 1 << i), Src::LU(3), Src::T(0, 0), Src::LU(i));
  pipeline.SampleDesc.Count = 1;
  CHECK(DrawFullScreen(reader).at(0, 0) == Float4{1, 2, 0, 4});
}

// On a device without 24-bit depth, the stored float must convert back to the written 24 bits.
TEST_CASE_METHOD(FullScreenFixture, "depth written to a 24-bit target survives the round trip") {
  constexpr double kMax = 0xFFFFFF;
  // Typeless, because the same bits are viewed as depth for the write and as a colour format for
  // the read.
  ID3D12Resource* depth = gpu.CreateResource(util::Texture2DDesc(
      DXGI_FORMAT_R24G8_TYPELESS, kSize, kSize, D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL));
  depth_view = gpu.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1).cpu(0);
  const D3D12_DEPTH_STENCIL_VIEW_DESC view = {DXGI_FORMAT_D24_UNORM_S8_UINT,
                                              D3D12_DSV_DIMENSION_TEXTURE2D};
  gpu.device()->CreateDepthStencilView(depth, &view, depth_view);
  pipeline.DSVFormat = view.Format;
  pipeline.DepthStencilState = {true, D3D12_DEPTH_WRITE_MASK_ALL, D3D12_COMPARISON_FUNC_ALWAYS};
  // Exact values, and values between two steps.
  const double steps[kSize] = {0, 0.4, 1, 2.6, 0x555555, 0x800001, 0xC00001, kMax};
  for (u32 x = 0; x < kSize; ++x) constants[x][0] = float(steps[x] / kMax);

  test::TestShader writer = PixelShader({kPosition});
  Assembler a = writer.assembler();
  a.OpDclConstantBuffer(Src::DclCB(0, 0, 0), kSize);
  a.OpDclTemps(1);
  // The column number picks the constant, so column x receives the depth steps[x] / kMax.
  a.OpFToU(Dest::R(0, 1), Src::V(0));
  a.OpMov(Dest::ODepth(), Src::CB(0, 0, Index::Relative(0, 0)));
  DrawFullScreen(writer);

  const D3D12_SHADER_RESOURCE_VIEW_DESC source = {DXGI_FORMAT_R24_UNORM_X8_TYPELESS,
                                                  D3D12_SRV_DIMENSION_TEXTURE2D,
                                                  D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
                                                  {.Texture2D = {0, 1}}};
  gpu.device()->CreateShaderResourceView(depth, &source, texture.cpu(0));
  // The texture is read by the next draw, so it must no longer be bound as the depth target.
  depth_view = {};
  pipeline.DSVFormat = DXGI_FORMAT_UNKNOWN;
  pipeline.DepthStencilState = {};
  test::TestShader reader = PixelShader({kPosition});
  a = reader.assembler();
  a.OpDclResource(ResourceDimension::kTexture2D, ResourceReturnType::kFloat, Src::DclT(0, 0, 0));
  a.OpDclTemps(1);
  a.OpFToU(Dest::R(0, 1), Src::V(0));
  a.OpLd(Dest::O(0, 1), Src::R(0), Src::T(0, 0));
  const Picture picture = DrawFullScreen(reader);
  for (u32 x = 0; x < kSize; ++x) {
    CAPTURE(x);
    // The tolerance is relative: step 0 must come back as exactly 0, and a 2.6 stored without
    // rounding would miss 3 by far more than allowed.
    CHECK(std::abs(picture.at(x, 0)[0] * kMax - std::round(steps[x])) <=
          std::round(steps[x]) * 0x1p-23);
    // The same product in float arithmetic, which rounds once more, must still lead to the right
    // step.
    CHECK(std::nearbyint(picture.at(x, 0)[0] * float(kMax)) == std::round(steps[x]));
  }
}

}  // namespace
}  // namespace qel::graphics::dxbc
