#pragma once

#include <qel/graphics/texture/format_info.h>
#include <qel/graphics/xenos.h>
#include <qel/types.h>

// The memory layout of guest textures, and decoders of the texture fetch constant. Sizes are in
// texels unless a name or a comment says blocks.
namespace qel::graphics::texture_util {

// Every output may be null. A page of 0 means that the texture does not use that part.
void GetSubresourcesFromFetchConstant(const xenos::pl_gpu_texture_fetch_t& fetch,
                                      u32* width_minus_1_out, u32* height_minus_1_out,
                                      u32* depth_or_array_size_minus_1_out, u32* base_page_out,
                                      u32* mip_page_out, u32* mip_min_level_out,
                                      u32* mip_max_level_out);

// With packed mips, the levels whose shorter side is at most 16 texels share one tile, the tail.
// Returns the first of them.
u32 GetPackedMipLevel(u32 width, u32 height);

// The position of a level inside the tail. Returns false, and zeros, for a level outside it.
bool GetPackedMipOffset(u32 width, u32 height, u32 depth, xenos::TextureFormat format, u32 mip,
                        u32& x_blocks, u32& y_blocks, u32& z);

struct TextureGuestLayout {
  static constexpr u32 kNoPackedLevel = 0xFFFFFFFF;

  struct Level {
    u32 row_pitch_bytes;
    u32 slice_block_rows;  // from one depth slice to the next
    u32 array_slice_stride_bytes;
    // The area that holds data. For the tail, that is the bounds of all its levels.
    u32 extent_x_blocks;
    u32 extent_y_blocks;
    u32 extent_z;
    // From the level's start to the end of the data of its first, and of its last, array slice.
    u32 slice_data_extent_bytes;
    u32 level_data_extent_bytes;
  };

  Level base;
  // By level, up to the tail. Entry 0 is used only when the tail starts at level 0: base and mips
  // then have a tail each.
  Level mips[xenos::kTextureMaxMips];
  u32 mip_offsets_bytes[xenos::kTextureMaxMips];
  u32 mips_total_extent_bytes;
  u32 max_level;
  u32 packed_level;
  u32 array_size;
};

// All zero when a size is 0.
TextureGuestLayout GetGuestTextureLayout(xenos::DataDimension dimension, u32 pitch_div_32,
                                         u32 width, u32 height, u32 depth_or_array_size,
                                         bool is_tiled, xenos::TextureFormat format,
                                         bool has_packed_levels, bool has_base, u32 max_level);

// The byte offset of a block in a tiled surface. Positions, pitch and height are in blocks.
i32 GetTiledOffset2D(i32 x, i32 y, u32 pitch, u32 bytes_per_block_log2);
i32 GetTiledOffset3D(i32 x, i32 y, i32 z, u32 pitch, u32 height, u32 bytes_per_block_log2);

// An offset that is past every block left of `right`, above `bottom` and before `back`.
u32 GetTiledAddressUpperBound2D(u32 right, u32 bottom, u32 pitch, u32 bytes_per_block_log2);
u32 GetTiledAddressUpperBound3D(u32 right, u32 bottom, u32 back, u32 pitch, u32 height,
                                u32 bytes_per_block_log2);

// The xenos::TextureSign of each component after the swizzle, two bits each, X lowest.
u8 SwizzleSigns(const xenos::pl_gpu_texture_fetch_t& fetch);

constexpr u8 kAllSigned = 0x55;
constexpr bool IsAnySigned(u8 signs) { return signs & ~(signs >> 1) & kAllSigned; }

// An axis that the texture does not have, and every axis of a cube map, clamps to the edge.
void GetClampModesForDimension(const xenos::pl_gpu_texture_fetch_t& fetch, xenos::ClampMode& x,
                               xenos::ClampMode& y, xenos::ClampMode& z);

}  // namespace qel::graphics::texture_util
