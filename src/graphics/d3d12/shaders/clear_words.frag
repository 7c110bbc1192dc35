#version 460
#extension GL_GOOGLE_include_directive : require

// Fills an integer target with words that a float clear color cannot express.

#include "d3d12_registers.glsl"

layout(CBV(0)) uniform PlClearConstants { uvec2 pl_clear_value; };
layout(location = 0) out uvec4 color;

void main() { color = uvec4(pl_clear_value, 0u, 0u); }
