#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"

layout(SRV(0)) uniform texture2D pl_immediate_texture;
layout(SAMPLER(0)) uniform sampler pl_immediate_sampler;

layout(location = 0) in vec2 in_texcoord;
layout(location = 1) in vec4 in_color;

layout(location = 0) out vec4 out_color;

void main() {
  out_color = textureLod(sampler2D(pl_immediate_texture, pl_immediate_sampler), in_texcoord, 0.0) * in_color;
}
