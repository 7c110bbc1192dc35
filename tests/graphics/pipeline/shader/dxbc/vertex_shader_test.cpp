// The prologue and epilogue of vertex shaders.

#include "graphics/pipeline/shader/dxbc/draw_fixture.h"
#include "ucode/gpu_runner.h"

namespace qel::graphics {
namespace {

using test::DrawFixture;
using test::Float4;

TEST_CASE("The vertex index is swapped, offset, wrapped at 24 bits and clamped") {
  using enum xenos::Endian;
  // Swapping the bytes of 5 within 16 bits gives 0x500, and within 32 bits 0x05000000, which with
  // offset 7 wraps to 7 at 24 bits. The closing index of a line loop becomes 0 before the offset
  // is added, so 5 ends as 0 + 2.
  const struct {
    xenos::Endian endian;
    u32 offset, minimum, maximum, closing_index;
    float expected;  // for vertex 5
  } cases[] = {
      {k8in16, 0, 0, 0xFFFFFF, ~0u, 0x500},
      {k16in32, 1, 0, 0xFFFFFF, ~0u, 0x50001},
      {k8in32, 7, 0, 0xFFFFFF, ~0u, 7},
      {kNone, 0xFFFFFE, 0, 0xFFFFFF, ~0u, 3},
      {kNone, 0, 9, 20, ~0u, 9},
      {kNone, 0, 0, 4, ~0u, 4},
      {kNone, 2, 0, 0xFFFFFF, 5, 2},
  };
  DxbcShaderTranslator translator(0, false, false);
  const test::Translated shader(translator, "exece\n max o0, r0, r0", xenos::ShaderType::kVertex,
                                translator.GetDefaultVertexShaderModification(0));
  ucode_tool::GpuRunner gpu;
  const ucode_tool::ShaderInputs inputs(0);
  for (const auto& [endian, offset, minimum, maximum, closing_index, expected] : cases) {
    const SystemConstants system = {.line_loop_closing_index = closing_index,
                                    .vertex_index_endian = u32(endian),
                                    .vertex_index_offset = offset,
                                    .vertex_index_min_max = {minimum, maximum}};
    CHECK(gpu.Run(shader.translation, inputs, system)[5][0] == Float4{expected, 0, 0, 0});
  }
}

// One bit for each of the four pixels.
u32 DrawnPixels(DrawFixture& draw) {
  draw.Draw();
  u32 mask = 0;
  for (u32 i = 0; i < 4; ++i) mask |= (draw.colors[i][0] != DrawFixture::kBackground) << i;
  return mask;
}

constexpr std::string_view kPixelShader = "exece\n max oC0, r0, r0";

TEST_CASE("The position follows the vertex format flags, then the NDC scale and offset") {
  DrawFixture draw(kPixelShader);
  draw.vertex_w = 2;
  const auto depth = [&](u32 flags) {
    draw.system.flags &= ~(SystemFlagVtxXyFmt | SystemFlagVtxZFmt | SystemFlagVtxW0Fmt);
    draw.system.flags |= flags;
    draw.Draw();
    return draw.depths[0];
  };
  draw.vertex_depths.fill(0.25f);
  // With the w flag z is divided by the given 2: 0.25 / 2. Without it the vertex gives 1 / w, and
  // the same z becomes 0.25 / 0.5.
  CHECK(depth(SystemFlagVtxW0Fmt | SystemFlagVtxXyFmt) == 0.125f);
  CHECK(depth(0) == 0.5f);
  draw.system.ndc_scale[2] = 0.5f;
  draw.system.ndc_offset[2] = 0.5f;
  // The z flag marks z as already divided by w, so the result is 0.25 * 0.5 + 0.5.
  CHECK(depth(SystemFlagVtxXyFmt | SystemFlagVtxZFmt) == 0.625f);
  CHECK(draw.colors[1] == Float4{0.75f, 0.25f, 0, 1});
}

TEST_CASE("User clip planes clip, or cull only whole primitives") {
  for (const bool cull : {false, true}) {
    DrawFixture draw(kPixelShader, {.vertex_modification = {1, 5, cull}});
    // These planes yield w, which is positive, and so clip nothing. Only the plane x >= 0 cuts the
    // picture, leaving pixels 1 and 3.
    draw.system.user_clip_planes.fill({0, 0, 0, 1});
    draw.system.user_clip_planes[4] = {1, 0, 0, 0};
    // The primitive straddles the plane, so culling, which needs all vertices outside, keeps it
    // whole.
    CHECK(DrawnPixels(draw) == (cull ? 0b1111 : 0b1010));
    // Minus w is negative at every vertex, which removes the primitive in both modes.
    draw.system.user_clip_planes[1] = {0, 0, 0, -1};
    CHECK(DrawnPixels(draw) == 0);
  }
}

TEST_CASE("A primitive is killed by one of its vertices, or only by all") {
  for (const bool needs_all : {false, true}) {
    DrawFixture draw(kPixelShader, {.vertex_modification = {1, 0, 0, needs_all}});
    // A zero of either sign does not kill.
    draw.vertex_kills = {0, -0.0f, 0};
    CHECK(DrawnPixels(draw) == 0b1111);
    draw.vertex_kills = {0, 1, 0};
    CHECK(DrawnPixels(draw) == (needs_all ? 0b1111 : 0));
    // -1 has to count as a kill, or the primitive that needs all three would survive.
    draw.vertex_kills = {1, 1, -1};
    CHECK(DrawnPixels(draw) == 0);
  }
}

}  // namespace
}  // namespace qel::graphics
