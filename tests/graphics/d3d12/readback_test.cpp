/*
 * Checks when memory that the GPU writes, by shader exports or by resolves, becomes visible to the
 * CPU and to later draws. Each test feeds scene text to a Replay, picks a readback mode through
 * variables, and reads guest memory or the captured picture. Registers, constants and memory carry
 * over between Run calls, so the order of the steps matters. Swaps separate the frames, and
 * Capture also waits for the GPU, which decides whether a delayed copy is ready by the next frame.
 * Texels of resolved textures are found through the tiled offset functions.
 */
#include <qel/graphics/texture/util.h>

#include <bit>
#include <catch2/generators/catch_generators.hpp>
#include <functional>

#include "graphics/d3d12/picture.h"

namespace qel::test {
namespace {

using gpureplay::Replay;
using graphics::texture_util::GetTiledOffset2D;
using graphics::texture_util::GetTiledOffset3D;

// What the buffers of the memexport scene hold in CPU memory until an export is read back.
constexpr u32 kUntouched = 0xEEEEEEEE;

std::vector<float> ReadFloats(const Replay& replay, u32 address, u32 count) {
  std::vector<float> values;
  for (u32 i = 0; i < count; ++i)
    values.push_back(std::bit_cast<float>(replay.Read32(address + 4 * i)));
  return values;
}

// Each vertex exports this register to the element with its index in the stream that c4 describes.
std::string ExportShader(std::string_view data) {
  // The multiply-add puts the index into the second component of c4. That one starts as
  // 0x4B000000, the float 2^23, where neighboring floats are 1 apart, so index 3 gives 0x4B000003.
  // The low bits of the first component are the address in dwords: 0xC00000 * 4 = 0x3000000.
  return fmt::format(R"(
set RB_MODECONTROL edram_mode=NoOperation
constants vs c3 0 1 0 0
vertex_shader
  alloc export = 1
  exec
    mad eA, r0.xxxx, c3, c4
    max eM0, {0}, {0}
  alloc position
  exece
    max oPos, c3, c3
)",
                     data);
}

TEST_CASE("Exported memory reaches later draws, and the CPU if it is read back") {
  Replay replay({.variables = {{"readback_memexport", "false"}}});
  replay.RunFile("draws/memexport.scene");
  ExpectedPicture expected;
  expected.Square(1, 0, 0xFFFFFF);
  CHECK(expected.Difference(replay.Capture()) == "");
  // The picture already has the moved square, so the GPU saw the export although the CPU's copy is
  // unchanged.
  CHECK(replay.Read32(0x200000) == kUntouched);

  replay.SetVariable("readback_memexport", "true");
  for (const char* fast : {"false", "true"}) {
    CAPTURE(fast);
    replay.SetVariable("readback_memexport_fast", fast);
    replay.RunFile("draws/memexport.scene");
    // Four corners of four floats fill 64 bytes, so 0x200040 below is the first word after them.
    CHECK(ReadFloats(replay, 0x200000, 16) ==
          std::vector<float>{20, 4, 0, 1, 28, 4, 0, 1, 28, 12, 0, 1, 20, 12, 0, 1});
    CHECK(replay.Read32(0x200040) == kUntouched);
    CHECK(replay.Read32(0x210000) == kUntouched);
    // This export covers only the lower 16 bits of the word, and the other half must keep its old
    // bytes.
    CHECK(replay.Read32(0x210004) == (0xEEEE0000 | 1004));
    CHECK(replay.Read32(0x210008) == kUntouched);
    CHECK(replay.Read32(0x220000) == kUntouched);
  }
  CHECK(replay.Errors().empty());
}

TEST_CASE("Exports are read back one late, until the CPU writes to their memory, too") {
  // A particle is four floats, so the second one starts at 0x3001000, exactly on the page
  // boundary.
  constexpr u32 kAges = 0x3000FF0;  // of two particles, in two pages
  Replay replay;
  replay.RunFile("grid.scene");
  // Each draw reads a particle, adds 1 to all its components and exports it to where it came from.
  // The age therefore counts the draws that the GPU has done, and shows how far the CPU's copy
  // lags behind.
  replay.Run(R"(
set RB_MODECONTROL edram_mode=NoOperation
constants vs c2 1 1 1 1
constants vs c3 0 1 0 0
vertices vf0 0x3000FF0 f32 0 0 0 0 0 0 0 0
vertex_shader
  exec
    vfetch_full r1, r0.x, vf0, DataFormat=FMT_32_32_32_32_FLOAT, Stride=4
  alloc export = 1
  exec
    mad eA, r0.xxxx, c3, c4
    add eM0, r1, c2
  alloc position
  exece
    max oPos, c3, c3)");
  const auto age = [&] {
    // The GPU completes the frame before the next one starts.
    replay.Capture();
    // The first draw exports to another buffer in the second page.
    replay.Run(R"(
constants vs c4 0x40C00404 0x4B000000 0x4B072602 0x4B000001
draw PointList 1
constants vs c4 0x40C003FC 0x4B000000 0x4B072602 0x4B000002
draw PointList 2
swap FRONT 8x8)");
    return std::pair(ReadFloats(replay, kAges, 1)[0], ReadFloats(replay, kAges + 16, 1)[0]);
  };
  replay.Run("swap FRONT 8x8");
  using Ages = std::pair<float, float>;
  // The first export has no earlier copy to fall back on and arrives at once. The second call
  // still returns 1 while the GPU is at 2, and the third returns 2 while the GPU is at 3.
  CHECK(age() == Ages(1, 1));
  CHECK(age() == Ages(1, 1));
  CHECK(age() == Ages(2, 2));
  // A packet writes over the last export, which has not been read back yet.
  replay.Run("packet MemWrite 0x3000FF2 0x41200000");
  // The packet replaced only the first float with 10. The 3 beside it is the GPU's latest age, so
  // the pending export must arrive before the packet's value is stored, not over it.
  CHECK(ReadFloats(replay, kAges, 2) == std::vector<float>{10, 3});
  // This address, 0x3001020, is just past both exports but in the second page. Together with the
  // next write it makes the following exports arrive in their own frame: 10 + 1 and 20 + 1.
  replay.Write32(kAges + 48, 0);
  replay.Write32(kAges + 16, std::bit_cast<u32>(20.0f));
  CHECK(age() == Ages(11, 21));
  CHECK(age() == Ages(12, 22));
  CHECK(replay.Errors().empty());
}

TEST_CASE("All draws that fill a new buffer in its first frame have reached the CPU after it") {
  Replay replay;
  // The second draw finds that the first one's copy is complete.
  replay.RunFile("grid.scene");
  // The index offset makes the second draw's only vertex number 1, so it writes the value 1 to
  // element 1. No swap follows, so both values must arrive within the frame.
  replay.Run(ExportShader("r0") + R"(
constants vs c4 0x40C00000 0x4B000000 0x4B072402 0x4B000002
set VGT_INDX_OFFSET 0
draw PointList 1
set VGT_INDX_OFFSET 1
draw PointList 1)");
  CHECK(ReadFloats(replay, 0x3000000, 2) == std::vector<float>{0, 1});
}

TEST_CASE("Later draws see what packets write, and nothing around it is lost") {
  Replay replay;
  // The square moves to the next cell, and then loses its indices.
  replay.Run(R"(
include grid.scene
draw_indexed TriangleFan 0x111000 u16 0 1 2 3
set SCRATCH_REG0 0x41E00000
packet MemWrite SQUARE+2 0x41A00000
packet RegToMem 0x578 SQUARE+14
packet MemWrite SQUARE+26 0x41E00000
packet CondWrite 0x107 0 0 0 SQUARE+38 0x41A00000
draw_indexed TriangleFan 0x111000 u16 num_indices=4
packet MemWrite 0x111002 0 0
constants vs c2 32 0 0 0
draw_indexed TriangleFan 0x111000 u16 num_indices=4
resolve 0x3000000 128x64
packet MemWrite 0x3000002 0x00FF00
swap 0x3000000 128x64)");
  // The packets set the x of the corners to 20, 28, 28 and 20, which moves the square from cell 0
  // to cell 1. Two zero dwords then clear all four 16-bit indices, so the draw shifted by 32
  // covers nothing and cell 2 stays black. The last packet changes one pixel of the resolved
  // picture, and the rest of it must survive.
  ExpectedPicture expected;
  expected.Square(0, 0, 0xFFFFFF);
  expected.Square(1, 0, 0xFFFFFF);
  expected.Set(0, 0, 0x00FF00);
  CHECK(expected.Difference(replay.Capture()) == "");
}

TEST_CASE("Exported memory shows in a texture that was sampled before") {
  Replay replay;
  // Includes the grid scene each time because the export in between replaces the vertex shader and
  // its constants.
  const auto sample = [&] {
    replay.Run(fmt::format(R"(
include grid.scene
texture tf0 0x3000000 1x1 format=32_32_32_32_FLOAT
pixel_shader
  exec
    tfetch2D r0, r0.xy, tf0
  alloc colors
  exece
    max oC0, r0, r0
draw TriangleFan 4{})",
                           kPresentGrid));
    return replay.Capture().Pixel(8, 8);
  };
  // This first sample makes the GPU load the texture while its memory is still zero. The export
  // must then invalidate it, or the second sample would be black too.
  CHECK(sample() == 0);
  replay.Run(ExportShader("c2") + R"(
constants vs c2 1 0 1 1
constants vs c4 0x40C00000 0x4B000000 0x4B072602 0x4B000001
draw PointList 1)");
  CHECK(sample() == 0xFF00FF);
}

TEST_CASE("Resolves are read back at once, one late, or only the first time") {
  const struct {
    const char* variable;
    const char* value;
    // What the CPU reads after each of three resolves that write the reds 1, 2 and 3. A sequence
    // of 1, 1, 2 is one late after the first.
    std::vector<u32> reds;
  } kCases[] = {{"d3d12_readback_resolve", "true", {1, 1, 2}},
                {"readback_resolve", "none", {0, 0, 0}},
                {"readback_resolve", "full", {1, 2, 3}},
                {"readback_resolve", "fast", {1, 1, 2}},
                {"readback_resolve", "some", {1, 1, 1}}};
  Replay replay;
  replay.RunFile("grid.scene");
  u32 address = 0x3000000;
  for (const auto& [variable, value, reds] : kCases) {
    CAPTURE(variable, value);
    replay.SetVariable(variable, value);
    // A fresh address per case, so that no buffer from an earlier mode can serve the first
    // resolve.
    address += 0x100000;
    std::vector<u32> seen;
    for (u32 red = 1; red <= 3; ++red) {
      replay.Run(fmt::format(
          "constants ps c0 {:f} 0 0 0\ndraw TriangleFan 4\nresolve {} 32x32\nswap FRONT 128x64",
          red / 255.0, address));
      seen.push_back(replay.Read32(address + GetTiledOffset2D(8, 8, 32, 2)));
      // This waits for the GPU, so that the copy is complete in the next round.
      replay.Capture();
    }
    CHECK(seen == reds);
  }
}

TEST_CASE("A resolve replaces what was exported there before, also in the CPU's memory") {
  Replay replay({.variables = {{"readback_resolve", "full"}}});
  for (u32 red = 1; red <= 2; ++red) {
    replay.RunFile("grid.scene");
    // 256 elements of 16 bytes are 4096 bytes, just the size of the 32x32 texture with 4 bytes per
    // texel, so the export covers everything that the resolve then replaces.
    replay.Run(ExportShader("c3") + fmt::format(R"(
constants vs c4 0x40C00000 0x4B000000 0x4B072602 0x4B000100
draw PointList 256
include grid.scene
constants ps c0 {:f} 0 0 0
draw TriangleFan 4
resolve 0x3000000 32x32
swap FRONT 8x8)",
                                                red / 255.0));
    // The wait and the extra frame come before the check so that a late copy of the export would
    // show up over the red.
    replay.Capture();
    replay.Run("swap FRONT 8x8");
    CHECK(replay.Read32(0x3000000 + GetTiledOffset2D(8, 8, 32, 2)) == red);
  }
}

TEST_CASE("A readback buffer is dropped after 60 frames without use") {
  // In this mode only a resolve that has no buffer yet is read back.
  Replay replay({.variables = {{"readback_resolve", "some"}}});
  replay.RunFile("grid.scene");
  // Returns the red that the CPU sees, which is an older one if the resolve was not read back.
  const auto resolve_after = [&](int frames, u32 red) {
    while (frames--) replay.Run("swap FRONT 8x8");
    replay.Run(fmt::format(
        "constants ps c0 {:f} 0 0 0\ndraw TriangleFan 4\nresolve 0x3000000 32x32", red / 255.0));
    return replay.Read32(0x3000000 + GetTiledOffset2D(8, 8, 32, 2));
  };
  CHECK(resolve_after(0, 1) == 1);
  // After 60 idle frames the buffer still exists, so red 2 is not read back and 1 remains. This
  // resolve counts as a use, and only the 61 frames after it let the buffer go.
  CHECK(resolve_after(60, 2) == 1);
  CHECK(resolve_after(61, 3) == 3);
  CHECK(replay.Errors().empty());
}

TEST_CASE("A scaled resolve is read back in the guest's size and layout") {
  // By the log2 of their size.
  constexpr const char* kFormats[] = {"k_8", "5_6_5", "8_8_8_8", "16_16_16_16"};
  const auto read_back = [&](const char* scale) {
    Replay replay({.variables = {{"readback_resolve", "full"}, {"resolution_scale", scale}}});
    replay.Run(R"(
include grid.scene
constants ps c0 1 0.4 0.2 1
constants vs c2 35 1 0 0
draw TriangleFan 4
constants vs c2 97 50 0 0
draw TriangleFan 4
)");
    std::vector<std::vector<u8>> textures;
    for (const char* format : kFormats) {
      const u32 address = 0x3000000 + 0x100000 * textures.size();
      // The rectangle starts in the second tile, which at 8 and 16 bits is not at a page boundary.
      replay.Run(fmt::format("resolve {} 128x64 rect=32,0,128,64 format={}", address, format));
      // The largest texture takes 128 * 64 * 8 = 0x10000 bytes. The extra page shows writes past
      // its end.
      const auto bytes = replay.Read(address, 0x11000);
      textures.emplace_back(bytes.begin(), bytes.end());
    }
    CHECK(replay.Errors().empty());
    return textures;
  };
  const auto scaled = read_back("2"), unscaled = read_back("1");
  for (u32 size_log2 = 0; size_log2 < std::size(kFormats); ++size_log2) {
    CAPTURE(size_log2);
    const auto is_lit = [&](u32 x, u32 y) {
      return std::ranges::any_of(
          std::span(scaled[size_log2])
              .subspan(GetTiledOffset2D(x, y, 128, size_log2), 1 << size_log2),
          std::identity{});
    };
    // The square spans 4 to 12 in both directions. Moved by (35, 1) it starts at (39, 5), and
    // moved by (97, 50) it ends before (109, 62), so these texels lie on either side of its edges.
    CHECK((is_lit(39, 5) && !is_lit(38, 5) && is_lit(108, 61) && !is_lit(108, 62)));
    CHECK((scaled[size_log2] == unscaled[size_log2]));
  }
}

TEST_CASE("Reading a resolve back changes no other memory") {
  // Room for the largest case, a volume of 64 * 64 * 8 texels with 8 bytes each.
  constexpr u32 kAddress = 0x3000000, kSize = 0x40000;
  const auto [scale, mode] = GENERATE(table<const char*, const char*>(
      {{"1", "full"}, {"1", "fast"}, {"2", "full"}, {"2", "fast"}}));
  Replay replay({.variables = {{"readback_resolve", mode}, {"resolution_scale", scale}}});
  // The render target is cleared to zero, which differs from both fill bytes below, so each byte
  // that a resolve writes is seen to change.
  replay.Run(
      "include common.scene\nset RB_COLOR_CLEAR 0\nresolve FRONT 64x64 color_clear_enable=1");
  struct Case {
    const char* format;
    u32 size_log2;
    i32 slice;  // of a volume with 8 of them; -1 for a 2D texture
  };
  for (const auto& [format, size_log2, slice] : {Case{"k_8", 0, -1},
                                                 {"5_6_5", 1, 7},
                                                 {"8_8_8_8", 2, -1},
                                                 {"8_8_8_8", 2, 7},
                                                 {"16_16_16_16", 3, 0}}) {
    CAPTURE(scale, mode, format, slice);
    std::vector<bool> resolved(kSize);
    // Marks the bytes of the rectangle from (16, 8) up to (56, 32), which is 40 by 24 texels.
    for (u32 i = 0; i < 40 * 24; ++i) {
      const u32 x = 16 + i % 40, y = 8 + i / 40;
      const u32 offset = slice < 0 ? GetTiledOffset2D(x, y, 64, size_log2)
                                   : GetTiledOffset3D(x, y, slice, 64, 64, size_log2);
      std::fill_n(resolved.begin() + offset, 1 << size_log2, true);
    }
    // The second time, the GPU still has what the memory held at the first.
    for (const u8 old : {0xEE, 0xDD}) {
      replay.Write(kAddress, std::vector<u8>(kSize, old));
      replay.Run(fmt::format("resolve {} 64x64 rect=16,8,56,32 format={} is_array={:d} slice={}",
                             kAddress, format, slice >= 0, std::max(slice, 0)));
      replay.WaitUntilIdle();
      const std::span<const u8> memory = replay.Read(kAddress, kSize);
      u32 wrong = 0;
      // Counts both kinds of error: a byte outside the rectangle that changed and a byte inside it
      // that did not.
      for (u32 i = 0; i < kSize; ++i) wrong += (memory[i] != old) != resolved[i];
      CHECK(wrong == 0);
    }
  }
  CHECK(replay.Errors().empty());
}

TEST_CASE("The center of a scaled pixel is read back on request") {
  Replay replay({.variables = {{"readback_resolve", "full"}, {"resolution_scale", "2"}}});
  // Moved by half a guest pixel, the square starts at 4.5, which is host pixel 9 at scale 2. Guest
  // pixel 4 covers host pixels 8 and 9, so it reads as lit only if the sample is taken at 4 * 2 +
  // 1.
  replay.Run("include grid.scene\nconstants vs c2 0.5 0.5 0 0\ndraw TriangleFan 4");
  for (const bool center : {false, true}) {
    replay.SetVariable("readback_resolve_half_pixel_offset", center ? "true" : "false");
    replay.Run("resolve 0x3000000 32x32");
    CHECK((replay.Read32(0x3000000 + GetTiledOffset2D(4, 4, 32, 2)) != 0) == center);
  }
}

}  // namespace
}  // namespace qel::test
