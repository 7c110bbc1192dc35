/*
 * Computes how many blocks and texels a texture level takes up, with the padding that guest memory
 * requires. Sizes are first turned from texels into whole blocks, then padded, and the padded
 * blocks are turned back into texels.
 */
#include <qel/bits.h>
#include <qel/graphics/texture/extent.h>
#include <qel/graphics/texture/info.h>

#include <algorithm>

namespace qel::graphics {

TextureExtent TextureExtent::Calculate(const FormatInfo* format_info, u32 pitch, u32 height,
                                       u32 depth, bool is_tiled, bool is_guest) {
  constexpr u32 kLinearRowAlignment = 256;
  TextureExtent extent{.depth = depth};
  extent.pitch_blocks = extent.width_blocks =
      std::max(divide_round_up(pitch, format_info->block_width), 1u);
  extent.padded_height_blocks = extent.height_blocks =
      std::max(divide_round_up(height, format_info->block_height), 1u);
  if (is_guest) {
    // Guest levels take up whole tiles even when linear. `width_blocks` and `height_blocks` keep
    // the unpadded size.
    extent.pitch_blocks = round_up(extent.pitch_blocks, xenos::kTextureTileWidthHeight);
    extent.padded_height_blocks = round_up(extent.height_blocks, xenos::kTextureTileWidthHeight);
    // The 1-bit formats have no whole byte in a block.
    if (const u32 block_size = format_info->bytes_per_block(); block_size && !is_tiled) {
      // A linear row of 100 one-byte blocks is padded to 128 by the tile and then to 256 by this
      // alignment.
      extent.pitch_blocks =
          round_up(extent.pitch_blocks * block_size, kLinearRowAlignment) / block_size;
    }
  }
  extent.pitch_texels = extent.pitch_blocks * format_info->block_width;
  extent.height_texels = extent.padded_height_blocks * format_info->block_height;
  return extent;
}

TextureExtent TextureExtent::Calculate(const TextureInfo* info, bool is_guest) {
  return Calculate(info->format_info(), info->pitch, info->height(), info->depth(), info->is_tiled,
                   is_guest);
}

}  // namespace qel::graphics
