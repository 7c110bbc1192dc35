#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

namespace qel::graphics {

enum class FormatType : u32 { kPlain, kSpecial, kCompressed };

// The storage of a guest texture format.
struct FormatInfo {
  // `format` must be below 64.
  static const FormatInfo* Get(u32 format);
  static const FormatInfo* Get(xenos::TextureFormat format) {
    return Get(static_cast<u32>(format));
  }

  u32 bytes_per_block() const { return block_width * block_height * bits_per_pixel / 8; }

  xenos::TextureFormat format;
  const char* name;
  FormatType type;
  u32 block_width;  // in texels
  u32 block_height;
  u32 bits_per_pixel;
};

}  // namespace qel::graphics
