#include <array>
#include <catch2/generators/catch_generators.hpp>
#include <cstring>

#include "graphics/d3d12/picture.h"

namespace qel::test {
namespace {

using gpureplay::Replay;
using Record = std::array<u32, 8>;

constexpr u32 kFakeCount = 1000;

// The counts are in the host's byte order.
Record ReadRecord(const Replay& replay, u32 address = 0x200000) {
  Record record;
  std::memcpy(record.data(), replay.Read(address, sizeof(record)).data(), sizeof(record));
  return record;
}
Record Result(u32 count) { return {count, 0, 0, 0, count, 0, 0, 0}; }

TEST_CASE("An occlusion query counts the guest samples that pass") {
  Replay replay({.variables = {{"resolution_scale", GENERATE("1", "2")}}});
  for (const bool enabled : {true, false, true}) {
    replay.SetVariable("occlusion_query_enable", enabled ? "true" : "false");
    replay.RunFile("draws/occlusion.scene");
    CHECK(ReadRecord(replay) == Result(enabled ? 32 : kFakeCount));
  }
  CHECK(replay.Errors().empty());
}

TEST_CASE("A query that the host cannot follow switches to fake counts for good") {
  const char* const between =
      GENERATE("swap FRONT 128x64", "packet EventWriteZpd 21", "set RB_SAMPLE_COUNT_ADDR 0x200020");
  CAPTURE(between);
  Replay replay;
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
  replay.Run("fill 0x200000 32 0\ninclude draws/occlusion.scene");
  CHECK(ReadRecord(replay) == Result(kFakeCount));
  CHECK(replay.Errors().empty());
}

}  // namespace
}  // namespace qel::test
