#pragma once

#include <qel/graphics/texture/format_info.h>
#include <qel/types.h>

namespace qel::graphics {

struct TextureInfo;

// The size of one texture level: padded as in guest memory, or only to whole blocks for the host.
struct TextureExtent {
  static TextureExtent Calculate(const FormatInfo* format_info, u32 pitch, u32 height, u32 depth,
                                 bool is_tiled, bool is_guest);
  static TextureExtent Calculate(const TextureInfo* info, bool is_guest);

  u32 all_blocks() const { return pitch_blocks * padded_height_blocks * depth; }
  u32 visible_blocks() const { return pitch_blocks * height_blocks * depth; }

  u32 pitch_texels;
  u32 height_texels;
  u32 width_blocks;
  u32 height_blocks;
  u32 pitch_blocks;
  u32 padded_height_blocks;
  u32 depth;
};

}  // namespace qel::graphics
