/*
 * Runs the probe program as a separate process, has it write an image to a temporary folder, and
 * compares single pixels and columns of that image with expected colours.
 */
#include <fmt/format.h>
#include <qel/types.h>
#include <stb_image.h>

#include <catch2/catch_test_macros.hpp>
#include <cstdlib>
#include <memory>

#include "temp_dir.h"

namespace qel::test {
namespace {

TEST_CASE("qelprobe gpu draws a blended, textured triangle that a line pierces") {
  const TempDir folder;
  const std::string file = (folder.path() / "out.png").string();
  REQUIRE(std::system(fmt::format("'{}' gpu --png '{}'", QELPROBE, file).c_str()) == 0);
  int width, height;
  // Asks for three channels whatever the file holds, which the factor of 3 in the pixel offset
  // relies on.
  const std::unique_ptr<u8, void (*)(void*)> pixels(
      stbi_load(file.c_str(), &width, &height, nullptr, 3), stbi_image_free);
  REQUIRE(pixels);
  const auto is_near = [&](int x, int y, int red, int green, int blue) {
    const u8* pixel = pixels.get() + 3 * (y * width + x);
    return std::abs(pixel[0] - red) <= 1 && std::abs(pixel[1] - green) <= 1 &&
           std::abs(pixel[2] - blue) <= 1;
  };
  const auto has_line = [&](int x) {
    int yellow = 0;
    for (int y = 0; y < height; ++y) yellow += is_near(x, y, 255, 255, 0);
    // Exactly one yellow pixel in a column means that the line is visible there. At x = 150 it is
    // not, while the columns on both sides show it.
    return yellow == 1;
  };
  // 60 % of a white texel over the sky, and of a red one over the ground.
  CHECK(is_near(140, 90, 163, 173, 214));
  CHECK(is_near(115, 190, 145, 60, 29));
  CHECK(has_line(110));
  CHECK(!has_line(150));
  CHECK(has_line(220));
}

}  // namespace
}  // namespace qel::test
