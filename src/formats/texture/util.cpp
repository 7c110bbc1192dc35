/*
 * Works out where the texels of guest textures are in memory. GetGuestTextureLayout() lays out the
 * base and mip levels through LevelBuilder, which uses the packed tail offsets and the upper
 * bounds of tiled addresses to find how many bytes each level really reaches. The tiled offset
 * functions turn block coordinates into byte offsets and share the bit arithmetic of
 * SpreadOffset() and MicroTileOffset(). The remaining functions decode sizes, levels, signs and
 * clamp modes from a fetch constant. Nothing here keeps state between calls.
 */
#include <qel/bits.h>
#include <qel/graphics/texture/util.h>

#include <algorithm>
#include <bit>

namespace qel::graphics::texture_util {
namespace {

using xenos::DataDimension;
using Level = TextureGuestLayout::Level;

constexpr u32 kTileSize = xenos::kTextureTileWidthHeight;

struct Size {
  u32 width, height, depth;
};

// `depth` is the array size of textures that are not 3D.
Size SizeOf(const xenos::pl_gpu_texture_fetch_t& fetch) {
  // The fetch constant stores sizes minus one. Cube textures take the default case, with their six
  // faces as depth.
  switch (fetch.dimension) {
    case DataDimension::k1D:
      return {fetch.size_1d.width + 1u, 1, 1};
    case DataDimension::k2DOrStacked:
      return {fetch.size_2d.width + 1u, fetch.size_2d.height + 1u,
              fetch.stacked ? fetch.size_2d.stack_depth + 1u : 1};
    case DataDimension::k3D:
      return {fetch.size_3d.width + 1u, fetch.size_3d.height + 1u, fetch.size_3d.depth + 1u};
    default:
      return {fetch.size_2d.width + 1u, fetch.size_2d.height + 1u, 6};
  }
}

// Moves bits 6-8 and 9 up of an offset apart, to make room for the memory bank and pipe bits.
constexpr u32 SpreadOffset(u32 offset) {
  // Bits 0-5 stay, bits 6-8 move to 8-10 and the rest moves up from 12. That leaves bits 6 and 7
  // free for the pipe and bit 11 for the bank, which callers add afterwards.
  return ((offset & ~511u) << 3) + ((offset & 448) << 2) + (offset & 63);
}

// Pairs of rows interleave in units of 16 bytes.
constexpr u32 MicroTileOffset(u32 x, u32 y, u32 bytes_per_block_log2) {
  // `y & 6` selects the pair of rows and `y & 1` the row in it, which becomes bit 4 of the result.
  // With 4-byte blocks, x = 4 and y = 1 give 32 + 0 + 16 = 48.
  const u32 micro = ((x & 7) + ((y & 6) << 2)) << bytes_per_block_log2;
  return ((micro & ~15u) << 1) + (micro & 15) + ((y & 1) << 4);
}

// Lays out the levels of one texture.
struct LevelBuilder {
  // Lays out one stored level, which holds either a single mip or, for a tail, all mips from
  // `first_level` to `last_level`. The row sizes are in texels and set the padded memory, whereas
  // the data extents come from the real mip sizes.
  Level Build(u32 row_width, u32 row_height, bool is_mip, u32 first_level, u32 last_level,
              bool is_tail) const {
    Level level{};
    const u32 pitch_blocks = divide_round_up(row_width, format.block_width);
    level.row_pitch_bytes = round_up(pitch_blocks, kTileSize) * format.bytes_per_block();
    // Only linear mips get this row alignment. The base level keeps the pitch it was given.
    if (is_mip && !is_tiled) level.row_pitch_bytes = round_up(level.row_pitch_bytes, 256u);
    level.slice_block_rows =
        dimension == DataDimension::k1D
            ? 1
            : round_up(divide_round_up(row_height, format.block_height), kTileSize);
    // Every level has room for the depth of the base level.
    const u32 slices =
        dimension == DataDimension::k3D ? round_up(size.depth, xenos::kTextureTileDepth) : 1;
    // Slices start on page boundaries, so the stride can be larger than the data in a slice.
    level.array_slice_stride_bytes = round_up(
        level.row_pitch_bytes * level.slice_block_rows * slices, 1u << xenos::kTexturePageSizeLog2);

    for (u32 mip = first_level; mip <= last_level; ++mip) Cover(level, mip, is_tail);
    level.slice_data_extent_bytes = SliceExtent(level, pitch_blocks);
    // The last slice counts only up to the end of its data, without its padding. `array_size` must
    // not be 0, or the subtraction wraps.
    level.level_data_extent_bytes =
        level.slice_data_extent_bytes + (array_size - 1) * level.array_slice_stride_bytes;
    return level;
  }

  // Grows the extents to include one mip. In a tail, the offset of the mip is added first, so the
  // extents end up as the smallest box from the origin that holds all the packed mips.
  void Cover(Level& level, u32 mip, bool is_tail) const {
    u32 x = 0, y = 0, z = 0;
    if (is_tail) {
      GetPackedMipOffset(size.width, size.height, size.depth, format.format, mip, x, y, z);
    }
    x += divide_round_up(std::max(size.width >> mip, 1u), format.block_width);
    y += divide_round_up(std::max(size.height >> mip, 1u), format.block_height);
    z += std::max(size.depth >> mip, 1u);
    level.extent_x_blocks = std::max(level.extent_x_blocks, x);
    level.extent_y_blocks = std::max(level.extent_y_blocks, y);
    level.extent_z = std::max(level.extent_z, z);
  }

  u32 SliceExtent(const Level& level, u32 pitch_blocks) const {
    const u32 x = level.extent_x_blocks, y = level.extent_y_blocks, z = level.extent_z;
    if (!is_tiled) {
      // The last row counts only its used blocks: 4 rows of 10 four-byte blocks at a pitch of 256
      // reach 3 * 256 + 40 = 808 bytes. Cover() has made each extent at least 1, so the
      // subtractions can't wrap.
      return (y - 1 + (z - 1) * level.slice_block_rows) * level.row_pitch_bytes +
             x * format.bytes_per_block();
    }
    // The 1-bit formats have no whole byte in a block.
    const u32 size_log2 = log2_floor(std::max(format.bytes_per_block(), 1u));
    return dimension == DataDimension::k3D
               ? GetTiledAddressUpperBound3D(x, y, z, pitch_blocks, level.slice_block_rows,
                                             size_log2)
               : GetTiledAddressUpperBound2D(x, y, pitch_blocks, size_log2);
  }

  DataDimension dimension;
  // In texels. The depth is 1 unless the texture is 3D.
  Size size;
  u32 array_size;
  bool is_tiled;
  const FormatInfo& format;
};

}  // namespace

// Reduces the fetch constant to the sizes, pages and levels that can really be used. Any output
// may be null. With a base page, a 64 x 64 texture that asks for levels 0 to 12 gets 0 to 6.
// Without one it gets 1 to 6.
void GetSubresourcesFromFetchConstant(const xenos::pl_gpu_texture_fetch_t& fetch,
                                      u32* width_minus_1_out, u32* height_minus_1_out,
                                      u32* depth_or_array_size_minus_1_out, u32* base_page_out,
                                      u32* mip_page_out, u32* mip_min_level_out,
                                      u32* mip_max_level_out) {
  const Size size = SizeOf(fetch);
  u32 base_page = fetch.base_page, mip_page = fetch.mip_page;
  u32 min_level = 0, max_level = 0;
  if (mip_page) {
    // Array layers and cube faces don't shrink with the level, so only a 3D depth can lengthen the
    // chain.
    const u32 last_level = log2_floor(std::max(
        {size.width, size.height, fetch.dimension == DataDimension::k3D ? size.depth : 1}));
    min_level = std::min<u32>(last_level, fetch.mip_min_level);
    max_level = std::max(min_level, std::min<u32>(last_level, fetch.mip_max_level));
  }
  // A page is reported as 0 when no level in the range reads it.
  if (max_level == 0) {
    mip_page = 0;
  } else if (min_level > 0 || base_page == 0) {
    min_level = std::max(min_level, 1u);
    base_page = 0;
  }

  const auto store = [](u32* out, u32 value) {
    if (out) *out = value;
  };
  store(width_minus_1_out, size.width - 1);
  store(height_minus_1_out, size.height - 1);
  store(depth_or_array_size_minus_1_out, size.depth - 1);
  store(base_page_out, base_page);
  store(mip_page_out, mip_page);
  store(mip_min_level_out, min_level);
  store(mip_max_level_out, max_level);
}

u32 GetPackedMipLevel(u32 width, u32 height) {
  // Finds the first level whose shorter side is at most 16. The maximum keeps smaller textures
  // from wrapping below level 0.
  return std::max(log2_ceil(std::min(width, height)), 4u) - 4;
}

// Gives the place of a mip inside the packed tail, in blocks. Returns false with zero offsets for
// levels stored on their own. Level 3 of a 256 x 64 texture has index 1, so it is 8 texels down.
bool GetPackedMipOffset(u32 width, u32 height, u32 depth, xenos::TextureFormat format, u32 mip,
                        u32& x_blocks, u32& y_blocks, u32& z) {
  x_blocks = y_blocks = z = 0;
  const u32 tail_level = GetPackedMipLevel(width, height);
  if (mip < tail_level) return false;

  const u32 index = mip - tail_level;
  const bool is_wide = log2_ceil(height) < log2_ceil(width);
  u32 x = 0, y = 0;
  if (index <= 2) {
    // The three largest levels are side by side along the shorter axis.
    (is_wide ? y : x) = 16 >> index;
  } else {
    // This offset halves with each level: in a 256 x 64 texture, level 5 has index 3 and is at x =
    // 256 >> 2 >> 1 = 32.
    const u32 offset = std::bit_ceil(std::max(width, height)) >> tail_level >> (index - 2);
    (is_wide ? x : y) = offset;
    // Only volumes deeper than their longer side have levels this far down. For 16 x 16 x 128,
    // level 5 has an offset of 2 and goes to z = (7 - 5) * 4 = 8.
    if (offset <= 3) {
      const u32 depth_log2 = log2_ceil(depth);
      z = index + 1 < depth_log2 ? (depth_log2 - index) * 4 : 4;
    }
  }
  const FormatInfo& info = *FormatInfo::Get(format);
  x_blocks = x / info.block_width;
  y_blocks = y / info.block_height;
  return true;
}

TextureGuestLayout GetGuestTextureLayout(DataDimension dimension, u32 pitch_div_32, u32 width,
                                         u32 height, u32 depth_or_array_size, bool is_tiled,
                                         xenos::TextureFormat format, bool has_packed_levels,
                                         bool has_base, u32 max_level) {
  if (dimension == DataDimension::k1D) height = 1;
  const u32 depth = dimension == DataDimension::k3D ? depth_or_array_size : 1;
  const u32 array_size = dimension == DataDimension::kCube          ? 6
                         : dimension == DataDimension::k2DOrStacked ? depth_or_array_size
                                                                    : 1;
  TextureGuestLayout layout{};
  // An empty texture gets a zeroed layout.
  if (!width || !height || !depth || !array_size) return layout;
  layout.array_size = array_size;
  layout.max_level = std::min(
      {log2_floor(std::max({width, height, depth})), max_level, xenos::kTextureMaxMips - 1});
  layout.packed_level =
      has_packed_levels ? GetPackedMipLevel(width, height) : TextureGuestLayout::kNoPackedLevel;

  const LevelBuilder builder{
      dimension, {width, height, depth}, array_size, is_tiled, *FormatInfo::Get(format)};
  if (has_base) {
    layout.base =
        builder.Build(pitch_div_32 * kTileSize, height, false, 0, 0, layout.packed_level == 0);
  }
  if (layout.max_level == 0) return layout;

  u32 offset = 0;
  // The loop starts at 0 if the base level is itself packed, and ends with the tail.
  // `kNoPackedLevel` has to be above any real level for both minimums to work. A 256 x 64 texture
  // with levels up to 8 fills mips[1], then mips[2] for levels 2 to 8.
  for (u32 mip = std::min(1u, layout.packed_level);
       mip <= std::min(layout.max_level, layout.packed_level); ++mip) {
    const bool is_tail = mip == layout.packed_level;
    const Level& level = layout.mips[mip] = builder.Build(
        std::max(std::bit_ceil(width) >> mip, 1u), std::max(std::bit_ceil(height) >> mip, 1u), true,
        mip, is_tail ? layout.max_level : mip, is_tail);
    // Offsets are relative to the start of the mip data, not to the base level.
    layout.mip_offsets_bytes[mip] = offset;
    layout.mips_total_extent_bytes =
        std::max(layout.mips_total_extent_bytes, offset + level.level_data_extent_bytes);
    // The next level starts after full slices, padding included, and thus on a page boundary.
    offset += array_size * level.array_slice_stride_bytes;
  }
  return layout;
}

i32 GetTiledOffset2D(i32 x, i32 y, u32 pitch, u32 bytes_per_block_log2) {
  // Tiles have 32 x 32 blocks and follow each other in rows. A partial tile at the end of the
  // pitch counts as a whole one.
  const u32 tile = (x >> 5) + (y >> 5) * divide_round_up(pitch, kTileSize);
  // The shift is 3 short of the tile size, since SpreadOffset() supplies the other factor of 8.
  // With 4-byte blocks, tile 1 starts at 512 before the spread and 4096 after it.
  const u32 offset = (tile << (bytes_per_block_log2 + 7)) +
                     MicroTileOffset(x, y, bytes_per_block_log2) +
                     ((y & 8) << (3 + bytes_per_block_log2));
  // For x = 0 and y = 8 with 4-byte blocks, the pipe is 2 and the result is 1024 + 128 = 1152.
  const u32 pipe = (((y & 8) >> 2) + (x >> 3)) & 3;
  return static_cast<i32>(SpreadOffset(offset) + ((y & 16) << 7) + (pipe << 6));
}

i32 GetTiledOffset3D(i32 x, i32 y, i32 z, u32 pitch, u32 height, u32 bytes_per_block_log2) {
  // Four slices share a layer of tiles, and each tile is 16 rows high, so a height of 32 has two
  // tile rows per layer.
  const u32 tile_row = (z >> 2) * (round_up(height, kTileSize) >> 4) + (y >> 4);
  const u32 tile = tile_row * divide_round_up(pitch, kTileSize) + (x >> 5);
  const u32 offset = (tile << (bytes_per_block_log2 + 8)) +
                     MicroTileOffset(x, y, bytes_per_block_log2) +
                     ((z & 3) << (bytes_per_block_log2 + 6));
  // The bank alternates every 8 rows and every 4 slices, and also shifts the pipe by 2.
  const u32 bank = ((y >> 3) + (z >> 2)) & 1;
  const u32 pipe = ((bank << 1) + (x >> 3)) & 3;
  return static_cast<i32>(SpreadOffset(offset) + (bank << 11) + (pipe << 6));
}

// Bounds the bytes used by a region from the origin to `right` and `bottom`, both exclusive, by
// taking the start of its last tile plus the span of a tile. With 4-byte blocks and a pitch of 64,
// 33 x 1 blocks end in tile 1, so the bound is 4096 + 4096 = 8192.
u32 GetTiledAddressUpperBound2D(u32 right, u32 bottom, u32 pitch, u32 bytes_per_block_log2) {
  if (!right || !bottom) return 0;
  const u32 tile = ((right - 1) >> 5) + ((bottom - 1) >> 5) * divide_round_up(pitch, kTileSize);
  // Tiles of small blocks interleave with their neighbours, so they span more than their size.
  const u32 tile_span = bytes_per_block_log2 == 0   ? 2560
                        : bytes_per_block_log2 == 1 ? 3072
                                                    : 1024 << bytes_per_block_log2;
  return SpreadOffset(tile << (bytes_per_block_log2 + 7)) + tile_span;
}

u32 GetTiledAddressUpperBound3D(u32 right, u32 bottom, u32 back, u32 pitch, u32 height,
                                u32 bytes_per_block_log2) {
  if (!right || !bottom || !back) return 0;
  // The tiles of a volume have 32 x 16 x 4 blocks. The bottom is rounded up to two rows of them.
  const u32 tile_row =
      ((back - 1) >> 2) * (round_up(height, kTileSize) >> 4) + ((bottom - 1) >> 5) * 2 + 1;
  const u32 tile = tile_row * divide_round_up(pitch, kTileSize) + ((right - 1) >> 5);
  // Two tiles of 8-bit blocks interleave, so they span more than their size.
  const u32 tile_span = bytes_per_block_log2 == 0 ? 3072 : 2048 << bytes_per_block_log2;
  return SpreadOffset(tile << (bytes_per_block_log2 + 8)) + tile_span;
}

// Returns two sign bits for each component after the swizzle, with the first component lowest.
u8 SwizzleSigns(const xenos::pl_gpu_texture_fetch_t& fetch) {
  using xenos::TextureSign;
  const TextureSign fetched[] = {fetch.sign_x, fetch.sign_y, fetch.sign_z, fetch.sign_w};
  u8 signs = 0;
  u8 constants = 0;  // the "signed" bit of each component that is a constant
  for (u32 component = 0; component < 4; ++component) {
    const u32 selector = fetch.swizzle >> 3 * component & 7;
    if (selector >= xenos::kSwizzle0) {
      constants |= 1 << 2 * component;
    } else {
      // The sign belongs to the source component, so it is looked up by selector and stored by
      // destination.
      signs |= static_cast<u32>(fetched[selector]) << 2 * component;
    }
  }
  // A constant reads the same through either view, so it follows the others: one view then serves.
  const bool others_are_signed = constants == kAllSigned
                                     ? std::ranges::count(fetched, TextureSign::kSigned) == 4
                                     : (signs | constants) == kAllSigned;
  // With three signed components and a constant fourth, the combined bits equal `kAllSigned`. If
  // the others are mixed or unsigned, the bits of a constant stay 0.
  return others_are_signed ? kAllSigned : signs;
}

void GetClampModesForDimension(const xenos::pl_gpu_texture_fetch_t& fetch, xenos::ClampMode& x,
                               xenos::ClampMode& y, xenos::ClampMode& z) {
  x = y = z = xenos::ClampMode::kClampToEdge;
  if (fetch.dimension == DataDimension::kCube) return;
  x = fetch.clamp_x;
  // The comparison relies on the order of the enumerators, with 1D below 2D. Axes that the
  // dimension lacks keep clamping to the edge.
  if (fetch.dimension >= DataDimension::k2DOrStacked) y = fetch.clamp_y;
  if (fetch.dimension == DataDimension::k3D) z = fetch.clamp_z;
}

}  // namespace qel::graphics::texture_util
