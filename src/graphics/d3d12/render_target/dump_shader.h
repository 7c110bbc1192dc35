#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <vector>

#include "graphics/d3d12/render_target/options.h"

// The compute shader that writes the samples of a host render target into the EDRAM buffer, one
// sample a thread.
namespace qel::graphics::d3d12 {

// A group covers a whole tile at 64 bpp and half of one at 32 bpp.
constexpr u32 kDumpGroupWidth = xenos::kEdramTileWidthSamples / 2;
constexpr u32 kDumpGroupHeight = xenos::kEdramTileHeightSamples;

// Root constant b0.
struct DumpOffsets {
  u32 first_tile : 12;  // of the dispatch; above 2047 past the end of the EDRAM
  u32 source_base_tile : 11;
  u32 padding : 9 = 0;
};

// Root constant b1. In tiles, doubled at 64 bpp.
struct DumpPitches {
  u32 area_pitch : 10;
  u32 source_pitch : 10;
  u32 padding : 12 = 0;
};

// The render targets that one shader serves: `surface` without its base and pitch.
inline EdramSurfaceKey GetDumpPipelineKey(EdramSurfaceKey surface) {
  surface.base_tile = 0;
  surface.pitch_tiles = 0;
  return surface;
}

void GenerateDumpShader(EdramSurfaceKey key, const RenderTargetOptions& options,
                        std::vector<u32>& container);

}  // namespace qel::graphics::d3d12
