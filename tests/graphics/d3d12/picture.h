#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <catch2/catch_test_macros.hpp>
#include <string>
#include <vector>

#include "gpureplay/replay.h"

namespace qel::test {

// The expected picture of a scene, in guest pixels of 0xRRGGBB. It starts out black.
class ExpectedPicture {
 public:
  static constexpr u32 kAny = ~0u;

  explicit ExpectedPicture(u32 width = 128, u32 height = 64)
      : width_(width), height_(height), pixels_(width * height) {}

  void Set(u32 x, u32 y, u32 rgb) { pixels_.at(y * width_ + x) = rgb; }
  void Fill(u32 left, u32 top, u32 width, u32 height, u32 rgb) {
    for (u32 i = 0; i < width * height; ++i) Set(left + i % width, top + i / width, rgb);
  }
  // The square of grid.scene.
  void Square(u32 column, u32 row, u32 rgb) { Fill(16 * column + 4, 16 * row + 4, 8, 8, rgb); }

  // Describes the first pixel that is wrong; empty if there is none.
  std::string Difference(const gpureplay::Image& image, u32 tolerance = 0, u32 scale = 1) const {
    if (image.width != width_ * scale || image.height != height_ * scale) {
      return fmt::format("the size is {}x{}", image.width, image.height);
    }
    for (u32 y = 0; y < image.height; ++y) {
      for (u32 x = 0; x < image.width; ++x) {
        const u32 expected = pixels_[y / scale * width_ + x / scale];
        if (expected != kAny && !gpureplay::IsNear(image.Pixel(x, y), expected, tolerance)) {
          return fmt::format("({}, {}) is {:06X} instead of {:06X}", x, y, image.Pixel(x, y),
                             expected);
        }
      }
    }
    return "";
  }

 private:
  u32 width_, height_;
  std::vector<u32> pixels_;
};

constexpr u32 Rgb(float red, float green, float blue) {
  const auto channel = [](float value) {
    return static_cast<u32>((value < 0 ? 0 : value > 1 ? 1 : value) * 255 + 0.5f);
  };
  return channel(red) << 16 | channel(green) << 8 | channel(blue);
}

constexpr const char* kPresentGrid = "\nresolve FRONT 128x64\nswap FRONT 128x64\n";

// Runs a scene file that must log no error, and returns its last frame.
inline gpureplay::Image Render(const std::string& scene, const gpureplay::Variables& variables = {},
                               u32 times = 1) {
  gpureplay::Replay replay({.variables = variables});
  while (times--) replay.RunFile(scene);
  CHECK(replay.Errors() == std::vector<std::string>{});
  return replay.Capture();
}

// How many messages since the start contain the text.
inline std::size_t CountMessages(const gpureplay::Replay& replay, std::string_view text) {
  return std::ranges::count_if(replay.Messages(spdlog::level::trace),
                               [&](const std::string& message) { return message.contains(text); });
}

}  // namespace qel::test
