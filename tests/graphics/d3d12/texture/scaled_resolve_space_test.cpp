/*
 * Checks how guest addresses are stretched by the area of the resolution scale and assigned to
 * buffers that overlap, up to the end of 512 MiB of guest memory, and how a scale that needs too
 * many address bits is reduced.
 */
#include "graphics/d3d12/texture/scaled_resolve_space.h"

#include <catch2/catch_test_macros.hpp>
#include <tuple>

namespace {

using qel::graphics::d3d12::ScaledResolveSpace;

constexpr u32 kMiB = 1 << 20;

TEST_CASE("the end of guest memory is in the last buffer at every scale") {
  for (u32 area = 2; area <= 49; ++area) {
    CAPTURE(area);
    const ScaledResolveSpace space(area);
    const auto range = space.Scale(512 * kMiB - 100, 100, 4);
    REQUIRE(range);
    CHECK(range->last == space.size() - 1);
    CHECK(space.ChooseBuffer(*range, {}) == space.buffer_count() - 1);
    CHECK(space.GetBufferRange(space.buffer_count() - 1).last == range->last);
    // One byte more would end past 512 MiB, so there is no range.
    CHECK_FALSE(space.Scale(512 * kMiB - 100, 101, 0));
  }
}

TEST_CASE("a range stays with the buffer that its gigabyte was last used through") {
  const ScaledResolveSpace space(9);
  CHECK(space.buffer_count() == 4);
  const auto inside = *space.Scale(192 * kMiB, kMiB, 0);
  CHECK(space.ChooseBuffer(inside, {}) == 1);
  CHECK(space.ChooseBuffer(inside, {0, 0}) == 0);
  // Times 9, this range runs from 1728 to 2304 MiB and crosses 2 GiB, so it cannot stay with
  // buffer 0.
  CHECK(space.ChooseBuffer(*space.Scale(192 * kMiB, 64 * kMiB, 0), {0, 0}) == 1);
  CHECK_FALSE(space.ChooseBuffer(*space.Scale(100 * kMiB, 200 * kMiB, 0), {}));
}

TEST_CASE("the larger scale is lowered until the space can be addressed") {
  const auto clamp = [](u32 x, u32 y, u32 bits) {
    const bool kept = ScaledResolveSpace::ClampScale(x, y, bits);
    return std::tuple(x, y, kept);
  };
  // 31 bits address 2 GiB, which is four times 512 MiB, so an area of 4 just fits.
  CHECK((clamp(2, 2, 31) == std::tuple(2, 2, true)));
  CHECK((clamp(3, 3, 31) == std::tuple(2, 2, false)));
  CHECK((clamp(1, 7, 31) == std::tuple(1, 4, false)));
  CHECK((clamp(2, 1, 0) == std::tuple(1, 1, false)));
}

}  // namespace
