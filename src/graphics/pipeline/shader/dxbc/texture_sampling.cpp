// Sampling a guest texture on the host.
//
// Each component of a guest texture can be signed or unsigned, while a host view is one or the
// other. Every texture therefore has two views, and the code samples those that the draw needs.

#include <bit>

#include "graphics/pipeline/shader/dxbc/dxbc_translator.h"
#include "graphics/pipeline/shader/dxbc/texture_fetch.h"

namespace qel::graphics::dxbc {
namespace {

using ucode::FetchDimension;
using xenos::TextureFilter;
using xenos::TextureSign;

// The initializers are dword, first bit and width. The exponent is signed, from -32 to 31. The LOD
// bias is signed in steps of 1/32 of a level.
constexpr FetchField kExpAdjust = {3, 13, 6};
constexpr FetchField kVolMagFilter = {4, 0, 1};
constexpr FetchField kVolMinFilter = {4, 1, 1};
constexpr FetchField kLodBias = {4, 12, 10};

// EmitTextureCoordinates zeroes the axes that a 1D or 2D texture lacks, so three components are
// valid for every view.
constexpr u32 kAddressComponents = 3;

// The dword that holds the texture's signs, and their position in it.
Src SignsDword(const TextureFetch& f) {
  // Four fetch constants share a dword. Fetch constant 6 is in dword 1 from bit 16, and its z sign
  // is at bits 20 and 21.
  return f.c.resources.SystemScalar(&SystemConstants::texture_swizzled_signs, f.fetch_constant / 4);
}
u32 SignsOffset(const TextureFetch& f) { return 8 * (f.fetch_constant % 4); }

// Calls `emit` with the dimension of the view, in two branches when that depends on the texture.
template <typename Emit>
void ForEachViewDimension(const TextureFetch& f, Emit&& emit) {
  // For the 3D dimension `emit` runs twice during translation, once per branch. The condition
  // lives in size.w, which must stay intact until then.
  if (!f.is_3d_or_stacked()) return emit(f.dimension);
  f.c.a.OpIf(true, f.is_3d());
  emit(FetchDimension::k3D);
  f.c.a.OpElse();
  emit(FetchDimension::k2D);
  f.c.a.OpEndIf();
}

Src LoadView(const TextureFetch& f, FetchDimension dimension, bool is_signed,
             TempComponent scratch) {
  ResourceTable& resources = f.c.resources;
  return resources.LoadTexture(
      f.c.a, resources.GetTextureBindingIndex(f.fetch_constant, dimension, is_signed), scratch);
}

Src LoadSampler(const TextureFetch& f, TextureFilter mip_filter, xenos::AnisoFilter aniso_filter) {
  ResourceTable& resources = f.c.resources;
  const u32 binding = resources.GetSamplerBindingIndex(
      f.fetch_constant, f.attributes.mag_filter, f.attributes.min_filter, mip_filter, aniso_filter);
  // ConvertCubeToDirection also uses coordinates.w, so the coordinates must be complete before
  // this call. The views have another scratch, because one sampler serves several samples.
  return resources.LoadSampler(f.c.a, binding, f.coordinates.w());
}

enum class LodMode { kBaseLevel, kExplicit, kBias, kGradients };

LodMode GetLodMode(const TextureFetch& f) {
  if (f.attributes.mip_filter == TextureFilter::kBaseMap) return LodMode::kBaseLevel;
  if (!f.uses_computed_lod()) return LodMode::kExplicit;
  // The layers of a stack are filtered by hand, which needs the gradients.
  return f.attributes.use_register_gradients || f.is_3d_or_stacked() ? LodMode::kGradients
                                                                     : LodMode::kBias;
}

// Emits the sampling for one instruction. Emit prepares the LOD, gradients, sampler and signs,
// samples the views into the result, and then converts it in place. The object refers to the
// TextureFetch and must not outlive it.
class TextureSample {
 public:
  explicit TextureSample(const TextureFetch& f)
      : f_(f),
        a_(f.c.a),
        lod_mode_(GetLodMode(f)),
        gradient_h_lod_(f.c),
        gradient_v_(f.c),
        signs_(f.c),
        is_signed_(f.c),
        state_(f.c) {}

  void Emit() {
    if (lod_mode_ != LodMode::kBaseLevel) LoadLod();
    // The gradients are scaled by the LOD, and SampleStack later overwrites the layer in
    // coordinates.z, so they are taken between the two.
    if (lod_mode_ == LodMode::kGradients) LoadGradients();
    // Anisotropic filtering takes its footprint from derivatives, which an explicit LOD does not
    // supply.
    sampler_ = LoadSampler(
        f_, f_.attributes.mip_filter,
        f_.uses_computed_lod() ? f_.attributes.aniso_filter : xenos::AnisoFilter::kDisabled);
    LoadSigns();

    a_.OpMov(f_.result, kZero);
    ForEachViewDimension(f_, [&](FetchDimension view) {
      if (f_.is_3d_or_stacked() && view == FetchDimension::k2D) {
        SampleStack();
      } else {
        SampleViews(view, f_.result);
      }
    });

    // The layers are already blended, so this runs once per component. The exponent comes last
    // because 2x - 1 and the gamma curve expect the unscaled sample.
    ForEachBit(f_.result.mask, [&](u32 i) { ApplySign(f_.result[i], signs_[i]); });
    ApplyExponentBias();
  }

 private:
  TempComponent lod() const { return gradient_h_lod_.w(); }
  TempComponent all_signed() const { return state_.x(); }
  TempComponent any_signed() const { return state_.y(); }
  TempComponent layer_weight() const { return state_.z(); }
  TempComponent scratch() const { return state_.w(); }

  // The sum of the fetch constant's bias, the register LOD and the instruction's bias.
  void LoadLod() {
    f_.LoadSigned(lod(), kLodBias);
    a_.OpIToF(lod(), lod());
    a_.OpMul(lod(), lod(), Src::LF(1.0f / 32));
    if (f_.attributes.use_register_lod) a_.OpAdd(lod(), lod(), f_.c.gradient_h_lod_temp.w());
    if (f_.attributes.lod_bias != 0) a_.OpAdd(lod(), lod(), Src::LF(f_.attributes.lod_bias));
  }

  // sample_d has no bias, so the gradients are scaled by 2^LOD.
  void LoadGradients() {
    const u32 axes = f_.dimension == FetchDimension::k1D   ? 0b001
                     : f_.dimension == FetchDimension::k2D ? 0b011
                                                           : 0b111;
    const Temp horizontal = gradient_h_lod_.Mask(axes);
    const Temp vertical = gradient_v_.Mask(axes);
    if (f_.attributes.use_register_gradients) {
      a_.OpMov(horizontal, f_.c.gradient_h_lod_temp);
      a_.OpMov(vertical, f_.c.gradient_v_temp);
    } else {
      a_.OpDerivRTXCoarse(horizontal, f_.coordinates);
      a_.OpDerivRTYCoarse(vertical, f_.coordinates);
    }

    // From here on lod() holds 2^LOD, not the level, which the gradient mode does not read again.
    // A LOD of 1 doubles the gradients and so selects one mip level further.
    a_.OpExp(lod(), lod());
    // Register gradients are in the units of the guest's coordinates, while the derivatives above
    // come from coordinates whose x and y are already divided by the size.
    const bool is_in_texels = f_.attributes.use_register_gradients &&
                              f_.attributes.unnormalized_coordinates &&
                              f_.dimension != FetchDimension::kCube;
    for (const Temp gradient : {horizontal, vertical}) {
      a_.OpMul(gradient, gradient, lod());
      if (is_in_texels) NormalizeGradient(gradient);
      // A 1D texture is sampled with two gradient components, so y needs a value.
      if (f_.dimension == FetchDimension::k1D) a_.OpMov(gradient.y(), kZero);
    }
  }

  void NormalizeGradient(Temp gradient) {
    a_.OpDiv(gradient.Mask(gradient.mask & 0b011), gradient, f_.size);
    if (!f_.is_3d_or_stacked()) return;
    a_.OpIf(true, f_.is_3d());
    a_.OpDiv(gradient.z(), gradient.z(), f_.size.z());
    a_.OpEndIf();
  }

  void LoadSigns() {
    const u32 used = f_.result.mask;
    a_.OpUBFE(signs_.Mask(used), Src::LU(2),
              PerComponent([&](u32 i) { return SignsOffset(f_) + 2 * i; }), SignsDword(f_));
    a_.OpIEq(is_signed_.Mask(used), signs_, Literal(TextureSign::kSigned));
    // EmitResult returns early for an empty mask, so countr_zero gives a valid component. For
    // 0b1010, y starts both flags and the loop over 0b1000 folds in w.
    a_.OpMov(state_.xy(), is_signed_[std::countr_zero(used)]);
    ForEachBit(used & (used - 1), [&](u32 i) {
      a_.OpAnd(all_signed(), all_signed(), is_signed_[i]);
      a_.OpOr(any_signed(), any_signed(), is_signed_[i]);
    });
  }

  void SampleView(FetchDimension view, bool is_signed, Temp target) {
    const Src texture = LoadView(f_, view, is_signed, scratch());
    const Src coordinates = f_.coordinates;
    switch (lod_mode_) {
      case LodMode::kBaseLevel:
        return a_.OpSampleL(target, coordinates, kAddressComponents, texture, sampler_, kZero);
      case LodMode::kExplicit:
        return a_.OpSampleL(target, coordinates, kAddressComponents, texture, sampler_, lod());
      case LodMode::kBias:
        return a_.OpSampleB(target, coordinates, kAddressComponents, texture, sampler_, lod());
      case LodMode::kGradients:
        return a_.OpSampleD(target, coordinates, kAddressComponents, texture, sampler_,
                            gradient_h_lod_, gradient_v_, view >= FetchDimension::k3D ? 3 : 2);
    }
  }

  // Samples the unsigned view unless every used component is signed, and the signed view if at
  // least one is. A texture with one kind costs one sample.
  void SampleViews(FetchDimension view, Temp target) {
    a_.OpIf(false, all_signed());
    SampleView(view, false, target);
    a_.OpEndIf();

    const ScratchTemp signed_sample(f_.c);
    a_.OpIf(true, any_signed());
    SampleView(view, true, signed_sample.Mask(target.mask));
    // When all are signed, `target` was not written above, and this replaces each of its used
    // components.
    a_.OpMovC(target, is_signed_, signed_sample, target);
    a_.OpEndIf();
  }

  void LoadIsLinear(TextureFilter filter, FetchField field) {
    if (filter == TextureFilter::kUseFetchConst) {
      f_.LoadUnsigned(scratch(), field);
    } else {
      a_.OpMov(scratch(), Src::LU(filter == TextureFilter::kLinear));
    }
  }

  // Puts into scratch() whether to blend two layers. Returns false when that can never be so.
  bool LoadIsLayerFilterLinear() {
    const TextureFilter mag = f_.attributes.vol_mag_filter;
    const TextureFilter min = f_.attributes.vol_min_filter;
    const auto can_be_linear = [](TextureFilter filter) {
      return filter == TextureFilter::kLinear || filter == TextureFilter::kUseFetchConst;
    };
    // Without gradients, minification cannot be told from magnification.
    if (lod_mode_ != LodMode::kGradients || (mag == min && mag != TextureFilter::kUseFetchConst)) {
      // When this function returns false, scratch() does not hold an answer and the caller must
      // not test it.
      if (can_be_linear(mag)) LoadIsLinear(mag, kVolMagFilter);
      return can_be_linear(mag);
    }
    if (!can_be_linear(mag) && !can_be_linear(min)) return false;

    a_.OpMax(scratch(), gradient_h_lod_.z(), gradient_v_.z());
    if (!f_.attributes.unnormalized_coordinates) a_.OpMul(scratch(), scratch(), f_.size.z());
    a_.OpLT(scratch(), kOne, scratch());
    a_.OpIf(true, scratch());
    LoadIsLinear(min, kVolMinFilter);
    a_.OpElse();
    LoadIsLinear(mag, kVolMagFilter);
    a_.OpEndIf();
    return true;
  }

  // The host does not filter between the layers of an array, so this blends two samples.
  void SampleStack() {
    const TempComponent layer = f_.coordinates.z();
    const bool can_blend = LoadIsLayerFilterLinear();
    if (can_blend) {
      // The filter may turn out to be point at run time. The weight then stays zero and the second
      // sample is skipped.
      a_.OpMov(layer_weight(), kZero);
      a_.OpIf(true, scratch());
      // Layer centers are at .5. A layer of 2.75 becomes 2.25, so layer 2 is sampled first and
      // layer 3 is blended in with the weight 0.25. With point filtering, 2.75 just rounds down to
      // 2.
      a_.OpAdd(layer, layer, Src::LF(-0.5f));
      a_.OpFrc(layer_weight(), layer);
      a_.OpEndIf();
    }
    a_.OpRoundNI(layer, layer);
    SampleViews(FetchDimension::k2D, f_.result);
    if (!can_blend) return;

    const ScratchTemp t(f_.c, f_.result.mask);
    const Temp next = t.Mask(f_.result.mask);
    a_.OpNE(scratch(), layer_weight(), kZero);
    a_.OpIf(true, scratch());
    // For a layer of 0.25 the first sample is at -1 and this one at 0. The host clamps array
    // layers, so both read layer 0.
    a_.OpAdd(layer, layer, kOne);
    SampleViews(FetchDimension::k2D, next);
    a_.OpAdd(next, next, -f_.result);
    a_.OpMAD(f_.result, next, layer_weight(), f_.result);
    a_.OpEndIf();
  }

  // The sign is only known at run time, so each component gets its own switch. A sign without a
  // case, such as kSigned, leaves the value as sampled.
  void ApplySign(TempComponent value, TempComponent sign) {
    a_.OpSwitch(sign);
    a_.OpCase(Literal(TextureSign::kUnsignedBiased));
    // Maps [0, 1] to [-1, 1], so 0.75 becomes 0.5.
    a_.OpMAD(value, value, Src::LF(2.0f), Src::LF(-1.0f));
    a_.OpBreak();
    a_.OpCase(Literal(TextureSign::kGamma));
    const ScratchTemp t(f_.c);
    DxbcShaderTranslator::PWLGammaToLinear(a_, value, value, false, t.x(), t.y());
    a_.OpBreak();
    a_.OpEndSwitch();
  }

  void ApplyExponentBias() {
    // Adding to the exponent field of 1.0 makes the power of two.
    f_.LoadSigned(scratch(), kExpAdjust);
    // An adjustment of -1 gives 0x3F800000 - 0x00800000 = 0x3F000000, which is 0.5. With six
    // signed bits the exponent field stays between 95 and 158, so the factor is always a normal
    // number.
    a_.OpIMAD(scratch(), scratch(), Src::LU(1u << 23), kOne);
    a_.OpMul(f_.result, f_.result, scratch());
  }

  const TextureFetch& f_;
  Assembler& a_;
  const LodMode lod_mode_;
  const ScratchTemp gradient_h_lod_;
  const ScratchTemp gradient_v_;
  const ScratchTemp signs_;      // a TextureSign per component
  const ScratchTemp is_signed_;  // per component
  // x: all signed, y: any signed, z: layer weight, w: scratch. The weight needs its own component
  // because SampleViews hands scratch() to LoadView before the weight is used.
  const ScratchTemp state_;
  Src sampler_;
};

}  // namespace

void EmitTextureSample(const TextureFetch& f) { TextureSample(f).Emit(); }

void EmitComputedLod(const TextureFetch& f) {
  // kSigned in all four 2-bit fields. This tests the whole texture, not just the components that
  // are read.
  constexpr u32 kAllSigned = 0b01010101;
  Assembler& a = f.c.a;
  const Src sampler = LoadSampler(f, TextureFilter::kLinear, f.attributes.aniso_filter);
  const ScratchTemp t(f.c);
  const auto query = [&](bool is_signed) {
    ForEachViewDimension(f, [&](FetchDimension view) {
      // y of the answer is the unclamped LOD.
      const Src texture = LoadView(f, view, is_signed, t.y()).Select(1);
      a.OpLOD(f.result, f.coordinates, kAddressComponents, texture, sampler);
    });
  };

  // The unsigned view is not bound when every component is signed.
  a.OpUBFE(t.x(), Src::LU(8), Src::LU(SignsOffset(f)), SignsDword(f));
  a.OpINE(t.x(), t.x(), Src::LU(kAllSigned));
  a.OpIf(true, t.x());
  query(false);
  a.OpElse();
  query(true);
  a.OpEndIf();
}

}  // namespace qel::graphics::dxbc
