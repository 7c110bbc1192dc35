/*
 * Checks registers whose writes do more than store a value: scratch registers copied to memory,
 * the coherency status, shader constants and the gamma ramps. The gamma test is one long sequence
 * in which index, mask and notification counts carry over.
 */
#include <catch2/generators/catch_generators.hpp>

#include "graphics/recording_fixture.h"

namespace qel::graphics::test {
namespace {

TEST_CASE_METHOD(RecordingFixture, "special registers act at once, also on the bulk path") {
  SetVariable("gpu_skip_draws", GENERATE("false", "true"));
  // Mask 4 selects scratch register 2 alone. It is 0x57A and receives 12, which lands at 0x1000 +
  // 2 * 4.
  Run(R"(
    set SCRATCH_UMSK 4 0x1000
    set 0x576 0 0 10 11 12
    set COHER_BASE_HOST 0 0
    set 0x5002 1 2
    set 0x5002 3 4
    constants ps c255 1 2 3 4)");
  CHECK(Read32(0x1004) == 0);
  CHECK(Read32(0x1008) == 12);
  CHECK(regs[reg::kCOHER_STATUS_HOST] == 0x80000000);
  CHECK(recorder.ReadRegister(0x5003) == 4);
  CHECK(recorder.ReadRegister(0x5004) == 0);
  CHECK(Logged("index out of bounds: 20483") == 1);
  CHECK(regs.Get<float>(reg::kSHADER_CONSTANT_511_W) == 4);

  Run("packet WaitRegMem 3 0xA31 0 0x80000000 0");
  CHECK(regs[reg::kCOHER_STATUS_HOST] == 0);
}

TEST_CASE_METHOD(RecordingFixture, "the gamma ramps are written component by component") {
  const GammaRamp& ramp = recorder.gamma_ramp();
  CHECK(ramp.table[1].value == 0x00401004);
  CHECK(ramp.table[255].value == 0x3FFFFFFF);
  CHECK(ramp.pwl[1][2].value == 0x02000200);
  CHECK(ramp.pwl[127][0].value == 0x0000FFC0);

  // Components are the top 10 of 16 bits, so 0x7F, 0x80 and 0xC0 become 1, 2 and 3. Only the low
  // byte of the index advances: 0x1FF wraps to 0x100.
  Run(R"(
    set DC_LUT_WRITE_EN_MASK 7
    set DC_LUT_RW_INDEX 0x1FF
    words 0x00029923 0x7F 0x80 0xC0)");
  CHECK(ramp.table[255].value == (1 << 20 | 2 << 10 | 3));
  CHECK(regs[reg::kDC_LUT_RW_INDEX] == 0x100);
  CHECK(recorder.table_notifications == 3);

  // Masked components keep their old value. With mask 0 nothing is written or notified, yet the
  // index still moves on to 0x103.
  Run(R"(
    set DC_LUT_WRITE_EN_MASK 0 red=1
    words 0x00029923 0xFFC0 0xFFC0 0xFFC0
    set DC_LUT_WRITE_EN_MASK 0 blue=1
    set DC_LUT_30_COLOR red=9 green=9 blue=9
    set DC_LUT_WRITE_EN_MASK 0
    set DC_LUT_30_COLOR 0)");
  CHECK(ramp.table[0].value == 0x3FF00000);
  CHECK(ramp.table[1].value == 0x00401009);
  CHECK(regs[reg::kDC_LUT_RW_INDEX] == 0x103);
  CHECK(recorder.table_notifications == 5);

  // A new index starts again at red.
  Run(R"(
    set DC_LUT_WRITE_EN_MASK 0 red=1 green=1
    set DC_LUT_PWL_DATA 0
    set DC_LUT_RW_INDEX 0xFF
    words 0x00029924 0xFFFFFFFF 0x00400040 0)");
  CHECK(ramp.pwl[127][0].value == 0xFFC0FFC0);
  CHECK(ramp.pwl[127][1].value == 0x00400040);
  // Blue is masked, so it keeps its initial value.
  CHECK(ramp.pwl[127][2].value == 0x0000FFC0);
  CHECK(regs[reg::kDC_LUT_RW_INDEX] == 0x80);
  CHECK(recorder.pwl_notifications == 3);
}

}  // namespace
}  // namespace qel::graphics::test
