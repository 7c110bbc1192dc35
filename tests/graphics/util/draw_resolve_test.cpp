/*
 * Runs resolves, which copy a rectangle from EDRAM to guest memory, and checks the parameters
 * worked out for the copy shaders. The fixture sets up a surface, runs a scene and returns the
 * last recorded resolve. The tests take the stages in turn: the rectangle rounded to blocks, its
 * source in tiles, its destination address for each texel, the shader chosen, and input that is
 * refused.
 */
#include <qel/graphics/texture/util.h>

#include "graphics/recording_fixture.h"

namespace qel::graphics::test {
namespace {

using namespace draw_util;
using enum ResolveCopyShaderIndex;

struct ResolveFixture : RecordingFixture {
  // Clears the record first, so an empty result means that this scene produced no resolve. Tests
  // that expect one call value(), which throws on an empty result and so fails them.
  std::optional<RecordedResolve> Resolve(std::string_view scene) {
    recorder.resolves.clear();
    Run("include common.scene\nsurface 640x480 msaa_samples=1X");
    Run(scene);
    if (recorder.resolves.empty()) return std::nullopt;
    return recorder.resolves.back();
  }
};

TEST_CASE_METHOD(ResolveFixture, "a resolve covers whole blocks of 8 pixels inside the scissor") {
  // x runs from 3.2 to 100.4 and y from 5.7 to 60.1, which widen outwards to 0 to 104 and 0 to 64:
  // 13 by 8 blocks.
  const auto rounded = Resolve(R"(
    set PA_SU_VTX_CNTL 0
    set RB_MODECONTROL edram_mode=Copy
    set RB_COPY_CONTROL 0 0x2000000 0x00400080 0x300
    vertices vf95 0x1000 f32 3.2 5.7 100.4 5.7 100.4 60.1
    draw RectangleList 3)")
                           .value();
  CHECK((rounded.info.coordinate_info.width_div_8 == 13 && rounded.info.height_div_8 == 8));
  CHECK(rounded.groups == std::array<u32, 2>{2, 8});

  // The pitch of 84 counts as 80, which cuts the 128 columns to 10 blocks, and the offset of -16
  // leaves 48 of the 64 rows, or 6 blocks.
  const auto shifted = Resolve(R"(
    set PA_SU_SC_MODE_CNTL vtx_window_offset_enable=1
    set PA_SC_WINDOW_OFFSET y=-16
    set RB_SURFACE_INFO surface_pitch=84
    resolve FRONT 128x64)")
                           .value();
  CHECK((shifted.info.coordinate_info.width_div_8 == 10 && shifted.info.height_div_8 == 6));
  CHECK(Errors() ==
        std::vector<std::string>{"Resolve region 0 <= x < 128 is outside the surface pitch 80"});
}

TEST_CASE_METHOD(ResolveFixture, "the source is addressed in EDRAM tiles") {
  // A tile holds 80 by 16 samples of 32 bits. In the first case (88, 24) is one tile right and one
  // row down, so the base is 8 + 1 = 9, with 8 pixels left over each way. 4X doubles both
  // directions. In the third case 64-bit pixels double the pitch, and 2040 + 16 + 2 = 2058 wraps
  // at 2048 to 10; the span starts at 11 because the 48 pixels left over reach past one tile.
  const struct {
    const char* scene;
    u32 pitch, base, offset_x, offset_y;
    std::array<u32, 3> span;  // base, row length, rows
  } cases[] = {
      {"resolve FRONT 640x480 rect=88,24,168,40", 8, 9, 1, 1, {9, 2, 2}},
      {"set RB_SURFACE_INFO msaa_samples=4X\nresolve FRONT 640x480 rect=40,8,88,16",
       16,
       17,
       0,
       0,
       {17, 2, 1}},
      {"set RB_COLOR2_INFO color_base=2040 color_format=32_32_FLOAT\n"
       "resolve FRONT 640x480 rect=128,16,136,24 copy_src_select=2",
       16,
       10,
       6,
       0,
       {11, 1, 1}},
      {"set RB_SURFACE_INFO msaa_samples=2X\nresolve FRONT 640x480 rect=0,8,8,24 copy_src_select=4",
       8,
       1032,
       0,
       0,
       {1032, 1, 2}},
  };
  for (const auto& [scene, pitch, base, offset_x, offset_y, span] : cases) {
    INFO(scene);
    const ResolveInfo info = Resolve(scene).value().info;
    const ResolveEdramInfo source = info.source_edram_info();
    CHECK(u32{source.pitch_tiles} == pitch);
    CHECK(u32{source.base_tiles} == base);
    CHECK(u32{info.coordinate_info.edram_offset_x_div_8} == offset_x);
    CHECK(u32{info.coordinate_info.edram_offset_y_div_8} == offset_y);
    std::array<u32, 3> actual;
    GetResolveEdramTileSpan(source, info.coordinate_info, info.height_div_8, actual[0], actual[1],
                            actual[2]);
    CHECK(actual == span);
  }
}

TEST_CASE_METHOD(ResolveFixture,
                 "the destination base and offsets address the rectangle's own texels") {
  const char* const formats[] = {"k_8", "5_6_5", "8_8_8_8", "32_32_FLOAT", "32_32_32_32_FLOAT"};
  // The index doubles as the size: formats[n] has texels of 2^n bytes, from 1 to 16.
  for (u32 bytes_log2 = 0; bytes_log2 < 5; ++bytes_log2) {
    for (const bool is_array : {false, true}) {
      INFO(formats[bytes_log2] << " array " << is_array);
      const ResolveInfo info =
          Resolve(fmt::format(
                      "resolve FRONT 640x480 rect=200,168,280,216 format={} is_array={:d} slice=2",
                      formats[bytes_log2], is_array))
              .value()
              .info;
      const auto offset = [&](u32 x, u32 y) -> u32 {
        return is_array ? texture_util::GetTiledOffset3D(x, y, 2, 640, 480, bytes_log2)
                        : texture_util::GetTiledOffset2D(x, y, 640, bytes_log2);
      };
      u32 misplaced = 0, outside = 0;
      for (u32 y = 0; y < 48; ++y) {
        for (u32 x = 0; x < 80; ++x) {
          const u32 address = 0x02000000 + offset(200 + x, 168 + y);
          misplaced += address != info.GetCopyDestAddress(x, y);
          // The unsigned difference also catches addresses before the start, since they wrap to
          // large values.
          outside += address - info.copy_dest_extent_start >= info.copy_dest_extent_length;
        }
      }
      CHECK(misplaced == 0);
      CHECK(outside == 0);
    }
  }
}

TEST_CASE_METHOD(ResolveFixture, "the fast copy shaders serve where nothing is converted") {
  // A color exponent bias or a conversion to another format needs a full shader, picked by the
  // destination's texel size. With copy_src_select=4 the depth buffer is read, so the 64-bit color
  // format and the bias do not rule out the fast 32-bit shader.
  const struct {
    const char* source_format;
    const char* samples;
    const char* resolve;
    ResolveCopyShaderIndex shader;
    u32 sample_select = 0;
  } cases[] = {
      {"8_8_8_8", "2X", "copy_sample_select=3", kFast32bpp1x2xMSAA, 1},
      {"8_8_8_8_GAMMA", "4X", "", kFast32bpp4xMSAA},
      {"32_32_FLOAT", "1X", "format=32_32_FLOAT copy_sample_select=4", kFast64bpp1x2xMSAA},
      {"16_16_16_16_FLOAT", "4X", "format=16_16_16_16_FLOAT", kFast64bpp4xMSAA},
      {"8_8_8_8", "1X", "exp_bias=1", kFull32bpp},
      {"8_8_8_8", "2X", "copy_sample_select=6", kFull32bpp, 4},
      {"8_8_8_8", "4X", "copy_sample_select=7 format=8_A", kFull8bpp, 6},
      {"8_8_8_8", "1X", "format=5_6_5", kFull16bpp},
      {"16_16_16_16", "1X", "format=16_16_16_16", kFull64bpp},
      {"32_FLOAT", "1X", "format=32_32_32_32_FLOAT", kFull128bpp},
      {"8_8_8_8", "1X", "format=DXT1", kUnknown},
      {"32_32_FLOAT", "2X", "copy_src_select=4 copy_sample_select=6 exp_bias=1",
       kFast32bpp1x2xMSAA},
      {"8_8_8_8", "4X", "copy_src_select=4 copy_sample_select=5", kFast32bpp4xMSAA, 2},
  };
  for (const auto& [source_format, samples, resolve, shader, sample_select] : cases) {
    INFO(source_format << ' ' << samples << ' ' << resolve);
    const auto result =
        Resolve(
            fmt::format("set RB_COLOR_INFO color_format={}\nset RB_SURFACE_INFO msaa_samples={}\n"
                        "resolve FRONT 64x64 {}",
                        source_format, samples, resolve))
            .value();
    CHECK(result.shader == shader);
    CHECK(u32(result.info.copy_dest_coordinate_info.copy_sample_select) == sample_select);
    CHECK((result.info.copy_dest_extent_length == 0) == (shader == kUnknown));
  }
  CHECK(Logged("Incorrect resolve sample selected for 2-sample color: 6, treating like 4") == 1);
  // The 16_16 source lowers the bias by 5, so -7 becomes -12.
  const auto truncated =
      Resolve("set RB_COLOR_INFO color_format=16_16\nresolve FRONT 64x64 exp_bias=-7");
  CHECK(i32{truncated->info.copy_dest_info.exp_bias} == -12);
}

TEST_CASE_METHOD(ResolveFixture, "resolves that make no sense are refused") {
  // Three corners of two floats take 6 words, so a size of 8 is refused, and 24 bytes from
  // 0x1FFFFFF0 would end at 0x20000008, past the 512 MiB of memory.
  const std::pair<const char*, const char*> cases[] = {
      {"resolve FRONT 64x64 copy_command=2", "Unsupported resolve copy command 2"},
      {"set RB_SURFACE_INFO msaa_samples=3\nresolve FRONT 64x64", "8x MSAA requested"},
      {"resolve FRONT 64x64 rect=0,480,64,500", "Resolve region is empty"},
      {"set RB_MODECONTROL 6\nvertices vf95 0x1000 size=8\ndraw RectangleList 3",
       "Unsupported resolve vertex buffer"},
      {"set RB_MODECONTROL 6\nvertices vf95 0x1FFFFFF0 size=6\ndraw RectangleList 3",
       "A resolve rectangle at 1FFFFFF0"},
  };
  for (const auto& [scene, message] : cases) {
    INFO(scene);
    CHECK_FALSE(Resolve(scene));
    CHECK(Logged(message) == 1);
  }
}

}  // namespace
}  // namespace qel::graphics::test
