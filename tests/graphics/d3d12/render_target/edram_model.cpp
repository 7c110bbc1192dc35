/*
 * Models EDRAM on the CPU as an array of 32-bit words, to predict what tests should find in it and
 * in resolved textures. Write and Fill take guest pixels and repeat them over the scaled host
 * pixels, while Read and Matches take host pixels; all of them locate a sample through WordIndex.
 * Compare walks the rectangle of a resolve, finds each texel with TexelOffset and has Matches
 * judge it. Texels must be bit-exact if source and destination share an encoding, and otherwise
 * within a small tolerance of the decoded colors.
 */
#include "edram_model.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <qel/graphics/float_formats.h>
#include <qel/graphics/texture/util.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include <map>

namespace qel::test {
namespace {

namespace xenos = graphics::xenos;
using Texel = unsigned __int128;

struct DestLayout {
  std::vector<u32> bits;  // red first, from the lowest bit
  bool is_float = false;
};

// The format names count from the highest bit and the layouts from the lowest, so k_10_11_11 is
// 11, 11, 10. A format that is not in the table throws.
const DestLayout& GetDestLayout(TextureFormat format) {
  using enum TextureFormat;
  static const std::map<TextureFormat, DestLayout> kLayouts = {
      {k_8, {{8}}},
      {k_8_A, {{8}}},
      {k_8_B, {{8}}},
      {k_1_5_5_5, {{5, 5, 5, 1}}},
      {k_5_6_5, {{5, 6, 5}}},
      {k_6_5_5, {{5, 5, 6}}},
      {k_8_8, {{8, 8}}},
      {k_4_4_4_4, {{4, 4, 4, 4}}},
      {k_16, {{16}}},
      {k_16_FLOAT, {{16}, true}},
      {k_8_8_8_8, {{8, 8, 8, 8}}},
      {k_8_8_8_8_A, {{8, 8, 8, 8}}},
      {k_8_8_8_8_AS_16_16_16_16, {{8, 8, 8, 8}}},
      {k_2_10_10_10, {{10, 10, 10, 2}}},
      {k_2_10_10_10_AS_16_16_16_16, {{10, 10, 10, 2}}},
      {k_10_11_11, {{11, 11, 10}}},
      {k_10_11_11_AS_16_16_16_16, {{11, 11, 10}}},
      {k_11_11_10, {{10, 11, 11}}},
      {k_11_11_10_AS_16_16_16_16, {{10, 11, 11}}},
      {k_16_16, {{16, 16}}},
      {k_16_16_FLOAT, {{16, 16}, true}},
      {k_32_FLOAT, {{32}, true}},
      {k_16_16_16_16, {{16, 16, 16, 16}}},
      {k_16_16_16_16_FLOAT, {{16, 16, 16, 16}, true}},
      {k_32_32_FLOAT, {{32, 32}, true}},
      {k_32_32_32_32_FLOAT, {{32, 32, 32, 32}, true}},
  };
  return kLayouts.at(format);
}

// The 128-bit type keeps shifts by up to 96 and fields of 32 bits defined. Fields beyond a shorter
// sample read as 0.
u32 Field(Texel value, u32 offset, u32 bits) {
  return static_cast<u32>(value >> offset & ((Texel{1} << bits) - 1));
}

// Exponent 0 means zero or a denormal, and 31 infinity or NaN. For example, 0x3C00 has exponent 15
// and mantissa 0, which gives 1024 * 2^-10 = 1.
float DecodeHalf(u32 half) {
  const int exponent = half >> 10 & 31;
  const float mantissa = static_cast<float>(half & 1023);
  const float magnitude = exponent == 0   ? std::ldexp(mantissa, -24)
                          : exponent < 31 ? std::ldexp(1024 + mantissa, exponent - 25)
                          : mantissa == 0 ? INFINITY
                                          : NAN;
  return half & 0x8000 ? -magnitude : magnitude;
}

// Whether the destination has the source's encoding, so that the bits must arrive unchanged.
bool IsPlainCopy(const Resolve& resolve) {
  if (resolve.source.format.is_depth) return true;
  // A bias changes the values, and selections from 4 on average several samples, so neither can
  // keep the bits.
  if (resolve.exponent_bias != 0 || resolve.sample_select >= 4) return false;
  const u32 source = resolve.source.format.code;
  using enum TextureFormat;
  switch (resolve.format) {
    case k_8_8_8_8:
    case k_8_8_8_8_A:
    case k_8_8_8_8_AS_16_16_16_16:
      return source == 0 || source == 1;
    case k_2_10_10_10:
    case k_2_10_10_10_AS_16_16_16_16:
      return source == 2 || source == 10;
    case k_16_16_FLOAT:
      return source == 6;
    case k_16_16_16_16_FLOAT:
      return source == 7;
    case k_32_FLOAT:
      return source == 14;
    case k_32_32_FLOAT:
      return source == 15;
    default:
      return false;
  }
}

// Undoes the byte swap, each of which reverses the units within a larger one.
Texel ReadTexel(std::span<const u8> bytes, u32 endian) {
  // XOR with the mask reverses the byte order within a unit: mask 3 reads bytes 3, 2, 1, 0, and
  // mask 2 swaps the 16-bit halves. It stays within the texel because the sizes are powers of two.
  constexpr u32 kIndexMasks[] = {0, 1, 3, 2, 7, 15};
  // A swap unit larger than the texel would index past its end, so such a texel is read unswapped.
  const u32 mask = kIndexMasks[endian] < bytes.size() ? kIndexMasks[endian] : 0;
  Texel texel = 0;
  for (u32 i = 0; i < bytes.size(); ++i) texel |= Texel{bytes[i ^ mask]} << 8 * i;
  return texel;
}

// `error` is what rounding may have lost before the conversion.
bool IsWithinOneStep(u32 field, u32 bits, bool is_float, double expected, double error) {
  if (!is_float) {
    // The expected value is clamped to 0 to 1, and NaN becomes 0 because it fails the comparison.
    // With 8 bits, 0.5 scales to 127.5, which accepts 127 and 128.
    const double max = (1 << bits) - 1;
    const double clamped = expected > 0 ? std::min(expected, 1.0) : 0;
    return std::abs(field - clamped * max) <= 1 + (std::isfinite(error) ? error * max : 0);
  }
  const double actual = bits == 16 ? DecodeHalf(field) : std::bit_cast<float>(field);
  if (std::isnan(expected) || std::isnan(actual)) return std::isnan(expected) && std::isnan(actual);
  const double max = bits == 16 ? 65504 : std::numeric_limits<float>::max();
  // Beyond the largest finite value, both that value and infinity pass if the sign is right.
  if (std::abs(expected) >= max) return actual * expected > 0 && std::abs(actual) >= max;
  // A 32-bit denormal may be flushed.
  const double step = bits == 16 ? std::max(std::abs(expected) * 0x1p-10, 0x1p-24) : 0x1p-126;
  return std::abs(actual - expected) <= step + error;
}

}  // namespace

std::string TargetFormat::name() const {
  return is_depth ? xenos::GetDepthRenderTargetFormatName(DepthRenderTargetFormat{code})
                  : xenos::GetColorRenderTargetFormatName(ColorRenderTargetFormat{code});
}

// Components that the format lacks come out as 0. Gamma is left as stored, without a conversion to
// linear.
Color DecodeColor(TargetFormat format, u64 sample) {
  Color color{};
  for (u32 i = 0; i < 4; ++i) {
    const u32 ten_bits = Field(sample, 10 * i, i == 3 ? 2 : 10);
    const u32 sixteen_bits = Field(sample, 16 * i, 16);
    using enum ColorRenderTargetFormat;
    switch (ColorRenderTargetFormat{format.code}) {
      case k_8_8_8_8:
      case k_8_8_8_8_GAMMA:
        color[i] = Field(sample, 8 * i, 8) / 255.0f;
        break;
      case k_2_10_10_10:
      case k_2_10_10_10_AS_10_10_10_10:
        color[i] = ten_bits / (i == 3 ? 3.0f : 1023.0f);
        break;
      case k_2_10_10_10_FLOAT:
      case k_2_10_10_10_FLOAT_AS_16_16_16_16:
        color[i] = i == 3 ? ten_bits / 3.0f : xenos::Float7e3To32(ten_bits);
        break;
      case k_16_16:
      case k_16_16_16_16:
        // The 16-bit fixed-point formats span about -32 to 32, so 1.0 is stored as roughly 1024.
        color[i] = static_cast<i16>(sixteen_bits) * 32 / 32767.0f;
        break;
      case k_16_16_FLOAT:
      case k_16_16_16_16_FLOAT:
        color[i] = DecodeHalf(sixteen_bits);
        break;
      case k_32_FLOAT:
      case k_32_32_FLOAT:
        color[i] = std::bit_cast<float>(Field(sample, 32 * i, 32));
        break;
    }
  }
  return color;
}

u32 Resolve::texel_size() const {
  if (source.format.is_depth) return 4;
  u32 bits = 0;
  for (const u32 component : GetDestLayout(format).bits) bits += component;
  return bits / 8;
}

// With a pitch and height of 32 and 4-byte texels, a 2D texture gets 128 * 128 * 4 = 65536 bytes,
// and a volume eight times that.
u32 Resolve::dest_size() const {
  // Small texels are tiled in blocks of 4 KiB, and 3D textures in groups of four slices.
  return std::max(dest_pitch, 128u) * std::max(dest_height, 128u) * texel_size() *
         (slice < 0 ? 1 : 8);
}

u32 Resolve::TexelOffset(u32 x, u32 y) const {
  namespace util = graphics::texture_util;
  const u32 size_log2 = std::countr_zero(texel_size());
  return slice < 0 ? util::GetTiledOffset2D(x, y, dest_pitch, size_log2)
                   : util::GetTiledOffset3D(x, y, slice, dest_pitch, dest_height, size_log2);
}

// Takes host pixels. A tile has 80x16 words, so only 40 columns if a sample takes two words.
// Samples 0 and 1 are stacked vertically, and 2 and 3 are in the column to their right. In an
// unscaled 32-bit color surface with base 0 and pitch 160, pixel (85, 17) falls into tile 1 * 2 +
// 1 = 3, at row 1 and column 5, so its index is (3 * 16 + 1) * 80 + 5 = 3925.
u32 EdramModel::WordIndex(const Surface& surface, u32 x, u32 y, u32 sample) const {
  const u32 words = surface.format.is_64bpp() ? 2 : 1;
  const u32 column = x * surface.sample_columns() + sample / 2;
  const u32 row = y * surface.sample_rows() + sample % 2;
  const u32 tile_columns = 80 * scale_.x / words;
  const u32 tile_rows = 16 * scale_.y;
  // Rounds the pitch up to whole tiles. A 64-bit row needs twice as many, as its tiles hold half
  // the columns.
  const u32 pitch_tiles = (surface.pitch * surface.sample_columns() + 79) / 80 * words;
  const u32 tile = surface.base + row / tile_rows * pitch_tiles + column / tile_columns;
  // Depth is stored with the left and right halves of each tile exchanged, so column 0 goes to 40
  // and column 40 to 0.
  const u32 stored_column = (column + (surface.format.is_depth ? 40 * scale_.x : 0)) % tile_columns;
  // Tile numbers wrap at 2048, so a surface that runs past the end continues at tile 0.
  return ((tile % 2048 * tile_rows + row % tile_rows) * tile_columns + stored_column) * words;
}

u64 EdramModel::Read(const Surface& surface, u32 x, u32 y, u32 sample) const {
  const u32 index = WordIndex(surface, x, y, sample);
  return words_[index] | (surface.format.is_64bpp() ? u64{words_[index + 1]} << 32 : 0);
}

void EdramModel::Write(const Surface& surface, u32 x, u32 y, u32 sample, u64 value) {
  // At a scale of 2x2, i from 0 to 3 visits the four host pixels of the guest pixel, row by row.
  for (u32 i = 0; i < scale_.x * scale_.y; ++i) {
    const u32 index =
        WordIndex(surface, x * scale_.x + i % scale_.x, y * scale_.y + i / scale_.x, sample);
    words_[index] = static_cast<u32>(value);
    if (surface.format.is_64bpp()) words_[index + 1] = static_cast<u32>(value >> 32);
  }
}

void EdramModel::Fill(const Surface& surface, const Rect& rect, u64 value) {
  for (u32 y = rect.y; y < rect.y + rect.height; ++y) {
    for (u32 x = rect.x; x < rect.x + rect.width; ++x) {
      for (u32 sample = 0; sample < surface.samples; ++sample) Write(surface, x, y, sample, value);
    }
  }
}

bool EdramModel::Matches(const Resolve& resolve, u32 x, u32 y, std::span<const u8> bytes) const {
  const Surface& source = resolve.source;
  const Texel texel = ReadTexel(bytes, resolve.endian);
  // The selection is used directly as a sample number here, so a depth resolve needs one from 0 to
  // 3.
  if (source.format.is_depth) return texel == Read(source, x, y, resolve.sample_select);

  const DestLayout& layout = GetDestLayout(resolve.format);
  const bool is_plain = IsPlainCopy(resolve);
  // Plain copies with fewer than four components keep their order even when the swap is requested.
  const bool swaps = resolve.swaps_red_blue && (!is_plain || layout.bits.size() == 4);
  const u32 select = resolve.sample_select;
  // Selections 0 to 3 take that one sample, 4 averages samples 0 and 1, 5 averages 2 and 3, and 6
  // averages all four.
  const u32 first_sample = select < 4 ? select : select == 5 ? 2 : 0;
  const u32 sample_count = select < 4 ? 1 : select == 6 ? 4 : 2;

  for (u32 i = 0, offset = 0; i < layout.bits.size(); offset += layout.bits[i++]) {
    const u32 bits = layout.bits[i];
    const u32 field = Field(texel, offset, bits);
    // Exchanges components 0 and 2 and leaves 1 and 3. A one-component destination then receives
    // blue.
    const u32 component = swaps && i % 2 == 0 ? 2 - i : i;
    if (is_plain) {
      // The width of the first component serves as the spacing, which also holds for 10, 10, 10,
      // 2: alpha starts at bit 30.
      if (field != Field(Read(source, x, y, select), component * layout.bits[0], bits))
        return false;
      continue;
    }

    float sum = 0;
    double magnitude = 0;
    for (u32 sample = first_sample; sample < first_sample + sample_count; ++sample) {
      float value = DecodeColor(source.format, Read(source, x, y, sample))[component];
      // Resolves stop the fixed-point formats at -1.
      if (source.format.code == 4 || source.format.code == 5) value = std::max(value, -1.0f);
      sum += value;
      // Rounding errors follow the size of the terms, not of the sum: 1000 and -1000 cancel, but
      // their error does not.
      magnitude += std::abs(value);
    }
    // Applies the bias and the average in one step: a bias of 1 over four samples gives 2 / 4 =
    // 0.5.
    const double factor = std::ldexp(1.0, resolve.exponent_bias) / sample_count;
    const double error = (magnitude * 0x1p-22 + 0x1p-124) * factor;
    if (!IsWithinOneStep(field, bits, layout.is_float, sum * factor, error)) return false;
  }
  return true;
}

std::string EdramModel::Compare(const Resolve& resolve, std::span<const u8> dest,
                                std::optional<u8> background, bool is_center) const {
  // A copy in which every texel of the rectangle is overwritten with the background, so that any
  // other value left in it is a stray write.
  std::vector<u8> outside(dest.begin(), dest.end());
  u32 wrong_count = 0;
  std::string first_wrong;
  const Rect& rect = resolve.rect;
  for (u32 y = rect.y; y < rect.y + rect.height; ++y) {
    for (u32 x = rect.x; x < rect.x + rect.width; ++x) {
      const u32 offset = resolve.TexelOffset(x, y);
      const auto texel = dest.subspan(offset, resolve.texel_size());
      std::fill_n(outside.begin() + offset, texel.size(), background.value_or(0));
      // At scale 2, guest pixel 4 is compared with host pixel 8, or with 9 if the center is
      // requested.
      const u32 host_x = x * scale_.x + is_center * (scale_.x / 2);
      const u32 host_y = y * scale_.y + is_center * (scale_.y / 2);
      // The increment runs only on a mismatch, so all of them are counted but just the first is
      // described.
      if (Matches(resolve, host_x, host_y, texel) || wrong_count++ != 0) continue;
      first_wrong = fmt::format("({}, {}) has the bytes {:02X}; its sample 0 is {:X}", x, y,
                                fmt::join(texel, " "), Read(resolve.source, host_x, host_y));
    }
  }
  if (wrong_count != 0) return fmt::format("{} wrong texels; {}", wrong_count, first_wrong);
  // Without a known background there is nothing to compare the surroundings with. An empty string
  // means success.
  if (!background) return {};

  const auto stray = std::ranges::find_if(outside, [&](u8 byte) { return byte != background; });
  if (stray == outside.end()) return {};
  return fmt::format("byte {} is outside the rectangle but has changed", stray - outside.begin());
}

}  // namespace qel::test
