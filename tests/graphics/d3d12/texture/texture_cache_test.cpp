/*
 * Draws guest textures on the GPU, one rectangle per level and slice, and holds the pixels read
 * back against `ModelTexel`. `ContactSheet` keeps the same bytes in guest memory and in `memory_`,
 * so that the GPU and the model start from equal data. Its `Draw` lays out the cells, resolves the
 * surface to guest memory and records where each cell landed, so it has to run before `Compare`.
 * The last three tests drive a replay directly and judge the captured frame instead, for scaled
 * resolves and for limited video memory.
 */
#include <fmt/format.h>
#include <qel/bits.h>
#include <qel/graphics/texture/util.h>
#include <qel/platform/env.h>

#include <algorithm>
#include <bit>
#include <catch2/catch_test_macros.hpp>
#include <catch2/generators/catch_generators.hpp>
#include <cmath>
#include <functional>
#include <random>

#include "gpu_device.h"
#include "gpureplay/replay.h"
#include "graphics/d3d12/texture/texture_model.h"
#include "graphics/pipeline/texture/texture_fetch.h"

// Textures of random bytes are point-sampled into a float target, which is read back and compared
// with a model.
namespace {

using namespace qel;
using namespace qel::graphics;
using enum xenos::TextureFormat;
using xenos::DataDimension;
using xenos::TextureSign;
using Fetch = xenos::pl_gpu_texture_fetch_t;

// Random texture data fills `kBase` to `kDataEnd`, with the mips from `kMips` on. `kResult` lies
// beyond it, so that resolving a sheet does not overwrite the texels under test.
constexpr u32 kBase = 0x100000, kMips = 0x200000, kDataEnd = 0x300000, kResult = 0x400000;
constexpr u32 kSheetSize = 320;

// The caller gives what to sample and its size in texels. `Draw` fills in `left` and `top`, which
// `Sampled` needs to find the pixels again.
struct Cell {
  u32 level, slice, width, height;
  u32 left = 0, top = 0;
};

Fetch MakeFetch(xenos::TextureFormat format, u32 width, u32 height) {
  Fetch fetch = test::TextureFetch(kBase, width, height);
  fetch.format = format;
  fetch.mip_page = kMips >> 12;
  // The chain goes down to 1x1: 70x38 gives level 6, as 70 >> 6 is 1.
  fetch.mip_max_level = log2_floor(std::max(width, height));
  fetch.packed_mips = true;
  return fetch;
}

// A device may sample fields narrower than a byte at 8 bits, and interpolate blocks in its own way.
float Tolerance(const Fetch& fetch) {
  if (FormatInfo::Get(fetch.format)->block_height == 4) return 2.5f / 255;
  if (fetch.format == k_1_5_5_5 || fetch.format == k_5_6_5 || fetch.format == k_6_5_5)
    return 1.0f / 255;
  return fetch.sign_x == TextureSign::kGamma ? 1.5f / 1023 : 1.0f / 32767;
}

// The target has two components, so a cell is drawn twice, side by side.
class ContactSheet {
 public:
  // The comma expression changes the by-value parameter before `replay` is built from it. The
  // setting matters because `Sampled` reads the resolved sheet from guest memory.
  explicit ContactSheet(gpureplay::Variables variables = {})
      : replay({.variables = (variables["readback_resolve"] = "full", variables)}) {
    replay.Run(fmt::format(
        "include edram.scene\nsurface {0}x{0}\nset RB_COLOR_INFO color_format=32_32_FLOAT",
        kSheetSize));
    Randomize(kBase, kDataEnd);
  }

  // Writes the same bytes to `memory_` and to guest memory; changing just one of them would make
  // every comparison meaningless. `end` may be at most `kDataEnd`, the size of `memory_`.
  void Randomize(u32 start, u32 end) {
    // The end pointer is formed by addition because `end` may equal the size of the vector, which
    // is no valid index.
    std::generate(&memory_[start], &memory_[0] + end, [&] { return static_cast<u8>(random_()); });
    replay.Write(start, std::span(memory_).subspan(start, end - start));
  }

  // Draws the cells with `fetch_instruction`. `slice_coordinate` is the z that selects a cell's
  // slice, and a cell's x and y run from `first` to `first + span`.
  void Draw(Fetch fetch, std::vector<Cell>& cells, std::string_view fetch_instruction,
            const std::function<float(const Cell&)>& slice_coordinate, float first = 0,
            float span = 1) {
    // With the computed LOD off, the level is chosen through `lod_bias`. The `mad` turns a
    // position on the sheet into a texture coordinate, using the constants set for each rectangle
    // below.
    std::string scene = fmt::format(
        "pixel_shader\n exec\n  mad r0, r0, c0, c1\n  {}, UseComputedLOD=false\n"
        " alloc colors\n exece\n  max oC0, r1, r1\n",
        fetch_instruction);
    u32 left = 0, top = 0, bottom = 0;
    for (Cell& cell : cells) {
      // Starts a new row below the tallest cell so far when both copies do not fit. The seven
      // levels of a 70x38 texture need 2 * 137 = 274 pixels and share one row. A cell may be at
      // most 160 wide, since even an empty row has no room for more.
      if (left + 2 * cell.width > kSheetSize) left = 0, top = bottom;
      cell.left = left, cell.top = top;
      bottom = std::max(bottom, top + cell.height);
      // The bias counts in 1/32 of a level, so level 2 is 64.
      fetch.lod_bias = cell.level * 32;
      for (const u32 component : {0, 2}) {
        // The first copy shows components 0 and 1 in the two channels of the target, the second
        // copy 2 and 3.
        fetch.swizzle = xenos::MakeSwizzle(component, component + 1, 0, 0);
        // With a span of 1, pixel centers fall on texel centers: in a cell 4 wide, pixel 0 is at
        // 0.5 * 0.25 = 0.125. Subtracting `left * step_x` below cancels the place of the rectangle
        // on the sheet.
        const float step_x = span / cell.width, step_y = span / cell.height;
        scene += fmt::format(
            "set SHADER_CONSTANT_FETCH_00_0 {}\nconstants ps c0 {:.9f} {:.9f} 0 0 {:.9f} {:.9f} "
            "{:.9f} 0\n",
            fmt::join(fetch.dwords, " "), step_x, step_y, first - left * step_x,
            first - top * step_y, slice_coordinate(cell));
        scene += fmt::format(
            "constants vs c0 {0} {1} 0 1 {2} {1} 0 1 {0} {3} 0 1 {2} {3} 0 1\ndraw TriangleStrip "
            "4\n",
            left, top, left + cell.width, top + cell.height);
        left += cell.width;
      }
    }
    // Checked before anything is drawn, as the surface is no taller than this. The resolve height
    // is rounded up, 38 to 40 for example, and stays inside because 320 is itself a multiple of 8.
    REQUIRE(bottom <= kSheetSize);
    replay.Run(scene + fmt::format("resolve {0} {1}x{1} rect=0,0,{1},{2} format=32_32_FLOAT",
                                   kResult, kSheetSize, round_up(bottom, 8u)));
  }

  test::Texel Sampled(const Cell& cell, u32 x, u32 y) const {
    test::Texel texel;
    for (u32 i = 0; i < 4; ++i) {
      // `i / 2` picks the copy and `i % 2` the float within a pixel, so component 3 is 4 bytes
      // into the pixel of the second copy. The last argument is the log2 of the 8 bytes per pixel.
      const u32 offset = texture_util::GetTiledOffset2D(cell.left + i / 2 * cell.width + x,
                                                        cell.top + y, kSheetSize, 3);
      texel[i] = std::bit_cast<float>(replay.Read32(kResult + offset + i % 2 * 4));
    }
    return texel;
  }

  test::Texel Expected(const Fetch& fetch, const Cell& cell, u32 x, u32 y) const {
    return test::ModelTexel(memory_, fetch, cell.level, x, y, cell.slice);
  }

  // Fails at the first texel that is not `expected`. What is not finite there is not compared.
  void Compare(const Cell& cell, float tolerance,
               const std::function<test::Texel(u32 x, u32 y)>& expected) const {
    for (u32 y = 0; y < cell.height; ++y) {
      for (u32 x = 0; x < cell.width; ++x) {
        const test::Texel want = expected(x, y), got = Sampled(cell, x, y);
        for (u32 i = 0; i < 4; ++i) {
          // A NaN that is read back where a finite value is wanted counts as a mismatch, since
          // comparing it gives false.
          if (!std::isfinite(want[i]) || std::abs(got[i] - want[i]) <= tolerance) continue;
          FAIL_CHECK(fmt::format("level {} slice {} texel {},{} is {} instead of {}", cell.level,
                                 cell.slice, x, y, fmt::join(got, " "), fmt::join(want, " ")));
          // One message per cell is enough, and `FAIL_CHECK` lets the remaining cells be compared.
          return;
        }
      }
    }
  }

  // Every texel of every level and slice.
  void Check(const Fetch& fetch) {
    u32 width, height, depth;
    // The sizes come back minus 1, which is why `shrink` adds 1 and why 0 means a single row or
    // slice further down.
    texture_util::GetSubresourcesFromFetchConstant(fetch, &width, &height, &depth, nullptr, nullptr,
                                                   nullptr, nullptr);
    const auto shrink = [](u32 size_minus_1, u32 level) {
      return std::max((size_minus_1 + 1) >> level, 1u);
    };
    const bool is_3d = fetch.dimension == DataDimension::k3D;
    // Only a volume loses slices from level to level, 6 becoming 3 and then 1. A stack or a cube
    // has the same count in all levels.
    const auto slices = [&](u32 level) { return shrink(depth, is_3d ? level : 0); };
    std::vector<Cell> cells;
    for (u32 level = 0; level <= fetch.mip_max_level; ++level) {
      for (u32 slice = 0; slice < slices(level); ++slice) {
        cells.push_back({level, slice, shrink(width, level), shrink(height, level)});
      }
    }
    if (fetch.dimension == DataDimension::kCube) {
      // For a cube, z is the plain face number, and x and y run from 1 to 2.
      Draw(fetch, cells, "tfetchCube r1, r0.xyz, tf0", &Cell::slice, 1);
    } else {
      // Stacks and volumes both have a nonzero `depth` and take a normalized z at the center of
      // the slice: slice 1 of 3 is at 0.5.
      Draw(fetch, cells,
           depth    ? "tfetch3D r1, r0.xyz, tf0"
           : height ? "tfetch2D r1, r0.xy, tf0"
                    : "tfetch1D r1, r0.x, tf0",
           [&](const Cell& cell) { return (cell.slice + 0.5f) / slices(cell.level); });
    }
    for (const Cell& cell : cells) {
      Compare(cell, Tolerance(fetch), [&](u32 x, u32 y) { return Expected(fetch, cell, x, y); });
    }
  }

  gpureplay::Replay replay;

 private:
  // Keeps its default seed, so each run tests the same bytes and a failure can be repeated.
  std::mt19937 random_;
  std::vector<u8> memory_ = std::vector<u8>(kDataEnd);
};

void SetSigns(Fetch& fetch, TextureSign sign) {
  fetch.sign_x = fetch.sign_y = fetch.sign_z = fetch.sign_w = sign;
}

void CheckFormats(ContactSheet& sheet, std::initializer_list<xenos::TextureFormat> formats,
                  TextureSign sign = TextureSign::kUnsigned) {
  u32 turn = 0;
  for (const xenos::TextureFormat format : formats) {
    for (const bool tiled : {false, true}) {
      // Neither 70 nor 38 is a multiple of 4, so block formats have partly used blocks at the
      // right and bottom edges.
      Fetch fetch = MakeFetch(format, 70, 38);
      fetch.pitch = 4;
      fetch.tiled = tiled;
      // Each format takes two turns, so `turn / 2` is its place in the list. The first format gets
      // modes 0 (linear) and 1 (tiled), the second 2 and 3, and the third starts again at 0.
      fetch.endianness = static_cast<xenos::Endian>(turn++ / 2 % 2 * 2 + tiled);
      SetSigns(fetch, sign);
      INFO(FormatInfo::Get(format)->name << (tiled ? " tiled" : " linear"));
      sheet.Check(fetch);
    }
  }
}

TEST_CASE("every format is sampled as the CPU decodes it, tiled and linear, in all levels") {
  ContactSheet sheet;
  // clang-format off
  CheckFormats(sheet, {
      k_8, k_8_A, k_8_8, k_8_8_8_8, k_16, k_16_16, k_16_16_16_16, k_10_11_11, k_11_11_10,
      k_2_10_10_10, k_1_5_5_5, k_5_6_5, k_6_5_5, k_4_4_4_4, k_16_FLOAT, k_16_16_FLOAT,
      k_16_16_16_16_FLOAT, k_32_FLOAT, k_32_32_FLOAT, k_32_32_32_32_FLOAT, k_24_8, k_24_8_FLOAT,
      k_Cr_Y1_Cb_Y0_REP, k_Y1_Cr_Y0_Cb_REP, k_DXT1, k_DXT2_3, k_DXT4_5, k_DXT3A,
      k_DXT3A_AS_1_1_1_1, k_DXT5A, k_DXN, k_CTX1});
  // clang-format on
  CheckFormats(sheet, {k_8, k_8_8, k_8_8_8_8, k_16, k_16_16, k_16_16_16_16, k_10_11_11, k_11_11_10},
               TextureSign::kSigned);
  CheckFormats(sheet, {k_8_8_8_8}, TextureSign::kGamma);
  CheckFormats(sheet, {k_8_8}, TextureSign::kUnsignedBiased);
  CHECK(sheet.replay.Errors().empty());
}

TEST_CASE("block textures of odd sizes are decompressed for a device that refuses them") {
  // Has to be set before the sheet is built. It is removed right afterwards, so that it does not
  // reach the sheets of other tests.
  platform::env::set("QEL_D3D12_TEST", "deny_unaligned_blocks");
  ContactSheet sheet;
  platform::env::unset("QEL_D3D12_TEST");
  CheckFormats(sheet, {k_DXT1, k_DXT2_3, k_DXT4_5, k_DXT5A, k_DXN});
  // The levels are 6, 3 and 1 texels wide, none of them a whole number of blocks.
  sheet.Check(MakeFetch(k_DXT1, 6, 6));
  CHECK(sheet.replay.Errors().empty());
}

TEST_CASE("lines, stacks, volumes and cubes are sampled in all slices and levels") {
  // `GENERATE` runs the whole test once with each value.
  ContactSheet sheet({{"d3d12_bindless", GENERATE("true", "false")}});
  for (const xenos::TextureFormat format : {k_8, k_5_6_5, k_DXT1}) {
    // Bit 0 selects tiling and bit 1 packed mips, so variant 2 is linear with packed mips.
    for (const u32 variant : {0, 1, 2, 3}) {
      CAPTURE(FormatInfo::Get(format)->name, variant);
      const auto make = [&](DataDimension dimension, u32 width, u32 height) {
        Fetch fetch = MakeFetch(format, width, height);
        fetch.dimension = dimension;
        fetch.tiled = variant & 1;
        fetch.packed_mips = variant >> 1;
        return fetch;
      };
      Fetch stack = make(DataDimension::k2DOrStacked, 12, 40);
      stack.stacked = true;
      // The depth is stored minus 1, so this is a stack of three; likewise 5 below gives a cube
      // its six faces.
      stack.size_2d.stack_depth = 2;
      sheet.Check(stack);
      Fetch volume = make(DataDimension::k3D, 36, 20);
      volume.size_3d = {35, 19, 5};
      sheet.Check(volume);
      if (volume.packed_mips && format == k_5_6_5) {
        // Its last levels are packed along z.
        volume.size_3d = {3, 3, 15};
        // `MakeFetch` derived level 5 from 36x20, but a 4x4x16 volume reaches 1x1x1 at level 4.
        volume.mip_max_level = 4;
        sheet.Check(volume);
      }
      Fetch cube = make(DataDimension::kCube, 32, 32);
      cube.size_2d.stack_depth = 5;
      sheet.Check(cube);
      // Two copies of 150 texels take 300 of the 320 pixels in a row.
      if (variant == 0 && format != k_DXT1) sheet.Check(make(DataDimension::k1D, 150, 1));
    }
  }
  CHECK(sheet.replay.Errors().empty());
}

TEST_CASE("a volume sampled as 2D shows its first slice, also after a rewrite") {
  ContactSheet sheet({{"d3d12_bindless", GENERATE("true", "false")}});
  Fetch fetch = test::TextureFetch(kBase, 32, 32);
  fetch.dimension = DataDimension::k3D;
  fetch.size_3d = {31, 31, 7};
  std::vector<Cell> cells = {{0, 0, 32, 32}};
  for (int turn = 0; turn < 2; ++turn) {
    sheet.Draw(fetch, cells, "tfetch2D r1, r0.xy, tf0", &Cell::slice);
    sheet.Compare(cells[0], 1e-6f,
                  [&](u32 x, u32 y) { return sheet.Expected(fetch, cells[0], x, y); });
    // Changes the bytes under a texture that has already been drawn. The second turn passes only
    // if the new contents are loaded, because `Expected` reads the new bytes.
    sheet.Randomize(kBase, kBase + 0x1000);
  }
}

TEST_CASE("coordinates outside a texture follow its address mode") {
  using enum xenos::ClampMode;
  constexpr int kSize = 4, kBorder = -1;
  const struct {
    xenos::ClampMode mode;
    int texels[4 * kSize];  // from two widths left of the texture
  } cases[] = {
      {kRepeat, {0, 1, 2, 3, 0, 1, 2, 3, 0, 1, 2, 3, 0, 1, 2, 3}},
      {kMirroredRepeat, {0, 1, 2, 3, 3, 2, 1, 0, 0, 1, 2, 3, 3, 2, 1, 0}},
      {kClampToEdge, {0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 3, 3, 3, 3}},
      {kClampToHalfway, {0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 3, 3, 3, 3}},
      {kMirrorClampToEdge, {3, 3, 3, 3, 3, 2, 1, 0, 0, 1, 2, 3, 3, 3, 3, 3}},
      {kMirrorClampToHalfway, {3, 3, 3, 3, 3, 2, 1, 0, 0, 1, 2, 3, 3, 3, 3, 3}},
      {kMirrorClampToBorder, {3, 3, 3, 3, 3, 2, 1, 0, 0, 1, 2, 3, 3, 3, 3, 3}},
      {kClampToBorder, {-1, -1, -1, -1, -1, -1, -1, -1, 0, 1, 2, 3, -1, -1, -1, -1}},
  };
  ContactSheet sheet;
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    const auto& [mode_x, texels_x] = cases[i];
    // The y axis takes the mode of the next case, and the last case wraps to the first, so each
    // mode is tried on both axes and is paired with a different one.
    const auto& [mode_y, texels_y] = cases[(i + 1) % std::size(cases)];
    CAPTURE(mode_x, mode_y);
    Fetch fetch = test::TextureFetch(kBase, kSize, kSize);
    fetch.clamp_x = mode_x;
    fetch.clamp_y = mode_y;
    fetch.border_color = xenos::BorderColor::kYCbCrBlack;
    std::vector<Cell> cells = {{0, 0, 4 * kSize, 4 * kSize}};
    // Sixteen pixels span the coordinates -2 to 2, so each advances by a quarter, which is one
    // texel. Pixel 8 is at 0.125, in texel 0 of the texture itself.
    sheet.Draw(fetch, cells, "tfetch2D r1, r0.xy, tf0", &Cell::slice, -2, 4);
    sheet.Compare(cells[0], 1.0f / 255, [&](u32 x, u32 y) {
      // Being outside on one axis is enough to get the border color.
      return texels_x[x] == kBorder || texels_y[y] == kBorder
                 ? test::Texel{0.5f, 0, 0.5f, 0}
                 : sheet.Expected(fetch, cells[0], texels_x[x], texels_y[y]);
    });
  }
}

TEST_CASE("an unsupported format reads as 0 and is reported once a frame") {
  ContactSheet sheet;
  std::vector<Cell> cells = {{0, 0, 8, 8}};
  sheet.Draw(MakeFetch(k_32, 8, 8), cells, "tfetch2D r1, r0.xy, tf0", &Cell::slice);
  sheet.Compare(cells[0], 0, [](u32, u32) { return test::Texel{}; });
  // The report comes with the end of the frame. `Draw` used the format in two draws, yet it is
  // listed once.
  sheet.replay.Run("swap FRONT 8x8");
  CHECK(sheet.replay.Errors() ==
        std::vector<std::string>{"Unsupported texture formats used in the frame:",
                                 "* k_32 resource"});
}

TEST_CASE("a scaled resolve is sampled with all its host pixels, through each scaled loader") {
  const auto [path, scale_x, scale_y] =
      GENERATE(table<std::string, u32, u32>({{"rtv", 2, 2}, {"rov", 3, 1}}));
  const struct {
    std::string_view format;
    u32 bits;
    bool is_signed = false;
  } cases[] = {{"k_8", 8},
               {"8_8", 8},
               {"8_8_8_8", 8},
               {"16_16_16_16", 8},
               {"32_32_32_32_FLOAT", 8},
               {"1_5_5_5", 5},
               {"5_6_5", 5},
               {"6_5_5", 5},
               {"4_4_4_4", 4},
               {"10_11_11", 8},
               {"11_11_10", 8},
               {"10_11_11", 7, true},
               {"11_11_10", 7, true},
               {"24_8", 8},
               {"24_8_FLOAT", 8}};
  gpureplay::Replay replay({.variables = {{"render_target_path_d3d12", path},
                                          {"draw_resolution_scale_x", std::to_string(scale_x)},
                                          {"draw_resolution_scale_y", std::to_string(scale_y)}}});
  // The first two values of ps c0 are 1/80 and 1/48 and turn positions into texture coordinates.
  // The other two scale and shift the sine into the range 0 to 0.48.
  replay.Run(R"(
include edram.scene
surface 80x48
constants vs c0 0 0 0 1  80 0 0 1  0 48 0 1  80 48 0 1
constants ps c0 0.0125 0.020833333 0.24 0.24  1.31 1.57 0 0)");
  for (const auto& [format, bits, is_signed] : cases) {
    CAPTURE(scale_x, format, is_signed);
    const bool is_depth = format.starts_with("24_8");
    // A wave between 0 and 0.48 that differs much from one host pixel to the next.
    replay.Run(fmt::format(R"(
set RB_DEPTH_INFO depth_format={depth_format}
set RB_DEPTHCONTROL z_enable=1 z_write_enable=1 z_func=Always
pixel_shader
  exec
    dp3 r1, r0.xyz, c1.xyz
    sin r1, r1.x
    mad r1, r1, c0.z, c0.w
  alloc colors
  exece
    max oC0, r1, r1
    max oDepth.x, r1, r1
draw TriangleStrip 4
resolve 0x100000 80x48 format={format} endian=None copy_src_select={source}
texture tf0 0x100000 80x48 tiled=1 format={format} endianness=None swizzle=xxxx sign_x={sign}
pixel_shader
  exec
    mul r0, r0, c0
    tfetch2D r1, r0.xy, tf0
  alloc colors
  exece
    max oC0, r1, r1
draw TriangleStrip 4
resolve FRONT 80x48
swap FRONT 80x48)",
                           fmt::arg("depth_format", format == "24_8_FLOAT" ? "D24FS8" : "D24S8"),
                           fmt::arg("format", format), fmt::arg("source", is_depth ? 4 : 0),
                           fmt::arg("sign", is_signed ? "Signed" : "Unsigned")));
    const gpureplay::Image image = replay.Capture();
    REQUIRE(image.width == 80 * scale_x);
    float worst = 0;
    for (u32 y = 0; y < image.height; ++y) {
      for (u32 x = 0; x < image.width; ++x) {
        // Takes the center of the host pixel in guest pixels: at scale 2, host pixel 1 is at 0.75.
        const float wave =
            0.24f + 0.24f * std::sin(1.31f * (x + 0.5f) / scale_x + 1.57f * (y + 0.5f) / scale_y);
        // The wave stays below 0.5, so the top bit of a field is clear and a signed read gives
        // about twice the value: 0.48 is stored as 491 of 1023 in 10 bits and read as 491 of 511,
        // or 0.96.
        worst = std::max(
            worst, std::abs((image.Pixel(x, y) & 0xFF) / 255.0f - wave * (is_signed ? 2 : 1)));
      }
    }
    // With 5 bits this allows about 0.039. Host pixels next to each other in a row differ by up to
    // 0.15 at scale 2, so a loader that repeated pixels would be noticed.
    CHECK(worst <= std::exp2(-float(bits)) + 2.0f / 255);
  }
  CHECK(replay.Errors().empty());
}

TEST_CASE("a scaled mip of an odd size is filled up to its edges") {
  // Level 1 has 16x16 guest texels, which scale to 32x32; the host's level has 33x33.
  gpureplay::Replay replay({.variables = {{"resolution_scale", "2"}}});
  replay.Run(fmt::format(R"(
include edram.scene
constants vs c0 0 0 0 1  16 0 0 1  0 16 0 1  16 16 0 1
constants ps c0 0.2 0.4 0.2 1  0.015625 0.015625 0 0
pixel_shader
  alloc colors
  exece
    max oC0, c0, c0
draw TriangleStrip 4
resolve {0} 32x32
texture tf0 0 33x33 tiled=1 mip_page={1} mip_max_level=1 clamp_x=ClampToEdge clamp_y=ClampToEdge
constants vs c0 0 0 0 1  64 0 0 1  0 64 0 1  64 64 0 1
pixel_shader
  exec
    mul r0, r0, c1
    tfetch2D r1, r0.xy, tf0
  alloc colors
  exece
    max oC0, r1, r1
draw TriangleStrip 4
resolve FRONT 64x64
swap FRONT 64x64)",
                         kMips, kMips >> 12));
  // 0.2 and 0.4 of 255 are 0x33 and 0x66, and 64x64 at scale 2 is 128x128. All pixels have to
  // match, so a single unfilled edge texel that is sampled fails the test.
  CHECK(replay.Capture().Count(0x336633) == 128 * 128);
  CHECK(replay.Errors().empty());
}

TEST_CASE("Each level of a game finds video memory, although all levels do not fit") {
  // Declared before `replay`, so it is in force when the replay is constructed and outlives it.
  const test::LayerSwitches switches("video_memory=900");
  gpureplay::Replay replay;
  // The texture height and the surface width both change with the level, so no level asks for the
  // sizes of an earlier one.
  for (u32 level = 0; level < 6; ++level) {
    // 64 MB of textures, and 20 MB of render targets of another width. Without the texture, the
    // shader would read 0.
    const std::string frame = fmt::format(R"(
include common.scene
surface {}x64
vertices vf0 0x100000 f32
  -1 1 0 1 0 0 0 0   1 1 0 1 0 0 0 0   1 -1 0 1 0 0 0 0   -1 -1 0 1 0 0 0 0
texture tf0 0x4000000 2048x{} format=32_32_32_32_FLOAT swizzle=1111
pixel_shader
  exec
    tfetch2D r0, r0.xy, tf0
  alloc colors
  exece
    max oC0, r0, r0
draw TriangleFan 4
resolve FRONT 64x64
swap FRONT 64x64
)",
                                          80 * (level + 1), 2048 - level);
    for (int i = 0; i < 4; ++i) replay.Run(frame);
    CAPTURE(level);
    // The swizzle makes each component 1 whatever the memory holds, so white shows that the
    // texture was really there.
    CHECK(replay.Capture().Count(0xFFFFFF) == 64 * 64);
  }
}

}  // namespace
