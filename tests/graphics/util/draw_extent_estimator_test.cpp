/*
 * Runs scenes and compares the recorded bound on the rows of a draw, max_y, with the expected one.
 * With clipping, the viewport and scissor give the bound; without it, the vertex shader is run on
 * the CPU to find the lowest vertex.
 */
#include "graphics/recording_fixture.h"

namespace qel::graphics::test {
namespace {

TEST_CASE_METHOD(RecordingFixture, "a clipped draw ends with its viewport or its scissor") {
  // Registers carry over from case to case, so the order matters: the offset of -20 still applies
  // in the last two, giving 50 + 50 - 20 = 80 and 720 - 20 = 700.
  const std::pair<const char*, u32> cases[] = {
      {"set PA_SU_VTX_CNTL 0\nset PA_CL_VPORT_YSCALE -240 240", 480},
      {"set PA_CL_VPORT_YSCALE -240 600", 720},
      {"set PA_CL_VPORT_YSCALE nan", 0},
      {"set PA_SC_WINDOW_OFFSET y=-20", 700},
      {"set PA_CL_VPORT_YSCALE 50 50\nset PA_SU_SC_MODE_CNTL vtx_window_offset_enable=1", 80},
      {"set PA_CL_VPORT_YSCALE 50 50\nset PA_CL_CLIP_CNTL clip_disable=1", 700},
  };
  for (const auto& [changes, rows] : cases) {
    INFO(changes);
    Run(fmt::format("include common.scene\nsurface 1280x720\n{}\ndraw TriangleList 3", changes));
    CHECK(recorder.draws.back().max_y == rows);
  }
}

TEST_CASE_METHOD(RecordingFixture, "an unclipped draw ends with its lowest vertex") {
  SetVariable("execute_unclipped_draw_vs_on_cpu", "true");
  const char* const setup = R"(
    include common.scene
    surface 8192x8192 msaa_samples=1X
    set PA_CL_CLIP_CNTL clip_disable=1
    set PA_CL_VTE_CNTL 0
    set PA_SU_SC_MODE_CNTL 0
    set VGT_INDX_OFFSET 0
    set PA_SU_POINT_MINMAX min_size=16 max_size=80
    vertices vf0 0x1000 f32  # position, then point size, edge flag and kill
      0 20.5 0 2   6 0 -0 0
      0  500 0 1   0 0  1 0
      0   30 0 1 100 0  0 0
      0   40 0 1  -1 0  0 0
    vertex_shader
      exec
        vfetch_full r1, r0.x, vf0, DataFormat=FMT_32_32_32_32_FLOAT, Stride=8
        vfetch_mini r2, Offset=4, DataFormat=FMT_32_32_32_32_FLOAT
      alloc position
      exece
        max oPos, r1, r1
        max oPts, r2, r2)";
  // Vertex 0 lies at 20.5 / 2 = 10.25, short of the centre of row 10, so 10 rows are covered; more
  // samples or a half-pixel shift bring in an eleventh. Vertex 1 is killed and does not count.
  // Index 0xFF000003 is cut to 24 bits and gives vertex 3. A point size of 100 is limited to a
  // radius of 80 / 16 = 5, so 30 + 5 = 35. The last two cases fall back to the full 8192 rows.
  const std::pair<const char*, u32> cases[] = {
      {"draw LineList 0", 0},
      {"draw LineList 2", 10},
      {"set RB_SURFACE_INFO msaa_samples=2X\ndraw LineList 2", 11},
      {"set PA_SU_VTX_CNTL 0\ndraw LineList 2", 11},
      {"set PA_CL_VTE_CNTL vtx_xy_fmt=1 y_scale_enable=1\nset PA_CL_VPORT_YSCALE 4\ndraw LineList "
       "2",
       82},
      {"draw_indexed LineList 0x2000 u16 1 1", 0},
      {"draw_indexed LineList 0x2000 u32 0 0xFF000003", 40},
      {"set VGT_MULTI_PRIM_IB_RESET_INDX 3\nset PA_SU_SC_MODE_CNTL primitive_reset_enable=1\n"
       "draw_indexed LineStrip 0x2000 u16 2 3",
       30},
      {"set VGT_INDX_OFFSET 3\nset VGT_MAX_VTX_INDX 2\ndraw LineList 1", 30},
      {"draw PointList 1", 13},
      {"draw_indexed PointList 0x2000 u16 2", 35},
      {"draw_indexed PointList 0x2000 u16 3", 41},
      {"set PA_SC_WINDOW_SCISSOR_BR x=100\ndraw LineList 2", 8192},
      {"set VGT_OUTPUT_PATH_CNTL 1\ndraw TrianglePatch 1", 8192},
  };
  for (const auto& [draw, rows] : cases) {
    INFO(draw);
    recorder.draws.clear();
    Run(setup);
    Run(draw);
    CHECK(recorder.draws.at(0).max_y == rows);
  }
}

}  // namespace
}  // namespace qel::graphics::test
