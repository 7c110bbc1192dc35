/*
 * Builds a valid texture fetch constant that tests then alter.
 */
#pragma once

#include <qel/graphics/xenos.h>

namespace qel::test {

// A tiled 2D k_8_8_8_8 texture without mips.
inline graphics::xenos::pl_gpu_texture_fetch_t TextureFetch(u32 address, u32 width, u32 height) {
  namespace xenos = graphics::xenos;
  xenos::pl_gpu_texture_fetch_t fetch = {};
  fetch.type = xenos::FetchConstantType::kTexture;
  fetch.dimension = xenos::DataDimension::k2DOrStacked;
  fetch.format = xenos::TextureFormat::k_8_8_8_8;
  fetch.swizzle = xenos::kSwizzleRGBA;
  fetch.tiled = true;
  // Bits of the address below the page size are lost, so it must be page-aligned.
  fetch.base_page = address >> xenos::kTexturePageSizeLog2;
  // Sizes are stored minus one; the pitch counts 32 texels, rounded up, so a width of 64 gives 2.
  fetch.size_2d = {width - 1, height - 1, 0};
  fetch.pitch = (width + 31) / 32;
  return fetch;
}

}  // namespace qel::test
