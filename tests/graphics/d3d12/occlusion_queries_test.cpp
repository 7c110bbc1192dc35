/*
 * Runs replay scripts that begin and end guest occlusion queries, then checks the counts left in
 * guest memory. Measure wraps statements in one complete query on the record at 0x200000, and
 * ReadRecord fetches the result for comparison with Result. Most expectations derive from the
 * square of grid.scene, which covers 8 x 8 pixels and so yields 64 samples without multisampling.
 */
#include <array>
#include <catch2/generators/catch_generators.hpp>
#include <cstring>

#include "graphics/d3d12/picture.h"

namespace qel::test {
namespace {

using gpureplay::Replay;
using Record = std::array<u32, 8>;

// The count reported when queries are disabled, or after one that the host could not follow.
constexpr u32 kFakeCount = 1000;

// The counts are in the host's byte order.
Record ReadRecord(const Replay& replay, u32 address = 0x200000) {
  Record record;
  std::memcpy(record.data(), replay.Read(address, sizeof(record)).data(), sizeof(record));
  return record;
}
// The count stands in words 0 and 4. The others must be zero, so the marker that Measure writes to
// word 2 has to be gone when the query is done.
Record Result(u32 count) { return {count, 0, 0, 0, count, 0, 0, 0}; }

// Runs the statements within a query of their own.
Record Measure(Replay& replay, std::string_view statements) {
  // Both events are identical. The marker written to the record before the second one is what sets
  // the end of a query apart from its beginning.
  replay.Run(fmt::format(R"(
fill 0x200000 32 0
set RB_SAMPLE_COUNT_ADDR 0x200000
packet EventWriteZpd 21
{}
packet MemWrite 0x200008+2 0xFFFFFEED
packet EventWriteZpd 21
)",
                         statements));
  return ReadRecord(replay);
}

TEST_CASE("An occlusion query counts the guest samples that pass") {
  Replay replay({.variables = {{"resolution_scale", GENERATE("1", "2")}}});
  // Going back to true checks that real counts return after fake ones. The 32 holds at both
  // resolution scales, since guest samples are counted.
  for (const bool enabled : {true, false, true}) {
    replay.SetVariable("occlusion_query_enable", enabled ? "true" : "false");
    replay.RunFile("draws/occlusion.scene");
    CHECK(ReadRecord(replay) == Result(enabled ? 32 : kFakeCount));
  }
  CHECK(replay.Errors().empty());
}

TEST_CASE("An occlusion query does not count what the render target cache draws") {
  const std::string path = GENERATE("rtv", "rov");
  CAPTURE(path);
  // Otherwise the submission, and with it the host query, would end before the resolve.
  Replay replay({.variables = {{"render_target_path_d3d12", path},
                               {"d3d12_submit_on_primary_buffer_end", "false"}}});
  // The samples of the 64-pixel square. With rov, two samples are rasterized as four, so 2X gives
  // 256 there instead of 128.
  const struct {
    const char* msaa_samples;
    u32 square;
  } kCases[] = {{"1X", 64}, {"2X", path == "rov" ? 256u : 128u}, {"4X", 256}};
  for (const auto& [msaa_samples, square] : kCases) {
    CAPTURE(msaa_samples);
    replay.Run(fmt::format(R"(
include grid.scene
surface 128x64 msaa_samples={}
set RB_COLOR_INFO color_format=2_10_10_10
draw TriangleFan 4
set RB_COLOR_INFO color_format=8_8_8_8
)",
                           msaa_samples));
    // The last clear has a value that only a draw can store.
    CHECK(Measure(replay, R"(
draw TriangleFan 4
set RB_COLOR_INFO color_format=32_FLOAT
draw TriangleFan 4
set RB_COLOR_CLEAR 0xFFFFFFFF
resolve FRONT 128x64 color_clear_enable=1
)") == Result(2 * square));
  }
  CHECK(replay.Errors().empty());
}

TEST_CASE("An occlusion query does not count pixels that fail a test") {
  Replay replay({.variables = {{"render_target_path_d3d12", GENERATE("rtv", "rov")}}});
  for (const char* const state :
       {"set RB_DEPTHCONTROL z_enable=1 z_func=Greater",
        "set RB_DEPTHCONTROL z_enable=1 z_func=Greater z_write_enable=1\nset RB_COLOR_MASK 0",
        "set RB_DEPTHCONTROL stencil_enable=1 stencil_func=Never",
        "set RB_COLORCONTROL 0 alpha_test_enable=1 alpha_func=Less"}) {
    CAPTURE(state);
    replay.Run(fmt::format("include grid.scene\n{}", state));
    CHECK(Measure(replay, "draw TriangleFan 4") == Result(0));
    // The alpha test of the last state must not reach the check after the loop.
    replay.Run("set RB_COLORCONTROL 0 alpha_func=Always");
  }
  replay.Run("include grid.scene");
  // The same draw counts in full once no test rejects it, so the zeros above come from the tests.
  CHECK(Measure(replay, "draw TriangleFan 4") == Result(64));
  CHECK(replay.Errors().empty());
}

TEST_CASE("An occlusion query counts every sample of a draw without targets") {
  Replay replay;
  // With the color mask at 0 the draw writes no target, yet its 64 pixels must still count 4
  // samples each.
  replay.Run("include grid.scene\nsurface 128x64 msaa_samples=4X\nset RB_COLOR_MASK 0");
  CHECK(Measure(replay, "draw TriangleFan 4") == Result(256));
  CHECK(replay.Errors().empty());
}

TEST_CASE("An occlusion query outlives its submission") {
  Replay replay({.variables = {{"readback_resolve", "full"}}});
  replay.Run("include grid.scene");
  // A CPU write lets the ring run empty.
  for (const char* const between :
       {"resolve FRONT 128x64", "swap FRONT 128x64", "memory 0x300000 0"}) {
    CAPTURE(between);
    const std::string draws = fmt::format("draw TriangleFan 4\n{}\ndraw TriangleFan 4", between);
    // Whatever comes between the draws, the parts before and after it must be added up: 64 + 64.
    CHECK(Measure(replay, draws) == Result(128));
  }
  CHECK(replay.Errors().empty());
}

TEST_CASE("An occlusion query may need more host queries than the heap has", "[.slow]") {
  constexpr u32 kPairs = 4200;
  std::string draws;
  for (u32 i = 0; i < kPairs; ++i) {
    draws += R"(
set RB_COLOR_INFO color_format=2_10_10_10
draw TriangleFan 4
set RB_COLOR_INFO color_format=8_8_8_8
draw TriangleFan 4
)";
  }
  Replay replay;
  // On this surface the square covers 1 x 2 pixels.
  replay.Run("include grid.scene\nsurface 16x16");
  // There are two draws of 2 pixels in each pair, so 4200 pairs give 16800 samples.
  CHECK(Measure(replay, draws) == Result(2 * kPairs * 2));
  CHECK(replay.Errors().empty());
}

TEST_CASE("An abandoned occlusion query does not disturb the next one") {
  Replay replay;
  // This query begins on another record and never ends. Its two draws must not add to the 64
  // samples of the query that follows.
  replay.Run(R"(
include grid.scene
set RB_SAMPLE_COUNT_ADDR 0x200020
packet EventWriteZpd 21
draw TriangleFan 4
resolve FRONT 128x64
swap FRONT 128x64
draw TriangleFan 4
)");
  CHECK(Measure(replay, "draw TriangleFan 4") == Result(64));
}

TEST_CASE("A query that the host cannot follow switches to fake counts for good") {
  // Either a second beginning without an end, or a record address that moves while the query runs.
  const char* const between =
      GENERATE("packet EventWriteZpd 21", "set RB_SAMPLE_COUNT_ADDR 0x200020");
  CAPTURE(between);
  Replay replay;
  // The marker goes to both records, because the address may have changed by the time of the last
  // event.
  replay.Run(fmt::format(R"(
include grid.scene
set RB_SAMPLE_COUNT_ADDR 0x200000
packet EventWriteZpd 21
draw TriangleFan 4
{}
packet MemWrite 0x200008+2 0xFFFFFEED
packet MemWrite 0x200028+2 0xFFFFFEED
packet EventWriteZpd 21
)",
                         between));
  CHECK((ReadRecord(replay) == Result(kFakeCount) ||
         ReadRecord(replay, 0x200020) == Result(kFakeCount)));
  // This scene counts 32 samples in a fresh replay. Clearing the record first ensures that the
  // fake count read below is a new one.
  replay.Run("fill 0x200000 32 0\ninclude draws/occlusion.scene");
  CHECK(ReadRecord(replay) == Result(kFakeCount));
  CHECK(replay.Errors().empty());
}

}  // namespace
}  // namespace qel::test
