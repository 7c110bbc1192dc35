/*
 * Checks how the command stream keeps step with the guest: conditional writes, waits on memory and
 * display registers, shutdown during a wait, and the reports that events write. Tests of a blocked
 * wait submit the stream, poll memory until its first store shows, and only then release or
 * abandon it. Markers at 0x2000 tell how far the stream came.
 */
#include <qel/system/mmio_handler.h>

#include <catch2/generators/catch_generators.hpp>

#include "graphics/recording_fixture.h"

namespace qel::graphics::test {
namespace {

using pm4::MakeType3Header;
using pm4::Opcode;

// Stores 1 at 0x2000, waits for a 1 at 0x1000, and stores 2.
std::vector<u32> WaitBetweenStores(u32 interval) {
  // 0x2002 and 0x1002 are 0x2000 and 0x1000 with byte order 2 in their low bits. 0x13 asks for
  // equality on a memory value, which is masked with 0xFF and compared with 1.
  return {MakeType3Header(Opcode::kMemWrite, 2),
          0x2002,
          1,
          MakeType3Header(Opcode::kWaitRegMem, 5),
          0x13,
          0x1002,
          1,
          0xFF,
          interval,
          MakeType3Header(Opcode::kMemWrite, 2),
          0x2002,
          2};
}

TEST_CASE_METHOD(RecordingFixture, "conditions compare the masked value as unsigned") {
  // Whether each function holds for a value below, at and above the reference.
  const std::string_view holds[] = {"---", "x--", "xx-", "-x-", "x-x", "-xx", "--x", "xxx"};
  // After the mask 0xFFFFFFF0 these are 0x10, 0x20 and 0x80000010 against the reference 0x20. The
  // last would count as below it if compared as signed.
  const u32 values[] = {0x1F, 0x2F, 0x8000001F};
  for (u32 function = 0; function < 8; ++function) {
    for (u32 i = 0; i < 3; ++i) {
      // Register 5 is cleared in the same run, so a 1 there comes from this condition.
      Run(fmt::format("set 4 {} 0\npacket CondWrite {} 4 0x20 0xFFFFFFF0 5 1", values[i],
                      function));
      CHECK(regs[5] == (holds[function][i] == 'x'));
    }
  }
}

TEST_CASE_METHOD(RecordingFixture, "a wait holds the stream until the guest writes") {
  SetVariable("gpu_wait_reg_mem_spin_us", "0");
  SetVariable("gpu_wait_reg_mem_sleep_us", GENERATE("50", "0", "-1"));
  Submit(WaitBetweenStores(GENERATE(0, 0x100)));
  WaitUntil([&] { return Read32(0x2000) != 0; });
  // Two steps ahead, so that at least one full step of the counter passes while the stream is
  // held.
  const u32 later = recorder.counter() + 2;
  WaitUntil([&] { return recorder.counter() >= later; });
  CHECK(Read32(0x2000) == 1);
  // 0x701 matches only through the mask, as 0x701 & 0xFF is 1.
  Write32(0x1000, 0x701);
  WaitUntilIdle();
  CHECK(Read32(0x2000) == 2);
}

TEST_CASE_METHOD(RecordingFixture, "a wait for the display ends, whatever it waits for") {
  // As the guest's interrupt handler does.
  memory().mmio_handler()->CheckStore(
      GraphicsSystem::kRegisterWindowBase + 4 * reg::kD1MODE_VBLANK_VLINE_STATUS, 0x10);
  Run("packet RegToMem 0x194C 0x1002\npacket RegToMem 0x1951 0x1006");
  CHECK((Read32(0x1000) == 720 && Read32(0x1004) == 1));

  using enum pm4::WaitInfo::Function;
  // The pairs contradict each other: status 1 and status 0, counter at least 720 and below 10.
  // Fixed register values could not satisfy them all.
  const struct {
    pm4::WaitInfo::Function function;
    u32 index, reference;
  } kWaits[] = {{kEqual, reg::kD1MODE_VBLANK_VLINE_STATUS, 1},
                {kEqual, reg::kD1MODE_VBLANK_VLINE_STATUS, 0},
                {kGreaterEqual, reg::kD1MODE_V_COUNTER, 720},
                {kLess, reg::kD1MODE_V_COUNTER, 10},
                {kNotEqual, reg::kD1CRTC_STATUS, 0}};
  const u32 interval = GENERATE(0, 0x100);
  for (const auto& [function, index, reference] : kWaits) {
    // There is nothing to check afterwards, since a wait that did not end would hang the test
    // here.
    Run(fmt::format("packet WaitRegMem {} {} {} 0xFFF {}", +function, index, reference, interval));
  }
}

TEST_CASE_METHOD(RecordingFixture, "shutdown abandons a wait, however long its interval") {
  SetVariable("gpu_wait_reg_mem_spin_us", "0");
  SetVariable("gpu_wait_reg_mem_sleep_us", "-1");
  Submit(WaitBetweenStores(GENERATE(0, 0xFFFFFFFF)));
  WaitUntil([&] { return Read32(0x2000) != 0; });
  gpu.Shutdown();
  // The store behind the abandoned wait must not have run.
  CHECK(Read32(0x2000) == 1);
}

TEST_CASE_METHOD(RecordingFixture, "skipping draws skips shader loads and memory waits too") {
  SetVariable("gpu_skip_draws", "true");
  RunFile("triangle.scene");
  // Nobody writes to 0x1000 in this test, so the stream can become idle only if the wait is
  // skipped.
  Submit(WaitBetweenStores(0));
  WaitUntilIdle();
  CHECK((recorder.draws.empty() && recorder.resolves.empty() && !recorder.active_vertex_shader()));
  CHECK(recorder.swaps.size() == 1);
}

TEST_CASE_METHOD(RecordingFixture, "events report the counter, the extents and sample counts") {
  const u32 before = recorder.counter();
  Run(R"(
    packet Swap 0 0 0 0
    packet EventWriteShd 0x80000004 0x1002 0xBADBAD
    packet EventWriteExt 0 0x1011

    memory 0x2000  1 1 1 1 1 0xFFFFFEED 1 1   1 1 1 1 1 1 1 0xFFFFFEED
    set RB_SAMPLE_COUNT_ADDR 0x2000
    packet EventWriteZpd 0x15
    set RB_SAMPLE_COUNT_ADDR 0x2020
    packet EventWriteZpd 0x15)");
  // The top bit of 0x80000004 asks for the counter instead of the given value, so 0xBADBAD must
  // not appear.
  CHECK((Read32(0x1000) > before && Read32(0x1000) <= recorder.counter()));
  CHECK((Read32(0x1010) == 1024 && Read32(0x1014) == 1024 && Read32(0x1018) == 1));
  const u32* const records = memory().TranslatePhysical<const u32*>(0x2000);
  // A record has eight words. The marker 0xFFFFFEED in the sixth gives 1000 in the first and
  // fifth; in the eighth it gives none. The other words are cleared.
  CHECK(std::vector(records, records + 16) ==
        std::vector<u32>{1000, 0, 0, 0, 1000, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
  CHECK(regs[reg::kVGT_EVENT_INITIATOR] == 0x15);
}

}  // namespace
}  // namespace qel::graphics::test
