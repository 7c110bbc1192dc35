#pragma once

#include <qel/ui/presenter.h>

#include <filesystem>

namespace qel::gpureplay {

// A captured frame.
struct Image : ui::RawImage {
  // As 0xRRGGBB. Throws std::out_of_range.
  u32 Pixel(u32 x, u32 y) const;
  // How many pixels have this color.
  u32 Count(u32 rgb) const;
  // Throws std::runtime_error.
  void SavePng(const std::filesystem::path& path) const;
};

// Whether no channel of two 0xRRGGBB colors differs by more than the tolerance.
bool IsNear(u32 rgb, u32 expected_rgb, u32 tolerance = 1);

}  // namespace qel::gpureplay
