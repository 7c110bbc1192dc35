#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"

layout(CBV(0)) uniform Constants { vec4 tint; };
layout(SRV(0)) uniform texture2D pattern;
layout(SAMPLER(0)) uniform sampler pattern_sampler;
layout(location = 0) in vec2 uv;
layout(location = 0) out vec4 color;

void main() { color = tint * texture(sampler2D(pattern, pattern_sampler), uv); }
