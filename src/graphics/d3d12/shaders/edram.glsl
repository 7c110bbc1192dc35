// The layout of the EDRAM buffer. Positions count host pixels or host samples, which are guest ones
// times the resolution scale.

#ifndef EDRAM_GLSL_
#define EDRAM_GLSL_

const uint kEdramTileCount = 2048u;
const uvec2 kEdramTileSize = uvec2(80u, 16u);  // in samples of 32 bits

// The values of xenos::MsaaSamples.
const uint kMsaa1X = 0u;
const uint kMsaa2X = 1u;
const uint kMsaa4X = 2u;

// Log2 of the sample columns and rows of a pixel.
uvec2 SampleShift(uint msaa) { return uvec2(msaa >= kMsaa4X, msaa >= kMsaa2X); }

// Returns the index of a 32-bit word. `position.x` counts words, so it is twice the sample column
// at 64 bpp. Eight words from an aligned column are contiguous.
uint EdramWord(uvec2 position, uint base_tile, uint pitch_tiles, bool swap_halves, uvec2 scale) {
  uvec2 tile_size = kEdramTileSize * scale;
  uvec2 tile = position / tile_size;
  uvec2 in_tile = position - tile * tile_size;
  if (swap_halves) {
    uint half_width = tile_size.x / 2u;
    in_tile.x = in_tile.x < half_width ? in_tile.x + half_width : in_tile.x - half_width;
  }
  uint tile_index = (base_tile + tile.y * pitch_tiles + tile.x) % kEdramTileCount;
  return (tile_index * tile_size.y + in_tile.y) * tile_size.x + in_tile.x;
}

#endif  // EDRAM_GLSL_
