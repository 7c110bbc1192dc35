/*
 * Checks register reads and writes in compute shaders, first with overlapping operands and then
 * with relative indices out of range.
 */
#include "dxbc/compute_fixture.h"

namespace qel::graphics::dxbc {
namespace {

using Words = std::vector<u32>;

TEST_CASE_METHOD(test::ComputeFixture,
                 "swizzles and masks work when a register is source and destination") {
  a.OpMov(Dest::R(0), Src::CB(0, 0, 0));
  // All sources are read before any write: w must receive the old x, 10, not the new 40, and y
  // keeps 20.
  a.OpMov(Dest::R(0, 0b1101), Src::R(0, Swizzle("wzyx")));
  Output(Src::R(0), 4);
  a.OpUDiv(Dest::R(0, 0b0001), Dest::R(0, 0b0010), Src::R(0, Src::kXXXX), Src::LU(7));
  Output(Src::R(0), 2);
  // Takes w and y of the literal, so 8 + 2 = 10 goes to y and z.
  a.OpDP2(Dest::R(1, 0b0110), Src::LF(1, 2, 4, 8).Swizzled(Swizzle("wyx")), Src::LF(1));
  a.OpFToU(Dest::R(1), Src::R(1));
  Output(Src::R(1), 4);
  CHECK(Run({10, 20, 30, 40}) == Words{40, 20, 20, 10, 5, 5, 0, 10, 10, 0});
}

TEST_CASE_METHOD(test::ComputeFixture,
                 "a relative index outside its array reads 0 and writes nothing") {
  a.OpDclIndexableTemp(0, 3, 4);
  a.OpMov(Dest::R(0), Src::CB(0, 0, 0));
  // The indices are 2, 0, 3 and 0x10000001; the last two writes are dropped, so x0 holds 101, 0,
  // 100.
  for (u32 i = 0; i < 4; ++i) a.OpMov(Dest::X(0, Index::Relative(0, i, 1), 1), Src::LU(100 + i));
  for (u32 i = 0; i < 3; ++i) Output(Src::X(0, i));
  for (u32 i = 0; i < 4; ++i) Output(Src::X(0, Index::Relative(0, i, 1)));
  for (u32 i = 0; i < 4; ++i) Output(Src::CB(0, 0, Index::Relative(0, i)));
  // The last index would wrap to row 0 if it were multiplied by the size of a row.
  CHECK(Run({1, u32(-1), 2, 0x10000000, 55, 0, 0, 0, 66}) ==
        Words{101, 0, 100, 100, 101, 0, 0, 55, 0, 0, 0});
}

}  // namespace
}  // namespace qel::graphics::dxbc
