/*
 * Feeds small hand-made blocks and a tiled surface to the texture conversion functions and
 * compares the bytes that come out.
 */
#include <qel/graphics/texture/conversion.h>
#include <qel/graphics/texture/util.h>

#include <array>
#include <catch2/catch_test_macros.hpp>
#include <numeric>
#include <vector>

namespace {

using namespace qel::graphics;
using namespace texture_conversion;
using xenos::Endian;

TEST_CASE("blocks are swapped and decoded") {
  const u8 bytes[] = {1, 2, 3, 4, 5, 6, 7, 8};
  std::array<u8, 16> dxt3;
  // Filling with 0xFF first shows that the colour half of the block is really written as zeros.
  dxt3.fill(0xFF);
  ConvertTexelDXT3AToDXT3(Endian::k16in32, dxt3.data(), bytes, 0);
  CHECK(dxt3 == std::array<u8, 16>{3, 4, 1, 2, 7, 8, 5, 6});

  // The two end points are (30, 0) and (0, 255) once their bytes are swapped. The codes 0 to 3 are
  // read from the low bits up; code 2 is two thirds of the first and one third of the second: (20,
  // 85).
  const u8 ctx1[] = {0, 30, 255, 0, 0b11'10'01'00, 0, 0, 0};
  std::array<std::array<u8, 8>, 4> rows;
  ConvertTexelCTX1ToR8G8(Endian::kNone, rows.data(), ctx1, 8);
  CHECK(rows[0] == std::array<u8, 8>{30, 0, 0, 255, 20, 85, 10, 170});
  CHECK(rows[3] == std::array<u8, 8>{30, 0, 30, 0, 30, 0, 30, 0});
}

// Each texel holds its own index, so a value times 4 is its byte offset. The 3 by 2 rectangle at
// (30, 31) crosses a 32-texel boundary both ways, and the fourth column must stay untouched.
TEST_CASE("a rectangle is untiled into rows") {
  std::vector<u32> tiled(64 * 64);
  std::iota(tiled.begin(), tiled.end(), 0);
  const FormatInfo* format = FormatInfo::Get(xenos::TextureFormat::k_8_8_8_8);
  const UntileInfo info = {
      30, 31, 3, 2, 64, 4, format, format, [](u8* output, const u8* input, std::size_t length) {
        CopySwapBlock(Endian::kNone, output, input, length);
      }};
  u32 rows[2][4] = {};
  Untile(reinterpret_cast<u8*>(rows), reinterpret_cast<const u8*>(tiled.data()), &info);
  CHECK(rows[1][2] * 4 == static_cast<u32>(texture_util::GetTiledOffset2D(32, 32, 64, 2)));
  CHECK(rows[0][0] * 4 == static_cast<u32>(texture_util::GetTiledOffset2D(30, 31, 64, 2)));
  CHECK(rows[0][3] == 0);
}

}  // namespace
