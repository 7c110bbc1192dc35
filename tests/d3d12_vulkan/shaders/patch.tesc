#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"

// Reads three control points and writes one, as the guest's adaptive tessellation does.
HULL_SHADER(PARTITIONING_INTEGER, 3)
layout(vertices = 1) out;
layout(location = 0) patch out vec4 corners[3];

void main() {
  for (int i = 0; i < 3; ++i) {
    corners[i] = gl_in[i].gl_Position;
    gl_TessLevelOuter[i] = 3;
  }
  gl_TessLevelInner[0] = 3;
}
