/*
 * Describes a guest texture: its format, sizes, memory ranges and the place of each mip level. The
 * two Prepare functions assign a fresh object, then compute the extent of the base level, then the
 * memory ranges, and each step reads what the earlier ones stored. The queries afterwards depend
 * on those results. Small levels may be packed together into one tail, where a level is found by
 * an address plus an offset in blocks.
 */
#include <qel/bits.h>
#include <qel/graphics/texture/info.h>
#include <qel/graphics/texture/util.h>
#include <xxhash.h>

#include <algorithm>
#include <bit>

namespace qel::graphics {
namespace {

constexpr u32 kLargestPackedSize = 16;

// Mip levels are stored as if the base level's sizes were powers of two.
u32 StoredMipSize(u32 size, u32 mip) { return std::max(std::bit_ceil(size) >> mip, 1u); }

}  // namespace

bool TextureInfo::Prepare(const xenos::pl_gpu_texture_fetch_t& fetch, TextureInfo* out_info) {
  using xenos::DataDimension;
  // The assignment also resets the fields that are not listed, which matters because
  // SetupMemoryInfo() adds to `mip_size`. 1D textures are treated as 2D from here on.
  TextureInfo& info = *out_info = {
      .format = fetch.format,
      .endianness = fetch.endianness,
      .dimension = std::max(fetch.dimension, DataDimension::k2DOrStacked),
      .pitch = fetch.pitch * xenos::kTextureTileWidthHeight,
      .mip_min_level = fetch.mip_min_level,
      .mip_max_level = std::max<u32>(fetch.mip_min_level, fetch.mip_max_level),
      .is_stacked = fetch.dimension == DataDimension::k2DOrStacked && fetch.stacked,
      .is_tiled = fetch.tiled != 0,
      .has_packed_mips = fetch.packed_mips != 0,
  };
  texture_util::GetSubresourcesFromFetchConstant(fetch, &info.width_minus_1, &info.height_minus_1,
                                                 &info.depth_minus_1, nullptr, nullptr, nullptr,
                                                 nullptr);
  info.extent = TextureExtent::Calculate(&info, true);
  // Unlike the page fields, the whole words keep the window of physical memory that the guest used.
  constexpr u32 kPageMask = ~0u << xenos::kTexturePageSizeLog2;
  info.SetupMemoryInfo(fetch.dwords[1] & kPageMask, fetch.dwords[5] & kPageMask);
  // Without mip data only the base level can be used.
  if (info.mip_address == 0) info.mip_max_level = 0;
  return true;
}

// Describes the target of a resolve as a tiled texture without mip data. `pitch` is in texels, and
// the sizes must be at least 1 because they are stored minus one.
bool TextureInfo::PrepareResolve(u32 base_address, xenos::TextureFormat format,
                                 xenos::Endian endian, u32 pitch, u32 width, u32 height, u32 depth,
                                 TextureInfo* out_info) {
  *out_info = {
      .format = format,
      .endianness = endian,
      .dimension = xenos::DataDimension::k2DOrStacked,
      .width_minus_1 = width - 1,
      .height_minus_1 = height - 1,
      .depth_minus_1 = depth - 1,
      .pitch = pitch,
      .is_tiled = true,
  };
  out_info->extent = TextureExtent::Calculate(out_info, true);
  out_info->SetupMemoryInfo(base_address, 0);
  return true;
}

void TextureInfo::SetupMemoryInfo(u32 base, u32 mips) {
  const u32 block_size = format_info()->bytes_per_block();
  if (mip_min_level == 0) {
    if (base) {
      base_address = base;
      base_size = block_size * extent.visible_blocks();
    }
    // Equal addresses mean that there is no separate mip data.
    if (base == mips || mip_max_level == 0) return;
  }
  // If the base level is excluded and no mip address is given, the base address is taken as that
  // of the mips.
  mip_address = mip_min_level > 0 && mips == 0 ? base : mips;
  for (u32 mip = std::max(mip_min_level, 1u); mip < mip_max_level && !IsInPackedTail(mip); ++mip) {
    mip_size += block_size * GetMipExtent(mip, true).all_blocks();
  }
  if (!has_packed_mips) mip_size += block_size * GetMipExtent(mip_max_level, true).visible_blocks();
}

bool TextureInfo::IsInPackedTail(u32 mip) const {
  // The shorter side decides: for 256 x 64, level 2 is stored as 64 x 16 and is the first one in
  // the tail.
  return has_packed_mips && StoredMipSize(std::min(width(), height()), mip) <= kLargestPackedSize;
}

u32 TextureInfo::GetMaxMipLevels() const {
  // Counts the levels down to a single texel, so a longest side of 256 gives 9.
  return std::bit_width(std::max({width(), height(), depth()}));
}

// Guest levels shrink from the rounded size and host levels from the real one: a width of 100
// becomes 64 or 50 at level 1. The depth is not reduced. A host size that shifts to 0 is raised to
// one block by Calculate().
TextureExtent TextureInfo::GetMipExtent(u32 mip, bool is_guest) const {
  if (mip == 0) return extent;
  const auto shrink = [&](u32 size) { return is_guest ? StoredMipSize(size, mip) : size >> mip; };
  return TextureExtent::Calculate(format_info(), shrink(width()), shrink(height()), depth(),
                                  is_tiled, is_guest);
}

void TextureInfo::GetMipSize(u32 mip, u32* out_width, u32* out_height) const {
  *out_width = mip ? StoredMipSize(width(), mip) : width();
  *out_height = mip ? StoredMipSize(height(), mip) : height();
}

u32 TextureInfo::GetMipLocation(u32 mip, u32* out_x, u32* out_y, bool is_guest) const {
  *out_x = *out_y = 0;
  // Even the base level can be inside a tail, when its shorter side is at most 16.
  if (mip == 0) {
    if (has_packed_mips) GetPackedTileOffset(0, out_x, out_y);
    return base_address;
  }
  if (mip_address == 0) return 0;
  u32 address = mip_address;
  u32 stored_level = 1;
  // Adds up the levels stored before the wanted one, but stops at the first packed level because
  // the whole tail shares one address. For level 3 of a packed 256 x 64 texture, only level 1 is
  // added and the packed tile is 3 - 2 = 1.
  for (; stored_level < mip && !IsInPackedTail(stored_level); ++stored_level) {
    address += format_info()->bytes_per_block() * GetMipExtent(stored_level, is_guest).all_blocks();
  }
  if (has_packed_mips) {
    // For a level outside the tail the shorter side is above 16, so the offsets stay 0.
    GetPackedTileOffset(StoredMipSize(width(), mip), StoredMipSize(height(), mip), format_info(),
                        static_cast<int>(mip - stored_level), out_x, out_y);
  }
  return address;
}

bool TextureInfo::GetPackedTileOffset(int packed_tile, u32* out_x, u32* out_y) const {
  return GetPackedTileOffset(width(), height(), format_info(), packed_tile, out_x, out_y);
}

bool TextureInfo::GetPackedTileOffset(u32 width, u32 height, const FormatInfo* format_info,
                                      int packed_tile, u32* out_x, u32* out_y) {
  *out_x = *out_y = 0;
  if (std::min(width, height) > kLargestPackedSize) return false;
  const bool is_wide = log2_ceil(height) < log2_ceil(width);
  // The three largest levels are side by side along the shorter axis, the others along the longer.
  const bool is_large = packed_tile <= 2;
  // Offsets are in texels until the division: tile 0 of a square level is at x = 16, or 4 blocks
  // of 4 x 4.
  const u32 offset = kLargestPackedSize >> (is_large ? packed_tile : packed_tile - 2);
  if (is_large == is_wide) {
    *out_y = offset / format_info->block_height;
  } else {
    *out_x = offset / format_info->block_width;
  }
  return true;
}

// Hashes the raw bytes of the object, so addresses and computed sizes count as well as the format.
u64 TextureInfo::hash() const { return XXH3_64bits(this, sizeof(*this)); }

}  // namespace qel::graphics
