#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"
#include "tessellation.glsl"
#include "tiling.glsl"

// Passes an element of the index buffer to the hull shader: a control point or patch index, or with
// ADAPTIVE the tessellation level of an edge, which the guest stores there as a float.

layout(location = 0) out float value;

void main() {
  uint element = EndianSwap32(uvec4(gl_VertexIndex - gl_BaseVertex), pl_vertex_index_endian).x;
#ifdef ADAPTIVE
  // The guest's levels count the added vertices of an edge, the host's factors its segments.
  float factor = uintBitsToFloat(element) + 1.0;
  value = isnan(factor) ? pl_tessellation_factor_min
                        : min(max(factor, pl_tessellation_factor_min), pl_tessellation_factor_max);
#else
  value = GuestIndex(element);
#endif
}
