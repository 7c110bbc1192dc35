/*
 * Runs small compute shaders whose output words reveal which blocks were executed and in which
 * order.
 */
#include "dxbc/compute_fixture.h"

namespace qel::graphics::dxbc {
namespace {

using Words = std::vector<u32>;

// r0.x is the next label; each block appends a digit to r1.x.
TEST_CASE_METHOD(test::ComputeFixture,
                 "continue in a switch restarts the loop, and break leaves only the switch") {
  const auto trace = [&](u32 digit) {
    a.OpUMAD(Dest::R(1, 1), Src::R(1), Src::LU(10), Src::LU(digit));
  };
  const auto jump = [&](const Src& label) {
    a.OpMov(Dest::R(0, 1), label);
    a.OpContinue();
    // Reached only if the continue falls through, in which case a 9 spoils the number.
    trace(9);
    a.OpBreak();
  };
  a.OpLoop();
  a.OpSwitch(Src::R(0));
  a.OpCase(Src::LU(0));
  trace(1);
  jump(Src::CB(0, 0, 0));
  a.OpDefault();
  trace(3);
  jump(Src::LU(2));
  a.OpCase(Src::LU(2));
  trace(4);
  a.OpBreak();
  a.OpCase(Src::LU(5));
  a.OpCase(Src::LU(6));
  trace(2);
  jump(Src::LU(77));
  a.OpEndSwitch();
  trace(5);
  a.OpBreak();
  a.OpEndLoop();
  Output(Src::R(1));
  // The labels go 0, 5, 77 (default), 2, adding 1 to 4; the break then leads to the 5 after the
  // switch. Both registers must start as 0.
  CHECK(Run({5}) == Words{12345});
}

TEST_CASE_METHOD(test::ComputeFixture, "conditions test raw bits, and retc ends the program") {
  const Src negative_zero = Src::CB(0, 0, 0);
  for (const bool test_nonzero : {true, false}) {
    a.OpIf(test_nonzero, negative_zero);
    Output(Src::LU(1));
    a.OpElse();
    Output(Src::LU(2));
    a.OpEndIf();
  }
  a.OpRetC(false, negative_zero);
  Output(Src::LU(3));
  a.OpRetC(true, negative_zero);
  Output(Src::LU(4));
  // -0.0 has a nonzero bit pattern. Each Output call owns a word even when skipped, which leaves
  // the zeros.
  CHECK(Run({0x80000000}) == Words{1, 0, 0, 2, 3, 0});
}

}  // namespace
}  // namespace qel::graphics::dxbc
