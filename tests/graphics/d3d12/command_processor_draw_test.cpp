/*
 * Replays small scenes through the Direct3D 12 back end and compares the captured pictures with
 * pictures computed here. Many checks use a picture of 128x64 pixels with 16-pixel cells, where a
 * draw lights an 8x8 square, so a lost, stale or misplaced draw shows up as a wrong cell. A Replay
 * keeps its registers, memory and caches between runs, which the tests of changing state depend
 * on, while Render takes a scene and settings in one call. Log messages are counted where a
 * picture cannot show the reason.
 */
#include <qel/log_config.h>

#include <catch2/generators/catch_generators.hpp>
#include <cmath>
#include <cstring>

#include "death.h"
#include "gpu_device.h"
#include "graphics/d3d12/picture.h"
#include "graphics/graphics_system.h"

namespace qel::test {
namespace {

using gpureplay::Image;
using gpureplay::Replay;

constexpr u32 kWhite = 0xFFFFFF, kRed = 0xFF0000, kGreen = 0x00FF00, kBlue = 0x0000FF;
constexpr u32 kAny = ExpectedPicture::kAny;

// For a variable that takes effect at once.
void CheckWithAndWithout(const char* variable, const char* scene, const ExpectedPicture& expected) {
  Replay replay;
  // The same Replay serves both values, so the second run also shows that the switch works on a
  // live device with filled caches.
  for (const char* value : {"true", "false"}) {
    CAPTURE(value);
    replay.SetVariable(variable, value);
    replay.RunFile(scene);
    CHECK(expected.Difference(replay.Capture()) == "");
  }
  CHECK(replay.Errors().empty());
}

TEST_CASE("A frame has a clear and a colored triangle behind a bar") {
  const u32 scale = GENERATE(1, 2);
  const u32 size = 64 * scale;
  ExpectedPicture expected(size, size);
  for (u32 y = 0; y < size; ++y) {
    for (u32 x = 0; x < size; ++x) {
      const float right = (x + 0.5f) / size, down = (y + 0.5f) / size;
      // Weights of a triangle with red at the top center, green at the bottom right and blue at
      // the bottom left; they add up to 1. At right 0.5 and down 0.75 they are 0.25, 0.375 and
      // 0.375. A negative green or blue weight lies outside.
      const float red = 1 - down, green = right - red / 2, blue = down - green;
      const bool bar = down > 7 / 16.0f && down < 9 / 16.0f;
      expected.Set(x, y,
                   bar                     ? Rgb(0.4f, 0.4f, 0.4f)
                   : green > 0 && blue > 0 ? Rgb(red, green, blue)
                                           : Rgb(0, 0, 0.2f));
    }
  }
  CHECK(expected.Difference(
            Render("draws/frame.scene", {{"resolution_scale", std::to_string(scale)}}), 1) == "");
}

TEST_CASE("Every primitive type and index format draws its shape") {
  ExpectedPicture expected;
  for (u32 column = 0; column < 6; ++column) expected.Square(column, 0, kWhite);
  for (u32 column = 0; column < 8; ++column) expected.Square(column, 1, kRed);
  for (u32 column = 0; column < 4; ++column) {
    if (column < 3) expected.Fill(16 * column + 2, 34, 12, 4, kGreen);
    expected.Fill(16 * column + 2, 42, 12, 4, kGreen);
  }
  constexpr u32 kCyan = 0x00FFFF;
  for (u32 column = 0; column < 3; ++column) {
    const u32 left = 16 * column + 4;
    // Column 0 shows the top and bottom edges alone, column 1 adds the right one and column 2
    // closes the outline, as a list, a strip and a loop do.
    expected.Fill(left, 52, 8, 1, kCyan);
    expected.Fill(left, 59, 8, 1, kCyan);
    if (column >= 1) expected.Fill(left + 7, 52, 1, 8, kCyan);
    if (column == 2) expected.Fill(left, 52, 1, 8, kCyan);
    // Whether a line includes its ends is the driver's choice.
    for (const u32 corner : {0, 1, 2, 3})
      expected.Set(left + corner % 2 * 7, 52 + corner / 2 * 7, kAny);
  }
  expected.Fill(53, 54, 6, 4, kCyan);
  for (const auto [x, size] : {std::pair{72u, 4u}, {88, 8}, {104, 2}, {120, 8}}) {
    expected.Fill(x - size / 2, 56 - size / 2, size, size, kCyan);
  }
  CheckWithAndWithout("d3d12_index_buffer_whole_shared_memory", "draws/primitives.scene", expected);
}

TEST_CASE(
    "Culling, clipping, blending and the alpha, stencil and depth tests follow the registers") {
  const std::string path = GENERATE("rtv", "rov");
  ExpectedPicture expected;
  expected.Square(0, 0, kWhite);
  expected.Fill(84, 4, 4, 8, kWhite);
  expected.Fill(100, 4, 8, 4, kWhite);

  expected.Fill(0, 16, 80, 16, Rgb(0.8f, 0.6f, 0.2f));
  // The source color 0.2, 0.4, 1.0 has a weight of 0.25 here, so red falls from 0.8 to 0.65 and
  // blue rises from 0.2 to 0.4.
  expected.Square(0, 1,
                  Rgb(std::lerp(0.8f, 0.2f, 0.25f), std::lerp(0.6f, 0.4f, 0.25f),
                      std::lerp(0.2f, 1.0f, 0.25f)));
  // Background minus source. Blue would be 0.2 - 1.0 and is clamped to 0.
  expected.Square(1, 1, Rgb(0.8f - 0.2f, 0.6f - 0.4f, 0));
  expected.Square(2, 1, Rgb(0.2f, 0.4f, 0.2f));
  expected.Square(3, 1, Rgb(0.2f, 0.4f * 0.5f, 0.2f));
  // Green alone comes from the source, while red and blue keep the background.
  expected.Square(4, 1, Rgb(0.8f, 0.4f, 0.2f));

  expected.Square(0, 2, 0xFFFF00);
  // Half of this cell is lit in a dither pattern. The picture leaves it open, and the count of
  // 0xFFFF00 below finds its 32 pixels beside the 64 of cell 0.
  expected.Square(2, 2, kAny);
  expected.Fill(8, 52, 4, 8, 0xFF00FF);
  expected.Fill(28, 52, 4, 8, 0xFF00FF);

  const Image image = Render("draws/output.scene", {{"render_target_path_d3d12", path}});
  CHECK(expected.Difference(image, 1) == "");
  // With one sample, the dither offsets result in the thresholds 1/4, 1/2, 3/4 and 1 in a 2x2
  // block.
  CHECK(image.Count(0xFFFF00) == 64 + 32);
}

TEST_CASE("A face that is filled with lines is drawn as an outline") {
  Replay replay({.variables = {{"render_target_path_d3d12", GENERATE("rtv", "rov")}}});
  // Corners at .5 put the lines through pixel centers. The modes differ between the faces, so
  // choosing the wrong face would fill the triangle and light (10, 10).
  replay.Run(fmt::format(R"(
include grid.scene
vertices vf0 0x101000 f32 4.5 4.5 0    24.5 4.5 0    4.5 24.5 0
set PA_SU_SC_MODE_CNTL 0 poly_mode=1 poly_type_front=Triangles poly_type_back=Lines
draw TriangleList 3{})",
                         kPresentGrid));
  const Image image = replay.Capture();
  CHECK((image.Pixel(10, 4) == kWhite && image.Pixel(4, 10) == kWhite && image.Pixel(10, 10) == 0));
}

TEST_CASE("Invalidating the GPU's memory uploads what was written behind the watches") {
  Replay replay;
  replay.Run("include grid.scene\ndraw TriangleFan 4");
  // The physical view is not watched. This moves the square one cell to the right.
  float* vertices = replay.memory().TranslatePhysical<float*>(0x100000);
  // Guest floats are big-endian, so x is swapped, moved and swapped back. Each vertex has three
  // floats, hence the stride of 3.
  for (u32 i = 0; i < 4; ++i) vertices[3 * i] = byte_swap(byte_swap(vertices[3 * i]) + 16);
  static_cast<graphics::GraphicsSystem&>(replay.graphics_system()).InvalidateGpuMemory();
  replay.Run(fmt::format("draw TriangleFan 4{}", kPresentGrid));
  ExpectedPicture expected;
  expected.Square(0, 0, kWhite);
  expected.Square(1, 0, kWhite);
  CHECK(expected.Difference(replay.Capture()) == "");
}

TEST_CASE("An unused color target between two used ones is skipped") {
  ExpectedPicture expected;
  expected.Square(0, 0, kRed);
  expected.Square(4, 0, kBlue);
  CHECK(expected.Difference(Render("draws/target_gap.scene")) == "");
}

TEST_CASE("Float depth has the guest's precision when it is converted in the pixel shader") {
  // Bit n of equal_cells stands for column n: 0b1011 lights columns 0, 1 and 3, and leaves column
  // 2 dark when rounding is on.
  const auto [convert, round, equal_cells] = GENERATE(table<const char*, const char*, u32>(
      {{"false", "false", 0b0001}, {"true", "false", 0b1111}, {"true", "true", 0b1011}}));
  CAPTURE(convert, round);
  ExpectedPicture expected;
  for (u32 column = 0; column < 4; ++column) {
    if (equal_cells >> column & 1) expected.Square(column, 0, kWhite);
  }
  CHECK(expected.Difference(
            Render("draws/float_depth.scene", {{"depth_float24_convert_in_pixel_shader", convert},
                                               {"depth_float24_round", round}})) == "");
}

TEST_CASE("The viewport follows a change of the depth format alone") {
  // Host targets hold float depth halved, so a stale viewport would write 0.375 here.
  Replay replay({.variables = {{"readback_resolve", "full"}}});
  // Both draws put the square at depth 0.75. The second changes the depth format and base without
  // touching the viewport registers, and its depth is resolved to memory.
  replay.Run(R"(
include grid.scene
set RB_DEPTHCONTROL 0 z_enable=1 z_write_enable=1 z_func=LessEqual
constants vs c2 0 0 0.75 0
set RB_DEPTH_INFO depth_base=1536 depth_format=D24FS8
draw TriangleFan 4
set RB_DEPTH_INFO depth_base=1024 depth_format=D24S8
draw TriangleFan 4
resolve 0x3000000 8x8 rect=0,0,8,8 copy_src_select=4
)");
  u32 nearest = ~0u;
  for (u32 offset = 0; offset < 1024; offset += 4) {
    // The low 8 bits are stencil. Zero words are skipped, and the minimum picks a stale 0.375 over
    // any farther depth.
    if (const u32 word = replay.Read32(0x3000000 + offset)) nearest = std::min(nearest, word >> 8);
  }
  CHECK(std::abs(nearest / 16777215.0 - 0.75) < 1e-6);
}

TEST_CASE("A draw follows a change of the window offset alone") {
  Replay replay;
  // The offset of 32 and 16 pixels moves the square two cells right and one down. It goes back to
  // 0 so that it does not reach the commands in kPresentGrid.
  replay.Run(fmt::format(R"(
include grid.scene
set PA_SU_SC_MODE_CNTL vtx_window_offset_enable=1
draw TriangleFan 4
set PA_SC_WINDOW_OFFSET x=32 y=16
draw TriangleFan 4
set PA_SC_WINDOW_OFFSET 0{})",
                         kPresentGrid));
  ExpectedPicture expected;
  expected.Square(0, 0, kWhite);
  expected.Square(2, 1, kWhite);
  CHECK(expected.Difference(replay.Capture()) == "");
}

TEST_CASE("A draw still reaches all its targets after one has taken over tiles") {
  // The targets of the last two draws are the same, but only the taller one needs the depth tiles
  // that a color target holds.
  Replay replay;
  // The first draw leaves color in tiles from 1028 on. The second is cut to 16 rows, and the third
  // raises the limit to 64 and draws 32 rows further down, in cell (1, 2).
  replay.Run(fmt::format(R"(
include grid.scene
set RB_COLOR_INFO color_base=1028
draw TriangleFan 4
set RB_COLOR_INFO color_base=0
set RB_DEPTHCONTROL 0 z_enable=1 z_write_enable=1 z_func=Always
set PA_SC_WINDOW_SCISSOR_BR y=16
draw TriangleFan 4
set PA_SC_WINDOW_SCISSOR_BR y=64
constants vs c2 16 32 0 0
draw TriangleFan 4{})",
                         kPresentGrid));
  ExpectedPicture expected;
  expected.Square(0, 0, kWhite);
  expected.Square(1, 2, kWhite);
  CHECK(expected.Difference(replay.Capture()) == "");
}

TEST_CASE("A draw sees rewritten vertices and every way of changing constants") {
  ExpectedPicture expected;
  u32 column = 0;
  for (const u32 color : {kWhite, kWhite, kRed, kGreen, kBlue, kRed, kBlue})
    expected.Square(column++, 0, color);
  CheckWithAndWithout("gpu_skip_redundant_constant_writes", "draws/changes.scene", expected);
}

TEST_CASE("A resolved texture is sampled by later draws") {
  const u32 scale = GENERATE(1, 2);
  ExpectedPicture expected;
  expected.Square(0, 0, Rgb(1, 0.4f, 0));
  expected.Fill(28, 4, 24, 8, Rgb(0, 0.4f, 1));
  expected.Fill(76, 4, 24, 8, Rgb(1, 0.4f, 0));
  // The picture is described at scale 1; the last argument makes Difference compare it with the
  // enlarged capture, without any tolerance.
  CHECK(expected.Difference(
            Render("draws/render_to_texture.scene", {{"resolution_scale", std::to_string(scale)}}),
            0, scale) == "");
}

TEST_CASE("Every read waits for the write before it") {
  // Set before the Replay is built and released after it, so the synchronization checks cover its
  // whole life. Hazards arrive as errors; no picture is compared.
  const LayerSwitches switches("validate_sync");
  Replay replay({.variables = {{"resolution_scale", GENERATE("1", "2")}}});
  for (const char* name : {"frame", "render_to_texture", "memexport", "output"})
    replay.RunFile(fmt::format("draws/{}.scene", name));
  CHECK(replay.Errors().empty());
}

TEST_CASE("Patches are tessellated in each mode") {
  const Image image = Render("draws/tessellation.scene");
  // The value of 4t(1 - t), interpolated between the ends of equal segments.
  const auto curve = [](float t, float segments) {
    // Height of the curve at the end of a segment. Near t = 0.5 three segments give a flat 8/9, as
    // the ends at 1/3 and 2/3 are equally high, while four come close to 1.
    const auto at = [&](float end) { return 4 * end / segments * (1 - end / segments); };
    const float start = std::floor(t * segments);
    return std::lerp(at(start), at(start + 1), t * segments - start);
  };
  // Fractional partitioning of the factor 3 has four segments of which only the middle is fixed.
  const struct {
    u32 column, top_segments, left_segments, position;
    float index;
  } kCases[] = {{0, 3, 3, 32, 8}, {0, 3, 3, 10, 8}, {1, 4, 4, 32, 8},
                {2, 3, 3, 32, 4}, {3, 4, 4, 32, 4}, {4, 4, 2, 16, 1}};
  for (const bool quad : {false, true}) {
    for (auto [column, top_segments, left_segments, position, index] : kCases) {
      CAPTURE(quad, column, position);
      // The triangle's first edge is its left one.
      if (!quad) std::swap(top_segments, left_segments);
      const u32 left = 64 * column, top = 64 * quad;
      const float t = (position + 0.5f) / 64;
      // The pixel centers are half a pixel inside the patch.
      constexpr u32 kTolerance = 7;
      // Red and green carry the curve of the top and the left edge. Each mask hides the channel
      // that belongs to the other edge, which need not be 0 half a pixel inside.
      CHECK(gpureplay::IsNear(image.Pixel(left + position, top) & 0xFF00FF,
                              Rgb(curve(t, top_segments), 0, index / 10), kTolerance));
      CHECK(gpureplay::IsNear(image.Pixel(left, top + position) & 0x00FF00,
                              Rgb(0, curve(t, left_segments), 0), kTolerance));
      // 50 + 50 is beyond the triangle's diagonal at 64, so just the quad covers this pixel.
      CHECK((image.Pixel(left + 50, top + 50) != 0) == quad);
    }
  }
}

void CheckRoutes(const std::string& scene) {
  CAPTURE(scene);
  const Image reference = Render(scene, {{"async_shader_compilation", "false"}});
  // The defaults, then one changed setting at a time, so that a mismatch points to a single mode.
  const gpureplay::Variables kRoutes[] = {
      {}, {{"d3d12_bindless", "false"}}, {{"d3d12_async_submission", "false"}}};
  for (const gpureplay::Variables& route : kRoutes) {
    CAPTURE(&route - kRoutes);
    // The second pair of parentheses keeps Catch2 from taking the comparison apart and printing
    // both images.
    CHECK((Render(scene, route).data == reference.data));
  }
}

TEST_CASE("Binding, submission and compilation modes give the same picture") {
  CheckRoutes("draws/render_to_texture.scene");
}

TEST_CASE("Binding, submission and compilation modes give the same picture in every scene",
          "[.slow]") {
  for (const char* name : {"frame", "primitives", "output", "target_gap", "float_depth", "changes",
                           "memexport", "occlusion", "tessellation"}) {
    CheckRoutes(fmt::format("draws/{}.scene", name));
  }
}

TEST_CASE("Scenes keep their shapes at twice the resolution", "[.slow]") {
  for (const char* name : {"target_gap", "float_depth", "changes", "memexport", "occlusion"}) {
    CAPTURE(name);
    const std::string scene = fmt::format("draws/{}.scene", name);
    const Image reference = Render(scene);
    ExpectedPicture expected;
    for (u32 i = 0; i < 128 * 64; ++i)
      expected.Set(i % 128, i / 128, reference.Pixel(i % 128, i / 128));
    CHECK(expected.Difference(Render(scene, {{"resolution_scale", "2"}}), 0, 2) == "");
  }
}

TEST_CASE("Clearing the caches while work is in flight changes no picture") {
  Replay replay({.variables = {{"d3d12_bindless", GENERATE("true", "false")}}});
  replay.RunFile("draws/render_to_texture.scene");
  const Image before = replay.Capture();
  for (int frame = 0; frame < 3; ++frame) {
    // Nothing is captured between the frames, so the objects may still be in use by the frame just
    // submitted.
    static_cast<graphics::GraphicsSystem&>(replay.graphics_system()).ClearCaches();
    replay.RunFile("draws/render_to_texture.scene");
  }
  CHECK((replay.Capture().data == before.data));
  CHECK(replay.Errors().empty());
}

// The bad draw goes to the first cell twice, and a good one to the second.
void CheckOnlyBadDrawIsDropped(Replay& replay, std::string_view make_bad,
                               std::string_view make_good) {
  // Two draws, because callers count messages: one per draw for errors that recur, one in total
  // for a failure that is remembered.
  replay.Run(fmt::format("{}\ndraw TriangleFan 4\ndraw TriangleFan 4\n", make_bad));
  replay.Run(
      fmt::format("{}\nconstants vs c2 16 0 0 0\ndraw TriangleFan 4{}", make_good, kPresentGrid));
  ExpectedPicture expected;
  expected.Square(1, 0, kWhite);
  CHECK(expected.Difference(replay.Capture()) == "");
}

TEST_CASE("A draw with a bad vertex fetch constant is dropped") {
  // The logged words are the address plus the type, and 12 << 2 | 2 = 0x32 for the size. In the
  // last case the 48 bytes start 16 bytes before the end of the 512 MB, so the range is out of
  // bounds.
  const std::pair<const char*, const char*> kCases[] = {
      {"SQUARE size=12 type=InvalidVertex",
       "Vertex fetch constant 95 (00100001 00000032) has \"invalid\" type!"},
      {"SQUARE size=12 type=Texture",
       "Vertex fetch constant 95 (00100002 00000032) is completely invalid!"},
      {"0x1FFFFFF0 size=12",
       "Failed to request vertex buffer at 0x1FFFFFF0 (size 48) in the shared memory"}};
  Replay replay({.variables = {{"gpu_allow_invalid_fetch_constants", "false"}}});
  for (const auto& [fields, message] : kCases) {
    replay.RunFile("grid.scene");
    CheckOnlyBadDrawIsDropped(replay, fmt::format("vertices vf0 {}", fields),
                              "vertices vf0 SQUARE size=12");
    CHECK(CountMessages(replay, message) == 2);
  }

  replay.SetVariable("gpu_allow_invalid_fetch_constants", "true");
  replay.Run(fmt::format("include grid.scene\nvertices vf0 {}\ndraw TriangleFan 4{}",
                         kCases[0].first, kPresentGrid));
  CHECK(replay.Capture().Count(kWhite) == 64);
}

TEST_CASE("A pixel shader reads buffers, whether or not others that it names are valid") {
  Replay replay({.variables = {{"render_target_path_d3d12", GENERATE("rtv", "rov")}}});
  for (const char* invalid : {"type=InvalidVertex", "type=Texture", "address=0x7FFFFFC"}) {
    CAPTURE(invalid);
    // The conditional block names vf2, but the color comes from vf1, whose four floats are opaque
    // green. An unusable vf2 must therefore not cost the draw.
    replay.Run(fmt::format(R"(
include grid.scene
vertices vf1 0x300000 f32 0 1 0 1
vertices vf2 0x301000 size=12 {}
pixel_shader
  cexec b128
    vfetch_full r0, r0.x, vf2, DataFormat=FMT_32_32_32_32_FLOAT, Stride=4
  exec
    vfetch_full r1, r0.x, vf1, DataFormat=FMT_32_32_32_32_FLOAT
  alloc colors
  exece
    max oC0, r1, r1
draw TriangleFan 4{})",
                           invalid, kPresentGrid));
    ExpectedPicture expected;
    expected.Square(0, 0, kGreen);
    CHECK(expected.Difference(replay.Capture()) == "");
  }
  CHECK(replay.Errors().empty());
}

TEST_CASE("An export to an empty or unknown stream leaves all memory to the CPU") {
  Replay replay;
  // Two exports with the stream constant c4 changed in between, first all zeros and then other
  // words. If one were taken to write anywhere, the GPU would own the vertex page used below, and
  // the copy to it would go unseen.
  replay.Run(R"(
include grid.scene
set RB_MODECONTROL edram_mode=NoOperation
constants vs c3 0 1 0 0
vertex_shader
  alloc export = 1
  exec
    mad eA, r0.xxxx, c3, c4
    max eM0, c3, c3
  alloc position
  exece
    max oPos, c3, c3
constants vs c4 0 0 0 0
draw PointList 1
constants vs c4 0x40080000 0x4B000000 0x4B072602 0x4B000000
draw PointList 1)");
  // The physical view is not watched, so the GPU sees this only if it has not used the page yet.
  std::memcpy(replay.memory().TranslatePhysical<u8*>(0x300000),
              replay.memory().TranslatePhysical<u8*>(0x100000), 48);
  replay.Run(fmt::format("include grid.scene\nvertices vf0 0x300000 size=12\ndraw TriangleFan 4{}",
                         kPresentGrid));
  ExpectedPicture expected;
  expected.Square(0, 0, kWhite);
  CHECK(expected.Difference(replay.Capture()) == "");
}

TEST_CASE("A shader that does not translate is tried once") {
  Replay replay;
  replay.RunFile("grid.scene");
  // Its only control-flow instruction runs an instruction beyond the end of the microcode.
  CheckOnlyBadDrawIsDropped(replay, "packet ImLoadImmediate 0 3 0x1010 0x2000 0",
                            "include grid.scene");
  CHECK(CountMessages(replay, "translation failed; marking as ignored") == 1);
  CHECK(CountMessages(replay, "Failed to translate the vertex shader!") == 1);
}

TEST_CASE("A pipeline that cannot be created is tried once") {
  Replay replay({.variables = {{"async_shader_compilation", GENERATE("true", "false")}}});
  replay.RunFile("grid.scene");
  {
    // The switch covers just this block. The same draw is repeated after it, when creation could
    // succeed, so its absence there shows that the failure is remembered.
    const LayerSwitches switches("fail_pipelines");
    // The swap waits for the pipeline.
    replay.Run("set RB_COLOR_MASK target0=7\ndraw TriangleFan 4\nswap FRONT 128x64");
  }
  // A mask of 7 is still set for the bad draws. A mask of 15 needs another pipeline, which is
  // created normally.
  CheckOnlyBadDrawIsDropped(replay, "", "set RB_COLOR_MASK target0=15");
  CHECK(CountMessages(replay, "Failed to create graphics pipeline with VS") == 1);
}

TEST_CASE("The drop log names the reason and ends after 400 messages") {
  Replay replay({.variables = {{"gpu_log_draw_drops", "true"}}});
  std::string scene =
      "include grid.scene\nset PA_SU_SC_MODE_CNTL cull_front=1 cull_back=1\ndraw TriangleFan "
      "4\nset RB_SURFACE_INFO surface_pitch=0\n";
  // With the one for culling these are 401 drops, so the last one goes unlogged and 399 carry the
  // pitch.
  for (int i = 0; i < 400; ++i) scene += "draw TriangleFan 4\n";
  replay.Run(scene);
  CHECK(CountMessages(replay, "Draw dropped (rasterization disabled): prim 5 count 4") == 1);
  CHECK(CountMessages(replay, "cull_front 1 cull_back 1 polygonal true") == 1);
  CHECK(CountMessages(replay, "Draw dropped (surface pitch 0)") == 399);
}

TEST_CASE("Losing the device logs the reason and ends the program") {
  const Death death = RunToDeath([] {
    // The log goes to standard output.
    dup2(STDERR_FILENO, STDOUT_FILENO);
    InitLogging({.console = true});
    Replay replay;
    // Set after the Replay exists, so that its start still succeeds.
    const LayerSwitches switches("lose_device");
    // The second frame finds the device lost.
    replay.RunFile("draws/frame.scene");
    replay.RunFile("draws/frame.scene");
  });
  CAPTURE(death.errors);
  CHECK(death.signal == SIGABRT);
  CHECK(death.errors.contains("D3D12 device removed: HRESULT 0x887A0005 - DEVICE_REMOVED"));
}

}  // namespace
}  // namespace qel::test
