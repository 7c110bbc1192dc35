#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"

layout(UAV(0)) writeonly uniform image2D dest;

void main() { imageStore(dest, ivec2(gl_GlobalInvocationID), vec4(gl_GlobalInvocationID.xy, 0, 1)); }
