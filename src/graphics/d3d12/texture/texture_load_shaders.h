#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <span>

// The compute shaders that untile, byte-swap and convert guest texture data into a buffer of host
// rows. All are built from shaders/texture_load.comp.
namespace qel::graphics::d3d12 {

// The numbers appear in log lines, and have gaps.
enum class LoadShader : u32 {
  kCopy8 = 0,
  kCopy16 = 1,
  kCopy32 = 2,
  kCopy64 = 3,
  kCopy128 = 4,
  k1555 = 5,
  k565 = 6,
  k655 = 8,
  k4444 = 9,
  kCrY1CbY0 = 13,
  kY1CrY0Cb = 15,
  k111110Unsigned = 16,
  k111110Signed = 17,
  k101111Unsigned = 18,
  k101111Signed = 19,
  kDXT1 = 26,
  kDXT3 = 27,
  kDXT5 = 28,
  kDXN = 29,
  kDXT3A = 30,
  kDXT3AAs1111 = 31,
  kDXT5A = 33,
  kCTX1 = 34,
  kDepthUnorm = 35,
  kDepthFloat = 36,
  kNone,  // last, so that it is above every loader
};
constexpr u32 kLoadShaderCount = static_cast<u32>(LoadShader::kNone);

constexpr u32 kLoadGroupWidth = 4;
constexpr u32 kLoadGroupHeight = 32;
constexpr u32 kLoadDestElementSizeLog2 = 4;

struct LoadShaderInfo {
  LoadShader shader;
  u32 source_element_size_log2;
  u32 bytes_per_host_block;
  u32 guest_blocks_per_thread;  // along X
  std::span<const u32> code;
  std::span<const u32> scaled_code;  // empty for formats that no resolve writes
};

std::span<const LoadShaderInfo> GetLoadShaders();

// The root constants. Offsets and the host pitch are in bytes.
struct LoadConstants {
  u32 is_tiled : 1;
  u32 is_3d : 1;
  xenos::Endian endian : 2;
  u32 scale_x : 3;
  u32 scale_y : 3;
  u32 padding : 22;
  u32 guest_offset;
  u32 guest_pitch;  // in blocks when tiled, else in bytes
  u32 guest_z_stride_block_rows;
  u32 size_blocks[3];  // scaled
  u32 host_offset;
  u32 host_pitch;
  u32 height_texels;
};
static_assert(sizeof(LoadConstants) == 10 * sizeof(u32));

}  // namespace qel::graphics::d3d12
