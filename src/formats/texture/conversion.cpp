/*
 * Rewrites guest texture data into layouts that the host can read. Untile() walks the output block
 * by block, finds each source block in the tiled input and hands both addresses to a callback.
 * CopySwapBlock() does the byte swapping for the two block converters, which must swap before they
 * interpret any field.
 */
#include <qel/bits.h>
#include <qel/graphics/texture/conversion.h>
#include <qel/graphics/texture/util.h>
#include <qel/memory/byte_order.h>
#include <qel/perf/zone.h>

#include <algorithm>
#include <array>
#include <cstring>

namespace qel::graphics::texture_conversion {
namespace {

// Builds the four values that a 2-bit index selects: both endpoints, then the points at one and
// two thirds. The casts truncate, so 0 and 100 give 33 and 66.
std::array<u8, 4> MakePalette(u8 first, u8 second) {
  constexpr float kThird = 1.0f / 3.0f, kTwoThirds = 2.0f / 3.0f;
  return {first, second, static_cast<u8>(second * kThird + first * kTwoThirds),
          static_cast<u8>(second * kTwoThirds + first * kThird)};
}

}  // namespace

// `length` is in bytes, but the swapping copies take a number of elements, so it should be a
// multiple of the element size.
void CopySwapBlock(xenos::Endian endian, void* output, const void* input, std::size_t length) {
  switch (endian) {
    case xenos::Endian::k8in16:
      return memory::copy_and_swap_16_unaligned(output, input, length / 2);
    case xenos::Endian::k8in32:
      return memory::copy_and_swap_32_unaligned(output, input, length / 4);
    case xenos::Endian::k16in32:
      return memory::copy_and_swap_16_in_32_unaligned(output, input, length / 4);
    default:
      std::memcpy(output, input, length);
  }
}

void ConvertTexelCTX1ToR8G8(xenos::Endian endian, void* output, const void* input,
                            std::size_t output_pitch) {
  struct {
    u8 green0, red0, green1, red1;
    u32 indices;
  } block;
  CopySwapBlock(endian, &block, input, sizeof(block));
  const std::array<u8, 4> red = MakePalette(block.red0, block.red1);
  const std::array<u8, 4> green = MakePalette(block.green0, block.green1);
  for (u32 texel = 0; texel < 16; ++texel) {
    // Indices start at the lowest bits. Texel 5 uses bits 10 and 11 and lands in row 1, column 1,
    // at output_pitch + 2 bytes.
    const u32 index = block.indices >> 2 * texel & 3;
    u8* const out = static_cast<u8*>(output) + texel / 4 * output_pitch + texel % 4 * 2;
    out[0] = red[index];
    out[1] = green[index];
  }
}

void ConvertTexelDXT3AToDXT3(xenos::Endian endian, void* output, const void* input, std::size_t) {
  constexpr std::size_t kHalfBlock = 8;
  CopySwapBlock(endian, output, input, kHalfBlock);
  // The alpha half of a DXT3 block comes first. The zeroed colour half decodes to black.
  std::memset(static_cast<u8*>(output) + kHalfBlock, 0, kHalfBlock);
}

void Untile(u8* output, const u8* input, const UntileInfo* info) {
  QEL_PROFILE_ZONE("qel::graphics::texture_conversion::Untile");
  const u32 input_size = info->input_format_info->bytes_per_block();
  const u32 input_size_log2 = log2_floor(std::max(input_size, 1u));
  const std::size_t output_size = info->output_format_info->bytes_per_block();
  const u32 input_pitch = info->input_pitch & ~(xenos::kTextureTileWidthHeight - 1);
  for (u32 row = 0; row < info->height; ++row, output += info->output_pitch * output_size) {
    for (u32 column = 0; column < info->width; ++column) {
      // Positions, width and height count blocks, not texels.
      const u32 offset = texture_util::GetTiledOffset2D(
          info->offset_x + column, info->offset_y + row, input_pitch, input_size_log2);
      // The tiled offset assumes a power of two as block size. Shifting it back gives a block
      // index, which also works for other sizes: 12-byte blocks use a log2 of 3, and offset 40 is
      // block 5, at byte 60.
      info->copy_callback(output + column * output_size,
                          input + (offset >> input_size_log2) * input_size, output_size);
    }
  }
}

}  // namespace qel::graphics::texture_conversion
