// Conversions between floats and the guest's gamma, 7e3 and 20e4 encodings, as shader code. They
// agree with the CPU's in qel/graphics/float_formats.h.

#include "graphics/pipeline/shader/dxbc/dxbc_translator.h"

namespace qel::graphics {
namespace {

using dxbc::Assembler;
using dxbc::Dest;
using dxbc::Src;
using dxbc::TempComponent;

constexpr u32 kFloat32MantissaBits = 23;

// An unsigned float format without infinities and NaNs.
struct SmallFloat {
  u32 mantissa_bits;
  u32 exponent_bits;
  u32 rebias;  // its exponent plus this is the exponent field of the float32

  u32 dropped_bits() const { return kFloat32MantissaBits - mantissa_bits; }
};

constexpr SmallFloat k7e3 = {7, 3, 124};
constexpr SmallFloat k20e4 = {20, 4, 112};
constexpr SmallFloat k20e4Halved = {20, 4, 111};

void Encode(Assembler& a, const SmallFloat& format, TempComponent target, TempComponent source,
            TempComponent temp, bool round_to_nearest_even) {
  const u32 smallest_normal_exponent = format.rebias + 1;
  // The source is not negative, so its bits compare like its value.
  a.OpULT(temp, source, Src::LU(smallest_normal_exponent << kFloat32MantissaBits));
  a.OpIf(true, temp);
  // A denormal: restore the implicit one, then shift by the missing exponent.
  a.OpUShR(temp, source, Src::LU(kFloat32MantissaBits));
  a.OpIAdd(temp, Src::LU(smallest_normal_exponent), -temp);
  a.OpUMin(temp, temp, Src::LU(24));
  a.OpBFI(target, Src::LU(9), Src::LU(kFloat32MantissaBits), Src::LU(1), source);
  a.OpUShR(target, target, temp);
  a.OpElse();
  a.OpIAdd(target, source, -Src::LU(format.rebias << kFloat32MantissaBits));
  a.OpEndIf();

  const u32 dropped = format.dropped_bits();
  if (round_to_nearest_even) {
    a.OpUBFE(temp, Src::LU(1), Src::LU(dropped), target);
    a.OpIAdd(target, target, Src::LU((1u << (dropped - 1)) - 1));
    a.OpIAdd(target, target, temp);
  }
  a.OpUBFE(target, Src::LU(format.exponent_bits + format.mantissa_bits), Src::LU(dropped), target);
}

void Decode(Assembler& a, const SmallFloat& format, const Dest& target, TempComponent source,
            u32 bit_offset, TempComponent exponent, TempComponent mantissa) {
  const auto extract_mantissa = [&] {
    a.OpUBFE(mantissa, Src::LU(format.mantissa_bits), Src::LU(bit_offset), source);
  };
  // The field that overwrites the source is extracted last.
  if (source == exponent) extract_mantissa();
  a.OpUBFE(exponent, Src::LU(format.exponent_bits), Src::LU(bit_offset + format.mantissa_bits),
           source);
  if (source != exponent) extract_mantissa();

  a.OpIf(false, exponent);
  a.OpIf(true, mantissa);
  // Normalize the denormal. firstbit_hi counts from the top bit down.
  a.OpFirstBitHi(exponent, mantissa);
  a.OpIAdd(exponent, exponent, -Src::LU(31 - format.mantissa_bits));
  a.OpIShL(mantissa, mantissa, exponent);
  a.OpIAdd(exponent, Src::LI(1), -exponent);
  a.OpElse();
  a.OpMov(exponent, Src::LI(-static_cast<i32>(format.rebias)));
  a.OpEndIf();
  a.OpEndIf();

  a.OpIMAD(exponent, exponent, Src::LU(1u << kFloat32MantissaBits),
           Src::LU(format.rebias << kFloat32MantissaBits));
  a.OpBFI(target, Src::LU(format.mantissa_bits), Src::LU(format.dropped_bits()), mantissa,
          exponent);
}

// One of the four straight pieces of the gamma curve.
struct Segment {
  float start;
  float scale;
  float offset;
};

// A value exactly on a border belongs to the upper segment.
void SelectSegment(Assembler& a, const Segment (&segments)[4], TempComponent source,
                   TempComponent scale, TempComponent offset) {
  const auto select = [&](const Segment& lower, const Segment& upper) {
    a.OpGE(offset, source, Src::LF(upper.start));
    a.OpMovC(scale, offset, Src::LF(upper.scale), Src::LF(lower.scale));
    a.OpMovC(offset, offset, Src::LF(upper.offset), Src::LF(lower.offset));
  };
  a.OpGE(offset, source, Src::LF(segments[2].start));
  a.OpIf(true, offset);
  select(segments[2], segments[3]);
  a.OpElse();
  select(segments[0], segments[1]);
  a.OpEndIf();
}

}  // namespace

void DxbcShaderTranslator::PWLGammaToLinear(Assembler& a, TempComponent target,
                                            TempComponent source, bool source_pre_saturated,
                                            TempComponent scale, TempComponent offset) {
  static constexpr Segment kSegments[] = {
      {0.0f, 1.0f / 1024, 0.0f},
      {64.0f / 255, 2.0f / 1024, -64.0f},
      {96.0f / 255, 4.0f / 1024, -256.0f},
      {192.0f / 255, 8.0f / 1024, -1024.0f},
  };
  SelectSegment(a, kSegments, source, scale, offset);
  if (!source_pre_saturated) {
    a.OpMov(target, source, true);
    source = target;
  }
  a.OpMul(target, source, Src::LF(255.0f * 1024));
  a.OpMAD(target, target, scale, offset);
  // Lifts the top of the range, so that code 255 becomes 1023.
  a.OpMul(scale, target, scale);
  a.OpRoundZ(scale, scale);
  a.OpAdd(target, target, scale);
  a.OpMul(target, target, Src::LF(1.0f / 1023));
}

void DxbcShaderTranslator::LinearToPWLGamma(Assembler& a, TempComponent target,
                                            TempComponent source, TempComponent scale,
                                            TempComponent offset) {
  static constexpr Segment kSegments[] = {
      {0.0f, 1023.0f, 0.0f},
      {64.0f / 1023, 1023.0f / 2, 32.0f / 255},
      {128.0f / 1023, 1023.0f / 4, 64.0f / 255},
      {512.0f / 1023, 1023.0f / 8, 128.0f / 255},
  };
  SelectSegment(a, kSegments, source, scale, offset);
  a.OpMul(target, source, scale);
  a.OpRoundZ(target, target);
  a.OpMAD(target, target, Src::LF(1.0f / 255), offset);
}

void DxbcShaderTranslator::PreClampedFloat32To7e3(Assembler& a, TempComponent target,
                                                  TempComponent source, TempComponent temp) {
  Encode(a, k7e3, target, source, temp, true);
}

void DxbcShaderTranslator::UnclampedFloat32To7e3(Assembler& a, TempComponent target,
                                                 TempComponent source, TempComponent temp) {
  a.OpMax(target, source, Src::LF(0.0f));
  // max may keep a negative zero, whose sign bit would compare as a large value.
  a.OpMin(target, target.Abs(), Src::LF(31.875f));
  Encode(a, k7e3, target, target, temp, true);
}

void DxbcShaderTranslator::Float7e3To32(Assembler& a, const Dest& target, TempComponent source,
                                        u32 bit_offset, TempComponent exponent_temp,
                                        TempComponent mantissa_temp) {
  Decode(a, k7e3, target, source, bit_offset, exponent_temp, mantissa_temp);
}

void DxbcShaderTranslator::PreClampedDepthTo20e4(Assembler& a, TempComponent target,
                                                 TempComponent source, TempComponent temp,
                                                 bool round_to_nearest_even, bool halved_range) {
  Encode(a, halved_range ? k20e4Halved : k20e4, target, source, temp, round_to_nearest_even);
}

void DxbcShaderTranslator::Depth20e4To32(Assembler& a, const Dest& target, TempComponent source,
                                         u32 bit_offset, TempComponent exponent_temp,
                                         TempComponent mantissa_temp, bool halved_range) {
  Decode(a, halved_range ? k20e4Halved : k20e4, target, source, bit_offset, exponent_temp,
         mantissa_temp);
}

}  // namespace qel::graphics
