/*
 * Feeds small pieces of generated code to the scan through a temporary folder and compares the
 * number of hazards found. Each piece is written over the same file name, so one scan sees one
 * piece, and two decoy files stay beside it throughout.
 */
#include "codecheck.h"

#include <catch2/catch_test_macros.hpp>

#include "fixtures.h"

namespace orrun::test {
namespace {

// A hazard here is a read of bytes that an earlier statement of the same instruction wrote. After
// a write to u32[0], bytes 0 to 3, u8[3] and f64[0] overlap it but s16[2], bytes 4 and 5, does
// not. The index 536870912 of u64 is byte 4294967296, which would wrap to 0 in 32 bits and count
// wrongly.
TEST_CASE("hazards are counted in the code of one instruction") {
  const std::string header = "\t// vpkd3d128 v3,v3,0,0,0\r\n";
  const std::string write = header + "\tctx.v3.u32[0] = x;\n";
  const std::string store = header + "simde_mm_store_si128((simde__m128i*)ctx.v3.u8, x);\n";
  const struct {
    std::string source;
    std::uint64_t count;
  } cases[] = {
      {write + "ctx.v3.u32[1] = ctx.v3.u32[0];", 1},
      {write + "ctx.v3.u32[1] = ctx.v3.u32[2] + ctx.v30.u32[0] + ctx.v3.u8[4];", 0},
      {write + "x = ctx.v3.u8[3] + ctx.v3.f64[0] + ctx.v3.s16[2];", 2},
      {write + "x = load((simde__m128i*)ctx.v3.u8) + f(ctx.v3);", 2},
      {write + "x = ctx.v3.u32[99999999999];", 1},
      {write + "x = ctx.v3.u64[4] + ctx.v3.u64[536870912];", 0},
      {write + "sub_82000000(ctx, base);\nx = ctx.v3.u32[0];", 0},
      {write + "x = 1;  // ctx.v3.u32[0]", 0},
      {write + "// vor v4,v3,v3\nx = ctx.v3.u32[0];", 0},
      {write + "// Not a header\nx = ctx.v3.u32[0];", 1},
      {store + "x = ctx.v3.u8[15];", 1},
      {store + "simde_mm_store_si128((simde__m128i*)ctx.v3.u8, y);", 0},
      {header + "ctx.v3 = y;\nctx.v4 = ctx.v3;", 1},
      {header + "ctx.v3.u8[0] |= 1;\nx = ctx.v3.u8[0];", 1},
      {header + "ctx.v3.u32[0] == 1;\nctx.v3 == y;\nx = ctx.v3.u32[0];", 0},
      {header + "ctx.v3.u8[0] = ctx.v3.u8[0] + 1;", 0},
      {"ctx.v3.u32[0] = x;\nx = ctx.v3.u32[0];", 0},
      {"// vexptefp128 v1,v2\nx = 1;", 1},
      {"// vexptefp128 v1,v2\nx = 1;  // cmpunord", 0},
      {"// vexptefp v1,v2\n", 0},
  };
  const TempDir dir;
  // Both decoys hold a hazard, so the cases that expect 0 also prove that files with these names
  // are not scanned.
  dir.Write("game_init.cpp", cases[0].source);
  dir.Write("game_recomp.0.h", cases[0].source);
  for (const auto& [source, count] : cases) {
    INFO(source);
    dir.Write("game_recomp.0.cpp", source);
    const std::vector<HazardCount> rows = scan_generated(dir.path());
    CHECK((rows.empty() ? 0 : rows.front().count) == count);
  }
}

TEST_CASE("a source that is not UTF-8 fails the scan") {
  const TempDir dir;
  const fs::path file = dir.Write("game_recomp.0.cpp", "\xFF");
  CHECK(ErrorOf([&] {
          scan_generated(dir.path());
        }).starts_with("Could not read " + file.string() + ": "));
}

}  // namespace
}  // namespace orrun::test
