#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"

// Four vertices of a triangle strip cover a rectangle, given in clip space.

layout(CBV(0)) uniform push_consts_pl {
  vec2 pl_triangle_strip_rect_offset;
  vec2 pl_triangle_strip_rect_size;
};

void main() {
  vec2 corner = vec2(gl_VertexIndex & 1, (gl_VertexIndex >> 1) & 1);
  gl_Position = vec4(corner * pl_triangle_strip_rect_size + pl_triangle_strip_rect_offset, 0.0, 1.0);
}
