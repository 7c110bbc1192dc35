#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"

layout(location = 0) in vec3 position;
layout(location = 1) in vec2 texture_position;
layout(location = 0) out vec2 uv;

void main() {
  gl_Position = vec4(position, 1);
  uv = texture_position;
}
