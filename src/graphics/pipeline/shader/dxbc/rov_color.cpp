// The end of a pixel shader on the interlock path: blending and the stores to the EDRAM.

#include "graphics/pipeline/shader/dxbc/rov.h"

namespace qel::graphics::dxbc {
namespace {

using xenos::BlendFactor;

// Factors one and zero with the add operation, for the color and for alpha.
constexpr u32 kNoBlending = 0x00010001;

// Bits of a xenos::BlendOp.
constexpr u32 kOpNegatesDestinationOrIsMax = 1;
// With this bit clear, kOpNegatesDestinationOrIsMax changes the sign of the destination term. With
// it set, the same bit chooses the maximum over the minimum.
constexpr u32 kOpIsMinMax = 2;
constexpr u32 kOpNegatesSource = 4;

// RGB and alpha are blended in the same way, each with its own settings.
struct Channels {
  u32 mask;
  // Counts from bit 0. Blend() finds the source factor at the shift, the operation 5 bits higher
  // and the destination factor 8 bits higher.
  u32 control_shift;  // in the blend control word
  RtFormatFlag clamp_flag;
};
// RGB and alpha test different format flags, so a format can clamp one of them and leave the other
// alone.
constexpr Channels kRgb = {0b0111, 0, RtFormatFlagFixed};
constexpr Channels kAlpha = {0b1000, 16, RtFormatFlagClamped};

// Emits the code for one color target. Emit() opens the block for a written target, computes the
// first sample's address, packs the color once when there is no blending, and then loops over the
// covered samples. With blending, the loop packs again for each sample. state_ and packed_ stay
// reserved as long as the object lives, because the loop reads them on each pass.
class ColorOutput {
 public:
  ColorOutput(TranslationContext& c, u32 target)
      : c_(c),
        a_(c.a),
        target_(target),
        color_(c.color_output_temps[target]),
        format_flags_(c.resources.SystemScalar(&SystemConstants::edram_rt_format_flags, target)),
        clamp_(c.resources.SystemVector(&SystemConstants::edram_rt_clamp, 4 * target)),
        keep_mask_(c.resources.SystemVector(&SystemConstants::edram_rt_keep_mask, 2 * target)),
        blend_control_(
            c.resources.SystemScalar(&SystemConstants::edram_rt_blend_factors_ops, target)),
        state_(c),
        packed_(c) {}

  void Emit() {
    const RovParams params(c_);
    OpenIfWritten();
    // Changes color_ in place, so everything from here on sees the biased color.
    a_.OpMul(color_, color_, c_.resources.SystemScalar(&SystemConstants::color_exp_bias, target_));

    a_.OpAnd(is_64bpp(), format_flags_, Src::LU(RtFormatFlag64bpp));
    a_.OpMovC(first_address(), is_64bpp(), params.color_offset_64bpp, params.color_offset_32bpp);
    a_.OpIAdd(first_address(), first_address(),
              c_.resources.SystemScalar(&SystemConstants::edram_rt_base_dwords_scaled, target_));
    // Only the remainder is kept, which wraps the address around the end of the EDRAM:
    // total_size() + 5 becomes 5.
    a_.OpUDiv(Dest::Null(), first_address(), first_address(),
              Src::LU(EdramGeometry(c_.options).total_size()));

    a_.OpINE(is_blending(), blend_control_, Src::LU(kNoBlending));
    a_.OpIf(true, is_blending());
    // Fixed-point sources are clamped before they enter the blend equation. The packing then waits
    // until a sample's stored color is known.
    ClampIfFixedPoint(color_, kRgb);
    ClampIfFixedPoint(color_, kAlpha);
    a_.OpMov(packed_.xy(), kZero);
    a_.OpElse();
    // Every sample gets the same value.
    Clamp(color_);
    // Overwrites color_ with encoded integers. That is harmless on this branch, because only
    // blending reads color_ again.
    EmitRovPackColor(c_, target_, color_, packed_);
    a_.OpEndIf();

    WriteCoveredSamples();
    a_.OpEndIf();
  }

 private:
  // The components of state_ carry values through the sample loop. is_64bpp() holds a flag bit and
  // is_blending() a comparison result, so both may only be tested for zero or not zero.
  TempComponent first_address() const { return state_.x(); }
  TempComponent is_64bpp() const { return state_.y(); }
  TempComponent is_blending() const { return state_.z(); }
  TempComponent samples_left() const { return state_.w(); }

  // The executed path has exported this color, and its write mask is not empty.
  void OpenIfWritten() {
    const ScratchTemp t(c_);
    // The AND of both words is all ones only if the target keeps every bit, and then there is
    // nothing to write. With 0xFFFFFFFF and 0xFF00FFFF it is 0xFF00FFFF, so the target is still
    // processed.
    a_.OpAnd(t.x(), keep_mask_.Select(0), keep_mask_.Select(1));
    a_.OpINE(t.x(), t.x(), kAllOnes);
    a_.OpAnd(t.y(), RovParams(c_).state, Src::LU(kRovColorWritten << target_));
    // The comparison gave all ones or zero, so this leaves the single written bit intact or clears
    // it. Emit() closes the block that opens here.
    a_.OpAnd(t.x(), t.x(), t.y());
    a_.OpIf(true, t.x());
  }

  void Clamp(Temp value) {
    // x and y of the clamp constant are the lower bounds of RGB and alpha, z and w the upper ones.
    // The maximum comes first and returns its other operand for a NaN, so a NaN ends up at the
    // lower bound.
    a_.OpMax(value, value, clamp_.Swizzled(Swizzle("xxxy")));
    a_.OpMin(value, value, clamp_.Swizzled(Swizzle("zzzw")));
  }

  void ClampIfFixedPoint(Temp value, const Channels& channels) {
    const ScratchTemp t(c_);
    // The format is known only when the shader runs, so the choice is a branch in the shader and
    // not in the translator.
    a_.OpAnd(t.x(), format_flags_, Src::LU(channels.clamp_flag));
    a_.OpIf(true, t.x());
    Clamp(value.Mask(channels.mask));
    a_.OpEndIf();
  }

  // A loop, because four copies of the blending would make every pipeline slow to compile.
  void WriteCoveredSamples() {
    const ScratchTemp t(c_);
    const TempComponent sample = t.x();
    const TempComponent address = t.y();
    a_.OpAnd(samples_left(), RovParams(c_).state, Src::LU(kRovAnyCovered));
    a_.OpLoop();
    a_.OpIf(false, samples_left());
    a_.OpBreak();
    a_.OpEndIf();
    // The position of the lowest set bit serves as the sample number, which needs the coverage
    // bits to start at bit 0 of the state.
    a_.OpFirstBitLo(sample, samples_left());
    // Clears the bit just found, which is what ends the loop. From 0b1010 the passes take sample
    // 1, leaving 0b1000, then sample 3, leaving 0.
    a_.OpBFI(samples_left(), Src::LU(1), sample, kZero, samples_left());

    // Bit 0 of the sample's number is its row, bit 1 its column.
    a_.OpUBFE(t.zw(), Src::LU(1), Src::LU(0, 0, 0, 1), sample);
    // Holds the width of a sample in words for a moment, before the next instruction turns it into
    // the address. For sample 3 at 64 bits per pixel, the result is first_address() + 2 +
    // tile_width.
    a_.OpMovC(address, is_64bpp(), Src::LU(2), Src::LU(1));
    a_.OpUMAD(address, t.w(), address, first_address());
    a_.OpUMAD(address, t.z(), Src::LU(EdramGeometry(c_.options).tile_width), address);
    WriteSample(address);
    a_.OpEndLoop();
  }

  void WriteSample(TempComponent address) {
    const ScratchTemp stored(c_, 0b0011);
    const ScratchTemp t(c_);
    const TempComponent second_address = t.z();
    a_.OpIAdd(second_address, address, Src::LU(1));

    // The old words are needed only for blending or for bits to keep. Without either, the load is
    // skipped and the packed color is stored as it is.
    a_.OpOr(t.x(), keep_mask_.Select(0), keep_mask_.Select(1));
    a_.OpOr(t.x(), t.x(), is_blending());
    a_.OpIf(true, t.x());
    EmitEdramLoad(c_, stored.x(), address);
    a_.OpIf(true, is_64bpp());
    EmitEdramLoad(c_, stored.y(), second_address);
    a_.OpEndIf();

    a_.OpIf(true, is_blending());
    // Replaces packed_ with this sample's own blended color before the kept bits are merged in.
    BlendAndPack(stored);
    a_.OpEndIf();

    // Takes the bits of the keep mask from the stored words.
    a_.OpXOr(t.xy(), packed_, stored);
    a_.OpAnd(t.xy(), t, keep_mask_);
    // With packed 0b1100, stored 0b1010 and keep 0b0011, the masked difference is 0b0010 and the
    // result 0b1110. Without blending, packed_ carries over to the next sample, which is fine
    // because the kept bits are replaced again from that sample's words.
    a_.OpXOr(packed_.xy(), packed_, t);
    a_.OpEndIf();

    EmitEdramStore(c_, address, packed_.x());
    a_.OpIf(true, is_64bpp());
    EmitEdramStore(c_, second_address, packed_.y());
    a_.OpEndIf();
  }

  void BlendAndPack(Temp stored) {
    const ScratchTemp destination(c_);
    // A separate temp, because color_ must stay unblended for the samples that follow.
    const ScratchTemp result(c_);
    EmitRovUnpackColor(c_, target_, stored, destination);
    Blend(kRgb, destination, result.Mask(kRgb.mask));
    Blend(kAlpha, destination, result.Mask(kAlpha.mask));
    EmitRovPackColor(c_, target_, result, packed_);
  }

  void Blend(const Channels& channels, Temp destination, Temp result) {
    const ScratchTemp control(c_);
    const TempComponent source_factor = control.x();
    const TempComponent destination_factor = control.y();
    const u32 shift = channels.control_shift;
    // Extracts both factors and the operation in one instruction. The low half of kNoBlending,
    // 0x0001, gives source factor 1, operation 0 and destination factor 0.
    a_.OpUBFE(control.xyz(), Src::LU(5, 5, 3, 0), Src::LU(shift, shift + 8, shift + 5, 0),
              blend_control_);
    // Each call overwrites control.w, so the result has to be used before the next call.
    const auto op_bit = [&](u32 bit) {
      a_.OpAnd(control.w(), control.z(), Src::LU(bit));
      return control.w();
    };

    const ScratchTemp t(c_);
    const Temp other = t.Mask(channels.mask);
    a_.OpIf(true, op_bit(kOpIsMinMax));
    // Minimum and maximum ignore the factors, and this branch does not clamp its result.
    a_.OpMin(result, color_, destination);
    a_.OpMax(other, color_, destination);
    a_.OpMovC(result, op_bit(kOpNegatesDestinationOrIsMax), other, result);
    a_.OpElse();
    ComputeTerm(channels, source_factor, color_, destination, result);
    // Operation 4 negates the source term and so gives destination minus source. Operation 1
    // negates the destination term below and gives source minus destination.
    a_.OpMovC(result, op_bit(kOpNegatesSource), -result, result);
    a_.OpIf(true, destination_factor);
    ComputeTerm(channels, destination_factor, destination, destination, other);
    a_.OpMovC(other, op_bit(kOpNegatesDestinationOrIsMax), -other, other);
    a_.OpAdd(result, result, other);
    a_.OpEndIf();
    // Applies to float formats too, unlike the clamps in ComputeTerm(), which depend on the format
    // flag.
    Clamp(result);
    a_.OpEndIf();
  }

  // `value` times its factor. The factor zero yields 0 even for an infinity or a NaN.
  void ComputeTerm(const Channels& channels, TempComponent factor, Temp value, Temp destination,
                   Temp term) {
    a_.OpIf(true, factor);
    // `term` holds the factor first and the product afterwards, so it must not share components
    // with `value`.
    EmitBlendFactor(factor, destination, term);
    ClampIfFixedPoint(term, channels);
    a_.OpMul(term, value, term);
    ClampIfFixedPoint(term, channels);
    a_.OpElse();
    a_.OpMov(term, kZero);
    a_.OpEndIf();
  }

  void EmitBlendFactor(TempComponent factor, Temp destination, Temp result) {
    const Src constant = c_.resources.SystemVector(&SystemConstants::edram_blend_constant);
    const struct {
      BlendFactor factor;
      BlendFactor one_minus_factor;
      Src value;
    } pairs[] = {
        {BlendFactor::kSrcColor, BlendFactor::kOneMinusSrcColor, color_},
        {BlendFactor::kSrcAlpha, BlendFactor::kOneMinusSrcAlpha, color_.w()},
        {BlendFactor::kDstColor, BlendFactor::kOneMinusDstColor, destination},
        {BlendFactor::kDstAlpha, BlendFactor::kOneMinusDstAlpha, destination.w()},
        {BlendFactor::kConstantColor, BlendFactor::kOneMinusConstantColor, constant},
        {BlendFactor::kConstantAlpha, BlendFactor::kOneMinusConstantAlpha, constant.Select(3)},
    };

    a_.OpSwitch(factor);
    for (const auto& pair : pairs) {
      a_.OpCase(Literal(pair.factor));
      a_.OpMov(result, pair.value);
      a_.OpBreak();
      a_.OpCase(Literal(pair.one_minus_factor));
      a_.OpAdd(result, kOne, -pair.value);
      a_.OpBreak();
    }
    a_.OpCase(Literal(BlendFactor::kSrcAlphaSaturate));
    // For RGB the factor is the smaller of source alpha and one minus destination alpha: 0.75 and
    // 0.5 give 0.5. For alpha nothing is emitted here, so this label shares the body of kOne,
    // which must stay the next case.
    if (result.mask == kRgb.mask) {
      a_.OpAdd(result, kOne, -destination.w());
      a_.OpMin(result, color_.w(), result);
      a_.OpBreak();
    }  // For alpha it is one.
    a_.OpCase(Literal(BlendFactor::kOne));
    a_.OpMov(result, kOne);
    a_.OpBreak();
    a_.OpDefault();
    a_.OpMov(result, kZero);
    a_.OpBreak();
    a_.OpEndSwitch();
  }

  TranslationContext& c_;
  Assembler& a_;
  const u32 target_;
  const Temp color_;
  const Src format_flags_;
  const Src clamp_;
  const Src keep_mask_;
  const Src blend_control_;
  const ScratchTemp state_;
  const ScratchTemp packed_;  // the words to store, in x and y
};

}  // namespace

void EmitRovColorOutputs(TranslationContext& c) {
  if (IsRovDepthStencilEarly(c)) {
    // The test has already run, and only its postponed words remain to be stored. This must
    // precede the drop below, since a sample that failed may still have a new stencil to store.
    EmitRovDeferredDepthWrites(c);
  } else {
    EmitRovDepthStencilTest(c);
  }

  const ScratchTemp t(c);
  // Read after the test, because a late test clears the bits of the samples that fail.
  c.a.OpAnd(t.x(), RovParams(c).state, Src::LU(kRovAnyCovered));
  EmitRovDropPixelIfZero(c, t.x());
  if (c.is_depth_only) return;

  ForEachBit(c.shader.color_targets_written(), [&](u32 target) { ColorOutput(c, target).Emit(); });
}

}  // namespace qel::graphics::dxbc
