#pragma once

#include <qel/graphics/texture/extent.h>
#include <qel/graphics/texture/format_info.h>
#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <type_traits>

namespace qel::graphics {

// A self-contained description of a guest texture, for games that read textures on the CPU. The GPU
// plug-in uses texture_util instead, which places the smallest levels of a packed tail differently.
struct TextureInfo {
  // Both always return true.
  static bool Prepare(const xenos::pl_gpu_texture_fetch_t& fetch, TextureInfo* out_info);
  static bool PrepareResolve(u32 base_address, xenos::TextureFormat format, xenos::Endian endian,
                             u32 pitch, u32 width, u32 height, u32 depth, TextureInfo* out_info);

  const FormatInfo* format_info() const { return FormatInfo::Get(format); }
  u32 width() const { return width_minus_1 + 1; }
  u32 height() const { return height_minus_1 + 1; }
  u32 depth() const { return depth_minus_1 + 1; }

  u32 GetMaxMipLevels() const;
  TextureExtent GetMipExtent(u32 mip, bool is_guest) const;
  void GetMipSize(u32 mip, u32* out_width, u32* out_height) const;
  // Returns the level's guest address, and its position there in blocks.
  u32 GetMipLocation(u32 mip, u32* out_x, u32* out_y, bool is_guest) const;

  // The position in blocks of a level of the packed tail, counted from the tail's first. Returns
  // false, and zeros, if the size is too large for a tail.
  bool GetPackedTileOffset(int packed_tile, u32* out_x, u32* out_y) const;
  static bool GetPackedTileOffset(u32 width, u32 height, const FormatInfo* format_info,
                                  int packed_tile, u32* out_x, u32* out_y);

  u64 hash() const;

  xenos::TextureFormat format;
  xenos::Endian endianness;
  xenos::DataDimension dimension;  // 1D is described as 2D
  u32 width_minus_1;
  u32 height_minus_1;
  u32 depth_minus_1;
  u32 pitch;  // in texels
  u32 mip_min_level;
  u32 mip_max_level;
  bool is_stacked;
  bool is_tiled;
  bool has_packed_mips;
  u8 padding;  // 0, because the record is hashed as bytes
  u32 base_address;
  u32 base_size;
  u32 mip_address;
  u32 mip_size;
  TextureExtent extent;

 private:
  void SetupMemoryInfo(u32 base, u32 mips);
  bool IsInPackedTail(u32 mip) const;
};
static_assert(sizeof(TextureInfo) == 84 && std::has_unique_object_representations_v<TextureInfo>);

}  // namespace qel::graphics
