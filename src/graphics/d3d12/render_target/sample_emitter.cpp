/*
 * Emits shader code that finds EDRAM samples in host render targets and converts between host
 * values and packed guest words. Locate turns a tile and a position into a texel and sample index,
 * which Load then fetches. Packing and unpacking walk the same component layout in opposite
 * directions, and depth has a matching pair of conversions. The C++ branches are decided while the
 * shader is built, and the arithmetic itself runs on the GPU. The methods share one scratch
 * register, so no value may be left in it from one call to the next.
 */
#include "graphics/d3d12/render_target/sample_emitter.h"

#include "graphics/d3d12/render_target/formats.h"
#include "graphics/pipeline/shader/dxbc/dxbc_translator.h"

namespace qel::graphics::d3d12 {
namespace {

using dxbc::Dest;
using dxbc::Src;
using dxbc::TempComponent;
using xenos::ColorRenderTargetFormat;
using xenos::DepthRenderTargetFormat;
using xenos::MsaaSamples;
using Conversions = DxbcShaderTranslator;

// Formats with 7e3 or gamma colors still store this component as a plain normalized integer, so it
// is excluded from those conversions.
constexpr u32 kAlpha = 3;

// Calls `visit(component, word, shift, bits)` for each component of a packed sample.
template <typename Visitor>
void ForEachComponent(ColorRenderTargetFormat format, Visitor&& visit) {
  // Components are packed from the lowest bit up, and the walk ends at the first one of zero
  // width. Widths of 10, 10, 10 and 2 give shifts 0, 10, 20 and 30 in word 0, and four of 16 give
  // shifts 0 and 16 in words 0 and 1. No component may straddle two words.
  const std::array<u32, 4> bits = edram::ComponentBits(format);
  for (u32 component = 0, offset = 0; component < 4 && bits[component] != 0; ++component) {
    visit(component, offset / 32, offset % 32, bits[component]);
    offset += bits[component];
  }
}

// 8 bits give 255. `bits` must be below 32, or the shift is undefined.
float UnormMax(u32 bits) { return static_cast<float>((1u << bits) - 1); }

}  // namespace

Src SampleEmitter::DeclareTarget(std::string_view name, u32 reg, MsaaSamples msaa, bool is_integer,
                                 u32 components) {
  // The dimension must match the `msaa` given to Locate, because Load picks its instruction by
  // that.
  return builder_.DeclareTexture(
      name, reg,
      msaa == MsaaSamples::k1X ? dxbc::ResourceDimension::kTexture2D
                               : dxbc::ResourceDimension::kTexture2DMS,
      is_integer ? dxbc::ResourceReturnType::kUInt : dxbc::ResourceReturnType::kFloat, components);
}

void SampleEmitter::SwapTileHalves(TempComponent column) {
  const i32 half = static_cast<i32>(tile_width() / 2);
  // Columns in the left half move right and the others move left. In a tile 80 wide, 10 becomes 50
  // and 50 becomes 10. The column must already be relative to its tile.
  a_.OpULT(scratch(0), column, Src::LI(half));
  a_.OpMovC(scratch(0), scratch(0), Src::LI(half), Src::LI(-half));
  a_.OpIAdd(column, column, scratch(0));
}

SampleEmitter::Location SampleEmitter::Locate(const Src& position, const Src& tile,
                                              const Src& pitch, MsaaSamples msaa, bool is_64bpp) {
  const Location location{builder_.NewTemp(), builder_.NewTemp(), msaa != MsaaSamples::k1X};
  const Dest texel_xy = Dest::R(location.texel, 0b0011);
  const Src texel = Src::R(location.texel);

  // The column and the row of the sample in the surface.
  a_.OpAnd(scratch(0), tile, Src::LU(xenos::kEdramTileCount - 1));
  // The quotient, in y, is the row of tiles and the remainder, in z, the column, hence the swizzle
  // below. Tile 23 at a pitch of 10 is in row 2, column 3. The mask above wraps tiles outside the
  // ring, which needs a power of two as the tile count.
  a_.OpUDiv(scratch(1), scratch(2), scratch(0), pitch);
  a_.OpUMAD(texel_xy, Src::R(scratch_, dxbc::Swizzle("zy")),
            Src::LU(tile_width(), tile_height(), 0, 0), position);
  // A 64 bpp sample covers two 32-bit columns, so columns 6 and 7 both become 3.
  if (is_64bpp) a_.OpUShR(Dest::R(location.texel, 0b0001), texel, Src::LU(1));
  // The load instruction takes the mip level from w, so it must be 0.
  a_.OpMov(Dest::R(location.texel, 0b1100), Src::LU(0));
  if (!location.is_multisampled) return location;

  const TempComponent sample{location.sample, 0};
  if (msaa == MsaaSamples::k4X) {
    // The low bit of the column becomes bit 0 of the sample index and that of the row bit 1.
    // Column 5, row 3 is sample 3 of texel (2, 1).
    a_.OpAnd(sample, texel.Select(0), Src::LU(1));
    a_.OpBFI(sample, Src::LU(1), Src::LU(1), texel.Select(1), sample);
  } else {
    // A true two-sample target has the upper sample last.
    a_.OpAnd(sample, texel.Select(1), Src::LU(1));
    // An odd row is the lower sample. Without native support the two samples are 0 and 3 of a
    // target with more samples.
    const bool native = options_.use_native_2x_msaa;
    a_.OpMovC(sample, sample, Src::LU(native ? 0 : 3), Src::LU(native ? 1 : 0));
  }
  // The low bits are shifted out only now, because the sample index was taken from them.
  a_.OpUShR(texel_xy, texel, Src::LU(xenos::SampleColumnsLog2(msaa), 1, 0, 0));
  return location;
}

void SampleEmitter::Load(const Dest& dest, const Src& texture, const Location& location) {
  if (location.is_multisampled) {
    a_.OpLdMS(dest, Src::R(location.texel), texture, Src::R(location.sample, Src::kXXXX));
  } else {
    a_.OpLd(dest, Src::R(location.texel), texture);
  }
}

void SampleEmitter::PackColor(u32 color, ColorRenderTargetFormat format, u32 components) {
  const bool is_integer = IsBitExactFormatInteger(format);
  // Packing happens in place and relies on the ascending order. With four 16-bit components, word
  // 1 overwrites y only after y has been merged into word 0.
  ForEachComponent(format, [&](u32 component, u32 word_index, u32 shift, u32 bits) {
    if (!(components >> component & 1)) return;
    const TempComponent value{color, component};
    if (edram::Is7e3(format) && component != kAlpha) {
      Conversions::UnclampedFloat32To7e3(a_, value, value, scratch(0));
    } else if (!is_integer) {
      if (format == ColorRenderTargetFormat::k_8_8_8_8_GAMMA && component != kAlpha) {
        a_.OpAdd(scratch(2), value, Src::LF(Conversions::kGammaRoundTripBias), true);
        Conversions::LinearToPWLGamma(a_, value, scratch(2), scratch(0), scratch(1));
      } else if (edram::Is7e3(format)) {
        // The move is there for its saturation, since this alpha can be outside 0 to 1 and the
        // scaling below needs it inside.
        a_.OpMov(value, value, true);
      }
      // The conversion to an integer truncates, so adding 0.5 rounds to nearest. At 8 bits, 0.5
      // becomes 128.0 and 1.0 becomes 255.5, stored as 255.
      a_.OpMAD(value, value, Src::LF(UnormMax(bits)), Src::LF(0.5f));
      a_.OpFToU(value, value);
    }

    const TempComponent word{color, word_index};
    if (shift != 0) {
      a_.OpBFI(word, Src::LU(bits), Src::LU(shift), value, word);
    } else if (word != value) {
      a_.OpMov(word, value);
    }
  });
}

u32 SampleEmitter::UnpackColor(u32 words, ColorRenderTargetFormat format) {
  // A separate register is needed because writing components over the words would destroy bits not
  // yet extracted.
  const u32 color = builder_.NewTemp();
  const bool is_integer = IsBitExactFormatInteger(format);
  // Components that the format lacks stay 0.
  a_.OpMov(Dest::R(color), Src::LU(0));
  ForEachComponent(format, [&](u32 component, u32 word_index, u32 shift, u32 bits) {
    const TempComponent value{color, component};
    const TempComponent word{words, word_index};
    // Bit field extraction takes widths only up to 31, so a whole word is moved as it is.
    if (bits == 32) return a_.OpMov(value, word);
    if (edram::Is7e3(format) && component != kAlpha) {
      return Conversions::Float7e3To32(a_, value, word, shift, scratch(0), scratch(1));
    }

    a_.OpUBFE(value, Src::LU(bits), Src::LU(shift), word);
    if (is_integer) return;
    a_.OpUToF(value, value);
    a_.OpMul(value, value, Src::LF(1 / UnormMax(bits)));
    if (format == ColorRenderTargetFormat::k_8_8_8_8_GAMMA && component != kAlpha) {
      Conversions::PWLGammaToLinear(a_, value, value, true, scratch(0), scratch(1));
    }
  });
  return color;
}

void SampleEmitter::EncodeDepth(TempComponent field, TempComponent depth,
                                DepthRenderTargetFormat format) {
  if (format == DepthRenderTargetFormat::kD24FS8) {
    // Depth that the pixel shader has converted is exact already.
    const bool round =
        options_.use_depth_float24_round && !options_.use_depth_float24_convert_in_ps;
    Conversions::PreClampedDepthTo20e4(a_, field, depth, scratch(0), round, true);
    return;
  }
  a_.OpMul(field, depth, Src::LF(UnormMax(24)));
  // Rounds to the nearest integer, with ties to even, so 1.0 becomes 0xFFFFFF. The depth must
  // already be within 0 to 1.
  a_.OpRoundNE(field, field);
  a_.OpFToU(field, field);
}

void SampleEmitter::DecodeDepth(TempComponent depth, TempComponent field,
                                DepthRenderTargetFormat format) {
  if (format == DepthRenderTargetFormat::kD24FS8) {
    Conversions::Depth20e4To32(a_, depth, field, 0, scratch(0), scratch(1), true);
    return;
  }
  // The float after field / 2^24 is the one that encodes to the field again, and is 1.0 for all
  // ones. Only 0 stays as it is.
  a_.OpUMin(scratch(0), field, Src::LU(1));
  // The minimum above is taken first, so `depth` and `field` may be the same component. A 24-bit
  // integer converts to a float exactly.
  a_.OpUToF(depth, field);
  a_.OpMul(depth, depth, Src::LF(0x1p-24f));
  // An integer addition to the bits of a float steps to the next one. 0xFFFFFF scales to
  // 0x3F7FFFFF and becomes 0x3F800000, which is 1.0.
  a_.OpIAdd(depth, depth, scratch(0));
}

void SampleEmitter::PackDepthStencil(u32 depth_stencil, DepthRenderTargetFormat format) {
  const TempComponent depth{depth_stencil, 0};
  EncodeDepth(depth, depth, format);
  // Depth goes into the upper 24 bits and the low 8 come from the stencil, so depth 0xFFFFFF with
  // stencil 0x12 gives 0xFFFFFF12.
  a_.OpBFI(depth, Src::LU(24), Src::LU(8), depth, TempComponent{depth_stencil, 1});
}

}  // namespace qel::graphics::d3d12
