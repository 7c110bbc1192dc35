// The area of the EDRAM that a resolve copies or clears. SCALED selects the variant for resolution
// scaling.

#ifndef RESOLVE_AREA_GLSL_
#define RESOLVE_AREA_GLSL_

#include "edram.glsl"

// The values of xenos::ColorRenderTargetFormat.
const uint kTarget8888 = 0u;
const uint kTarget8888Gamma = 1u;
const uint kTarget2101010 = 2u;
const uint kTarget2101010Float = 3u;
const uint kTarget1616 = 4u;
const uint kTarget16161616 = 5u;
const uint kTarget1616Float = 6u;
const uint kTarget16161616Float = 7u;
const uint kTarget2101010As10101010 = 10u;
const uint kTarget2101010FloatAs16161616 = 12u;

struct ResolveArea {
  uint pitch_tiles;
  uint msaa;
  bool is_depth;
  uint base_tile;
  uint format;
  uint is_64bpp;
  uvec2 scale;
  uvec2 origin;  // in host pixels from the base tile
  uint width;    // in host pixels
  // The half-pixel offset leaves this many host columns and rows undrawn at the left and the top.
  uvec2 undrawn;
};

// Unpacks a draw_util::ResolveEdramInfo and a ResolveCoordinateInfo.
ResolveArea GetResolveArea(uint edram_info, uint coordinate_info) {
  ResolveArea area;
  area.pitch_tiles = bitfieldExtract(edram_info, 0, 10);
  area.msaa = bitfieldExtract(edram_info, 10, 2);
  area.is_depth = bitfieldExtract(edram_info, 12, 1) != 0u;
  area.base_tile = bitfieldExtract(edram_info, 13, 11);
  area.format = bitfieldExtract(edram_info, 24, 4);
  area.is_64bpp = bitfieldExtract(edram_info, 28, 1);
#ifdef SCALED
  area.scale =
      uvec2(bitfieldExtract(coordinate_info, 16, 3), bitfieldExtract(coordinate_info, 19, 3));
#else
  area.scale = uvec2(1u);
#endif
  area.origin = 8u * area.scale *
                uvec2(bitfieldExtract(coordinate_info, 0, 4), bitfieldExtract(coordinate_info, 4, 1));
  area.width = 8u * area.scale.x * bitfieldExtract(coordinate_info, 5, 11);
  area.undrawn = area.scale / 2u * bitfieldExtract(edram_info, 29, 1);
  return area;
}

// Returns the first word of the sample at `position`, which counts samples from the area's origin.
uint AreaWord(ResolveArea area, uvec2 position) {
  position += area.origin << SampleShift(area.msaa);
  position.x <<= area.is_64bpp;
  return EdramWord(position, area.base_tile, area.pitch_tiles, area.is_depth, area.scale);
}

#endif  // RESOLVE_AREA_GLSL_
