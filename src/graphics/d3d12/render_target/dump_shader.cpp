/*
 * Assembles the compute shader that moves one sample per thread from a host target to the EDRAM
 * buffer. The thread ID is split into a tile and a position inside it, and from these come two
 * addresses: the element in the EDRAM buffer and, relative to the target's base, the place in the
 * host texture. LoadWords() reads the sample there and packs it into guest words, which are then
 * stored. Base and pitches arrive as root constants, so the code depends only on the key and the
 * options.
 */
#include "graphics/d3d12/render_target/dump_shader.h"

#include "graphics/d3d12/render_target/formats.h"
#include "graphics/d3d12/render_target/sample_emitter.h"

namespace qel::graphics::d3d12 {
namespace {

using dxbc::Dest;
using dxbc::Src;
using dxbc::TempComponent;

// Returns the register with the sample's one or two guest words.
u32 LoadWords(ShaderBuilder& builder, SampleEmitter& samples, EdramSurfaceKey key,
              const SampleEmitter::Location& location) {
  const u32 words = builder.NewTemp();
  if (key.is_depth) {
    const Src depth = samples.DeclareTarget("pl_edram_dump_source", 0, key.msaa, false, 1);
    const Src stencil = samples.DeclareTarget("pl_edram_dump_stencil", 1, key.msaa, true, 1);
    // Depth goes to x and stencil to y, and PackDepthStencil() then combines them in the same
    // register. The store at the end takes x alone for a 32-bpp sample.
    samples.Load(Dest::R(words, 0b0001), depth, location);
    samples.Load(Dest::R(words, 0b0010), stencil, location);
    samples.PackDepthStencil(words, key.depth_format());
  } else {
    const xenos::ColorRenderTargetFormat format = key.color_format();
    const u32 components = xenos::GetColorRenderTargetFormatComponentCount(format);
    const Src color = samples.DeclareTarget("pl_edram_dump_source", 0, key.msaa,
                                            IsBitExactFormatInteger(format), components);
    // The mask has one bit per component, so two components give 0b0011.
    samples.Load(Dest::R(words, (1u << components) - 1), color, location);
    samples.PackColor(words, format);
  }
  return words;
}

}  // namespace

void GenerateDumpShader(EdramSurfaceKey key, const RenderTargetOptions& options,
                        std::vector<u32>& container) {
  ShaderBuilder builder(dxbc::ProgramType::kCompute);
  SampleEmitter samples(builder, options);
  dxbc::Assembler& a = builder.code();
  const bool is_64bpp = key.is_64bpp();
  const u32 row_elements = samples.tile_width() >> is_64bpp;

  const Src offsets = builder.DeclareRootConstant("pl_edram_dump_offsets", 0);
  const Src pitches = builder.DeclareRootConstant("pl_edram_dump_pitches", 1);
  const u32 fields = builder.NewTemp();
  const TempComponent first_tile{fields, 0}, source_base{fields, 1};
  const TempComponent area_pitch{fields, 2}, source_pitch{fields, 3};
  // These widths and offsets mirror the bit-fields of DumpOffsets and DumpPitches and must change
  // with them: 12 bits at 0 and 11 bits at 12 here, then 10 bits at 0 and 10 bits at 10 below.
  a.OpUBFE(Dest::R(fields, 0b0011), Src::LU(12, 11, 0, 0), Src::LU(0, 12, 0, 0), offsets);
  a.OpUBFE(Dest::R(fields, 0b1100), Src::LU(10), Src::LU(0, 0, 0, 10), pitches);

  // The thread's tile, and its element's column and row in that tile.
  const u32 position = builder.NewTemp();
  const TempComponent column{position, 0}, row{position, 1};
  const u32 tiles = builder.NewTemp();
  const TempComponent tile{tiles, 0}, tile_row{tiles, 1}, source_tile{tiles, 2};
  // The quotient gives the tile's column and row in the dispatch, and the remainder the position
  // inside that tile.
  a.OpUDiv(Dest::R(tiles, 0b0011), Dest::R(position, 0b0011), Src::VThreadID(),
           Src::LU(row_elements, samples.tile_height(), 1, 1));
  a.OpUMAD(tile, tile_row, area_pitch, tile);
  a.OpIAdd(tile, tile, first_tile);
  // Wraps a tile past the end of the EDRAM to its start, so 2050 becomes tile 2. The tile count
  // must be a power of two for the mask to work.
  a.OpAnd(tile, tile, Src::LU(xenos::kEdramTileCount - 1));

  const TempComponent element{position, 2};
  // The buffer address gets its own copy of the column, because the swap of tile halves for depth
  // applies to the EDRAM layout and must not move the place read from the host target.
  a.OpMov(element, column);
  if (key.is_depth) samples.SwapTileHalves(element);
  a.OpUMAD(element, row, Src::LU(row_elements), element);
  a.OpUMAD(element, tile, Src::LU(row_elements * samples.tile_height()), element);

  // Doubled only after the element address is complete, since that address counts whole 64-bpp
  // elements.
  if (is_64bpp) a.OpIShL(column, column, Src::LU(1));
  a.OpIAdd(source_tile, tile, -source_base);
  const u32 words =
      LoadWords(builder, samples, key,
                samples.Locate(Src::R(position), source_tile, source_pitch, key.msaa, is_64bpp));

  const Dest edram = builder.DeclareUintBufferUAV("pl_edram", 0, is_64bpp ? 2 : 1);
  a.OpStoreUAVTyped(edram, element, 1, Src::R(words, is_64bpp ? dxbc::Swizzle("xy") : Src::kXXXX));

  builder.declarations().OpDclInput(Dest::VThreadID(0b0011));
  builder.declarations().OpDclThreadGroup(kDumpGroupWidth, kDumpGroupHeight, 1);
  builder.Finish(container);
}

}  // namespace qel::graphics::d3d12
