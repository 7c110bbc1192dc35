/*
 * Converts floats to signed integers in steps of 1/256 and compares the results, with NaN, ties
 * and values beyond the range among the inputs.
 */
#include <qel/ui/fixed_point.h>

#include <catch2/catch_test_macros.hpp>
#include <cmath>

namespace qel::ui {
namespace {

TEST_CASE("16.8 fixed point rounds ties to even and saturates") {
  // 2.5f / 256 is halfway between steps 2 and 3 and goes to the even 2; 40000 stops at 0x7FFFFF.
  const std::pair<float, i32> cases[] = {
      {1, 256},          {-1, -256},         {0.001f, 0},          {NAN, 0},
      {0.5f / 256, 0},   {0.51f / 256, 1},   {1.5f / 256, 2},      {2.5f / 256, 2},
      {-1.5f / 256, -2}, {-2.5f / 256, -2},  {32767.5f, 0x7FFF80}, {32767.998f, 0x7FFFFF},
      {40000, 0x7FFFFF}, {-40000, -8388608}, {-INFINITY, -8388608}};
  for (const auto& [value, fixed] : cases) {
    CAPTURE(value);
    CHECK(FloatToD3D11Fixed16p8(value) == fixed);
  }
}

}  // namespace
}  // namespace qel::ui
