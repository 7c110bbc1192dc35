#pragma once

#include <qel/graphics/texture/format_info.h>
#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <cstddef>
#include <functional>

// Converts guest texture data on the CPU.
namespace qel::graphics::texture_conversion {

// Copies `length` bytes, applying the byte swap.
void CopySwapBlock(xenos::Endian endian, void* output, const void* input, std::size_t length);

// Decodes one 8-byte block into 4 rows of 4 two-byte texels, `output_pitch` bytes apart.
void ConvertTexelCTX1ToR8G8(xenos::Endian endian, void* output, const void* input,
                            std::size_t output_pitch);

// Widens one 8-byte alpha block to a 16-byte DXT3 block with black colour.
void ConvertTexelDXT3AToDXT3(xenos::Endian endian, void* output, const void* input, std::size_t);

// Positions, sizes and pitches are in blocks. The input pitch is a multiple of 32.
struct UntileInfo {
  u32 offset_x;
  u32 offset_y;
  u32 width;
  u32 height;
  u32 input_pitch;
  u32 output_pitch;
  const FormatInfo* input_format_info;
  const FormatInfo* output_format_info;
  // Called for each block, with the size of an output block.
  std::function<void(u8* output, const u8* input, std::size_t length)> copy_callback;
};

// Copies a rectangle of a tiled 2D surface into rows.
void Untile(u8* output, const u8* input, const UntileInfo* info);

}  // namespace qel::graphics::texture_conversion
