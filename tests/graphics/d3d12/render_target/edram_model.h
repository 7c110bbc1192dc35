#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <array>
#include <optional>
#include <span>
#include <string>
#include <vector>

// The EDRAM as an array of words, and what a resolve makes of it. The scenes are judged by this, so
// it uses none of the emulation's code.
namespace qel::test {

using graphics::xenos::ColorRenderTargetFormat;
using graphics::xenos::DepthRenderTargetFormat;
using graphics::xenos::TextureFormat;

struct TargetFormat {
  constexpr TargetFormat(ColorRenderTargetFormat format = {}) : code(static_cast<u32>(format)) {}
  constexpr TargetFormat(DepthRenderTargetFormat format)
      : code(static_cast<u32>(format)), is_depth(true) {}

  bool is_64bpp() const { return !is_depth && (code == 5 || code == 7 || code == 15); }
  std::string name() const;
  bool operator==(const TargetFormat&) const = default;

  u32 code;
  bool is_depth = false;
};

struct Surface {
  TargetFormat format;
  u32 base = 0;    // in tiles
  u32 pitch = 80;  // in pixels
  u32 samples = 1;

  u32 sample_columns() const { return samples == 4 ? 2 : 1; }
  u32 sample_rows() const { return samples == 1 ? 1 : 2; }
};

struct Rect {
  u32 x = 0;
  u32 y = 0;
  u32 width = 0;
  u32 height = 0;
};

struct Scale {
  u32 x = 1;
  u32 y = 1;
};

using Color = std::array<float, 4>;

// The value of a color sample, with 0 for the components that its format lacks.
Color DecodeColor(TargetFormat format, u64 sample);

struct Resolve {
  Surface source;
  Rect rect;
  TextureFormat format = TextureFormat::k_8_8_8_8;
  u32 sample_select = 0;  // 0 to 3, or the averages 4 to 6
  i32 exponent_bias = 0;
  bool swaps_red_blue = false;
  u32 endian = 0;
  // The size of the destination texture, and the slice if it is a 3D one.
  u32 dest_pitch = 256;
  u32 dest_height = 64;
  i32 slice = -1;

  // Where the texel is, from the beginning of the destination.
  u32 TexelOffset(u32 x, u32 y) const;
  u32 texel_size() const;
  u32 dest_size() const;
};

class EdramModel {
 public:
  explicit EdramModel(Scale scale = {}) : scale_(scale), words_(2048 * 1280 * scale.x * scale.y) {}

  // Of a host pixel. Samples are numbered like those of a resolve: down first, then across.
  u64 Read(const Surface& surface, u32 x, u32 y, u32 sample = 0) const;
  // Writes all host pixels of a guest pixel.
  void Write(const Surface& surface, u32 x, u32 y, u32 sample, u64 value);
  void Fill(const Surface& surface, const Rect& rect, u64 value);

  // Compares the destination with what the resolve must have written, and everything around that
  // with `background`, if given. With resolution scaling, it holds the first or the center host
  // pixel of each guest pixel. Returns a description of the differences, or nothing.
  std::string Compare(const Resolve& resolve, std::span<const u8> dest,
                      std::optional<u8> background, bool is_center = false) const;

 private:
  u32 WordIndex(const Surface& surface, u32 x, u32 y, u32 sample) const;
  bool Matches(const Resolve& resolve, u32 x, u32 y, std::span<const u8> texel) const;

  Scale scale_;
  std::vector<u32> words_;
};

}  // namespace qel::test
