#version 460
#extension GL_GOOGLE_include_directive : require

// Untiles, byte-swaps and converts one guest surface into rows of a buffer. A LOAD_* macro chooses
// the format, and SCALED reads resolution-scaled resolve memory. Each thread reads two adjacent runs
// (see tiling.glsl) and writes their host blocks.

#include "d3d12_registers.glsl"
#include "texture_load_formats.glsl"
#include "tiling.glsl"

layout(local_size_x = 4, local_size_y = 32) in;

// LoadConstants in texture_load_shaders.h.
layout(CBV(0)) uniform push_consts_pl {
  uint pl_texture_load_is_tiled_3d_endian_scale;
  uint pl_texture_load_guest_offset;
  uint pl_texture_load_guest_pitch_aligned;
  uint pl_texture_load_guest_z_stride_block_rows_aligned;
  uvec3 pl_texture_load_size_blocks;
  uint pl_texture_load_host_offset;
  uint pl_texture_load_host_pitch;
  uint pl_texture_load_height_texels;
};
layout(SRV(0)) uniform utextureBuffer pl_texture_load_source;
layout(UAV(0)) writeonly uniform uimageBuffer pl_texture_load_dest;

uint Field(int offset, int bits) {
  return bitfieldExtract(pl_texture_load_is_tiled_3d_endian_scale, offset, bits);
}
bool IsTiled() { return Field(0, 1) != 0u; }
bool Is3D() { return Field(1, 1) != 0u; }
uint Endian() { return Field(2, 2); }
uvec2 Scale() { return uvec2(Field(4, 3), Field(7, 3)); }

uint GuestOffset(uvec3 block) {
  uint pitch = pl_texture_load_guest_pitch_aligned;
  uint rows = pl_texture_load_guest_z_stride_block_rows_aligned;
  if (!IsTiled()) return (block.z * rows + block.y) * pitch + (block.x << kBlockSizeLog2);
  return Is3D() ? TiledOffset3D(block, pitch, rows, kBlockSizeLog2)
                : TiledOffset2D(block.xy, pitch, kBlockSizeLog2);
}

// A run of 8-bit blocks fills only x and y.
uvec4 LoadRun(uvec3 block) {
#ifdef SCALED
  uint offset = ScaledOffset(GuestOffset(uvec3(block.xy / Scale(), block.z)), block.xy % Scale(),
                             Scale(), kBlockSizeLog2);
#else
  uint offset = GuestOffset(block);
#endif
  uint element = (pl_texture_load_guest_offset + offset) >> RunBytesLog2(kBlockSizeLog2);
  return EndianSwap32(texelFetch(pl_texture_load_source, int(element)), Endian());
}

void main() {
  uint run_blocks = 1u << (RunBytesLog2(kBlockSizeLog2) - kBlockSizeLog2);
  uvec3 block = gl_GlobalInvocationID * uvec3(2u * run_blocks, 1u, 1u);
  if (any(greaterThanEqual(block, pl_texture_load_size_blocks))) return;
  uvec4 first = LoadRun(block);
  uvec4 second = LoadRun(block + uvec3(run_blocks, 0u, 0u));
  if (kBlockSizeLog2 == 0u) first.zw = second.xy;
  for (int i = 0; i < 4; ++i) {
    guest_words[i] = first[i];
    guest_words[4 + i] = second[i];
  }

  uint host_rows = kRowsPerBlock == 1u ? pl_texture_load_size_blocks.y : pl_texture_load_height_texels;
  for (uint row = 0u; row < kRowsPerBlock; ++row) {
    uint y = block.y * kRowsPerBlock + row;
    if (y >= host_rows) break;
    uint row_offset = pl_texture_load_host_offset + (block.z * host_rows + y) * pl_texture_load_host_pitch;
    uint element = (row_offset >> 4) + gl_GlobalInvocationID.x * (kHostWords / 4u);
    for (uint word = 0u; word < kHostWords; word += 4u) {
      imageStore(pl_texture_load_dest, int(element++),
                 uvec4(HostWord(word, row), HostWord(word + 1u, row), HostWord(word + 2u, row),
                       HostWord(word + 3u, row)));
    }
  }
}
