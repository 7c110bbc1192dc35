/*
 * Reduces a guest texture fetch constant to the packed key under which host textures are shared,
 * and derives further data from that key. GetTextureKey checks the constant's type, addresses and
 * 1D limits in turn and returns an empty key, with is_valid at 0, at the first failure. A valid
 * key then yields its hash, its guest memory layout or the key of its first mip.
 * ComposeHostSwizzle stands apart and works on packed swizzles alone.
 */
#include "graphics/pipeline/texture/key.h"

#include <fmt/format.h>
#include <qel/bits.h>
#include <qel/graphics/texture/extent.h>
#include <qel/logging.h>
#include <xxhash.h>

#include <algorithm>
#include <bit>
#include <string>

#include "graphics/flags.h"

namespace qel::graphics {
namespace {

using xenos::DataDimension;
using xenos::TextureFormat;

// Formats that differ only in the precision of the guest's filtering store the same bits.
TextureFormat FoldFormat(TextureFormat format) {
  using enum TextureFormat;
  // Folding before the key is built gives fetch constants that differ only in these variants equal
  // keys, and so one host texture.
  switch (format) {
    case k_16_EXPAND:
      return k_16_FLOAT;
    case k_16_16_EXPAND:
      return k_16_16_FLOAT;
    case k_16_16_16_16_EXPAND:
      return k_16_16_16_16_FLOAT;
    case k_8_8_8_8_AS_16_16_16_16:
    case k_8_8_8_8_GAMMA_EDRAM:
      return k_8_8_8_8;
    case k_DXT1_AS_16_16_16_16:
      return k_DXT1;
    case k_DXT2_3_AS_16_16_16_16:
      return k_DXT2_3;
    case k_DXT4_5_AS_16_16_16_16:
      return k_DXT4_5;
    case k_2_10_10_10_AS_16_16_16_16:
      return k_2_10_10_10;
    case k_10_11_11_AS_16_16_16_16:
      return k_10_11_11;
    case k_11_11_10_AS_16_16_16_16:
      return k_11_11_10;
    default:
      return format;
  }
}

// A constant marked invalid passes only if the flag allows it; a type other than these two is
// refused whatever the flag says.
bool HasTextureType(const xenos::pl_gpu_texture_fetch_t& fetch) {
  switch (fetch.type) {
    case xenos::FetchConstantType::kTexture:
      return true;
    case xenos::FetchConstantType::kInvalidTexture:
      if (FLAGS_gpu_allow_invalid_fetch_constants_storage_()) return true;
      QEL_LOG_WARN(log::gpu,
                   "Texture fetch constant ({:08X}) has \"invalid\" type! This is incorrect "
                   "behavior, but you can try bypassing this by launching Pellandra with "
                   "--gpu_allow_invalid_fetch_constants=true.",
                   fmt::join(fetch.dwords, " "));
      return false;
    default:
      QEL_LOG_WARN(log::gpu, "Texture fetch constant ({:08X}) is completely invalid!",
                   fmt::join(fetch.dwords, " "));
      return false;
  }
}

// Tests each condition before deciding, so one call logs all the problems found here and not just
// the first.
bool IsUsable1D(const xenos::pl_gpu_texture_fetch_t& fetch, u32 width) {
  const bool is_too_wide = width > xenos::kTexture2DCubeMaxWidthHeight;
  if (is_too_wide) {
    QEL_LOG_ERROR(log::gpu,
                  "1D texture is too wide ({}) - ignoring! Report the game to Pellandra developers",
                  width);
  }
  const auto refuse = [](const char* feature) {
    QEL_LOG_ERROR(log::gpu,
                  "1D texture has {} enabled in the fetch constant, but this appears to be "
                  "completely wrong - ignoring! Report the game to Pellandra developers",
                  feature);
  };
  if (fetch.tiled) refuse("tiling");
  if (fetch.packed_mips) refuse("packed mips");
  return !is_too_wide && !fetch.tiled && !fetch.packed_mips;
}

}  // namespace

// Hashes the raw 16 bytes, which agrees with the memcmp in operator== because the bit-fields,
// padding included, cover every bit. A new field has to take its bits from the padding to keep
// that true.
std::size_t TextureKey::Hasher::operator()(const TextureKey& key) const {
  return XXH3_64bits(&key, sizeof(key));
}

texture_util::TextureGuestLayout TextureKey::GetGuestLayout() const {
  return texture_util::GetGuestTextureLayout(dimension, pitch, width(), height(),
                                             depth_or_array_size(), tiled, format, packed_mips,
                                             base_page != 0, mip_max_level);
}

// Returns nothing without mips or if the pitch cannot be stored: 16383 / 32 is 511, the most that
// the 9-bit pitch field holds.
std::optional<TextureKey> TextureKey::GetFirstMip() const {
  constexpr u32 kMaxPitch = 16383;
  if (mip_page == 0 || mip_max_level == 0) return {};
  const auto halve = [](u32 size) { return std::max(size / 2, 1u); };
  // The pitch comes from the width rounded up to a power of two, but the mip's own size from the
  // exact width: 1280 gives halve(2048) = 1024 as input for the pitch and a mip 640 texels wide.
  const u32 pitch_texels =
      TextureExtent::Calculate(&format_info(), halve(std::bit_ceil(width())), 1, 1, tiled, true)
          .pitch_texels;
  if (pitch_texels > kMaxPitch) return {};

  TextureKey mip = *this;
  mip.base_page = mip_page;
  // The mip becomes the base level of a texture that has no further levels.
  mip.mip_page = mip.packed_mips = mip.mip_max_level = 0;
  mip.width_minus_1 = halve(width()) - 1;
  mip.height_minus_1 = halve(height()) - 1;
  // Array layers do not shrink from level to level, so only a 3D depth is halved.
  if (is_3d()) mip.depth_or_array_size_minus_1 = halve(depth()) - 1;
  mip.pitch = pitch_texels / xenos::kTextureTileWidthHeight;
  return mip;
}

void TextureKey::LogAction(std::string_view action,
                           const texture_util::TextureGuestLayout* layout) const {
  QEL_LOG_TRACE(
      log::gpu,
      "{} {} {}{}x{}x{} {} {} texture with {} {}packed mip level{}, base at 0x{:08X} (pitch {}{}), "
      "mips at 0x{:08X}{}",
      action, tiled ? "tiled" : "linear", scaled_resolve ? "scaled " : "", width(), height(),
      depth_or_array_size(), GetDimensionName(dimension), format_info().name, mip_max_level + 1,
      packed_mips ? "" : "un", mip_max_level ? "s" : "", base_address(),
      pitch * xenos::kTextureTileWidthHeight,
      layout ? fmt::format(", size 0x{:08X}", layout->base.level_data_extent_bytes) : "",
      mip_address(),
      layout ? fmt::format(" (size 0x{:08X})", layout->mips_total_extent_bytes) : "");
}

TextureKey GetTextureKey(const xenos::pl_gpu_texture_fetch_t& fetch) {
  if (!HasTextureType(fetch)) return {};
  u32 width_minus_1, height_minus_1, depth_minus_1, base_page, mip_page, mip_max_level;
  texture_util::GetSubresourcesFromFetchConstant(fetch, &width_minus_1, &height_minus_1,
                                                 &depth_minus_1, &base_page, &mip_page, nullptr,
                                                 &mip_max_level);
  // Page 0 means an absent level, so with both at 0 there is no data to load.
  if (base_page == 0 && mip_page == 0) return {};
  if (fetch.dimension == DataDimension::k1D && !IsUsable1D(fetch, width_minus_1 + 1)) return {};
  return {.base_page = base_page,
          .dimension = fetch.dimension,
          .width_minus_1 = width_minus_1,
          .height_minus_1 = height_minus_1,
          .tiled = fetch.tiled,
          .packed_mips = fetch.packed_mips,
          .mip_page = mip_page,
          .depth_or_array_size_minus_1 = depth_minus_1,
          .pitch = fetch.pitch,
          .mip_max_level = mip_max_level,
          .format = FoldFormat(fetch.format),
          .endianness = fetch.endianness,
          .is_valid = true};
}

const char* GetDimensionName(DataDimension dimension) {
  // Indexed by the enum's numeric value, so the names must stay in its order.
  constexpr const char* kNames[] = {"1D", "2D", "3D", "cube"};
  return dimension <= DataDimension::kCube ? kNames[static_cast<u32>(dimension)] : "unknown";
}

// Both swizzles pack 3-bit selectors, lowest component first. With a format_swizzle of 0b001010,
// guest selector 0 reads the low three bits and becomes 2, and selector 1 reads the next three and
// becomes 1; constants skip this lookup.
u32 ComposeHostSwizzle(u32 guest_swizzle, u32 format_swizzle) {
  u32 swizzle = 0;
  for (u32 shift = 0; shift < 12; shift += 3) {
    const u32 selector = guest_swizzle >> shift & 7;
    // The undefined selectors 6 and 7 act as the two constants.
    swizzle |= (selector >= xenos::kSwizzle0 ? selector & ~2u : format_swizzle >> 3 * selector & 7)
               << shift;
  }
  return swizzle;
}

}  // namespace qel::graphics
