#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"

layout(CBV(0)) uniform Constants { int from, to; };
layout(SRV(0)) uniform utextureBuffer source;
layout(UAV(0)) writeonly uniform uimageBuffer dest;

void main() { imageStore(dest, to, texelFetch(source, from)); }
