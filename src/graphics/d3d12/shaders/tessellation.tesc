#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"
#include "tessellation.glsl"

// The hull shaders for patches with EDGES edges (3 or 4) and the given PARTITIONING. Each passes
// POINTS indices to the domain shader: those of the control points, or one for the patch.
//
// With ADAPTIVE the inputs are the factors of the edges, and patches are numbered in draw order.
// Otherwise every edge gets the highest factor.

layout(vertices = POINTS) out;
layout(location = 0) in float inputs[];
layout(location = 0) out float indices[];

#ifdef ADAPTIVE
HULL_SHADER(PARTITIONING, EDGES)

void main() {
  indices[gl_InvocationID] = GuestIndex(uint(gl_PrimitiveID));
  // The guest lists the edges around the patch, starting with the one from corner 0 to corner 1.
#if EDGES == 3
  // The host numbers an edge by the opposite corner.
  for (int i = 0; i < 3; ++i) gl_TessLevelOuter[i] = inputs[(i + 1) % 3];
  gl_TessLevelInner[0] = min(inputs[0], min(inputs[1], inputs[2]));
#else
  // The host's order is u = 0, v = 0, u = 1, v = 1.
  for (int i = 0; i < 4; ++i) gl_TessLevelOuter[i] = inputs[(i + 3) % 4];
  gl_TessLevelInner[0] = min(inputs[0], inputs[2]);
  gl_TessLevelInner[1] = min(inputs[1], inputs[3]);
#endif
}
#else
HULL_SHADER(PARTITIONING, POINTS)

void main() {
  indices[gl_InvocationID] = inputs[gl_InvocationID];
  for (int i = 0; i < EDGES; ++i) gl_TessLevelOuter[i] = pl_tessellation_factor_max;
  for (int i = 0; i < EDGES - 2; ++i) gl_TessLevelInner[i] = pl_tessellation_factor_max;
}
#endif
