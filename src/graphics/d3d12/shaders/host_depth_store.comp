#version 460
#extension GL_GOOGLE_include_directive : require

// Copies a rectangle of host depth into the EDRAM buffer, 8 samples of a row a thread. MSAA is the
// xenos::MsaaSamples of the source.

#include "d3d12_registers.glsl"
#include "edram.glsl"

layout(local_size_x = 8, local_size_y = 8) in;

// See Constants in host_depth_store.cpp.
layout(CBV(0)) uniform push_consts_pl {
  uint pl_host_depth_store_rectangle;
  uint pl_host_depth_store_render_target;
};
#if MSAA == 0
layout(SRV(0)) uniform texture2D pl_host_depth_store_source;
#else
layout(SRV(0)) uniform texture2DMS pl_host_depth_store_source;
#endif
layout(UAV(0)) writeonly uniform uimageBuffer pl_host_depth_store_dest;  // four words an element

uint LoadDepth(uvec2 position) {
  uint row = position.y & 1u;
  bool is_native_2x = bitfieldExtract(pl_host_depth_store_render_target, 16, 1) != 0u;
  // The mip level of a single-sampled source takes the place of the sample index.
  uint index = MSAA == kMsaa4X   ? 2u * row + (position.x & 1u)
               : MSAA == kMsaa1X ? 0u
               : is_native_2x    ? 1u - row
                                 : 3u * row;
  ivec2 texel = ivec2(position >> SampleShift(MSAA));
  return floatBitsToUint(texelFetch(pl_host_depth_store_source, texel, int(index)).x);
}

void main() {
  uint rectangle = pl_host_depth_store_rectangle;
  uint target = pl_host_depth_store_render_target;
  uvec2 scale = uvec2(bitfieldExtract(target, 10, 3), bitfieldExtract(target, 13, 3));
  uvec2 unit = (8u * scale) << SampleShift(MSAA);  // 8 guest pixels in host samples
  uvec2 position = gl_GlobalInvocationID.xy * uvec2(8u, 1u);
  if (position.x >= unit.x * bitfieldExtract(rectangle, 21, 11)) return;
  position += unit * uvec2(bitfieldExtract(rectangle, 0, 11), bitfieldExtract(rectangle, 11, 10));

  uint element = EdramWord(position, 0u, bitfieldExtract(target, 0, 10), false, scale) / 4u;
  for (uint i = 0u; i < 2u; ++i) {
    uvec4 words;
    for (uint j = 0u; j < 4u; ++j) words[j] = LoadDepth(position + uvec2(4u * i + j, 0u));
    imageStore(pl_host_depth_store_dest, int(element + i), words);
  }
}
