/*
 * Reads and writes raw buffers, typed buffers and a texture array through descriptors, then
 * compares the values with ones that encode their own position. The tests that need more than the
 * fixture's own views create descriptors, add tables for them and declare matching registers
 * before the code that uses them.
 */
#include <numeric>

#include "dxbc/compute_fixture.h"

namespace qel::graphics::dxbc {
namespace {

namespace util = ui::d3d12::util;
using Words = std::vector<u32>;
using enum ResourceDimension;

TEST_CASE_METHOD(test::ComputeFixture, "raw views read 0 and drop writes beyond their end") {
  a.OpLdRaw(Dest::R(0), Src::LU(4 * kInputWords - 8), Src::T(0, 0));
  Output(Src::R(0), 4);
  // The swizzle picks the second word from address 4, which is input word 2 with the value 3.
  a.OpLdRaw(Dest::R(0, 0b1000), Src::LU(4), Src::T(0, 0, Src::kYYYY));
  // Address -4 is far beyond the end, and the next word must not wrap round to address 0, where a
  // 1 is stored.
  a.OpLdRaw(Dest::R(0, 0b0011), Src::LI(-4), Src::T(0, 0));
  Output(Src::R(0, Swizzle("wxy")), 3);

  const Src last_word = Src::LU(4 * kResultWords - 4);
  // Only the first of the three words fits. The atomics then turn 0xFF0 into 0x0F0 and 0x0F1, and
  // their second round, one word further on, must change nothing.
  a.OpStoreRaw(Dest::U(0, 0, 0b0111), last_word, Src::LU(0xFF0));
  for (const Src& address : {last_word, Src::LU(4 * kResultWords)}) {
    a.EmitAtomicOp(Opcode::kAtomicAnd, Dest::U(0, 0, 0), address, 1, Src::LU(0x0FF));
    a.EmitAtomicOp(Opcode::kAtomicOr, Dest::U(0, 0, 0), address, 1, Src::LU(0x011));
  }
  a.OpLdRaw(Dest::R(0, 0b0011), last_word, Src::U(0, 0));
  Output(Src::R(0), 2);

  Words inputs(kInputWords);
  std::iota(inputs.begin(), inputs.end(), 1);
  CHECK(Run(inputs) == Words{kInputWords - 1, kInputWords, 0, 0, 3, 0, 0, 0x0F1, 0});
}

TEST_CASE_METHOD(test::ComputeFixture, "typed buffers move whole elements") {
  ID3D12Resource* buffer = gpu.CreateBuffer(32);
  util::CreateBufferTypedSRV(gpu.device(), views.cpu(2), gpu.Upload(Words{1, 2, 3, 4}),
                             DXGI_FORMAT_R32G32_UINT, 2);
  // The view covers elements 0 to 2 of a buffer that has room for four. The store to element 3 is
  // therefore dropped by the limit of the view, not of the buffer.
  util::CreateBufferTypedUAV(gpu.device(), views.cpu(3), buffer, DXGI_FORMAT_R32G32_UINT, 3);
  AddTable({D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 1}, views.gpu(2));
  AddTable({D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1, 1}, views.gpu(3));
  a.OpDclResource(kBuffer, ResourceReturnType::kUInt, Src::DclT(1, 1, 1));
  a.OpDclUnorderedAccessViewTyped(kBuffer, 0, ResourceReturnType::kUInt, Src::DclU(1, 1, 1));
  a.OpLd(Dest::R(0), Src::LU(1), Src::T(1, 1, Swizzle("yx")));
  for (const u32 element : {2, 3}) a.OpStoreUAVTyped(Dest::U(1, 1), Src::LU(element), 1, Src::R(0));
  a.OpLdUAVTyped(Dest::R(1, 0b0001), Src::LU(2), 1, Src::U(1, 1, Src::kYYYY));
  Output(Src::R(1));
  CHECK(Run() == Words{3});
  CHECK(gpu.ReadBuffer(buffer, 8) == Words{0, 0, 0, 0, 4, 3, 0, 0});
}

TEST_CASE_METHOD(test::ComputeFixture,
                 "textures are found in the heap and read at the right level, layer and offset") {
  // 4 x 4 with two levels and two layers; a texel is 100 * subresource + its place.
  D3D12_RESOURCE_DESC desc = util::Texture2DDesc(DXGI_FORMAT_R32_FLOAT, 4, 4);
  desc.MipLevels = desc.DepthOrArraySize = 2;
  ID3D12Resource* texture = gpu.CreateResource(desc);
  // Subresources are numbered level + 2 * layer, so the odd ones are the 2 x 2 second level with 4
  // texels.
  for (u32 subresource = 0; subresource < 4; ++subresource) {
    std::vector<float> texels(subresource % 2 ? 4 : 16);
    std::iota(texels.begin(), texels.end(), 100.0f * subresource);
    gpu.WriteTexture(texture, texels, subresource);
  }
  gpu.device()->CreateShaderResourceView(texture, nullptr, views.cpu(9));
  constexpr auto kClamp = D3D12_TEXTURE_ADDRESS_MODE_CLAMP;
  const D3D12_SAMPLER_DESC point = {
      D3D12_FILTER_MIN_MAG_MIP_POINT, kClamp, kClamp, kClamp, 0, 1, {}, {}, 0, 16};
  // Sampler 3 is the table's base 1 plus s2.
  gpu.device()->CreateSampler(&point, samplers.cpu(3));
  // View 9 is the table's base 4, plus the range's offset 2, plus t5 - t2.
  AddTable({D3D12_DESCRIPTOR_RANGE_TYPE_SRV, kUnbounded, 2, 1, 2}, views.gpu(4));
  AddTable({D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, 3}, samplers.gpu(1));
  a.OpDclResource(kTexture2DArray, ResourceReturnType::kFloat, Src::DclT(1, 2, kUnbounded), 1);
  a.OpDclSampler(Src::DclS(0, 2, 2));

  a.OpMov(Dest::R(0), Src::CB(0, 0, 0));
  const Src view = Src::T(1, Index::Relative(0, 0, 2), Src::kXXXX);
  const Src sampler = Src::S(0, 2);
  // In layer 1, level 0 this is texel (1, 2), so 200 + 2 * 4 + 1 = 209; the offset (2, -1) moves
  // it to (3, 1), 207. In level 1 it is texel (0, 1), 302.
  const Src place = Src::LF(0.375f, 0.625f, 1, 0);
  a.OpSampleL(Dest::R(1, 0b0001), place, 3, view, sampler, Src::LF(0));
  a.OpSampleL(Dest::R(1, 0b0010), place, 3, view, sampler, Src::LF(0), 2, -1);
  a.OpSampleL(Dest::R(1, 0b0100), place, 3, view, sampler, Src::LF(1));
  // A gradient of 0.5 spans two of the four texels, which selects level 1.
  a.OpSampleD(Dest::R(1, 0b1000), place, 3, view, sampler, Src::LF(0.5f, 0, 0, 0), Src::LF(0), 2);
  // The fetch takes x, y, layer and level: 100 + 1 * 2 + 1 = 103.
  a.OpLd(Dest::R(2, 0b0001), Src::LU(1, 1, 0, 1), view);
  a.OpLd(Dest::R(2, 0b0010), Src::LU(1, 1, 1, 0), view, -1, 2);
  // x = 2 lies outside the 2 x 2 level and reads 0.
  a.OpLd(Dest::R(2, 0b0100), Src::LU(2, 0, 1, 1), view);
  for (const u32 temp : {1, 2}) a.OpFToU(Dest::R(temp), Src::R(temp));
  Output(Src::R(1), 4);
  Output(Src::R(2), 3);
  CHECK(Run({3}) == Words{209, 207, 302, 302, 103, 212, 0});
}

}  // namespace
}  // namespace qel::graphics::dxbc
