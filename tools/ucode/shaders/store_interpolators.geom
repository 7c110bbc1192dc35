// Stores the interpolators of each point in a buffer and draws nothing.
#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"

layout(points) in;
layout(line_strip, max_vertices = 1) out;

layout(UAV(2), rgba32ui) writeonly uniform uimageBuffer results;

// Separate variables, because an array would not match the vertex shader's outputs.
#define FOR_EACH_INTERPOLATOR(F) \
  F(0) F(1) F(2) F(3) F(4) F(5) F(6) F(7) F(8) F(9) F(10) F(11) F(12) F(13) F(14) F(15)
#define DECLARE(n) layout(location = n) in vec4 interpolator##n[];
#define STORE(n) imageStore(results, gl_PrimitiveIDIn * 16 + n, floatBitsToUint(interpolator##n[0]));

FOR_EACH_INTERPOLATOR(DECLARE)

void main() {
  FOR_EACH_INTERPOLATOR(STORE)
}
