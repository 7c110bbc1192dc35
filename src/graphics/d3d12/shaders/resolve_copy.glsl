// The interface of all resolve copy shaders, and the addressing of their destination.

#ifndef RESOLVE_COPY_GLSL_
#define RESOLVE_COPY_GLSL_

#include "d3d12_registers.glsl"
#include "resolve_area.glsl"
#include "tiling.glsl"

layout(local_size_x = 8, local_size_y = 8) in;

// draw_util::ResolveCopyShaderConstants.
layout(CBV(0)) uniform push_consts_pl {
  uint pl_resolve_edram_info;
  uint pl_resolve_coordinate_info;
  uint pl_resolve_dest_info;
  uint pl_resolve_dest_coordinate_info;
#ifndef SCALED  // the view of scaled memory begins at the destination
  uint pl_resolve_dest_base;
#endif
};
layout(SRV(0)) uniform utextureBuffer pl_resolve_edram;
layout(UAV(0)) writeonly uniform uimageBuffer pl_resolve_dest;

// The values of xenos::CopySampleSelect that select an average.
const uint kSamples01 = 4u;
const uint kSamples23 = 5u;
const uint kSamples0123 = 6u;

uint DestEndian() { return bitfieldExtract(pl_resolve_dest_info, 0, 3); }
uint DestFormat() { return bitfieldExtract(pl_resolve_dest_info, 7, 6); }
int DestExponentBias() { return bitfieldExtract(int(pl_resolve_dest_info), 16, 6); }
bool SwapsRedAndBlue() { return bitfieldExtract(pl_resolve_dest_info, 24, 1) != 0u; }
uint SampleSelect() { return bitfieldExtract(pl_resolve_dest_coordinate_info, 28, 3); }

// The column and the row, within its pixel, of the first sample that is selected.
uvec2 FirstSample() {
  uint select = SampleSelect();
  uint index = select < kSamples01 ? select : select == kSamples23 ? 2u : 0u;
  return uvec2(index >> 1, index & 1u);
}

// Stores the element of the destination view that begins at `pixel` of the area. An element is never
// longer than a contiguous run of the tiled layout.
void StoreTexels(ResolveArea area, uvec2 pixel, uint size_log2, uint element_log2, uvec4 words) {
  uint coordinates = pl_resolve_dest_coordinate_info;
  uint pitch = 32u * bitfieldExtract(coordinates, 0, 10);
  uint height = 32u * bitfieldExtract(coordinates, 10, 10);
  uvec2 position =
      8u * uvec2(bitfieldExtract(coordinates, 20, 4), bitfieldExtract(coordinates, 24, 4)) +
      pixel / area.scale;

  bool is_3d = bitfieldExtract(pl_resolve_dest_info, 3, 1) != 0u;
  uint slice = bitfieldExtract(pl_resolve_dest_info, 4, 3);
  uint address = is_3d ? TiledOffset3D(uvec3(position, slice), pitch, height, size_log2)
                       : TiledOffset2D(position, pitch, size_log2);
#ifdef SCALED
  address = ScaledOffset(address, pixel % area.scale, area.scale, size_log2);
#else
  address += pl_resolve_dest_base;
#endif
  imageStore(pl_resolve_dest, int(address >> element_log2), words);
}

#endif  // RESOLVE_COPY_GLSL_
