/*
 * Turns scissor rectangles into whole pixels of a 1920 x 1080 target, and decodes an icon file
 * into RGBA bytes. Both tests also cover input without a result, such as an empty rectangle or a
 * truncated file.
 */
#include <array>
#include <catch2/catch_test_macros.hpp>

#include "temp_dir.h"
#include "ui/fakes.h"

namespace {

using namespace qel;
using namespace qel::ui;

TEST_CASE("a scissor rectangle covers the pixels whose centres are in it") {
  using Pixels = std::array<u32, 4>;  // x, y, width, height
  // A space width of 0 means the target's own pixels, while 960 doubles the coordinates. Pixel n
  // has its centre at n + 0.5, so a far edge of 10.5 excludes pixel 10 and 10.51 includes it.
  // Between 0.6 and 1.4 there is no centre, hence no rectangle.
  const struct {
    float space_width;  // the target is 1920 x 1080
    std::array<float, 4> edges;
    std::optional<Pixels> expected;
  } cases[] = {
      {960, {10, 20, 110, 70}, Pixels{20, 40, 200, 100}},
      {0, {0, 0, 10.5f, 10.51f}, Pixels{0, 0, 10, 11}},
      {0, {-5, 1000, 5000, 5000}, Pixels{0, 1000, 1920, 80}},
      {0, {2000, 0, 2100, 10}, std::nullopt},
      {0, {50, 50, 40, 60}, std::nullopt},
      {0, {0.6f, 0, 1.4f, 10}, std::nullopt},
  };
  for (const auto& [space_width, edges, expected] : cases) {
    test::FakeImmediateDrawer drawer;
    UIDrawContext context(nullptr, 1920, 1080);
    drawer.Begin(context, space_width, space_width * 9 / 16);
    const ImmediateDraw draw = {.scissor = true,
                                .scissor_left = edges[0],
                                .scissor_top = edges[1],
                                .scissor_right = edges[2],
                                .scissor_bottom = edges[3]};
    Pixels pixels;
    const bool covers =
        drawer.ScissorToRenderTarget(draw, pixels[0], pixels[1], pixels[2], pixels[3]);
    CAPTURE(edges);
    CHECK((covers ? std::optional(pixels) : std::nullopt) == expected);
  }
}

TEST_CASE("an image is decoded whole or not at all") {
  const std::string file = test::ReadAll(SAMPLE_ICON);
  const auto* data = reinterpret_cast<const u8*>(file.data());
  int width, height;
  const size_t size = DecodeImageRGBA(data, file.size(), width, height).size();
  CHECK(size > 0);
  CHECK(size == size_t{4} * width * height);
  CHECK(DecodeImageRGBA(data, file.size() / 2, width, height).empty());
  // The earlier success left real sizes in both variables, so the failed call must have reset
  // them.
  CHECK((width == 0 && height == 0));
}

}  // namespace
