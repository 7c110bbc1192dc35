/*
 * Reads, counts and compares colors of a captured frame and saves the frame as a PNG file.
 */
#include "gpureplay/image.h"

#include <fmt/format.h>
#include <qel/filesystem/replace_file.h>
#include <stb_image_write.h>

#include <cstdlib>
#include <stdexcept>

namespace qel::gpureplay {

u32 Image::Pixel(u32 x, u32 y) const {
  if (x >= width || y >= height) {
    throw std::out_of_range(
        fmt::format("pixel {},{} is outside the {}x{} frame", x, y, width, height));
  }
  // Rows are found by the stride in bytes, not by 4 * width, and a pixel's fourth byte is ignored.
  // Bytes 12 34 56 give 0x123456.
  const u8* const pixel = &data[y * stride + 4 * x];
  return pixel[0] << 16 | pixel[1] << 8 | pixel[2];
}

u32 Image::Count(u32 rgb) const {
  u32 count = 0;
  for (u32 y = 0; y < height; ++y) {
    for (u32 x = 0; x < width; ++x) count += Pixel(x, y) == rgb;
  }
  return count;
}

void Image::SavePng(const std::filesystem::path& path) const {
  // Encoding goes to memory first, so a failed encoding leaves an existing file alone.
  std::string png;
  const auto append = [](void* text, void* bytes, int size) {
    static_cast<std::string*>(text)->append(static_cast<const char*>(bytes), size);
  };
  if (!stbi_write_png_to_func(append, &png, width, height, 4, data.data(), stride)) {
    throw std::runtime_error(fmt::format("cannot encode {}", path.string()));
  }
  if (const std::error_code error = filesystem::ReplaceFile(path, png)) {
    throw std::runtime_error(fmt::format("cannot write {}: {}", path.string(), error.message()));
  }
}

bool IsNear(u32 rgb, u32 expected_rgb, u32 tolerance) {
  for (const u32 shift : {0, 8, 16}) {
    // Signed, because the channel of rgb may be the smaller one and an unsigned difference would
    // wrap.
    const i32 difference = i32(rgb >> shift & 0xFF) - i32(expected_rgb >> shift & 0xFF);
    if (u32(std::abs(difference)) > tolerance) return false;
  }
  return true;
}

}  // namespace qel::gpureplay
