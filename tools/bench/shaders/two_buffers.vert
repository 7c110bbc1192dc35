#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"

layout(CBV(0)) uniform First { vec4 first; };
layout(CBV(1)) uniform Second { vec4 second; };

void main() { gl_Position = first + second; }
