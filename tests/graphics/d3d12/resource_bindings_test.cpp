#include <catch2/generators/catch_generators.hpp>

#include "graphics/d3d12/picture.h"
#include "graphics/pipeline/texture/texture_fetch.h"

namespace qel::test {
namespace {

using gpureplay::Replay;

// Adds up one texel of each of the first fetch constants, and of the first one again with another
// sampler. Each fetch constant is three bindings: two views and a sampler.
std::string SummingShader(u32 texture_count) {
  std::string text = "pixel_shader\n  exec\n    tfetch2D r1, r0.xy, tf0, MagFilter=linear\n";
  for (u32 i = 0; i < texture_count; ++i) {
    text += fmt::format("  exec\n    tfetch2D r2, r0.xy, tf{}\n    add r1, r1, r2\n", i);
  }
  return text + "  alloc colors\n  exece\n    max oC0, r1, r1\n";
}

// Writes the first two fetch constants with one packet.
std::string SetTwoTextures(u32 address_0, u32 address_1) {
  std::string text = "set SHADER_CONSTANT_FETCH_00_0";
  for (const u32 address : {address_0, address_1}) {
    graphics::xenos::pl_gpu_texture_fetch_t fetch = TextureFetch(address, 1, 1);
    fetch.endianness = graphics::xenos::Endian::k8in32;
    text += fmt::format(" {}", fmt::join(fetch.dwords, " "));
  }
  return text + "\n";
}

TEST_CASE("Shaders with 4 and with 64 bindings see all their textures") {
  Replay replay({.variables = {{"d3d12_bindless", GENERATE("true", "false")}}});
  std::string scene = "include grid.scene\n";
  for (u32 i = 0; i < 22; ++i) {
    const u32 address = 0x3000000 + 0x4000 * i;
    scene += fmt::format("fill {0} 4096 {1}\ntexture tf{2} {0} 1x1\n", address, i + 1, i);
  }
  // Draws that follow check that a changed shader or texture alone rewrites the descriptors.
  const struct {
    std::string change;
    u32 red;
  } kDraws[] = {{SummingShader(1), 1 + 1},
                {SummingShader(21), 1 + 21 * 22 / 2},
                {"texture tf20 0x3054000 1x1\n", 1 + 21 * 22 / 2 + 1},
                {SummingShader(1), 1 + 1},
                {"texture tf0 0x3054000 1x1\n", 22 + 22},
                {SummingShader(2), 22 + 22 + 2},
                {SetTwoTextures(0x3054000, 0x3008000), 22 + 22 + 3}};
  ExpectedPicture expected;
  u32 column = 0;
  for (const auto& [change, red] : kDraws) {
    scene += fmt::format("{}constants vs c2 {} 0 0 0\ndraw TriangleFan 4\n", change, 16 * column);
    expected.Square(column++, 0, red << 16);
  }
  replay.Run(scene + kPresentGrid);
  CHECK(expected.Difference(replay.Capture()) == "");
  CHECK(replay.Errors().empty());
}

TEST_CASE("A frame may use more samplers than a heap holds") {
  Replay replay({.variables = {{"d3d12_bindless", GENERATE("true", "false")}}});
  // Each draw is one pixel that samples right of a 3D texture whose halves are red and green.
  std::string scene = R"(
include grid.scene
fill 0x3000000 0x10000 0x000000FF 0x000000FF 0x0000FF00 0x0000FF00
vertices vf0 0x101000 f32 0 0 0    1 0 0    1 1 0
constants ps c0 1.25 0.5 0.5 0
pixel_shader
  exec
    max r0, c0, c0
    tfetch3D r0, r0.xyz, tf0
  alloc colors
  exece
    max oC0, r0, r0
)";
  constexpr u32 kModes[] = {0, 1, 2, 3, 6};  // those that the host distinguishes
  constexpr u32 kBorderMode = 6;
  ExpectedPicture expected;
  u32 count = 0;
  for (u32 i = 0; i < 125 * 8 * 4; ++i) {
    const u32 x = kModes[i % 5], y = kModes[i / 5 % 5], z = kModes[i / 25 % 5],
              filters = i / 125 % 8, border = i / 1000;
    // The border color is part of a sampler only where it can be seen.
    if (border && x != kBorderMode && y != kBorderMode && z != kBorderMode) continue;
    scene += fmt::format(
        "texture tf0 0x3000000 4x4x4 clamp_x={} clamp_y={} clamp_z={} mag_filter={} min_filter={} "
        "mip_filter={} border_color={}\nconstants vs c2 {} {} 0 0\ndraw RectangleList 3\n",
        x, y, z, filters & 1, filters >> 1 & 1, filters >> 2, border, count % 128, count / 128);
    const u32 border_rgb = border == 0 ? 0 : border == 1 ? 0xFFFFFF : ExpectedPicture::kAny;
    expected.Set(count % 128, count / 128,
                 x == kBorderMode ? border_rgb
                 : x == 0         ? 0xFF0000
                                  : 0x00FF00);
    ++count;
  }
  REQUIRE(count > 2000);
  replay.Run(scene + kPresentGrid);
  CHECK(expected.Difference(replay.Capture(), 1) == "");
  CHECK(replay.Errors().empty());
}

}  // namespace
}  // namespace qel::test
