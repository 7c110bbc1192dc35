/*
 * Checks the picture that a swap presents, from a front buffer written straight into guest memory.
 * WriteFrontBuffer stores the texels, a replayed swap shows them, and Paint builds the picture to
 * compare with the capture. Both take a function of the pixel's position, so one function can
 * serve as input and expectation. The cases cover an exact copy, the two kinds of gamma ramp,
 * FXAA, and a swap that fails.
 */
#include <qel/graphics/texture/util.h>
#include <qel/memory/byte_order.h>

#include <catch2/generators/catch_generators.hpp>
#include <cmath>
#include <functional>

#include "graphics/d3d12/picture.h"

namespace qel::test {
namespace {

using gpureplay::Image;
using gpureplay::Replay;
using Painter = std::function<u32(u32 x, u32 y)>;

// The swap commands below spell out the same address.
constexpr u32 kFront = 0x02000000;

// Stores a tiled front buffer of 32-bit texels, as the guest's CPU would.
void WriteFrontBuffer(Replay& replay, u32 width, u32 height, const Painter& texel) {
  // Tiled textures are stored in blocks of 32 rows, so 720 rows take the space of 736. The width
  // is not rounded and has to be a multiple of 32 already.
  std::vector<u8> bytes(width * ((height + 31) & ~31) * 4);
  for (u32 y = 0; y < height; ++y) {
    for (u32 x = 0; x < width; ++x) {
      memory::store_and_swap<u32>(
          &bytes.at(graphics::texture_util::GetTiledOffset2D(x, y, width, 2)), texel(x, y));
    }
  }
  replay.Write(kFront, bytes);
}

// Calls rgb exactly once for each pixel, which the FXAA test relies on to add up its errors.
ExpectedPicture Paint(u32 width, u32 height, const Painter& rgb) {
  ExpectedPicture picture(width, height);
  for (u32 i = 0; i < width * height; ++i)
    picture.Set(i % width, i / width, rgb(i % width, i / width));
  return picture;
}

TEST_CASE("A swap shows the front buffer exactly, also after the CPU has changed it") {
  Replay replay;
  for (const u32 seed : {1, 2}) {
    // The shift leaves 24 bits of color: the first pixel with seed 1 is 0x9E3779. Seed 2 moves the
    // noise by one pixel, so a stale picture from the first round would differ.
    const Painter noise = [=](u32 x, u32 y) { return (y * 1280 + x + seed) * 2654435761u >> 8; };
    WriteFrontBuffer(replay, 1280, 720, noise);
    replay.Run("swap 0x02000000 1280x720 swizzle=zyxw");
    CHECK(Paint(1280, 720, noise).Difference(replay.Capture()) == "");
  }

  // The packet may show a part of the texture; 0 means all of it.
  replay.Run("texture tf0 0x02000000 1280x720 tiled=1\npacket Swap 0x53574150 0x02000000 640 0");
  CHECK(replay.Capture().width == 640);
  CHECK(replay.Capture().height == 720);
  CHECK(replay.Errors().empty());
}

TEST_CASE("An 8-bit front buffer goes through the gamma table") {
  Replay replay({.variables = {{"d3d12_bindless", "false"}}});
  WriteFrontBuffer(replay, 256, 32, [](u32 x, u32) { return x * 0x010101; });
  // A swap before the ramp is written makes the next one prove that the change is picked up.
  replay.Run("swap 0x02000000 256x32");
  // Red is inverted, green halved and blue kept.
  std::string ramp = "set DC_LUT_RW_INDEX 0\nset DC_LUT_WRITE_EN_MASK 7\n";
  for (u32 i = 0; i < 256; ++i) {
    // Spreads 0 to 255 over the 10 bits of an entry. Entry 255 gets level 1023, so its red is 0,
    // its green 511 and its blue 1023.
    const u32 level = i * 1023 / 255;
    ramp += fmt::format("set DC_LUT_30_COLOR {}\n", (1023 - level) << 20 | level / 2 << 10 | level);
  }
  replay.Run(ramp + "swap 0x02000000 256x32");
  const auto expected =
      Paint(256, 32, [](u32 x, u32) { return Rgb(1 - x / 255.0f, x / 510.0f, x / 255.0f); });
  CHECK(expected.Difference(replay.Capture(), 1) == "");
}

TEST_CASE("A 10-bit front buffer goes through the piecewise-linear ramp") {
  Replay replay;
  // Each column has one of the 1024 levels in all three channels, so a segment of the ramp is 8
  // columns wide.
  WriteFrontBuffer(replay, 1024, 32, [](u32 x, u32) { return x | x << 10 | x << 20; });
  replay.Run("swap 0x02000000 1024x32 format=2_10_10_10");
  // Red rises to one half within each segment, green is a staircase down, and blue is constant.
  std::string ramp = "set DC_LUT_RW_INDEX 0\nset DC_LUT_WRITE_EN_MASK 7\n";
  for (u32 i = 0; i < 128; ++i) {
    // An entry has its base in the low 16 bits and its rise over the segment in the high 16. Red
    // rises by 0x8000, or one half, from 0, so it is 0.25 at the fifth column. Green has only a
    // base, (127 - i) / 128, and blue has 0x4000, which is 0.25.
    for (const u32 entry : {0x80000000, (127 - i) << 9, 0x4000u})
      ramp += fmt::format("set DC_LUT_PWL_DATA {:#x}\n", entry);
  }
  replay.Run(ramp + "swap 0x02000000 1024x32 format=2_10_10_10");
  const auto expected =
      Paint(1024, 32, [](u32 x, u32) { return Rgb(x % 8 / 16.0f, (127 - x / 8) / 128.0f, 0.25f); });
  CHECK(expected.Difference(replay.Capture(), 1) == "");
}

TEST_CASE("FXAA brings a diagonal edge closer to its coverage and leaves flat areas alone") {
  const auto [effect, bindless] =
      GENERATE(table<const char*, const char*>({{"fxaa", "true"}, {"fxaa_extreme", "false"}}));
  Replay replay({.variables = {{"swap_post_effect", effect}, {"d3d12_bindless", bindless}}});
  // The second size replaces the intermediate texture.
  for (const u32 size : {32, 96}) {
    // The distance in rows from the pixel's center to an edge that falls one row in six columns.
    // It is positive below the edge.
    const auto distance = [](u32 x, u32 y) { return y + 0.5f - (4 + (x + 0.5f) / 6); };
    WriteFrontBuffer(replay, size, size,
                     [&](u32 x, u32 y) { return distance(x, y) > 0 ? 0xC0C0C0 : 0x202020; });
    replay.Run(fmt::format("swap 0x02000000 {0}x{0}", size));
    const Image image = replay.Capture();

    float error = 0, error_before = 0;
    const auto flat = Paint(size, size, [&](u32 x, u32 y) {
      const float d = distance(x, y);
      if (std::abs(d) > 1.5f) return d > 0 ? 0xC0C0C0u : 0x202020u;
      // The pixel at (0, 4) has a distance of 0.417 and so a coverage of 0.917. Its ideal level is
      // about 179, while the front buffer has 192 there.
      const float ideal = std::lerp(0x20, 0xC0, std::clamp(d + 0.5f, 0.0f, 1.0f));
      error += std::abs((image.Pixel(x, y) & 0xFF) - ideal);
      error_before += std::abs((d > 0 ? 0xC0 : 0x20) - ideal);
      // Near the edge only the summed error counts, not the exact color.
      return ExpectedPicture::kAny;
    });
    CHECK(flat.Difference(image) == "");
    CHECK(error < error_before / 2);
  }
}

TEST_CASE("A swap without a front buffer is reported, and the next one works") {
  Replay replay;
  replay.Run("swap 0x02000000 64x64 type=Vertex");
  CHECK(CountMessages(replay, "IssueSwap: RequestSwapTexture failed - fetch0: 80800003") == 1);
  // Its frame ends all the same, which is when formats are reported and uploads are reclaimed.
  replay.Run("swap 0x02000000 64x64 format=k_32");
  CHECK(CountMessages(replay, "* k_32 resource") == 1);
  replay.Run("swap 0x02000000 64x64");
  // Nothing has written to the front buffer, so the picture is black.
  CHECK(replay.Capture().Count(0) == 64 * 64);
}

}  // namespace
}  // namespace qel::test
