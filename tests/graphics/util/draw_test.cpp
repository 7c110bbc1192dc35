/*
 * Runs draws with small changes to a common state and checks the host state derived from the
 * guest's registers, from viewport and scissor to memory export ranges. Some results are read from
 * the recorded draw, others by calling the helpers on the registers that the scene left behind.
 * Registers keep their values between runs within a test, so later steps can build on earlier
 * ones.
 */
#include <catch2/catch_approx.hpp>

#include "graphics/recording_fixture.h"

namespace qel::graphics::test {
namespace {

using Catch::Approx;
using namespace draw_util;

struct DrawFixture : RecordingFixture {
  // A draw with the common state and these changes.
  const RecordedDraw& Draw(std::string_view changes) {
    // These registers are reset after the include, so that a value set by one case does not reach
    // the next.
    Run("include common.scene\nset PA_SU_SC_MODE_CNTL 0\nset PA_SC_WINDOW_OFFSET 0\nset "
        "RB_DEPTHCONTROL 0");
    Run(changes);
    Run("draw TriangleList 3");
    return recorder.draws.back();
  }
};

TEST_CASE_METHOD(DrawFixture,
                 "the host viewport and the NDC transform together are the guest's viewport") {
  // With PA_SU_VTX_CNTL 0 there is a shift of half a pixel: 0.5 / 640 = 1 / 1280. The offset of
  // -32 leaves pixels 0 to 32 of a viewport from -32 to 32, so the transform becomes x * 2 - 1 to
  // keep the guest's positions.
  const struct {
    const char* changes;
    std::array<u32, 4> rect;
    std::array<float, 4> ndc;  // scale x, offset x, scale y, offset y
  } cases[] = {
      {"surface 1280x720", {0, 0, 1280, 720}, {1, 0, -1, 0}},
      {"surface 1280x720\nset PA_SU_VTX_CNTL 0", {0, 0, 1280, 720}, {1, 1 / 1280.f, -1, 1 / 720.f}},
      {"set PA_CL_VPORT_XSCALE 32 -40", {0, 0, 0, 64}, {1, 0, -1, 0}},
      {"set PA_CL_VPORT_XSCALE nan", {0, 0, 0, 64}, {1, 0, -1, 0}},
      {"set PA_SC_WINDOW_OFFSET x=-32 y=8\nset PA_SU_SC_MODE_CNTL vtx_window_offset_enable=1",
       {0, 8, 32, 64},
       {2, -1, -1, 0}},
      {"set PA_CL_CLIP_CNTL clip_disable=1\nset PA_CL_VTE_CNTL 0",
       {0, 0, 8192, 8192},
       {1 / 4096.f, -1, 1 / 4096.f, -1}},
  };
  for (const auto& [changes, rect, ndc] : cases) {
    INFO(changes);
    const ViewportInfo v = Draw(changes).viewport;
    CHECK(std::array{v.xy_offset[0], v.xy_offset[1], v.xy_extent[0], v.xy_extent[1]} == rect);
    const float actual[] = {v.ndc_scale[0], v.ndc_offset[0], v.ndc_scale[1], v.ndc_offset[1]};
    for (u32 i = 0; i < 4; ++i) CHECK(actual[i] == Approx(ndc[i]));
  }

  Draw("set PA_CL_VPORT_XOFFSET 40");
  ViewportInfo v;
  // The viewport spans x from 8 to 72. At twice the size that is 16 to 144, cut at the limit of
  // 128 to a width of 112, while 64 rows at three times the size make 192.
  GetHostViewportInfo(regs, 2, 3, true, 128, 1000, true, {}, false, false, false, v);
  CHECK(std::array{v.xy_offset[0], v.xy_extent[0], v.xy_extent[1]} ==
        std::array<u32, 3>{16, 112, 192});
  CHECK(v.ndc_scale[1] == 1);
}

TEST_CASE_METHOD(DrawFixture, "the depth range is one that the host accepts") {
  // A range of 0.25 to 2.25 is cut at 1, and a reversed one is sorted with a negative NDC scale.
  // In the last case 0.50000006, the next float above 0.5, is rounded for D24FS8 and the range
  // halved, so the exact comparison holds.
  const struct {
    const char* changes;
    std::array<float, 4> z;  // minimum, maximum, NDC scale, NDC offset
  } cases[] = {
      {"set PA_CL_VPORT_ZSCALE 2 0.25", {0.25f, 1, 1, 0}},
      {"set PA_CL_VPORT_ZSCALE -1 1", {0, 1, -1, 1}},
      {"set PA_CL_VPORT_ZSCALE 0.25 0.5\nset PA_CL_CLIP_CNTL 0", {0.25f, 0.75f, 0.5f, 0.5f}},
      {"set PA_CL_VPORT_ZSCALE 0.25 0.5\nset PA_CL_CLIP_CNTL clip_disable=1", {0, 1, 0.25f, 0.5f}},
      {"set PA_CL_VPORT_ZSCALE 0.5 0.50000006\nset RB_DEPTH_INFO depth_format=D24FS8\nset "
       "RB_DEPTHCONTROL z_enable=1",
       {0.25f, 0.5f, 1, 0}},
  };
  for (const auto& [changes, z] : cases) {
    INFO(changes);
    const ViewportInfo v = Draw(changes).viewport;
    CHECK(std::array{v.z_min, v.z_max, v.ndc_scale[2], v.ndc_offset[2]} == z);
  }
}

TEST_CASE_METHOD(DrawFixture,
                 "the scissor is the overlap of the window, the screen and the surface") {
  // A scissor whose end lies before its start becomes empty instead of wrapping. The offset of -8
  // moves 0 to 64 to -8 to 56, and the part left of the surface is dropped.
  const std::pair<const char*, std::array<u32, 4>> cases[] = {
      {"set PA_SC_WINDOW_SCISSOR_TL 0x000A000A 0x00050005", {10, 10, 0, 0}},
      {"set PA_SC_WINDOW_OFFSET x=-8 y=4", {0, 4, 56, 64}},
      {"set PA_SC_WINDOW_OFFSET x=-8 y=4\nset PA_SC_WINDOW_SCISSOR_TL window_offset_disable=1",
       {0, 0, 64, 64}},
      {"set RB_SURFACE_INFO surface_pitch=40", {0, 0, 40, 64}},
      {"set PA_SC_SCREEN_SCISSOR_TL x=-5 y=3\nset PA_SC_SCREEN_SCISSOR_BR x=20 y=30",
       {0, 3, 20, 27}},
  };
  for (const auto& [changes, rect] : cases) {
    INFO(changes);
    const Scissor s = Draw(changes).scissor;
    CHECK(std::array{s.offset[0], s.offset[1], s.extent[0], s.extent[1]} == rect);
  }
}

TEST_CASE_METHOD(DrawFixture, "state that has no effect is normalized away") {
  Draw(
      "set RB_DEPTHCONTROL z_enable=1 z_func=Always stencil_enable=1\nset RB_COLOR_INFO "
      "color_format=16_16");
  Shader& shader = *recorder.active_pixel_shader();
  string::StringBuffer text;
  shader.AnalyzeUcode(text);
  // An Always test that writes no depth is dropped while stencil stays: 0x70 for the function plus
  // 1. Further down, the depth write keeps the test, which gives 0x70 + 4 + 2 + 1 = 0x77.
  CHECK(GetNormalizedDepthControl(regs).value == 0x71);
  Run("set RB_COLOR_MASK 0x2F13");
  // Each hex digit is a target, lowest first. Mask 3 covers both channels of 16_16 and widens to
  // F, and target 2 is cleared because 0b1011 leaves it out. The mask of 4 below selects a channel
  // that 16_16 lacks.
  CHECK(GetNormalizedColorMask(regs, 0b1011) == 0x201F);
  CHECK(IsPixelShaderNeededWithRasterization(shader, regs));
  Run("set RB_COLOR_MASK 4");
  CHECK_FALSE(IsPixelShaderNeededWithRasterization(shader, regs));
  Run("set RB_COLORCONTROL alpha_test_enable=1 alpha_func=Less");
  CHECK(IsPixelShaderNeededWithRasterization(shader, regs));

  Run("set RB_MODECONTROL edram_mode=DepthOnly\nset RB_COLOR_MASK 15\nset RB_DEPTHCONTROL "
      "z_write_enable=1");
  // The alpha test is still enabled from the step before, but in DepthOnly mode it does not call
  // for the shader.
  CHECK_FALSE(IsPixelShaderNeededWithRasterization(shader, regs));
  CHECK(GetNormalizedColorMask(regs, 1) == 0);
  CHECK(GetNormalizedDepthControl(regs).value == 0x77);
  CHECK(IsRasterizationPotentiallyDone(regs, true));
  Run("set PA_SU_SC_MODE_CNTL cull_front=1 cull_back=1");
  CHECK_FALSE(IsRasterizationPotentiallyDone(regs, true));
  Run("set SQ_PROGRAM_CNTL vs_export_mode=Multipass");
  CHECK(IsRasterizationPotentiallyDone(regs, false));
  SetVariable("gpu_rasterize_multipass", "false");
  CHECK_FALSE(IsRasterizationPotentiallyDone(regs, false));
}

TEST_CASE_METHOD(DrawFixture, "the polygon offset is that of a face that is drawn") {
  // The registers hold scale 1 and offset 2 for front faces, 3 and 6 for back faces, so the offset
  // is twice the scale whichever is picked. Primitives that are not polygons take the front
  // values, and only with the para flag.
  const struct {
    const char* mode;
    bool polygonal;
    float scale;
  } cases[] = {
      {"poly_offset_front_enable=1 poly_offset_back_enable=1", true, 1},
      {"poly_offset_front_enable=1 poly_offset_back_enable=1 cull_front=1", true, 3},
      {"poly_offset_back_enable=1 cull_back=1 poly_offset_para_enable=1", true, 0},
      {"poly_offset_front_enable=1 poly_offset_back_enable=1", false, 0},
      {"poly_offset_para_enable=1", false, 1},
  };
  for (const auto& [mode, polygonal, expected] : cases) {
    Run(fmt::format("set PA_SU_POLY_OFFSET_FRONT_SCALE 1 2 3 6\nset PA_SU_SC_MODE_CNTL 0 {}",
                    mode));
    float scale, offset;
    GetPreferredFacePolygonOffset(regs, polygonal, scale, offset);
    CHECK((scale == expected && offset == 2 * expected));
  }
}

TEST_CASE_METHOD(DrawFixture, "export streams become one range for each base address") {
  // Streams 0 and 1 share base 0x100, where 16 * 4 = 64 and 8 * 16 = 128 bytes give one range of
  // the larger size. Stream 2 has 5 * 1 bytes.
  std::string scene = R"(
set SQ_VS_CONST base=8
constants vs c8
  0x40000100 0x4B000000 0x4B000600 0x4B000010  # 16 elements of 8_8_8_8
  0x40000100 0x4B000000 0x4B002600 0x4B000008  # 8 of 32_32_32_32_FLOAT
  0x40000200 0x4B000000 0x4B000200 0x4B000005  # 5 of 8
  0x40000300 0x4B000000 0x4B001200 0x4B000005  # DXT1
  0x00000400 0x4B000000 0x4B000600 0x4B000005  # no stream
vertex_shader
)";
  for (u32 stream = 0; stream < 5; ++stream) {
    // The last block has to be exece, which ends the program.
    scene += fmt::format(" alloc export = 1\n {}\n mad eA, r0, c9, c{}\n max eM0, r0, r0\n",
                         stream == 4 ? "exece" : "exec", stream);
  }
  CHECK(Draw(scene).export_ranges == std::vector<MemExportRange>{{0x100, 128}, {0x200, 5}});
  CHECK(Errors() == std::vector<std::string>{"Unsupported memexport format k_DXT1"});
}

}  // namespace
}  // namespace qel::graphics::test
