#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"

layout(CBV(0)) uniform push_consts_pl { vec2 pl_coordinate_space_size_inv; };

layout(location = 0) in vec2 in_position;
layout(location = 1) in vec2 in_texcoord;
layout(location = 2) in vec4 in_color;

layout(location = 0) out vec2 out_texcoord;
layout(location = 1) out vec4 out_color;

void main() {
  out_texcoord = in_texcoord;
  out_color = in_color;
  vec2 position = in_position * pl_coordinate_space_size_inv;
  gl_Position = vec4(position * vec2(2.0, -2.0) + vec2(-1.0, 1.0), 0.0, 1.0);
}
