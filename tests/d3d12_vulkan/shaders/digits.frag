#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"

// Appends the constant to the pixel's word as a decimal digit, which only works if fragments run in order.
layout(CBV(0)) uniform Constants { vec4 color; };
layout(UAV(0), r32ui) coherent uniform uimageBuffer results;

void main() {
  const int pixel = int(gl_FragCoord.y) * 4 + int(gl_FragCoord.x);
  imageStore(results, pixel, imageLoad(results, pixel) * 10 + uint(color.x));
}
