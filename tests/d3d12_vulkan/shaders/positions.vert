#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"

layout(CBV(0)) uniform Positions { vec4 positions[256]; };
#ifdef STORE
layout(UAV(0)) writeonly uniform uimageBuffer results;
#endif

void main() {
  gl_Position = positions[gl_VertexIndex];
#ifdef STORE
  imageStore(results, gl_VertexIndex, uvec4(gl_VertexIndex + 100));
#endif
}
