// Where a pixel's samples are in the EDRAM buffer.
//
// A surface is a grid of tiles. A tile holds 80 x 16 samples at 32 bits, or 40 x 16 at 64 bits, row
// by row. In depth tiles the left and right halves are exchanged.

#include "graphics/pipeline/shader/dxbc/rov.h"

namespace qel::graphics::dxbc {
namespace {

// The host always rasterizes 4 samples when the guest has more than one.
void LoadGuestCoverage(TranslationContext& c) {
  Assembler& a = c.a;
  const TempComponent coverage = RovParams(c).state;
  const Src host_coverage = Src::VCoverage();
  a.OpIf(true, c.resources.SystemScalar(&SystemConstants::sample_count_log2, 0));
  // 4x: host samples 1 and 2 are the guest's 2 and 1.
  a.OpBFRev(coverage, host_coverage);
  a.OpUShR(coverage, coverage, Src::LU(29));
  a.OpBFI(coverage, Src::LU(2), Src::LU(1), coverage, host_coverage);
  a.OpElse();
  // 2x: host samples 0 and 3.
  a.OpUBFE(coverage, Src::LU(1), Src::LU(3), host_coverage);
  a.OpBFI(coverage, Src::LU(31), Src::LU(1), coverage, host_coverage);
  a.OpEndIf();
}

}  // namespace

void EmitRovEdramAddresses(TranslationContext& c) {
  Assembler& a = c.a;
  ResourceTable& resources = c.resources;
  const RovParams params(c);
  const EdramGeometry edram(c.options);
  const u32 half_width = edram.tile_width / 2;
  const Src tile_size = Src::LU(edram.tile_size());

  // The position in samples, split into the half tile and the place within it.
  const ScratchTemp within(c);
  const ScratchTemp half(c);
  a.OpFToU(within.xy(), c.Position(0b0011));
  a.OpIShL(within.xy(), within, resources.SystemVector(&SystemConstants::sample_count_log2));
  a.OpUDiv(half.xy(), within.xy(), within, Src::LU(half_width, edram.tile_height, 1, 1));

  const TempComponent row_offset = within.y();
  const TempComponent tile_row_offset = half.y();
  a.OpUMul(Dest::Null(), row_offset, within.y(), Src::LU(edram.tile_width));
  a.OpUMul(Dest::Null(), tile_row_offset, half.y(),
           resources.SystemScalar(&SystemConstants::edram_32bpp_tile_pitch_dwords_scaled));

  // The 32-bit offset as if the pixel were in the left half of its tile.
  const TempComponent left_offset = half.z();
  const TempComponent is_right = half.w();
  a.OpUShR(left_offset, half.x(), Src::LU(1));
  a.OpUMAD(left_offset, left_offset, tile_size, row_offset);
  a.OpIAdd(left_offset, left_offset, tile_row_offset);
  a.OpIAdd(left_offset, left_offset, within.x());
  a.OpAnd(is_right, half.x(), Src::LU(1));

  const TempComponent depth = params.depth_address;
  a.OpMovC(depth, is_right, kZero, Src::LU(half_width));
  a.OpIAdd(depth, depth, left_offset);
  a.OpIAdd(depth, depth, resources.SystemScalar(&SystemConstants::edram_depth_base_dwords_scaled));
  a.OpUDiv(Dest::Null(), depth, depth, Src::LU(edram.total_size()));

  if (c.shader.color_targets_written() != 0) {
    a.OpUMAD(params.color_offset_32bpp, is_right, Src::LU(half_width), left_offset);
    // At 64 bits, each half is a tile of its own.
    const TempComponent wide = params.color_offset_64bpp;
    a.OpUMAD(wide, half.x(), tile_size, row_offset);
    a.OpUMAD(wide, tile_row_offset, Src::LU(2), wide);
    a.OpUMAD(wide, within.x(), Src::LU(2), wide);
  }
  LoadGuestCoverage(c);
}

void EmitEdramLoad(TranslationContext& c, TempComponent target, TempComponent address) {
  c.a.OpLdUAVTyped(target, address, 1, c.resources.EdramUav().Select(0));
}

void EmitEdramStore(TranslationContext& c, TempComponent address, TempComponent value) {
  c.a.OpStoreUAVTyped(UavDest(c.resources.EdramUav(), 0b1111), address, 1, value);
}

}  // namespace qel::graphics::dxbc
