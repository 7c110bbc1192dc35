/*
 * Checks the memory that holds resolved textures at a raised resolution. The first test resolves
 * textures to addresses where that memory is likely to break, draws them side by side on one sheet
 * and checks each pixel of it. The second fills the video memory first, so that a resolve has to
 * fail, and then repeats the frame until it works. The layer's switches are set before the Replay
 * is created in both.
 */
#include <fmt/format.h>

#include <catch2/catch_test_macros.hpp>
#include <catch2/generators/catch_generators.hpp>
#include <string>
#include <vector>

#include "gpu_device.h"
#include "gpureplay/replay.h"
#include "graphics/d3d12/picture.h"

namespace {

using namespace qel;
using gpureplay::Image;

constexpr u32 kTextureSize = 64, kQuarterSize = 32, kColumns = 5;
// The sheet has five rows as well, so 25 textures fit. The scale of 7x7 needs exactly that many.
constexpr u32 kSheetSize = kTextureSize * kColumns;

// Draws the texture, with the scale of its coordinates in c0.
const std::string kSample = R"(
pixel_shader
  exec
    mul r0, r0, c0
    tfetch2D r0, r0.xy, tf0, MagFilter=point, MinFilter=point
  alloc colors
  exece
    max oC0, r0, r0)";

struct Color {
  float red = 0, green = 0, blue = 0;
};

Color GetColor(u32 texture, u32 quarter) {
  // The red is never 0, so a texture cannot pass for an empty black cell, and no two quarters on
  // the sheet have the same color.
  return {(texture + 1) / 32.0f, quarter / 4.0f, 1 - texture / 32.0f};
}

// Addresses of textures of 16 KiB: near both ends of guest memory, and across each of its points
// where the scaled copy crosses a GiB, so that one buffer ends there and another begins.
std::vector<u32> ChooseAddresses(u32 scale_area) {
  // The second one is the last 16 KiB of the 512 MiB.
  std::vector<u32> addresses = {0x10000, 0x1FFFC000};
  // The scaled copy is scale_area / 2 GiB large, and only borders inside it count. An area of 4
  // has one, at guest address 0x10000000, and an area of 9 has four.
  for (u64 gigabyte = 1; gigabyte * 2 < scale_area; ++gigabyte) {
    const u32 border = static_cast<u32>((gigabyte << 30) / scale_area);
    // Rounding down to a page and going back 8 KiB puts the border 8 to 12 KiB into the texture.
    // For 0x10000000 the address is 0x0FFFE000.
    const u32 address = (border & ~0xFFFu) - 0x2000;
    // The replay's own memory.
    if (address < 0x1EFFC000 || address >= 0x1F800000) addresses.push_back(address);
  }
  return addresses;
}

// Resolves a texture with four colors of its own to each address, and then draws all of them.
Image DrawContactSheet(const std::vector<u32>& addresses, const std::string& path, u32 scale_x,
                       u32 scale_y) {
  gpureplay::Replay replay({.variables = {{"render_target_path_d3d12", path},
                                          {"draw_resolution_scale_x", std::to_string(scale_x)},
                                          {"draw_resolution_scale_y", std::to_string(scale_y)}}});
  // Sets c0 to c3 to the corners of a square, in the order of a triangle strip.
  const auto place = [](u32 left, u32 top, u32 size) {
    return fmt::format("\nconstants vs c0 {0} {1} 0 1  {2} {1} 0 1  {0} {3} 0 1  {2} {3} 0 1\n",
                       left, top, left + size, top + size);
  };
  std::string scene = fmt::format(R"(
include edram.scene
surface {0}x{0}
pixel_shader
  alloc colors
  exece
    max oC0, c0, c0)",
                                  kSheetSize);
  for (u32 i = 0; i < addresses.size(); ++i) {
    for (u32 quarter = 0; quarter < 4; ++quarter) {
      const auto [red, green, blue] = GetColor(i, quarter);
      // The four squares fill the same 64x64 corner of the surface for each texture, so the
      // resolve has to come before the next texture is drawn.
      scene += place(quarter % 2 * kQuarterSize, quarter / 2 * kQuarterSize, kQuarterSize) +
               fmt::format("constants ps c0 {} {} {} 1\ndraw TriangleStrip 4", red, green, blue);
    }
    scene += fmt::format("\nresolve {} 64x64", addresses[i]);
  }
  // The factor is 1/64, the size of a texture. Sampling starts only after the last resolve, so a
  // resolve that damaged an earlier texture is noticed.
  scene += "\nconstants ps c0 0.015625 0.015625 0 0" + kSample;
  for (u32 i = 0; i < addresses.size(); ++i) {
    scene += fmt::format("\ntexture tf0 {} 64x64 tiled=1", addresses[i]) +
             place(i % kColumns * kTextureSize, i / kColumns * kTextureSize, kTextureSize) +
             "draw TriangleStrip 4";
  }
  replay.Run(scene + fmt::format("\nresolve FRONT {0}x{0}\nswap FRONT {0}x{0}", kSheetSize));
  CHECK(replay.Errors().empty());
  return replay.Capture();
}

TEST_CASE("textures all over memory are drawn with all their pixels at each scale") {
  const auto [scale_x, scale_y, path, switches] =
      GENERATE(table<u32, u32, std::string, std::string>({
          {2, 2, "rtv", "no_sparse_buffers"},
          {2, 2, "rov", "validate_sync"},
          {3, 3, "rtv", "validate_sync"},
          {2, 5, "rov", "validate_sync"},
          {7, 7, "rtv", "validate_sync"},
      }));
  CAPTURE(scale_x, scale_y);
  const test::LayerSwitches layer_switches(switches);
  // The table asks for this switch only at 2x2, so the skip applies when it was set from
  // elsewhere.
  if (scale_x * scale_y > 4 && test::LayerSwitches::IsSet("no_sparse_buffers"))
    SKIP("This scale needs sparse buffers");
  const std::vector<u32> addresses = ChooseAddresses(scale_x * scale_y);
  const Image image = DrawContactSheet(addresses, path, scale_x, scale_y);
  REQUIRE(image.width == kSheetSize * scale_x);
  REQUIRE(image.height == kSheetSize * scale_y);
  u32 wrong = 0;
  for (u32 y = 0; y < image.height; ++y) {
    for (u32 x = 0; x < image.width; ++x) {
      const u32 guest_x = x / scale_x, guest_y = y / scale_y;
      // At a scale of 2x5, host pixel (150, 200) is guest pixel (75, 40). That is texture 1 and
      // quarter 2, with the color (0.0625, 0.5, 0.96875).
      const u32 texture = guest_y / kTextureSize * kColumns + guest_x / kTextureSize;
      const u32 quarter = guest_y / kQuarterSize % 2 * 2 + guest_x / kQuarterSize % 2;
      const Color color = texture < addresses.size() ? GetColor(texture, quarter) : Color{};
      wrong +=
          !gpureplay::IsNear(image.Pixel(x, y), test::Rgb(color.red, color.green, color.blue), 1);
    }
  }
  CHECK(wrong == 0);
}

TEST_CASE("a resolve that finds no video memory is reported once and succeeds later") {
  if (test::LayerSwitches::IsSet("no_sparse_buffers")) SKIP("All memory is taken at once");
  const test::LayerSwitches switches("video_memory=900");
  gpureplay::Replay replay({.variables = {{"resolution_scale", "3"}}});
  const std::string present = "\nresolve FRONT 64x64\nswap FRONT 64x64";
  // Textures of 64 MB each fill the memory.
  std::string scene = R"(
include edram.scene
surface 64x64
constants vs c0 0 0 0 1  64 0 0 1  0 64 0 1  64 64 0 1
constants ps c0 0.015625 0.015625 0 0  0 0.4 0 1)" +
                      kSample;
  // The heights differ so that each draw needs a texture of its own, although the address is the
  // same.
  for (u32 i = 0; i < 5; ++i) {
    scene += fmt::format(
        "\ntexture tf0 0x4000000 2048x{} format=32_32_32_32_FLOAT\ndraw TriangleStrip 4", 2048 - i);
  }
  replay.Run(scene + present);

  // Each of these has a piece of memory of its own.
  scene = R"(
pixel_shader
  alloc colors
  exece
    max oC0, c1, c1
draw TriangleStrip 4)";
  // The addresses are 2 MiB apart, which is 18 MiB in the scaled copy. The last one, 0x18E00000,
  // is the one that is drawn.
  for (u32 i = 0; i < 8; ++i) scene += fmt::format("\nresolve {} 64x64", 0x18000000 + (i << 21));
  scene += kSample + "\ntexture tf0 0x18E00000 64x64 tiled=1\ndraw TriangleStrip 4" + present;
  const auto draw = [&] {
    replay.Run(scene);
    // The green of 0.4 in c1, still set from the first run, is 0x66. The surface of 64x64 has
    // 192x192 pixels at a scale of 3.
    return replay.Capture().Count(0x006600) == 192 * 192;
  };
  // The first frame has to fail, or the test would not have filled the memory. Later frames may
  // fail too, but the message must not be repeated.
  CHECK_FALSE(draw());
  u32 frames = 1;
  while (!draw() && frames < 100) ++frames;
  CHECK(frames < 100);
  CHECK(test::CountMessages(replay, "choose a lower resolution_scale") == 1);
}

}  // namespace
