#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include "graphics/d3d12/texture/texture_load_shaders.h"
#include "graphics/pipeline/texture/key.h"

namespace qel::graphics::d3d12 {

// How the host stores a guest texture. DXGI_FORMAT_UNKNOWN marks what is unsupported.
struct HostTextureFormat {
  u32 swizzle = xenos::kSwizzleRGBA;  // the host component that holds each guest component
  DXGI_FORMAT resource = DXGI_FORMAT_UNKNOWN;
  DXGI_FORMAT unsigned_view = DXGI_FORMAT_UNKNOWN;
  LoadShader load = LoadShader::kNone;
  DXGI_FORMAT signed_view = DXGI_FORMAT_UNKNOWN;
  // Set when signed data needs another conversion, and so a texture of its own.
  LoadShader signed_load = LoadShader::kNone;
  bool is_block_compressed = false;
};

// A block-compressed texture is decompressed when its size is no multiple of the block size and the
// device cannot have that.
HostTextureFormat GetHostTextureFormat(const TextureKey& key, bool unaligned_blocks_supported);

// The unsigned integer format of that element size, for typed buffer views.
DXGI_FORMAT GetUintPow2Format(u32 element_size_log2);

}  // namespace qel::graphics::d3d12
