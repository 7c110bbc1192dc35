#version 460
#extension GL_GOOGLE_include_directive : require

// Clears an area of the EDRAM buffer with samples of BPP bits, 8 samples of a row a thread.

#include "d3d12_registers.glsl"
#include "resolve_area.glsl"

layout(local_size_x = 8, local_size_y = 8) in;

layout(CBV(0)) uniform push_consts_pl {
  uvec2 pl_resolve_clear_value;
  uint pl_resolve_edram_info;
  uint pl_resolve_coordinate_info;
};
layout(UAV(0)) writeonly uniform uimageBuffer pl_resolve_edram;  // four words an element

void main() {
  ResolveArea area = GetResolveArea(pl_resolve_edram_info, pl_resolve_coordinate_info);
  uvec2 position = gl_GlobalInvocationID.xy * uvec2(8u, 1u);
  if (position.x >= area.width << SampleShift(area.msaa).x) return;

  int element = int(AreaWord(area, position) / 4u);
  uvec4 words = BPP == 64 ? pl_resolve_clear_value.xyxy : pl_resolve_clear_value.xxxx;
  for (int i = 0; i < BPP / 16; ++i) imageStore(pl_resolve_edram, element + i, words);
}
