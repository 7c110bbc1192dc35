#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"
#include "tiling.glsl"

// Reduces resolution-scaled resolve memory to the guest's layout, 1024 pixels in each group.
// A guest pixel takes the bits of one of its host pixels: the data may be packed, floating-point
// or depth, so it cannot be averaged here.

layout(local_size_x = 128) in;

layout(CBV(0)) uniform Constants {
  uvec2 scale;
  uint pixel_size_log2;
  uint guest_bytes;
  uint sample_center;  // instead of the top left host pixel
};
layout(SRV(0)) uniform utextureBuffer source;
layout(UAV(0)) writeonly uniform uimageBuffer dest;

uint GatherWord(uint guest_offset) {
  uvec2 host_pixel = sample_center != 0u ? scale / 2u : uvec2(0u);
  uint pixel_size = 1u << pixel_size_log2;
  uint piece_size = min(pixel_size, 4u);
  uint word = 0u;
  for (uint i = 0u; i < 4u; i += piece_size) {
    uint in_pixel = (guest_offset + i) & (pixel_size - 1u);
    uint offset = ScaledOffset(guest_offset + i - in_pixel, host_pixel, scale, pixel_size_log2) + in_pixel;
    uint piece = texelFetch(source, int(offset >> 4))[(offset >> 2) & 3u] >> ((offset & 3u) * 8u);
    word = bitfieldInsert(word, piece, int(i * 8u), int(piece_size * 8u));
  }
  return word;
}

void main() {
  uint group_words = 256u << pixel_size_log2;
  uint first = gl_WorkGroupID.x * group_words;
  uint end = min(first + group_words, guest_bytes / 4u);
  for (uint index = first + gl_LocalInvocationID.x; index < end; index += gl_WorkGroupSize.x) {
    imageStore(dest, int(index), uvec4(GatherWord(index * 4u)));
  }
}
