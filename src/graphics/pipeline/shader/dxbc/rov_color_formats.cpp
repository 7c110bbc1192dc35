// The encodings of colors in the EDRAM. One shader serves every format, through a switch.

#include "graphics/pipeline/shader/dxbc/dxbc_translator.h"
#include "graphics/pipeline/shader/dxbc/rov.h"

namespace qel::graphics::dxbc {
namespace {

using Translator = DxbcShaderTranslator;

// Selects the conversion in Unpack() and Encode(), which must stay inverses of each other for each
// value. With k7e3 only RGB is in that encoding, and alpha is treated as unorm.
enum class Encoding { kUnorm, kGamma, k7e3, kFixed16, kFloat16 };

struct ColorFormat {
  xenos::ColorRenderTargetFormat format;
  // A second format with the same bit layout. It becomes another case label on the same body.
  std::optional<xenos::ColorRenderTargetFormat> alias;
  Encoding encoding;
  // Unused components have a width of zero, and component_mask() relies on that to recognize the
  // formats with two components.
  std::array<u32, 4> widths;  // from the lowest bit of the first word up

  u32 component_mask() const { return widths[2] != 0 ? 0b1111 : 0b0011; }
  // Counts across both words, so callers divide by 32 for the word and take the remainder for the
  // bit. Component 3 of four 16-bit fields is at 48, which is bit 16 of the second word.
  u32 BitOffset(u32 component) const {
    u32 offset = 0;
    for (u32 i = 0; i < component; ++i) offset += widths[i];
    return offset;
  }
  // The largest integer of the field: 1023 for 10 bits, 3 for 2 bits.
  float UnormMax(u32 component) const { return (1u << widths[component]) - 1; }
};

// The 32-bit float formats are the default case.
using enum xenos::ColorRenderTargetFormat;
// GetRtFormatFlags() has to give a different value for each format and alias here, as a switch
// cannot repeat a label.
constexpr ColorFormat kFormats[] = {
    {k_8_8_8_8, {}, Encoding::kUnorm, {8, 8, 8, 8}},
    {k_8_8_8_8_GAMMA, {}, Encoding::kGamma, {8, 8, 8, 8}},
    {k_2_10_10_10, k_2_10_10_10_AS_10_10_10_10, Encoding::kUnorm, {10, 10, 10, 2}},
    {k_2_10_10_10_FLOAT, k_2_10_10_10_FLOAT_AS_16_16_16_16, Encoding::k7e3, {10, 10, 10, 2}},
    {k_16_16, {}, Encoding::kFixed16, {16, 16}},
    {k_16_16_16_16, {}, Encoding::kFixed16, {16, 16, 16, 16}},
    {k_16_16_FLOAT, {}, Encoding::kFloat16, {16, 16}},
    {k_16_16_16_16_FLOAT, {}, Encoding::kFloat16, {16, 16, 16, 16}},
};

// The signed 16-bit formats cover -32 to 32.
constexpr float kFixed16Range = 32;
// The integer that stands for 32, so 1.0 is about 1024 in the field.
constexpr float kFixed16Max = 32767;

// Calls `emit` in the case of each format, and leaves the default case open.
template <typename Emit>
void OpenFormatSwitch(TranslationContext& c, u32 target, Emit&& emit) {
  // Compares the whole flags word, so a constant with one extra bit would land in the default
  // case.
  c.a.OpSwitch(c.resources.SystemScalar(&SystemConstants::edram_rt_format_flags, target));
  for (const ColorFormat& format : kFormats) {
    c.a.OpCase(Src::LU(GetRtFormatFlags(format.format)));
    if (format.alias) c.a.OpCase(Src::LU(GetRtFormatFlags(*format.alias)));
    emit(format);
    c.a.OpBreak();
  }
  // The caller emits the body of this case next and then has to call CloseFormatSwitch().
  c.a.OpDefault();
}

void CloseFormatSwitch(TranslationContext& c) {
  c.a.OpBreak();
  c.a.OpEndSwitch();
}

void Unpack(TranslationContext& c, const ColorFormat& format, Temp packed, Temp color) {
  Assembler& a = c.a;
  const ScratchTemp t(c);
  // Narrows only the local copy. Components that the format lacks keep what EmitRovUnpackColor()
  // put in them.
  color.mask = format.component_mask();
  const Src widths = PerComponent([&](u32 i) { return format.widths[i]; });
  const Src offsets = PerComponent([&](u32 i) { return format.BitOffset(i) % 32; });
  // Four 16-bit fields take two from each word. The narrower formats fit in the first word.
  const Src words = packed.Swizzled(format.widths[0] == 16 ? Swizzle("xxyy") : Src::kXXXX);

  if (format.encoding == Encoding::kFixed16) {
    // The signed extraction extends the sign bit of the field, which the conversion to float
    // needs.
    a.OpIBFE(color, widths, offsets, words);
    a.OpIToF(color, color);
    a.OpMul(color, color, Src::LF(kFixed16Range / kFixed16Max));
    return;
  }
  a.OpUBFE(color, widths, offsets, words);
  if (format.encoding == Encoding::kFloat16) return a.OpF16ToF32(color, color);

  // For k7e3 this leaves RGB as raw 10-bit integers, which the loop below converts. Dividing by
  // UnormMax() is defined because the formats that get here have four nonzero widths.
  const Temp unorm = color.Mask(format.encoding == Encoding::k7e3 ? 0b1000 : 0b1111);
  a.OpUToF(unorm, color);
  a.OpMul(unorm, color, PerComponent([&](u32 i) { return 1.0f / format.UnormMax(i); }));
  // Stops before alpha, which is linear in the gamma format and unorm in the 7e3 one.
  for (u32 i = 0; i < 3; ++i) {
    if (format.encoding == Encoding::kGamma) {
      Translator::PWLGammaToLinear(a, color[i], color[i], true, t.x(), t.y());
    } else if (format.encoding == Encoding::k7e3) {
      Translator::Float7e3To32(a, color[i], color[i], 0, t.x(), t.y());
    }
  }
}

// Turns each component into the integer that its field holds.
void Encode(TranslationContext& c, const ColorFormat& format, Temp color) {
  Assembler& a = c.a;
  const ScratchTemp t(c);
  if (format.encoding == Encoding::kFloat16) return a.OpF32ToF16(color, color);
  if (format.encoding == Encoding::kFixed16) {
    const Temp half = t.Mask(color.mask);
    // The conversion to integer truncates toward zero, so the half takes the sign of the value.
    // For -1.0, -1023.97 - 0.5 truncates to -1024.
    a.OpGE(half, color, kZero);
    a.OpMovC(half, half, Src::LF(0.5f), Src::LF(-0.5f));
    a.OpMAD(color, color, Src::LF(kFixed16Max / kFixed16Range), half);
    a.OpFToI(color, color);
    return;
  }

  for (u32 i = 0; i < 3; ++i) {
    if (format.encoding == Encoding::kGamma) {
      a.OpAdd(color[i], color[i], Src::LF(Translator::kGammaRoundTripBias));
      Translator::LinearToPWLGamma(a, color[i], color[i], t.x(), t.y());
    } else if (format.encoding == Encoding::k7e3) {
      // Clamping to zero can leave a negative zero, and min and max blending clamp nothing.
      Translator::UnclampedFloat32To7e3(a, color[i], color[i], t.x());
    }
  }
  const Temp unorm = color.Mask(format.encoding == Encoding::k7e3 ? 0b1000 : 0b1111);
  // Adding a half makes the truncating conversion round to nearest: 0.5 in 8 bits is 127.5 + 0.5 =
  // 128.
  a.OpMAD(unorm, color, PerComponent([&](u32 i) { return format.UnormMax(i); }), Src::LF(0.5f));
  a.OpFToU(unorm, color);
}

}  // namespace

void EmitRovUnpackColor(TranslationContext& c, u32 target, Temp packed, Temp color) {
  // A format with two components reads as 0 in z and 1 in w, which matters to blend factors that
  // use destination alpha.
  c.a.OpMov(color.zw(), Src::LF(0, 0, 0, 1));
  OpenFormatSwitch(c, target, [&](const ColorFormat& format) { Unpack(c, format, packed, color); });
  c.a.OpMov(color.xy(), packed);
  CloseFormatSwitch(c);
}

void EmitRovPackColor(TranslationContext& c, u32 target, Temp color, Temp packed) {
  // The fields are inserted into the existing word one at a time, so it has to start out empty.
  c.a.OpMov(packed.xy(), kZero);
  OpenFormatSwitch(c, target, [&](const ColorFormat& format) {
    // Encodes in place: the caller's color holds integers afterwards and cannot be used as a color
    // again.
    Encode(c, format, color.Mask(format.component_mask()));
    ForEachBit(format.component_mask(), [&](u32 i) {
      const TempComponent word = packed[format.BitOffset(i) / 32];
      // Takes only the low bits of the integer, so the sign extension of a negative 16-bit value
      // does not spill into the next field.
      c.a.OpBFI(word, Src::LU(format.widths[i]), Src::LU(format.BitOffset(i) % 32), color[i], word);
    });
  });
  // 32-bit floats are stored bit for bit, without conversion.
  c.a.OpMov(packed.xy(), color);
  CloseFormatSwitch(c);
}

}  // namespace qel::graphics::dxbc
