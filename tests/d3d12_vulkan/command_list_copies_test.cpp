/*
 * Checks copy layouts, copy commands, the zeroing of new resources and the reporting of bad
 * commands. The copy tests fill a source with values that tell its blocks, rows or words apart,
 * record a copy on the fixture's list and read the destination back, so a wrong offset or pitch
 * shows up as a wrong number. They submit nothing themselves, because the read helpers run what
 * has been recorded.
 */
#include <functional>
#include <numeric>

#include "captured_log.h"
#include "gpu_device.h"

namespace qel::test {
namespace {

using namespace ui::d3d12::util;
using Words = std::vector<u32>;

TEST_CASE_METHOD(GpuDevice, "footprints have padded rows, aligned starts and whole blocks") {
  D3D12_RESOURCE_DESC desc = Texture2DDesc(DXGI_FORMAT_BC1_UNORM, 140, 10);
  desc.MipLevels = 2;
  D3D12_PLACED_SUBRESOURCE_FOOTPRINT layouts[2];
  u32 rows[2];
  u64 row_sizes[2], total;
  device()->GetCopyableFootprints(&desc, 0, 2, 1024, layouts, rows, row_sizes, &total);
  CHECK(layouts[0].Offset == 1024);
  // BC1 stores 8 bytes for each 4 x 4 block, so 140 texels are 35 blocks or 280 bytes, which the
  // 256-byte pitch alignment turns into 512. Ten texel rows need three block rows, hence 3 * 512 =
  // 1536 bytes before the next mip.
  CHECK(layouts[0].Footprint.RowPitch == 512);
  CHECK(rows[0] == 3);
  CHECK(layouts[1].Offset == 1024 + 1536);
  // Mip 1 is 70 x 5 texels, rounded up to whole blocks: 18 across and 2 down.
  CHECK(layouts[1].Footprint.Width == 72);
  CHECK(layouts[1].Footprint.Height == 8);
  CHECK(row_sizes[1] == 144);
  // The total leaves out the base offset of 1024 and the padding of the very last row, which
  // counts as 144 bytes and not 256.
  CHECK(total == 1536 + 256 + 144);
  CHECK(device()->GetResourceAllocationInfo(0, 1, &desc).SizeInBytes == 65536);
}

TEST_CASE_METHOD(GpuDevice,
                 "a source box picks blocks of a footprint for a mip that ends inside a block") {
  D3D12_RESOURCE_DESC desc = Texture2DDesc(DXGI_FORMAT_BC1_UNORM, 12, 12);
  desc.MipLevels = 3;
  desc.DepthOrArraySize = 2;
  ID3D12Resource* texture = CreateResource(desc);
  std::vector<u64> blocks(4 * 32);
  std::iota(blocks.begin(), blocks.end(), 0);
  const D3D12_TEXTURE_COPY_LOCATION source = {Upload(blocks),
                                              D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT,
                                              {{512, {desc.Format, 16, 8, 1, 256}}}};
  // Subresource 5 is mip 2 of array slice 1, at three mips a slice. It measures 3 x 3 texels and
  // still takes one whole block, so the box of 4 x 4 is larger than the mip.
  const D3D12_TEXTURE_COPY_LOCATION last_mip = {.pResource = texture, .SubresourceIndex = 5};
  const D3D12_BOX box = {8, 4, 0, 12, 8, 1};
  list()->CopyTextureRegion(&last_mip, 0, 0, 0, &source, &box);
  // The footprint starts at byte 512, which is block 64, a row of 256 bytes is 32 blocks, and the
  // box begins one block row down and two blocks in.
  CHECK(ReadTexture<u64>(texture, 5) == std::vector<u64>{64 + 32 + 2});

  ID3D12Resource* copy = CreateResource(desc);
  list()->CopyResource(copy, texture);
  CHECK(ReadTexture<u64>(copy, 5) == std::vector<u64>{98});
  CHECK(ReadTexture<u64>(copy, 1) == std::vector<u64>(4, 0));
}

TEST_CASE_METHOD(GpuDevice, "a source box picks a row of each slice") {
  D3D12_RESOURCE_DESC desc = Texture2DDesc(DXGI_FORMAT_R32_UINT, 64, 2);
  desc.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE3D;
  desc.DepthOrArraySize = 2;
  ID3D12Resource* texture = CreateResource(desc);
  Words rows(4 * 64);
  // Every word holds the number of its row, and a pitch of 256 bytes is exactly 64 words. Rows 0
  // and 1 form the first slice, rows 2 and 3 the second.
  for (u32 i = 0; i < rows.size(); ++i) rows[i] = i / 64;
  const D3D12_TEXTURE_COPY_LOCATION source = {
      Upload(rows), D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT, {{0, {desc.Format, 64, 2, 2, 256}}}};
  const D3D12_TEXTURE_COPY_LOCATION dest = {.pResource = texture};
  const D3D12_BOX box = {0, 1, 0, 64, 2, 2};
  list()->CopyTextureRegion(&dest, 0, 0, 0, &source, &box);
  const Words texels = ReadTexture(texture);
  // Row 1 of each slice lands in row 0 of the same slice, and the other rows keep their initial
  // zeros.
  CHECK(Words{texels[0], texels[64], texels[128], texels[192]} == Words{1, 0, 3, 0});
}

TEST_CASE("copies to one place keep their order without a barrier") {
  // Declared before the device, so the switch is set when the device is created and stays set
  // until it is gone. A fixture would create its device too early for that.
  const LayerSwitches switches("validate_sync");
  GpuDevice gpu;
  ID3D12Resource* buffer = gpu.CreateBuffer(16);
  gpu.list()->CopyBufferRegion(buffer, 0, gpu.Upload(Words{1, 2, 3}), 0, 12);
  gpu.list()->CopyBufferRegion(buffer, 4, gpu.Upload(Words{4}), 0, 4);
  CHECK(gpu.ReadBuffer(buffer, 4) == Words{1, 4, 3, 0});
}

TEST_CASE_METHOD(GpuDevice, "a new resource is zeroed even where its memory was used before") {
  // Each of the three holds 256 bytes, so the same 64 words fill them all: 64 words, 8 x 8 texels
  // of 4 bytes, or 16 blocks of 16 bytes.
  for (const D3D12_RESOURCE_DESC& desc :
       {BufferDesc(256), Texture2DDesc(DXGI_FORMAT_R32_UINT, 8, 8),
        Texture2DDesc(DXGI_FORMAT_BC3_UNORM, 16, 16)}) {
    const bool is_buffer = desc.Dimension == D3D12_RESOURCE_DIMENSION_BUFFER;
    ComPtr<ID3D12Resource> old;
    REQUIRE(device()->CreateCommittedResource(
                &kHeapPropertiesDefault, D3D12_HEAP_FLAG_CREATE_NOT_ZEROED, &desc,
                D3D12_RESOURCE_STATE_COMMON, nullptr, IID_PPV_ARGS(&old)) == S_OK);
    const Words ones(64, ~0u);
    is_buffer ? list()->CopyResource(old.Get(), Upload(ones)) : WriteTexture(old.Get(), ones);
    // The second submission makes the queue let go of it.
    Submit();
    Submit();
    // The old resource has to go before the new one is created, or its memory could not be handed
    // out again.
    old.Reset();
    ID3D12Resource* fresh = CreateResource(desc);
    CHECK((is_buffer ? ReadBuffer(fresh, 64) : ReadTexture(fresh)) == Words(64, 0));
  }
}

TEST_CASE_METHOD(GpuDevice, "an unsupported or invalid command is logged once and fails Close") {
  ComPtr<ID3D12CommandAllocator> allocator;
  REQUIRE(device()->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT,
                                           IID_PPV_ARGS(&allocator)) == S_OK);
  ID3D12Resource* buffer = CreateBuffer(16);
  const D3D12_VIEWPORT huge = {0, 0, 32767, 1};
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"SetGraphicsRootShaderResourceView",
       [&] { list()->SetGraphicsRootShaderResourceView(0, 0); }},
      {"CopyBufferRegion", [&] { list()->CopyBufferRegion(buffer, 12, buffer, 0, 8); }},
      {"viewport", [&] { list()->RSSetViewports(1, &huge); }},
      {"without a pipeline", [&] { list()->DrawInstanced(3, 1, 0, 0); }},
      {"root argument", [&] { list()->SetComputeRoot32BitConstants(0, 2, &huge, 63); }},
  };
  for (const auto& [text, record] : cases) {
    const CapturedLog log;
    // Recording the command twice shows that the message is not repeated within one list.
    record();
    record();
    CHECK(FAILED(list()->Close()));
    REQUIRE(log.Messages().size() == 1);
    CHECK(log.Messages()[0].contains(text));
    // Reset opens the list again after the failed Close. The next case, and the successful Close
    // at the end, depend on the error not outliving it.
    REQUIRE(list()->Reset(allocator.Get(), nullptr) == S_OK);
  }
  CHECK(list()->Close() == S_OK);
}

}  // namespace
}  // namespace qel::test
