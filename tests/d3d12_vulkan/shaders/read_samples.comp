#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"

// Writes the first two components of the four samples of pixel (0, 0), 16 bits each.
layout(SRV(0)) uniform utexture2DMS source;
layout(UAV(0)) writeonly uniform uimageBuffer results;

void main() {
  for (int i = 0; i < 4; ++i) {
    const uvec4 value = texelFetch(source, ivec2(0), i);
    imageStore(results, i, uvec4(value.r << 16 | value.g));
  }
}
