/*
 * Computes on the CPU what a texture fetch should return, as the reference for the GPU tests.
 * `ModelTexel` finds the address of the block that holds a texel, gathers its bytes in the byte
 * order of the fetch into one 128-bit integer, and passes it to `Decode`. That picks the fields of
 * the format through small readers that share the signature of `Unorm`, or through the block
 * decoders. Sign modes that act on a decoded value are applied last.
 */
#include "graphics/d3d12/texture/texture_model.h"

#include <qel/bits.h>
#include <qel/graphics/float_formats.h>
#include <qel/graphics/texture/conversion.h>
#include <qel/graphics/texture/util.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <stdexcept>

namespace qel::test {
namespace {

using namespace graphics;
using xenos::TextureFormat;
using Block = unsigned __int128;

// The mask is built in 128 bits, so a `count` of 32 works, where shifting a 32-bit 1 that far
// would be undefined.
u32 Bits(Block block, u32 offset, u32 count) {
  return static_cast<u32>(block >> offset & ((Block{1} << count) - 1));
}

// The division is done in double and rounded to float once, which matters for 24-bit fields.
float Unorm(Block block, u32 offset, u32 count) {
  return static_cast<float>(Bits(block, offset, count) / (std::exp2(count) - 1));
}

float Snorm(Block block, u32 offset, u32 count) {
  // Moves the top bit of the field to bit 31, so that the arithmetic shift back extends the sign.
  const i32 value = static_cast<i32>(Bits(block, offset, count) << (32 - count)) >> (32 - count);
  // The lowest code lies just below -1 and is clamped: 0x80 in 8 bits is -128 / 127.
  return std::max(static_cast<float>(value / (std::exp2(count - 1) - 1)), -1.0f);
}

float Float(Block block, u32 offset, u32 count) {
  const u32 bits = Bits(block, offset, count);
  if (count == 32) return std::bit_cast<float>(bits);
  const u32 exponent = Bits(bits, 10, 5), mantissa = Bits(bits, 0, 10);
  // Infinities and NaNs both become NaN, which the comparison in the tests skips as not finite.
  if (exponent == 31) return NAN;
  // An exponent of 0 has no implicit 1024 and scales like exponent 1. For example, 0x3C00 has
  // exponent 15 and gives 1024 * 2^-10 = 1, and 0x0001 gives 2^-24.
  return std::ldexp(static_cast<float>(mantissa + (exponent ? 1024 : 0)),
                    std::max<int>(exponent, 1) - 25) *
         (bits >> 15 ? -1 : 1);
}

// Fields start at the lowest bit; the last one fills the missing components.
Texel Unpack(Block block, float (*read)(Block, u32, u32), std::vector<u32> widths) {
  // `widths` needs at least one entry, since the first component has no predecessor to copy.
  Texel texel;
  for (u32 i = 0, offset = 0; i < 4; ++i) {
    texel[i] = i < widths.size() ? read(block, offset, widths[i]) : texel[i - 1];
    if (i < widths.size()) offset += widths[i];
  }
  return texel;
}

// The low 32 bits hold two 5:6:5 colors, and a 2-bit code per texel follows. The color half of the
// formats with separate alpha passes false for `is_dxt1` and so has four colors in any case.
Texel DxtColor(Block block, u32 index, bool is_dxt1) {
  const u32 code = Bits(block, 32 + 2 * index, 2);
  // The order of the two raw 16-bit colors selects the mode; equal colors mean three colors, with
  // code 3 as transparent black.
  const bool has_three_colors = is_dxt1 && Bits(block, 0, 16) <= Bits(block, 16, 16);
  if (has_three_colors && code == 3) return {};
  // Codes 0 and 1 are the end colors. With four colors, codes 2 and 3 lie 1/3 and 2/3 of the way
  // from the first to the second.
  const float weight = code < 2 ? code : has_three_colors ? 0.5f : (code - 1) / 3.0f;
  const auto mix = [&](u32 offset, u32 count) {
    return std::lerp(Unorm(block, offset, count), Unorm(block, 16 + offset, count), weight);
  };
  return {mix(11, 5), mix(5, 6), mix(0, 5), 1};
}

float DxtAlpha(Block block, u32 index) {
  const float first = Unorm(block, 0, 8), second = Unorm(block, 8, 8);
  const u32 code = Bits(block, 16 + 3 * index, 3);
  // If the first value is not the larger one, codes 6 and 7 stand for exactly 0 and 1, and just
  // four steps remain between the ends.
  if (first <= second && code >= 6) return code - 6;
  return std::lerp(first, second, code < 2 ? code : (code - 1) / (first > second ? 7.0f : 5.0f));
}

// `index` counts the block's texels by rows.
Texel Decode(TextureFormat format, bool is_signed, Block block, u32 index) {
  // Formats that name `Unorm` or `Float` themselves, or have a block decoder, ignore `is_signed`.
  const auto normalized = is_signed ? Snorm : Unorm;
  const auto all = [](float value) { return Texel{value, value, value, value}; };
  const auto with_alpha = [&](float alpha) {
    // The alpha half comes first, so the color block is in the upper 8 bytes.
    Texel texel = DxtColor(block >> 64, index, false);
    texel[3] = alpha;
    return texel;
  };
  // Two texels share one Cb and one Cr, while `index` selects the Y that lies 16 bits further on.
  // The result is Cr, Y, Cb, with Cb repeated.
  const auto ycbcr = [&](u32 y0, u32 cb, u32 cr) {
    return Texel{Unorm(block, cr, 8), Unorm(block, y0 + 16 * index, 8), Unorm(block, cb, 8),
                 Unorm(block, cb, 8)};
  };
  // clang-format off
  switch (format) {
    using enum TextureFormat;
    case k_8: case k_8_A: return Unpack(block, normalized, {8});
    case k_8_8: return Unpack(block, normalized, {8, 8});
    case k_8_8_8_8: return Unpack(block, normalized, {8, 8, 8, 8});
    case k_16: return Unpack(block, normalized, {16});
    case k_16_16: return Unpack(block, normalized, {16, 16});
    case k_16_16_16_16: return Unpack(block, normalized, {16, 16, 16, 16});
    case k_10_11_11: return Unpack(block, normalized, {11, 11, 10});
    case k_11_11_10: return Unpack(block, normalized, {10, 11, 11});
    case k_2_10_10_10: return Unpack(block, Unorm, {10, 10, 10, 2});
    case k_1_5_5_5: return Unpack(block, Unorm, {5, 5, 5, 1});
    case k_5_6_5: return Unpack(block, Unorm, {5, 6, 5});
    case k_6_5_5: return Unpack(block, Unorm, {5, 5, 6});
    case k_4_4_4_4: return Unpack(block, Unorm, {4, 4, 4, 4});
    case k_16_FLOAT: return Unpack(block, Float, {16});
    case k_16_16_FLOAT: return Unpack(block, Float, {16, 16});
    case k_16_16_16_16_FLOAT: return Unpack(block, Float, {16, 16, 16, 16});
    case k_32_FLOAT: return Unpack(block, Float, {32});
    case k_32_32_FLOAT: return Unpack(block, Float, {32, 32});
    case k_32_32_32_32_FLOAT: return Unpack(block, Float, {32, 32, 32, 32});
    // Depth is in the upper 24 bits; the low 8 are skipped.
    case k_24_8: return all(Unorm(block, 8, 24));
    case k_24_8_FLOAT: return all(xenos::Float20e4To32(Bits(block, 8, 24)));
    case k_Cr_Y1_Cb_Y0_REP: return ycbcr(0, 8, 24);
    case k_Y1_Cr_Y0_Cb_REP: return ycbcr(8, 0, 16);
    case k_DXT1: return DxtColor(block, index, true);
    case k_DXT2_3: return with_alpha(Unorm(block, 4 * index, 4));
    case k_DXT4_5: return with_alpha(DxtAlpha(block, index));
    case k_DXT3A: return all(Unorm(block, 4 * index, 4));
    case k_DXT3A_AS_1_1_1_1: return Unpack(block >> 4 * index, Unorm, {1, 1, 1, 1});
    case k_DXT5A: return all(DxtAlpha(block, index));
    // clang-format on
    case k_DXN: {
      // The second block fills y, z and w, and the first one then replaces x.
      Texel texel = all(DxtAlpha(block >> 64, index));
      texel[0] = DxtAlpha(block, index);
      return texel;
    }
    case k_CTX1: {
      u16 texels[16];
      // Converts all 16 texels in rows of 8 bytes. No swap is asked for because `ModelTexel` has
      // already put the bytes in order.
      texture_conversion::ConvertTexelCTX1ToR8G8(xenos::Endian::kNone, texels, &block, 8);
      return Unpack(texels[index], Unorm, {8, 8});
    }
    default:
      throw std::invalid_argument("no model of this format");
  }
}

}  // namespace

Texel ModelTexel(std::span<const u8> memory, const xenos::pl_gpu_texture_fetch_t& fetch, u32 level,
                 u32 x, u32 y, u32 slice) {
  using namespace texture_util;
  u32 width, height, depth;
  GetSubresourcesFromFetchConstant(fetch, &width, &height, &depth, nullptr, nullptr, nullptr,
                                   nullptr);
  // The sizes are returned minus 1, but the layout functions below take full sizes.
  ++width, ++height, ++depth;
  const bool is_3d = fetch.dimension == xenos::DataDimension::k3D;
  const TextureGuestLayout layout =
      GetGuestTextureLayout(fetch.dimension, fetch.pitch, width, height, depth, fetch.tiled,
                            fetch.format, fetch.packed_mips, true, fetch.mip_max_level);
  // Levels from `packed_level` on share the storage of that level, and the packed offset added
  // below tells them apart.
  const u32 stored = std::min(level, layout.packed_level);
  const TextureGuestLayout::Level& surface = level ? layout.mips[stored] : layout.base;
  u32 address =
      level ? (fetch.mip_page << 12) + layout.mip_offsets_bytes[stored] : fetch.base_page << 12;

  const FormatInfo& format = *FormatInfo::Get(fetch.format);
  const u32 size = format.bytes_per_block();
  u32 column = 0, row = 0, z = 0;
  if (fetch.packed_mips) {
    GetPackedMipOffset(width, height, is_3d ? depth : 1, fetch.format, level, column, row, z);
  }
  // Columns and rows count blocks from here on, not texels.
  column += x / format.block_width;
  row += y / format.block_height;
  // Slices of a volume are addressed inside the level, together with the row and column; those of
  // a stack or cube are separate surfaces at a fixed stride.
  if (is_3d) {
    z += slice;
  } else {
    address += slice * surface.array_slice_stride_bytes;
  }
  const u32 pitch = surface.row_pitch_bytes / size;
  address +=
      !fetch.tiled ? ((z * surface.slice_block_rows + row) * pitch + column) * size
      : is_3d ? GetTiledOffset3D(column, row, z, pitch, surface.slice_block_rows, log2_floor(size))
              : GetTiledOffset2D(column, row, pitch, log2_floor(size));

  // Each byte swap exchanges addresses within a word.
  constexpr u32 kSwapMasks[] = {0, 1, 3, 2};
  Block block = 0;
  // The mask is applied to the whole address, so it also works for texels smaller than a word:
  // with mask 3, the byte for address 5 is read from address 6.
  for (u32 i = 0; i < size; ++i) {
    block |= Block{memory[(address + i) ^ kSwapMasks[static_cast<u32>(fetch.endianness)]]} << 8 * i;
  }
  // For 4x4 blocks, texel 5,2 has index 2 * 4 + 1 = 9.
  Texel texel = Decode(fetch.format, fetch.sign_x == xenos::TextureSign::kSigned, block,
                       y % format.block_height * format.block_width + x % format.block_width);
  for (float& value : texel) {
    // Stretches 0 to 1 over -1 to 1, so 0.25 becomes -0.5.
    if (fetch.sign_x == xenos::TextureSign::kUnsignedBiased) value = value * 2 - 1;
    if (fetch.sign_x == xenos::TextureSign::kGamma) value = xenos::PWLGammaToLinear(value);
  }
  return texel;
}

}  // namespace qel::test
