/*
 * Chooses, for a guest texture format, the host resource format, the formats of its unsigned and
 * signed views, the loader that fills it and the swizzle that puts the components back in guest
 * order. Small builders cover the recurring shapes, and the switch picks one of them by format.
 * Only block-compressed formats also depend on the texture size and on what the device supports. A
 * view format left at DXGI_FORMAT_UNKNOWN later makes the view lookup report the format as
 * unsupported.
 */
#include "graphics/d3d12/texture/texture_formats.h"

#include <iterator>

namespace qel::graphics::d3d12 {
namespace {

using enum LoadShader;
using xenos::kSwizzleRGBA;

constexpr u32 kSwizzleRRRR = xenos::MakeSwizzle(0, 0, 0, 0);
constexpr u32 kSwizzleRGGG = xenos::MakeSwizzle(0, 1, 1, 1);
// Guest component 1 comes from host blue, and components 2 and 3 from host green. With B5G6R5 this
// lets the one 6-bit host channel hold the third guest component.
constexpr u32 kSwizzleRBGG = xenos::MakeSwizzle(0, 2, 1, 1);
constexpr u32 kSwizzleRGBB = xenos::MakeSwizzle(0, 1, 2, 2);

constexpr HostTextureFormat Unsigned(u32 swizzle, DXGI_FORMAT format, LoadShader load) {
  // The signed view stays DXGI_FORMAT_UNKNOWN, so a signed read of such a texture finds no view.
  return {swizzle, format, format, load};
}

constexpr HostTextureFormat Float(u32 swizzle, DXGI_FORMAT format, LoadShader load) {
  // Float data carries its own sign, so one format serves both views and no typeless resource is
  // needed.
  return {swizzle, format, format, load, format};
}

// One typeless resource with a UNORM and an SNORM view.
#define NORMALIZED(swizzle, layout, load, ...)                                    \
  HostTextureFormat {                                                             \
    swizzle, DXGI_FORMAT_##layout##_TYPELESS, DXGI_FORMAT_##layout##_UNORM, load, \
        DXGI_FORMAT_##layout##_SNORM, __VA_ARGS__                                 \
  }

}  // namespace

HostTextureFormat GetHostTextureFormat(const TextureKey& key, bool unaligned_blocks_supported) {
  const auto compressed = [&](u32 swizzle, DXGI_FORMAT format, LoadShader copy,
                              DXGI_FORMAT decompressed_format, LoadShader decompress) {
    // D3D12 wants the top level of a block-compressed texture to be a multiple of the block size,
    // unless the device reports support for unaligned ones. With 4x4 blocks, a 128x128 k_DXT1
    // texture stays BC1 and is copied by kCopy64, while a 130x128 one has 130 % 4 = 2 and becomes
    // R8G8B8A8 through kDXT1.
    const FormatInfo& info = key.format_info();
    if (!unaligned_blocks_supported &&
        (key.width() % info.block_width || key.height() % info.block_height)) {
      return Unsigned(swizzle, decompressed_format, decompress);
    }
    HostTextureFormat host = Unsigned(swizzle, format, copy);
    host.is_block_compressed = true;
    return host;
  };

  // Keys hold no alias formats.
  switch (key.format) {
    using enum xenos::TextureFormat;
    case k_8:
    case k_8_A:
      // Without a fourth macro argument the braces end in a comma, which C++ allows, and
      // signed_load stays kNone: the same bits serve both views.
      return NORMALIZED(kSwizzleRRRR, R8, kCopy8);
    case k_8_8:
      return NORMALIZED(kSwizzleRGGG, R8G8, kCopy16);
    case k_8_8_8_8:
      return NORMALIZED(kSwizzleRGBA, R8G8B8A8, kCopy32);
    case k_16:
      return NORMALIZED(kSwizzleRRRR, R16, kCopy16);
    case k_16_16:
      return NORMALIZED(kSwizzleRGGG, R16G16, kCopy32);
    case k_16_16_16_16:
      return NORMALIZED(kSwizzleRGBA, R16G16B16A16, kCopy64);
    case k_10_11_11:
      // Widening 11 bits to 16 differs by signedness: full scale is 2047 to 65535 for UNORM, but
      // 1023 to 32767 for SNORM. One resource cannot hold both, hence the second loader.
      return NORMALIZED(kSwizzleRGBB, R16G16B16A16, k101111Unsigned, k101111Signed);
    case k_11_11_10:
      return NORMALIZED(kSwizzleRGBB, R16G16B16A16, k111110Unsigned, k111110Signed);

    case k_1_5_5_5:
      return Unsigned(kSwizzleRGBA, DXGI_FORMAT_B5G5R5A1_UNORM, k1555);
    case k_5_6_5:
      return Unsigned(kSwizzleRGBB, DXGI_FORMAT_B5G6R5_UNORM, k565);
    case k_6_5_5:
      return Unsigned(kSwizzleRBGG, DXGI_FORMAT_B5G6R5_UNORM, k655);
    case k_4_4_4_4:
      return Unsigned(kSwizzleRGBA, DXGI_FORMAT_B4G4R4A4_UNORM, k4444);
    case k_2_10_10_10:
      // DXGI has no SNORM format with this layout, so the signed view stays unknown.
      return {kSwizzleRGBA, DXGI_FORMAT_R10G10B10A2_TYPELESS, DXGI_FORMAT_R10G10B10A2_UNORM,
              kCopy32};
    // The host samples its own 4:2:2 formats only through a YCbCr conversion.
    case k_Cr_Y1_Cb_Y0_REP:
      return Unsigned(kSwizzleRGBB, DXGI_FORMAT_R8G8B8A8_UNORM, kCrY1CbY0);
    case k_Y1_Cr_Y0_Cb_REP:
      return Unsigned(kSwizzleRGBB, DXGI_FORMAT_R8G8B8A8_UNORM, kY1CrY0Cb);

    case k_24_8:
      // Both depth formats end up as one 32-bit float channel, which all four guest components
      // read; only the loader differs.
      return Float(kSwizzleRRRR, DXGI_FORMAT_R32_FLOAT, kDepthUnorm);
    case k_24_8_FLOAT:
      return Float(kSwizzleRRRR, DXGI_FORMAT_R32_FLOAT, kDepthFloat);
    case k_16_FLOAT:
      return Float(kSwizzleRRRR, DXGI_FORMAT_R16_FLOAT, kCopy16);
    case k_16_16_FLOAT:
      return Float(kSwizzleRGGG, DXGI_FORMAT_R16G16_FLOAT, kCopy32);
    case k_16_16_16_16_FLOAT:
      return Float(kSwizzleRGBA, DXGI_FORMAT_R16G16B16A16_FLOAT, kCopy64);
    case k_32_FLOAT:
      return Float(kSwizzleRRRR, DXGI_FORMAT_R32_FLOAT, kCopy32);
    case k_32_32_FLOAT:
      return Float(kSwizzleRGGG, DXGI_FORMAT_R32G32_FLOAT, kCopy64);
    case k_32_32_32_32_FLOAT:
      return Float(kSwizzleRGBA, DXGI_FORMAT_R32G32B32A32_FLOAT, kCopy128);

    case k_DXT1:
      return compressed(kSwizzleRGBA, DXGI_FORMAT_BC1_UNORM, kCopy64, DXGI_FORMAT_R8G8B8A8_UNORM,
                        kDXT1);
    case k_DXT2_3:
      return compressed(kSwizzleRGBA, DXGI_FORMAT_BC2_UNORM, kCopy128, DXGI_FORMAT_R8G8B8A8_UNORM,
                        kDXT3);
    case k_DXT4_5:
      return compressed(kSwizzleRGBA, DXGI_FORMAT_BC3_UNORM, kCopy128, DXGI_FORMAT_R8G8B8A8_UNORM,
                        kDXT5);
    case k_DXT5A:
      return compressed(kSwizzleRRRR, DXGI_FORMAT_BC4_UNORM, kCopy64, DXGI_FORMAT_R8_UNORM, kDXT5A);
    case k_DXN:
      return compressed(kSwizzleRGGG, DXGI_FORMAT_BC5_UNORM, kCopy128, DXGI_FORMAT_R8G8_UNORM,
                        kDXN);
    case k_DXT3A:
      // DXGI has no block format that matches this one or the next two, so they are decompressed
      // whatever their size.
      return Unsigned(kSwizzleRRRR, DXGI_FORMAT_R8_UNORM, kDXT3A);
    case k_DXT3A_AS_1_1_1_1:
      return Unsigned(kSwizzleRGBA, DXGI_FORMAT_B4G4R4A4_UNORM, kDXT3AAs1111);
    case k_CTX1:
      return Unsigned(kSwizzleRGGG, DXGI_FORMAT_R8G8_UNORM, kCTX1);

    default:
      // All formats stay DXGI_FORMAT_UNKNOWN and the loader stays kNone.
      return {};
  }
}

// The size is in bytes: 0 gives R8 and 4 gives the 16-byte R32G32B32A32. From 5 up the result is
// DXGI_FORMAT_UNKNOWN instead of a read past the table.
DXGI_FORMAT GetUintPow2Format(u32 element_size_log2) {
  constexpr DXGI_FORMAT kFormats[] = {DXGI_FORMAT_R8_UINT, DXGI_FORMAT_R16_UINT,
                                      DXGI_FORMAT_R32_UINT, DXGI_FORMAT_R32G32_UINT,
                                      DXGI_FORMAT_R32G32B32A32_UINT};
  return element_size_log2 < std::size(kFormats) ? kFormats[element_size_log2]
                                                 : DXGI_FORMAT_UNKNOWN;
}

}  // namespace qel::graphics::d3d12
