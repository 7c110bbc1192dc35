#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"

layout(triangles, equal_spacing, cw) in;
layout(location = 0) patch in vec4 corners[3];

void main() { gl_Position = mat3x4(corners[0], corners[1], corners[2]) * gl_TessCoord; }
