// What follows the guest code of a pixel shader: the alpha test, alpha to mask and, with host
// render targets, the outputs.

#include "graphics/flags.h"
#include "graphics/pipeline/shader/dxbc/dxbc_translator.h"
#include "graphics/pipeline/shader/dxbc/emitters.h"
#include "graphics/pipeline/shader/dxbc/rov.h"

namespace qel::graphics::dxbc {
namespace {

constexpr float kFuzzyAlphaEpsilon = 0.001f;

void DropPixelIfZero(TranslationContext& c, TempComponent value) {
  if (c.uses_rov()) {
    EmitRovDropPixelIfZero(c, value);
  } else {
    c.a.OpDiscard(false, value);
  }
}

// x, y and z of `relations` become "less", "equal" and "greater". All are false for a NaN.
void CompareAlpha(TranslationContext& c, Temp relations) {
  Assembler& a = c.a;
  const TempComponent alpha = c.color_output_temps[0].w();
  const Src reference = c.resources.SystemScalar(&SystemConstants::alpha_test_reference);
  if (FLAGS_use_fuzzy_alpha_epsilon_storage_()) {
    a.OpAdd(relations.Mask(0b0101), alpha, Src::LF(-kFuzzyAlphaEpsilon, 0, kFuzzyAlphaEpsilon, 0));
    a.OpAdd(relations.y(), alpha, -reference);
    a.OpLT(relations.x(), relations.x(), reference);
    a.OpLT(relations.y(), relations.y().Abs(), Src::LF(kFuzzyAlphaEpsilon));
    a.OpLT(relations.z(), reference, relations.z());
  } else {
    a.OpLT(relations.x(), alpha, reference);
    a.OpEQ(relations.y(), alpha, reference);
    a.OpLT(relations.z(), reference, alpha);
  }
}

void EmitAlphaTest(TranslationContext& c) {
  using enum xenos::CompareFunction;
  Assembler& a = c.a;
  const ScratchTemp t(c);
  const ScratchTemp relations(c);
  const TempComponent function = t.x();
  const TempComponent passes = t.y();

  a.OpUBFE(function, Src::LU(3), Src::LU(kSystemFlagAlphaFunctionShift),
           c.resources.SystemScalar(&SystemConstants::flags));
  a.OpINE(t.zw(), function, Src::LU(0, 0, u32(kAlways), u32(kNotEqual)));
  a.OpIf(true, t.z());
  CompareAlpha(c, relations);
  a.OpIf(true, t.w());
  a.OpAnd(relations.xyz(), relations, Src::LU(u32(kLess), u32(kEqual), u32(kGreater), 0));
  a.OpOr(passes, relations.x(), relations.y());
  a.OpOr(passes, passes, relations.z());
  a.OpAnd(passes, passes, function);
  a.OpElse();
  // Unlike "less or greater", this passes a NaN.
  a.OpNot(passes, relations.y());
  a.OpEndIf();
  DropPixelIfZero(c, passes);
  a.OpEndIf();
}

struct MaskSample {
  u32 bit;
  float threshold;
};

// Sets `mask` to the samples whose threshold, lowered by the dither offset, the alpha reaches.
void EmitAlphaToMaskSamples(TranslationContext& c, std::initializer_list<MaskSample> samples,
                            TempComponent offset, TempComponent mask) {
  Assembler& a = c.a;
  const ScratchTemp t(c);
  const float step = 0.25f / samples.size();
  a.OpMov(mask, kZero);
  for (const MaskSample& sample : samples) {
    a.OpMAD(t.x(), offset, Src::LF(-step), Src::LF(sample.threshold));
    a.OpGE(t.x(), c.color_output_temps[0].w(), t.x());
    a.OpAnd(t.x(), t.x(), Src::LU(1u << sample.bit));
    a.OpOr(mask, mask, t.x());
  }
}

void EmitAlphaToMask(TranslationContext& c) {
  Assembler& a = c.a;
  const Src setting = c.resources.SystemScalar(&SystemConstants::alpha_to_mask);
  const Src sample_count_log2 = c.resources.SystemVector(&SystemConstants::sample_count_log2);
  const ScratchTemp t(c);
  const TempComponent offset = t.x();
  const TempComponent mask = t.y();

  // The output must be written on every path.
  if (!c.uses_rov()) a.OpMov(Dest::OMask(), kAllOnes);
  a.OpIf(true, setting);

  // Each pixel of a quad has its own 2-bit dither offset, at bit 4 * (x & 1) + 2 * (y & 1).
  a.OpFToU(t.xy(), c.Position(0b0011));
  a.OpBFI(t.xy(), Src::LU(1), Src::LU(2, 1, 0, 0), t, kZero);
  a.OpOr(offset, t.x(), t.y());
  a.OpUBFE(offset, Src::LU(2), offset, setting);
  a.OpUToF(offset, offset);

  a.OpIf(true, sample_count_log2.Select(1));
  a.OpIf(true, sample_count_log2.Select(0));
  EmitAlphaToMaskSamples(c, {{0, 0.75f}, {1, 0.25f}, {2, 0.5f}, {3, 1.0f}}, offset, mask);
  a.OpElse();
  if (c.uses_rov()) {
    EmitAlphaToMaskSamples(c, {{0, 0.5f}, {1, 1.0f}}, offset, mask);
  } else if (c.options.native_2x_msaa) {
    EmitAlphaToMaskSamples(c, {{1, 0.5f}, {0, 1.0f}}, offset, mask);
  } else {
    // 2x is emulated with samples 0 and 3 of 4x.
    EmitAlphaToMaskSamples(c, {{0, 0.5f}, {3, 1.0f}}, offset, mask);
  }
  a.OpEndIf();
  a.OpElse();
  EmitAlphaToMaskSamples(c, {{0, 1.0f}}, offset, mask);
  a.OpEndIf();

  if (c.uses_rov()) {
    // A dropped sample also loses its deferred depth write.
    const TempComponent state = RovParams(c).state;
    a.OpUMAD(mask, mask, Src::LU(kRovCovered | kRovDepthDeferred), Src::LU(~kRovAnyWorkLeft));
    a.OpAnd(state, state, mask);
    a.OpAnd(mask, state, Src::LU(kRovAnyWorkLeft));
  }
  DropPixelIfZero(c, mask);
  if (!c.uses_rov()) a.OpMov(Dest::OMask(), mask);
  a.OpEndIf();
}

void EmitAlphaOperations(TranslationContext& c) {
  if (c.uses_rov()) {
    const ScratchTemp t(c);
    c.a.OpAnd(t.x(), RovParams(c).state, Src::LU(kRovColorWritten));
    c.a.OpIf(true, t.x());
  }
  EmitAlphaTest(c);
  EmitAlphaToMask(c);
  if (c.uses_rov()) c.a.OpEndIf();
}

// The parts of the color below and above the value that replaces a NaN are clamped by themselves,
// because the minimum or the maximum of a NaN and a number is that number.
void EmitRtvColorClamp(TranslationContext& c, u32 target) {
  Assembler& a = c.a;
  const Temp color = c.color_output_temps[target];
  const Src range = c.resources.SystemVector(&SystemConstants::edram_rt_clamp, 4 * target);
  const Src nan_value = range.Select(1);
  const ScratchTemp t(c);
  a.OpMin(t.xyz(), color, nan_value);
  a.OpMax(t.xyz(), t, range.Select(0));
  a.OpAdd(t.xyz(), t, -nan_value);
  a.OpMax(color.xyz(), color, nan_value);
  a.OpMin(color.xyz(), color, range.Select(2));
  a.OpAdd(color.xyz(), color, t);
  a.OpMov(color.w(), color.w(), true);
}

void EmitRtvColorOutputs(TranslationContext& c) {
  Assembler& a = c.a;
  ForEachBit(c.shader.color_targets_written(), [&](u32 i) {
    const Temp color = c.color_output_temps[i];
    a.OpMul(color.xyz(), color, c.resources.SystemScalar(&SystemConstants::color_exp_bias, i));
    a.OpMul(color.w(), color.w(), c.resources.SystemScalar(&SystemConstants::alpha_exp_bias, i));
    c.IfSystemFlag(SystemFlagClampColor0 << i);
    EmitRtvColorClamp(c, i);
    a.OpEndIf();
    if (c.options.gamma_render_target_as_srgb) {
      c.IfSystemFlag(SystemFlagConvertColor0ToGamma << i);
      a.OpAdd(color.xyz(), color, Src::LF(DxbcShaderTranslator::kGammaRoundTripBias), true);
      const ScratchTemp t(c);
      for (u32 j = 0; j < 3; ++j) {
        DxbcShaderTranslator::LinearToPWLGamma(a, color[j], color[j], t.x(), t.y());
      }
      a.OpEndIf();
    }
    a.OpMov(Dest::O(i), color);
  });
}

// Clears the mantissa bits that 20e4 does not have: 3 for a normal value, more for a denormal.
void TruncateToFloat24(TranslationContext& c, TempComponent depth) {
  constexpr float kSmallestDenormal = 0x1p-34f;
  constexpr i32 kExponentWithoutLoss = 116;
  Assembler& a = c.a;
  const ScratchTemp t(c);
  a.OpUGE(t.x(), depth, Src::LF(kSmallestDenormal));
  a.OpUBFE(t.y(), Src::LU(8), Src::LU(23), depth);
  a.OpIAdd(t.y(), Src::LI(kExponentWithoutLoss), -t.y());
  a.OpIMax(t.y(), t.y(), Src::LI(3));
  a.OpBFI(depth, t.y(), kZero, kZero, depth);
  a.OpAnd(depth, depth, t.x());
}

// Host depth buffers hold float24 depth halved, so that the guest's range of [0, 2) fits. The
// viewport does that for interpolated depth, but not for a value that the shader outputs.
void EmitRtvDepthOutput(TranslationContext& c) {
  Assembler& a = c.a;
  const PixelShaderModification modification = c.pixel_modification();
  if (!modification.converts_depth_to_float24()) {
    if (!c.shader.writes_depth()) return;
    c.IfSystemFlag(SystemFlagDepthFloat24);
    a.OpMul(c.depth_temp.x(), c.depth_temp.x(), Src::LF(0.5f));
    a.OpEndIf();
    a.OpMov(c.DepthOutput(), c.depth_temp.x());
    return;
  }

  const ScratchTemp t(c);
  const TempComponent depth = c.shader.writes_depth() ? c.depth_temp.x() : t.x();
  if (!c.shader.writes_depth()) a.OpMul(depth, c.Position(0b0100).Select(2), Src::LF(2.0f), true);
  if (modification.depth_stencil_mode == DepthStencilMode::kFloat24Truncating) {
    TruncateToFloat24(c, depth);
    a.OpMul(c.DepthOutput(), depth, Src::LF(0.5f));
  } else {
    DxbcShaderTranslator::PreClampedDepthTo20e4(a, depth, depth, t.y(), true, false);
    DxbcShaderTranslator::Depth20e4To32(a, c.DepthOutput(), depth, 0, t.y(), t.z(), true);
  }
}

}  // namespace

void EmitPixelShaderEpilogue(TranslationContext& c) {
  if (c.tests_alpha()) EmitAlphaOperations(c);
  if (c.uses_rov()) {
    EmitRovColorOutputs(c);
  } else {
    EmitRtvColorOutputs(c);
    EmitRtvDepthOutput(c);
  }
}

}  // namespace qel::graphics::dxbc
