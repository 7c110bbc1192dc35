/*
 * Checks how guest texture descriptions become sizes and addresses: block padding in
 * TextureExtent, mip placement after TextureInfo::Prepare, and the single level that
 * PrepareResolve describes. Describe builds one tiled 128x64 texture with 4-byte texels, and
 * Locate bundles a level's address and position so that they compare in one go.
 */
#include <qel/graphics/texture/info.h>

#include <array>
#include <catch2/catch_test_macros.hpp>

namespace {

using namespace qel::graphics;
using xenos::TextureFormat;

TextureInfo Describe(bool packed_mips, u32 mip_page) {
  xenos::pl_gpu_texture_fetch_t fetch = {};
  fetch.dimension = xenos::DataDimension::k2DOrStacked;
  fetch.format = TextureFormat::k_8_8_8_8;
  fetch.size_2d = {127, 63, 0};
  fetch.pitch = 4;
  fetch.tiled = true;
  fetch.base_page = 0x10;
  fetch.mip_page = mip_page;
  fetch.mip_max_level = 5;
  fetch.packed_mips = packed_mips;
  TextureInfo info;
  REQUIRE(TextureInfo::Prepare(fetch, &info));
  return info;
}

std::array<u32, 3> Locate(const TextureInfo& info, u32 mip) {
  u32 x, y;
  const u32 address = info.GetMipLocation(mip, &x, &y, true);
  return {address, x, y};
}

TEST_CASE("guest extents are padded to tiles, and linear rows to 256 bytes") {
  // 100x50 texels are 25x13 blocks of 4x4; tiles of 32 blocks round both pitch and height up to
  // 32.
  const TextureExtent dxt1 =
      TextureExtent::Calculate(FormatInfo::Get(TextureFormat::k_DXT1), 100, 50, 1, false, true);
  CHECK(std::array{dxt1.width_blocks, dxt1.pitch_blocks, dxt1.padded_height_blocks} ==
        std::array{25u, 32u, 32u});
  const FormatInfo* bytes = FormatInfo::Get(TextureFormat::k_8);
  CHECK(TextureExtent::Calculate(bytes, 64, 1, 1, false, true).pitch_blocks == 256);
  CHECK(TextureExtent::Calculate(bytes, 50, 1, 1, false, false).pitch_blocks == 50);
  CHECK(TextureExtent::Calculate(FormatInfo::Get(TextureFormat::k_1), 64, 1, 1, false, true)
            .pitch_blocks == 64);
}

TEST_CASE("a description locates each mip level") {
  const TextureInfo plain = Describe(false, 0x20);
  CHECK(plain.base_size == 128 * 64 * 4);
  // Level 1 takes 64x32x4 = 0x2000 bytes and level 2, padded to 32x32, takes 0x1000, so level 3
  // starts 0x3000 after 0x20000.
  CHECK(Locate(plain, 3) == std::array{0x23000u, 0u, 0u});
  // Levels 1 to 4 fill 0x5000 bytes; the last, 4x2, counts only its two rows at a pitch of 32.
  CHECK(plain.mip_size == 0x5000 + 32 * 2 * 4);

  const TextureInfo packed = Describe(true, 0x20);
  // Packed levels 2 and 5 share an address and are told apart by x and y alone.
  CHECK(Locate(packed, 2) == std::array{0x22000u, 0u, 16u});
  CHECK(Locate(packed, 5) == std::array{0x22000u, 8u, 0u});
  CHECK(packed.hash() == Describe(true, 0x20).hash());
  CHECK(packed.hash() != plain.hash());

  CHECK(Describe(false, 0).mip_max_level == 0);
}

TEST_CASE("a resolve's destination is one tiled level") {
  TextureInfo info;
  REQUIRE(TextureInfo::PrepareResolve(0x1000, TextureFormat::k_5_6_5, xenos::Endian::k8in16, 40, 33,
                                      10, 1, &info));
  // Both 40 and 33 round up to 64, while the 10 rows are not padded.
  CHECK(info.base_size == 64 * 10 * 2);
  CHECK(info.mip_address == 0);
}

}  // namespace
