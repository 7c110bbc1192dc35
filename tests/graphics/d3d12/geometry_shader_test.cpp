/*
 * Generates geometry shaders from keys and checks them by translating them to SPIR-V, by reading
 * their signatures, and by drawing with them. For a drawing, a list of vertex registers goes to
 * Expand, which builds the shader, a matching pixel shader and the topology, and CheckCovers then
 * compares the covered pixels with a box. The shaders also depend on the fixture's constants, so a
 * test that changes one does so before it calls Expand.
 */
#include "graphics/d3d12/geometry_shader.h"

#include <cmath>

#include "dxbc/container_reader.h"
#include "dxbc/draw_fixture.h"
#include "dxbc/spirv_translator.h"
#include "dxbc/spirv_validation.h"

namespace qel::graphics::d3d12 {
namespace {

using enum GeometryShaderKind;
using dxbc::Name;
using test::Float4;

std::vector<u32> Generate(GeometryShaderKey key) {
  std::vector<u32> container;
  GenerateGeometryShader(key, container);
  return container;
}

TEST_CASE("geometry shaders of all kinds and options translate to valid modules") {
  // The stride is odd, so the keys visit every value of each field.
  for (u32 value = 0; value < 0x10000; value += 131) {
    const GeometryShaderKey key{value};
    if (key.kind == kNone || key.interpolator_count > 16) continue;
    CAPTURE(value);
    const auto result =
        dxbc::TranslateToSpirv(test::BytesOf(Generate(key)), {dxbc::Stage::kGeometry});
    // A failed translation and an invalid module both yield a non-empty text, so the failed check
    // prints the reason.
    CHECK((result ? test::SpirvErrors(result->words) : result.error()) == "");
  }
}

TEST_CASE("clip and cull distances share input registers, and only clip distances are output") {
  // Six planes and the kill distance make seven values. Planes 0 to 3 fill register 2, planes 4
  // and 5 take xy of register 3 (mask 3), and the cull distance takes its z (mask 4).
  const std::vector<u32> container = Generate({.kind = kPointList,
                                               .interpolator_count = 1,
                                               .user_clip_plane_count = 6,
                                               .vertex_kill_and = 1,
                                               .point_size_input = 1,
                                               .point_coordinates_output = 1});
  const dxbc::ContainerReader reader(test::BytesOf(container));
  constexpr auto kFloat = dxbc::ComponentType::kFloat;
  CHECK(reader.ReadInputs() ==
        dxbc::Signature{{"TEXCOORD", 0, Name::kUndefined, kFloat, 0, 15, 15},
                        {"SV_Position", 0, Name::kPosition, kFloat, 1, 15, 15},
                        {"SV_ClipDistance", 0, Name::kClipDistance, kFloat, 2, 15, 15},
                        {"SV_ClipDistance", 1, Name::kClipDistance, kFloat, 3, 3, 3},
                        {"SV_CullDistance", 0, Name::kCullDistance, kFloat, 3, 4, 4},
                        {"PLPSIZE", 0, Name::kUndefined, kFloat, 4, 1, 1}});
  // The shader consumes the point size and the cull distance, so neither is passed on. The sprite
  // coordinates take register 1 and push the position to register 2.
  CHECK(reader.ReadOutputs() ==
        dxbc::Signature{{"TEXCOORD", 0, Name::kUndefined, kFloat, 0, 15},
                        {"PLSPRITETEXCOORD", 0, Name::kUndefined, kFloat, 1, 3},
                        {"SV_Position", 0, Name::kPosition, kFloat, 2, 15},
                        {"SV_ClipDistance", 0, Name::kClipDistance, kFloat, 3, 15},
                        {"SV_ClipDistance", 1, Name::kClipDistance, kFloat, 4, 3}});
  CHECK(reader.FindChunk(dxbc::FourCC::kReflection)->size() == 348);
  const std::vector<u32> quads = Generate({.kind = kQuadList});
  CHECK(dxbc::ContainerReader(test::BytesOf(quads)).FindChunk(dxbc::FourCC::kReflection)->size() ==
        72);
}

// Each vertex has one interpolator, its position, and the key's distances and point size. A pixel
// gets the interpolator's xy and the sprite coordinates.
struct GeometryFixture : test::DrawFixture {
  GeometryFixture() {
    pipeline.RasterizerState.CullMode = D3D12_CULL_MODE_BACK;
    // The guest's clip space is the host's, moved by 0.5 in x and mirrored in y.
    constants[8] = {1, -1, 1};
    constants[9] = {0.5f, 0, 0};
    // The first two values are the constant point size in pixels, 4 by 2. The other two turn
    // pixels into half extents in clip space, where the kSize pixels of the picture span 2 units.
    constants[10] = {4, 2, 1.0f / kSize, 1.0f / kSize};
  }

  // The key is a copy because two of its fields are overwritten to suit the pixel shader's inputs.
  // The registers must follow the shader's input signature: interpolator, position, distances,
  // then point size.
  Picture Expand(GeometryShaderKey key, const std::vector<Float4>& registers) {
    key.interpolator_count = key.point_coordinates_output = 1;
    // The pipeline description refers to these words without owning them, so they must live until
    // Draw returns.
    const std::vector<u32> shader = Generate(key);
    pipeline.GS = ui::d3d12::util::Bytecode(shader);
    test::TestShader pixel_shader = PixelShader(
        {{"TEXCOORD"}, {.semantic_name = "PLSPRITETEXCOORD", .register_index = 1, .mask = 3}});
    dxbc::Assembler a = pixel_shader.assembler();
    a.OpMov(dxbc::Dest::O(0, 0b0011), dxbc::Src::V(0));
    // The sprite coordinates go to z and w, so the swizzle moves their x to z and their y to w.
    a.OpMov(dxbc::Dest::O(0, 0b1100), dxbc::Src::V(1, dxbc::Swizzle("xxxy")));
    // A line list with adjacency is used for its four vertices per primitive, which is what a quad
    // needs.
    const auto topology = key.kind == kPointList  ? D3D_PRIMITIVE_TOPOLOGY_POINTLIST
                          : key.kind == kQuadList ? D3D_PRIMITIVE_TOPOLOGY_LINELIST_ADJ
                                                  : D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST;
    return Draw(topology, dxbc::ContainerReader(test::BytesOf(shader)).ReadInputs(), registers,
                pixel_shader);
  }

  // Vertices at pixel positions, which are also their interpolators, each with one distance if
  // given.
  static std::vector<Float4> Vertices(const std::vector<std::array<float, 2>>& places,
                                      const std::vector<float>& distances = {}) {
    std::vector<Float4> registers;
    for (std::size_t i = 0; i < places.size(); ++i) {
      const auto [x, y] = places[i];
      registers.insert(registers.end(), {{x, y}, Position(x, y)});
      if (!distances.empty()) registers.push_back({distances[i]});
    }
    return registers;
  }

  // Checks that exactly the pixels in the box were drawn.
  static void CheckCovers(const Picture& picture, D3D12_RECT box) {
    // A pixel counts as drawn if its first channel is not zero, so the interpolator's x must not
    // be zero where something is expected. The right and bottom edges are exclusive, and an empty
    // box expects no pixel. Comparing text makes a failure show both pictures.
    std::string drawn, expected;
    for (int y = 0; y < int(kSize); ++y, drawn += '\n', expected += '\n') {
      for (int x = 0; x < int(kSize); ++x) {
        drawn += picture.at(x, y)[0] ? '#' : '.';
        expected += x >= box.left && x < box.right && y >= box.top && y < box.bottom ? '#' : '.';
      }
    }
    CHECK(drawn == expected);
  }

  static bool IsNear(const Float4& a, const Float4& b) {
    return std::ranges::equal(a, b, [](float x, float y) { return std::abs(x - y) < 1e-4f; });
  }
};

TEST_CASE_METHOD(GeometryFixture,
                 "a rectangle gets its fourth corner, whichever corner comes first") {
  std::vector<std::array<float, 2>> corners = {{1, 2}, {7, 2}, {7, 5}};
  for (int rotation = 0; rotation < 3; ++rotation) {
    const Picture picture = Expand({.kind = kRectangleList}, Vertices(corners));
    CheckCovers(picture, {1, 2, 7, 5});
    // The pixel lies in the half that the generated corner (1, 5) adds. Interpolators equal
    // positions, so it must read its own center, (1.5, 4.5).
    CHECK(IsNear(picture.at(1, 4), {1.5f, 4.5f, 0, 0}));
    // Three rotations restore the first order, on which the distances below rely: 1 - 3 = -2 and 7
    // - 3 = 4.
    std::ranges::rotate(corners, corners.begin() + 1);
  }
  // The distance is x - 3, at the fourth corner too.
  CheckCovers(
      Expand({.kind = kRectangleList, .user_clip_plane_count = 1}, Vertices(corners, {-2, 4, 4})),
      {3, 2, 7, 5});
  std::vector<Float4> killed = Vertices(corners);
  // This is the w of the last vertex's position. One such vertex is enough to drop the whole
  // rectangle.
  killed.back()[3] = NAN;
  CheckCovers(Expand({.kind = kRectangleList}, killed), {});
}

TEST_CASE_METHOD(GeometryFixture, "a quad is dropped only when all four vertices are killed") {
  const std::vector<std::array<float, 2>> corners = {{1, 2}, {7, 2}, {7, 5}, {1, 5}};
  const GeometryShaderKey key = {.kind = kQuadList, .vertex_kill_and = 1};
  // The distance of 0 is not negative, so the last vertex keeps the quad, and the other three do
  // not cut anything off it.
  CheckCovers(Expand(key, Vertices(corners, {-1, -1, -1, 0})), {1, 2, 7, 5});
  CheckCovers(Expand(key, Vertices(corners, {-1, -1, -1, -1})), {});
}

TEST_CASE_METHOD(GeometryFixture,
                 "a point takes its own size, or the constant one when that is negative") {
  const auto draw = [&](float size) {
    return Expand({.kind = kPointList, .point_size_input = 1}, {{9, 8}, Position(4, 3, 2), {size}});
  };
  const Picture picture = draw(-1);
  CheckCovers(picture, {2, 2, 6, 4});
  // The point spans x from 2 to 6 and y from 2 to 4. The center of this pixel is (2.5, 3.5), so
  // the sprite coordinates are 0.5 / 4 = 0.125 and 1.5 / 2 = 0.75.
  CHECK(IsNear(picture.at(2, 3), {9, 8, 0.125f, 0.75f}));
  // A size of 6 replaces both constant dimensions, so the square reaches 3 pixels from (4, 3) in
  // each direction.
  CheckCovers(draw(6), {1, 0, 7, 6});
  CheckCovers(draw(0), {});
}

TEST_CASE_METHOD(
    GeometryFixture,
    "the clip plane mode decides whether planes test a point's center or its corners") {
  // The point covers x from 2 to 6 around its center at 4. With the plane at 5 the center is
  // outside but the right corners are inside: mode 1 drops the point, mode 2 clips it or, when
  // culling, drops it, and mode 3 keeps it whole when culling. With the plane at 7 the corners are
  // outside too, so mode 3 drops it.
  const struct {
    u32 mode;
    bool culls;
    float plane_x;  // Pixels to the right of this are inside.
    D3D12_RECT covered;
  } cases[] = {
      {1, false, 5, {}}, {2, false, 5, {5, 2, 6, 4}}, {2, true, 5, {}}, {3, true, 5, {2, 2, 6, 4}},
      {3, true, 7, {}},
  };
  for (const auto& [mode, culls, plane_x, covered] : cases) {
    CAPTURE(mode, culls, plane_x);
    // The plane works on guest x, which is host x minus 0.5. Adding 0.5 cancels that, so the
    // distance is zero exactly at plane_x.
    constants[2] = {1, 0, 0, 0.5f - Position(plane_x, 0)[0]};
    const GeometryShaderKey key = {.kind = kPointList,
                                   .user_clip_plane_count = 1,
                                   .user_clip_plane_cull = culls,
                                   .clip_plane_mode = mode};
    CheckCovers(Expand(key, Vertices({{4, 3}}, {4 - plane_x})), covered);
  }
}

}  // namespace
}  // namespace qel::graphics::d3d12
