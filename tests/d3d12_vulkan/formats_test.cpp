/*
 * Converts each of the 2^24 depth values to a float, rounds it as a clear would, and checks that
 * scaling it back gives the same integer.
 */
#include "d3d12_vulkan/formats.h"

#include <catch2/catch_test_macros.hpp>
#include <cmath>

namespace qel::d3d12_vulkan {
namespace {

TEST_CASE("every 24-bit depth survives a clear of an emulated D24 buffer") {
  constexpr u32 kMax = (1 << 24) - 1;
  // Counted, so that the loop does not run millions of checks.
  u32 wrong = 0;
  for (u32 unorm = 0; unorm <= kMax; ++unorm) {
    const float stored = RoundDepthToUnorm24(float(double(unorm) / kMax));
    // Shaders read it back in single precision.
    wrong += std::nearbyint(stored * float(kMax)) != float(unorm);
  }
  CHECK(wrong == 0);
  CHECK(RoundDepthToUnorm24(1) == 1);
}

}  // namespace
}  // namespace qel::d3d12_vulkan
