/*
 * Runs scenes and hand-written draw packets through the command processor and compares what
 * reaches a recording back end: primitives, index buffers, resolves and swaps. The log shows why a
 * draw is missing.
 */
#include "graphics/recording_fixture.h"

namespace qel::graphics::test {
namespace {

TEST_CASE_METHOD(RecordingFixture, "a scene reaches the back end as draws, resolves and a swap") {
  RunFile("triangle.scene");
  REQUIRE(recorder.draws.size() == 1);
  const RecordedDraw& draw = recorder.draws[0];
  CHECK(draw.primitives.host_primitive_type == xenos::PrimitiveType::kTriangleList);
  CHECK(draw.primitives.index_buffer_type == IndexBufferType::kNone);
  CHECK(draw.primitives.host_draw_vertex_count == 3);
  CHECK((draw.viewport.xy_extent[0] == 64 && draw.scissor.extent[1] == 64 && draw.max_y == 64));
  REQUIRE(recorder.resolves.size() == 2);
  CHECK(recorder.resolves[0].info.IsClearingColor());
  // The address of this second resolve is the one that the swap below presents.
  CHECK(recorder.resolves[1].info.copy_dest_base == 0x02000000);
  CHECK(recorder.swaps == std::vector<std::array<u32, 3>>{{0x02000000, 64, 64}});
  CHECK(Messages(spdlog::level::warn).empty());
}

TEST_CASE_METHOD(RecordingFixture, "a draw packet describes its index buffer") {
  // 0x00030004 has the count 3 in its upper half. 16-bit indices drop the lowest address bit, so
  // 0x10000003 becomes 0x10000002. 0x40000010 has byte order 1 in its top two bits and 16 indices
  // below, which makes 32 bytes.
  Run("include common.scene\npacket DrawIndx 0xBAD 0x00030004 0x10000003 0x40000010 0xBAD");
  const IndexBufferInfo info = recorder.draws.at(0).index_buffer.value();
  CHECK(info.format == xenos::IndexFormat::kInt16);
  CHECK(info.endianness == xenos::Endian::k8in16);
  CHECK((info.count == 3 && info.guest_base == 0x10000002 && info.length == 32));
}

TEST_CASE_METHOD(RecordingFixture, "the stream goes on after a draw that is dropped or fails") {
  Run(R"(
    include common.scene
    draw TriangleList 3 source_select=Immediate
    draw TriangleList 3 source_select=3
    draw QuadStrip 4
    set PA_SC_VIZ_QUERY enable=1 kill_pixels=1
    draw TriangleList 3
    set PA_SC_VIZ_QUERY kill_pixels=0
    draw PointList 1)");
  // Five draws go in and one is recorded. The failure message starts with 4, the vertex count of
  // the quad strip.
  CHECK(recorder.draws.size() == 1);
  CHECK(Logged("PM4_DRAW_INDX_2: Using immediate vertex indices") == 1);
  CHECK(Logged("PM4_DRAW_INDX_2(4, 14, 2): Failed in backend (major_mode=0") == 1);
}

}  // namespace
}  // namespace qel::graphics::test
