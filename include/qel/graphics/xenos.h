#pragma once

#include <qel/memory/layout.h>
#include <qel/types.h>

#include <bit>

// The guest GPU's vocabulary: the enumerations, limits and constant layouts that registers, command
// packets and shaders share. Enumerators have the hardware's values.
namespace qel::graphics::xenos {

// Guest memory

using memory::kPhysicalMemorySize;
constexpr u32 kPhysicalAddressMask = kPhysicalMemorySize - 1;

// The byte swap that the GPU applies to every 32-bit word it reads from or writes to memory.
enum class Endian : u32 { kNone, k8in16, k8in32, k16in32 };

// The swap modes of resolves and memory exports, which also write wider elements.
enum class Endian128 : u32 { kNone, k8in16, k8in32, k16in32, k8in64, k8in128 };

constexpr u32 GpuSwap(u32 value, Endian endian) {
  switch (endian) {
    case Endian::k8in16:
      return ((value << 8) & 0xFF00FF00) | ((value >> 8) & 0x00FF00FF);
    case Endian::k8in32:
      return std::byteswap(value);
    case Endian::k16in32:
      return std::rotl(value, 16);
    default:
      return value;
  }
}

constexpr float GpuSwap(float value, Endian endian) {
  return std::bit_cast<float>(GpuSwap(std::bit_cast<u32>(value), endian));
}

// Primitives

enum class PrimitiveType : u32 {
  kNone = 0,
  kPointList = 1,
  kLineList = 2,
  kLineStrip = 3,
  kTriangleList = 4,
  kTriangleFan = 5,
  kTriangleStrip = 6,
  kTriangleWithWFlags = 7,
  kRectangleList = 8,
  kLineLoop = 12,
  kQuadList = 13,
  kQuadStrip = 14,
  kPolygon = 15,
  // From here on, a type implies the explicit major mode.
  kLinePatch = 16,
  kTrianglePatch = 17,
  kQuadPatch = 18,
  k2DLineStrip = 21,
};

enum class SourceSelect : u32 { kDMA, kImmediate, kAutoIndex };
enum class MajorMode : u32 { kImplicit, kExplicit };
enum class IndexFormat : u32 { kInt16, kInt32 };
enum class OutputPath : u32 { kVertexReuse, kTessellation, kPassThrough };
enum class TessellationMode : u32 { kDiscrete, kContinuous, kAdaptive };
enum class PolygonMode : u32 { kDisabled, kDual };
enum class PolygonType : u32 { kPoints, kLines, kTriangles };
enum class PixelCenter : u32 { kZero, kHalf };

// The hardware ignores the top byte of a 32-bit index.
constexpr u32 kVertexIndexMask = 0x00FFFFFF;

constexpr bool IsMajorModeExplicit(MajorMode major_mode, PrimitiveType type) {
  return major_mode != MajorMode::kImplicit || type >= PrimitiveType::kLinePatch;
}

constexpr u32 IndexSize(IndexFormat format) { return format == IndexFormat::kInt16 ? 2 : 4; }

// Shaders

enum class ShaderType : u32 { kVertex, kPixel };
enum class VertexShaderExportMode : u32 { kPosition1Vector = 0, kMultipass = 7 };
enum class SampleControl : u32 { kCentroidsOnly, kCentersOnly, kCentroidsAndCenters };

constexpr u32 kMaxInterpolators = 16;
constexpr u32 kMaxShaderTempRegisters = 64;
constexpr u32 kFloatConstantCount = 512;
constexpr u32 kBoolConstantCount = 256;
constexpr u32 kLoopConstantCount = 32;
constexpr u32 kTextureFetchConstantCount = 32;
constexpr u32 kVertexFetchConstantCount = 3 * kTextureFetchConstantCount;
constexpr u32 kUserClipPlaneCount = 6;

// Output merger

// Bit 0 passes on less, bit 1 on equal, bit 2 on greater.
enum class CompareFunction : u32 {
  kNever,
  kLess,
  kEqual,
  kLessEqual,
  kGreater,
  kNotEqual,
  kGreaterEqual,
  kAlways,
};

enum class StencilOp : u32 {
  kKeep,
  kZero,
  kReplace,
  kIncrementClamp,
  kDecrementClamp,
  kInvert,
  kIncrementWrap,
  kDecrementWrap,
};

enum class BlendFactor : u32 {
  kZero = 0,
  kOne = 1,
  kSrcColor = 4,
  kOneMinusSrcColor = 5,
  kSrcAlpha = 6,
  kOneMinusSrcAlpha = 7,
  kDstColor = 8,
  kOneMinusDstColor = 9,
  kDstAlpha = 10,
  kOneMinusDstAlpha = 11,
  kConstantColor = 12,
  kOneMinusConstantColor = 13,
  kConstantAlpha = 14,
  kOneMinusConstantAlpha = 15,
  kSrcAlphaSaturate = 16,
};

enum class BlendOp : u32 { kAdd, kSubtract, kMin, kMax, kRevSubtract };

// EDRAM

enum class EdramMode : u32 { kNoOperation = 0, kColorDepth = 4, kDepthOnly = 5, kCopy = 6 };
enum class MsaaSamples : u32 { k1X, k2X, k4X };

enum class ColorRenderTargetFormat : u32 {
  k_8_8_8_8 = 0,
  k_8_8_8_8_GAMMA = 1,
  k_2_10_10_10 = 2,
  k_2_10_10_10_FLOAT = 3,
  k_16_16 = 4,
  k_16_16_16_16 = 5,
  k_16_16_FLOAT = 6,
  k_16_16_16_16_FLOAT = 7,
  k_2_10_10_10_AS_10_10_10_10 = 10,
  k_2_10_10_10_FLOAT_AS_16_16_16_16 = 12,
  k_32_FLOAT = 14,
  k_32_32_FLOAT = 15,
};

enum class DepthRenderTargetFormat : u32 { kD24S8, kD24FS8 };

constexpr u32 kMaxColorRenderTargets = 4;
constexpr u32 kEdramTileWidthSamples = 80;
constexpr u32 kEdramTileHeightSamples = 16;
constexpr u32 kEdramTileCount = 2048;
constexpr u32 kEdramSizeBytes =
    kEdramTileCount * kEdramTileWidthSamples * kEdramTileHeightSamples * sizeof(u32);

constexpr bool IsColorRenderTargetFormat64bpp(ColorRenderTargetFormat format) {
  using enum ColorRenderTargetFormat;
  return format == k_16_16_16_16 || format == k_16_16_16_16_FLOAT || format == k_32_32_FLOAT;
}

// 0 for the values that name no format.
constexpr u32 GetColorRenderTargetFormatComponentCount(ColorRenderTargetFormat format) {
  constexpr u8 kCounts[16] = {4, 4, 4, 4, 2, 4, 2, 4, 0, 0, 4, 0, 4, 0, 1, 2};
  return kCounts[static_cast<u32>(format) & 15];
}

// A multisampled surface is stored as a larger one: 4x doubles the columns, 2x and 4x the rows.
constexpr u32 SampleColumnsLog2(MsaaSamples samples) { return samples >= MsaaSamples::k4X; }
constexpr u32 SampleRowsLog2(MsaaSamples samples) { return samples >= MsaaSamples::k2X; }

constexpr u32 GetSurfacePitchTiles(u32 pitch_pixels, MsaaSamples samples, bool is_64bpp) {
  const u32 pitch_samples = pitch_pixels << SampleColumnsLog2(samples);
  return (pitch_samples + kEdramTileWidthSamples - 1) / kEdramTileWidthSamples << is_64bpp;
}

// Resolves

enum class CopyCommand : u32 { kRaw, kConvert, kConstantOne, kNull };

// One sample, or the average of those listed.
enum class CopySampleSelect : u32 { k0, k1, k2, k3, k01, k23, k0123 };

constexpr u32 kResolveAlignmentPixelsLog2 = 3;
constexpr u32 kResolveAlignmentPixels = 1 << kResolveAlignmentPixelsLog2;
constexpr u32 kMaxResolveSize = (1 << 14) - kResolveAlignmentPixels;

// Textures

enum class TextureFormat : u32 {
  k_1_REVERSE = 0,
  k_1 = 1,
  k_8 = 2,
  k_1_5_5_5 = 3,
  k_5_6_5 = 4,
  k_6_5_5 = 5,
  k_8_8_8_8 = 6,
  k_2_10_10_10 = 7,
  k_8_A = 8,
  k_8_B = 9,
  k_8_8 = 10,
  k_Cr_Y1_Cb_Y0_REP = 11,
  k_Y1_Cr_Y0_Cb_REP = 12,
  k_16_16_EDRAM = 13,
  k_8_8_8_8_A = 14,
  k_4_4_4_4 = 15,
  k_10_11_11 = 16,
  k_11_11_10 = 17,
  k_DXT1 = 18,
  k_DXT2_3 = 19,
  k_DXT4_5 = 20,
  k_16_16_16_16_EDRAM = 21,
  k_24_8 = 22,
  k_24_8_FLOAT = 23,
  k_16 = 24,
  k_16_16 = 25,
  k_16_16_16_16 = 26,
  k_16_EXPAND = 27,
  k_16_16_EXPAND = 28,
  k_16_16_16_16_EXPAND = 29,
  k_16_FLOAT = 30,
  k_16_16_FLOAT = 31,
  k_16_16_16_16_FLOAT = 32,
  k_32 = 33,
  k_32_32 = 34,
  k_32_32_32_32 = 35,
  k_32_FLOAT = 36,
  k_32_32_FLOAT = 37,
  k_32_32_32_32_FLOAT = 38,
  k_32_AS_8 = 39,
  k_32_AS_8_8 = 40,
  k_16_MPEG = 41,
  k_16_16_MPEG = 42,
  k_8_INTERLACED = 43,
  k_32_AS_8_INTERLACED = 44,
  k_32_AS_8_8_INTERLACED = 45,
  k_16_INTERLACED = 46,
  k_16_MPEG_INTERLACED = 47,
  k_16_16_MPEG_INTERLACED = 48,
  k_DXN = 49,
  k_8_8_8_8_AS_16_16_16_16 = 50,
  k_DXT1_AS_16_16_16_16 = 51,
  k_DXT2_3_AS_16_16_16_16 = 52,
  k_DXT4_5_AS_16_16_16_16 = 53,
  k_2_10_10_10_AS_16_16_16_16 = 54,
  k_10_11_11_AS_16_16_16_16 = 55,
  k_11_11_10_AS_16_16_16_16 = 56,
  k_32_32_32_FLOAT = 57,
  k_DXT3A = 58,
  k_DXT5A = 59,
  k_CTX1 = 60,
  k_DXT3A_AS_1_1_1_1 = 61,
  k_8_8_8_8_GAMMA_EDRAM = 62,
  k_2_10_10_10_FLOAT_EDRAM = 63,
};

enum class DataDimension : u32 { k1D, k2DOrStacked, k3D, kCube };
enum class TextureSign : u32 { kUnsigned, kSigned, kUnsignedBiased, kGamma };
enum class TextureFilter : u32 { kPoint, kLinear, kBaseMap, kUseFetchConst };

enum class AnisoFilter : u32 {
  kDisabled = 0,
  kMax_1_1 = 1,
  kMax_2_1 = 2,
  kMax_4_1 = 3,
  kMax_8_1 = 4,
  kMax_16_1 = 5,
  kUseFetchConst = 7,
};

enum class ClampMode : u32 {
  kRepeat,
  kMirroredRepeat,
  kClampToEdge,
  kMirrorClampToEdge,
  kClampToHalfway,
  kMirrorClampToHalfway,
  kClampToBorder,
  kMirrorClampToBorder,
};

enum class BorderColor : u32 { kBlack, kWhite, kYCbCrBlack, kCbYCrBlack };

// A swizzle has three bits for each output component, the first in the lowest bits.
enum SwizzleComponent : u32 { kSwizzleR, kSwizzleG, kSwizzleB, kSwizzleA, kSwizzle0, kSwizzle1 };

constexpr u32 MakeSwizzle(u32 x, u32 y, u32 z, u32 w) { return x | y << 3 | z << 6 | w << 9; }
constexpr u32 kSwizzleRGBA = MakeSwizzle(kSwizzleR, kSwizzleG, kSwizzleB, kSwizzleA);

constexpr u32 kTexture2DCubeMaxWidthHeight = 8192;
constexpr u32 kTextureMaxMips = 14;
constexpr u32 kTextureTileWidthHeight = 32;
constexpr u32 kTextureTileDepth = 4;
constexpr u32 kTexturePageSizeLog2 = 12;

// Constants in the register file

enum class FetchConstantType : u32 { kInvalidTexture, kInvalidVertex, kTexture, kVertex };

// Three of these share the six words of a texture fetch constant.
union pl_gpu_vertex_fetch_t {
  u32 dwords[2];
  struct {
    FetchConstantType type : 2;
    u32 address : 30;  // in words

    Endian endian : 2;
    u32 size : 24;  // in words
  };
};
static_assert(sizeof(pl_gpu_vertex_fetch_t) == 8);

union pl_gpu_texture_fetch_t {
  u32 dwords[6];
  struct {
    FetchConstantType type : 2;
    TextureSign sign_x : 2;
    TextureSign sign_y : 2;
    TextureSign sign_z : 2;
    TextureSign sign_w : 2;
    ClampMode clamp_x : 3;
    ClampMode clamp_y : 3;
    ClampMode clamp_z : 3;
    u32 : 3;
    u32 pitch : 9;  // in units of 32 texels
    u32 tiled : 1;

    TextureFormat format : 6;
    Endian endianness : 2;
    u32 : 2;
    u32 stacked : 1;
    u32 : 1;
    u32 base_page : 17;  // physical address >> 12
    u32 : 3;

    // Sizes are stored minus 1. Cube maps use `size_2d`.
    union {
      struct {
        u32 width : 24;
      } size_1d;
      struct {
        u32 width : 13;
        u32 height : 13;
        u32 stack_depth : 6;
      } size_2d;
      struct {
        u32 width : 11;
        u32 height : 11;
        u32 depth : 10;
      } size_3d;
    };

    u32 num_format : 1;
    u32 swizzle : 12;
    i32 exp_adjust : 6;
    TextureFilter mag_filter : 2;
    TextureFilter min_filter : 2;
    TextureFilter mip_filter : 2;
    AnisoFilter aniso_filter : 3;
    u32 : 4;

    u32 vol_mag_filter : 1;
    u32 vol_min_filter : 1;
    u32 mip_min_level : 4;
    u32 mip_max_level : 4;
    u32 : 2;
    i32 lod_bias : 10;  // in 1/32 levels
    u32 : 10;

    BorderColor border_color : 2;
    u32 : 7;
    DataDimension dimension : 2;
    u32 packed_mips : 1;
    u32 mip_page : 17;  // physical address >> 12
    u32 : 3;
  };
};
static_assert(sizeof(pl_gpu_texture_fetch_t) == 24);

// The float constant that a shader writes to the export address register. The fixed bits make each
// word a normal float, so that a shader can compute the element index with a multiply-add.
union pl_gpu_memexport_stream_t {
  u32 dwords[4];
  struct {
    u32 base_address : 30;  // in words
    u32 const_0x1 : 2;

    u32 const_0x4b000000;

    Endian128 endianness : 3;
    u32 : 5;
    TextureFormat format : 6;
    u32 : 2;
    u32 num_format : 3;
    u32 red_blue_swap : 1;
    u32 const_0x4b0 : 12;

    u32 index_count : 23;
    u32 const_0x96 : 9;
  };
};
static_assert(sizeof(pl_gpu_memexport_stream_t) == 16);

union LoopConstant {
  u32 value;
  struct {
    u32 count : 8;
    u32 start : 8;
    i32 step : 8;
  };
};

// The record that an occlusion query reads and writes at RB_SAMPLE_COUNT_ADDR, in host byte order.
struct SampleCounts {
  // The bytes FF FF FE ED, which the guest stores to ask for a query's result.
  static constexpr u32 kEndMark = 0xEDFEFFFF;

  bool HasEndMark() const {
    return z_fail_a == kEndMark || z_fail_b == kEndMark || z_pass_a == kEndMark ||
           z_pass_b == kEndMark;
  }

  u32 total_a, total_b;
  u32 z_fail_a, z_fail_b;
  u32 z_pass_a, z_pass_b;
  u32 stencil_fail_a, stencil_fail_b;
};

// The packet with which VdSwap presents a frame. The hardware has no such packet.
constexpr u32 kSwapOpcode = 0x64;
constexpr u32 kSwapSignature = 0x53574150;  // "SWAP", the first word of its payload

}  // namespace qel::graphics::xenos
