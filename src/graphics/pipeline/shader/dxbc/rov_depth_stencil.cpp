// The depth and stencil test of the interlock path. An EDRAM word holds the depth in its upper 24
// bits and the stencil in its lower 8.

#include "graphics/pipeline/shader/dxbc/dxbc_translator.h"
#include "graphics/pipeline/shader/dxbc/rov.h"

namespace qel::graphics::dxbc {
namespace {

constexpr u32 kStencilBits = 8;
constexpr u32 kDepthBits = 24;
// Also the largest stencil value, the limit of the clamping increment.
constexpr Src kStencilMask = Src::LU(0xFF);

// The fields of a face's stencil function and operations, three bits each.
enum StencilControlShift : u32 {
  // Bit positions within function_and_ops(). TestStencil() picks one of the three operation shifts
  // at run time.
  kFunctionShift = 0,
  kFailShift = 3,
  kPassShift = 6,
  kDepthFailShift = 9,
};
constexpr u32 kStencilOpBits = 3;

struct SamplePosition {
  float x, y;
};

// From the center of the pixel. With 2x, sample 1 is where sample 3 is with 4x.
constexpr SamplePosition kSamplePositions[kMaxSamples] = {
    {-0.125f, -0.375f}, {-0.375f, 0.125f}, {0.375f, -0.125f}, {0.125f, 0.375f}};

// Replaces a float depth in the range 0 to 1 with a 24-bit integer in the low bits. In the
// fixed-point branch 1.0 gives 0xFFFFFF, and 0.5 gives 8388607.5, which rounds to the even
// 8388608.
void EmitRovDepthToEdramFormat(TranslationContext& c, TempComponent depth) {
  const ScratchTemp t(c);
  c.IfSystemFlag(SystemFlagDepthFloat24);
  DxbcShaderTranslator::PreClampedDepthTo20e4(c.a, depth, depth, t.x(), true, false);
  c.a.OpElse();
  c.a.OpMul(depth, depth, Src::LF(0xFFFFFF));
  c.a.OpRoundNE(depth, depth);
  c.a.OpFToU(depth, depth);
  c.a.OpEndIf();
}

// Tests the covered samples of a pixel, either before the shader body or at its end. Emit()
// prepares what the samples share, the depth plane or the shader's depth and the stencil settings
// of the face, and then emits TestSample() for each sample. Results leave through the state word:
// a cleared coverage bit for a failed sample, which the color stores read later, and a deferred
// bit for a word still to be stored.
class DepthStencilTest {
 public:
  explicit DepthStencilTest(TranslationContext& c)
      : c_(c),
        a_(c.a),
        state_(RovParams(c).state),
        flags_(c.resources.SystemScalar(&SystemConstants::flags)),
        plane_(c),
        stencil_state_(c),
        sample_(c) {}

  void Emit() {
    c_.IfSystemFlag(SystemFlagRovDepthStencil);
    if (c_.shader.writes_depth()) {
      // Converted once and in place, since the samples share the depth that the shader wrote.
      EmitRovDepthToEdramFormat(c_, c_.depth_temp.x());
    } else {
      LoadDepthPlane();
    }
    // The constant holds four values for the front face, then four for the back. Their order is
    // the order of the accessors below.
    a_.OpMovC(stencil_state_, c_.IsFrontFace(),
              c_.resources.SystemVector(&SystemConstants::edram_stencil, 0),
              c_.resources.SystemVector(&SystemConstants::edram_stencil, 4));
    for (u32 sample = 0; sample < kMaxSamples; ++sample) TestSample(sample);
    if (IsRovDepthStencilEarly(c_)) ReturnIfQuadIsDead();
    a_.OpEndIf();
  }

 private:
  TempComponent center_depth() const { return plane_.z(); }  // x and y are the slopes

  TempComponent reference() const { return stencil_state_.x(); }
  TempComponent read_mask() const { return stencil_state_.y(); }
  TempComponent write_mask() const { return stencil_state_.z(); }
  TempComponent function_and_ops() const { return stencil_state_.w(); }

  TempComponent address() const { return sample_.x(); }
  TempComponent old_word() const { return sample_.y(); }
  TempComponent new_word() const { return sample_.z(); }
  TempComponent passes() const { return sample_.w(); }

  // Leaves the slopes in x and y of plane_ and the depth at the pixel center, polygon offset
  // included, in z.
  void LoadDepthPlane() {
    const Src z = c_.Position(0b0100).Select(2);
    if (IsRovDepthStencilEarly(c_)) {
      a_.OpDerivRTXCoarse(plane_.x(), z);
      a_.OpDerivRTYCoarse(plane_.y(), z);
    } else {
      // A late test takes the slopes from depth_temp, where they must have been put earlier in the
      // shader.
      a_.OpMov(plane_.xy(), c_.depth_temp);
    }
    const ScratchTemp polygon_offset(c_);
    a_.OpMovC(polygon_offset.xy(), c_.IsFrontFace(),
              c_.resources.SystemVector(&SystemConstants::edram_poly_offset_front),
              c_.resources.SystemVector(&SystemConstants::edram_poly_offset_back));
    // The steeper slope scales the offset. Slopes of 0.002 and -0.005 with a scale of 2 and a
    // constant of 0.001 add 0.011 to the depth.
    a_.OpMax(center_depth(), plane_.x().Abs(), plane_.y().Abs());
    a_.OpMAD(center_depth(), center_depth(), polygon_offset.x(), polygon_offset.y());
    a_.OpAdd(center_depth(), center_depth(), z);
  }

  // In the EDRAM's format, into the low bits of new_word().
  void LoadSampleDepth(u32 sample) {
    if (c_.shader.writes_depth()) return a_.OpMov(new_word(), c_.depth_temp.x());

    const auto literal = [](SamplePosition p) { return Src::LF(p.x, p.y, 0, 0); };
    const Src sample_count_log2 = c_.resources.SystemVector(&SystemConstants::sample_count_log2);
    const ScratchTemp t(c_);
    Src position = literal(kSamplePositions[sample]);
    // The horizontal sample count is above one only with 4x, so it tells the two positions of this
    // sample apart.
    if (sample == 1) {
      a_.OpMovC(t.xy(), sample_count_log2.Select(0), position, literal(kSamplePositions[3]));
      position = t;
    }
    const TempComponent depth = new_word();
    a_.OpMAD(depth, plane_.x(), position.Select(0), center_depth());
    // Saturates here except for sample 0, whose value is saturated by the selection below, after
    // the choice between the corner and the center. With slopes 0.08 and 0.16 and a center of 0.5,
    // sample 0 gets 0.5 - 0.01 - 0.06 = 0.43.
    a_.OpMAD(depth, plane_.y(), position.Select(1), depth, sample != 0);
    // A single sample is at the center.
    if (sample == 0) a_.OpMovC(depth, sample_count_log2.Select(1), depth, center_depth(), true);
    EmitRovDepthToEdramFormat(c_, depth);
  }

  // Not zero when the compare function at bit `shift` of `function` accepts the two integers.
  void Compare(TempComponent result, const Src& left, const Src& right, const Src& function,
               u32 shift) {
    using enum xenos::CompareFunction;
    const auto bit = [&](xenos::CompareFunction f) { return Src::LU(u32(f) << shift); };
    const ScratchTemp t(c_);
    // A signed comparison is enough, since depths have 24 bits and stencils 8.
    a_.OpILT(t.x(), left, right);
    a_.OpIEq(t.y(), left, right);
    // Picks the one function bit that describes the relation, then checks whether the function
    // contains it. For 5 against 9 that is kLess, which less-or-equal accepts and greater rejects.
    a_.OpMovC(result, t.x(), bit(kLess), bit(kGreater));
    a_.OpMovC(result, t.y(), bit(kEqual), result);
    a_.OpAnd(result, result, function);
  }

  void TestSample(u32 sample) {
    const ScratchTemp t(c_);
    a_.OpAnd(t.x(), state_, Src::LU(kRovCovered << sample));
    a_.OpIf(true, t.x());

    LoadSampleDepth(sample);
    a_.OpIAdd(address(), RovParams(c_).depth_address,
              Src::LU(EdramGeometry(c_.options).DepthSampleOffset(sample)));
    EmitEdramLoad(c_, old_word(), address());
    // Reuses the component that held the coverage condition, which the branch has already
    // consumed.
    const TempComponent old_depth = t.x();
    a_.OpUShR(old_depth, old_word(), Src::LU(kStencilBits));
    Compare(passes(), new_word(), old_depth, flags_, kSystemFlagRovDepthFunctionShift);

    const TempComponent stencil = t.y();
    // Without the stencil test this old value goes back into the word unchanged.
    a_.OpAnd(stencil, old_word(), kStencilMask);
    c_.IfSystemFlag(SystemFlagRovStencilTest);
    TestStencil(stencil);
    a_.OpEndIf();

    // A sample that fails either test keeps its depth, but still takes the new stencil.
    const TempComponent writes_depth = t.z();
    a_.OpAnd(writes_depth, flags_, Src::LU(SystemFlagRovDepthWrite));
    // Not zero only if depth writes are on and both tests have passed, so TestStencil() has to run
    // before this.
    a_.OpMovC(writes_depth, passes(), writes_depth, kZero);
    a_.OpMovC(new_word(), writes_depth, new_word(), old_depth);
    // Depth 0x123456 and stencil 0x7F make 0x1234567F. The depth covers bits 8 to 31 completely,
    // so anything above the low 8 bits of `stencil` is dropped here.
    a_.OpBFI(new_word(), Src::LU(kDepthBits), Src::LU(kStencilBits), new_word(), stencil);
    a_.OpIf(false, passes());
    a_.OpAnd(state_, state_, Src::LU(~(kRovCovered << sample)));
    a_.OpEndIf();

    // An unchanged word is neither stored nor deferred.
    a_.OpINE(t.x(), new_word(), old_word());
    a_.OpIf(true, t.x());
    WriteBack(sample);
    a_.OpEndIf();
    a_.OpEndIf();
  }

  // Updates `stencil`, and clears passes() when the test fails.
  void TestStencil(TempComponent stencil) {
    const ScratchTemp t(c_);
    const TempComponent stencil_passes = t.x();
    a_.OpAnd(t.y(), reference(), read_mask());
    a_.OpAnd(t.z(), stencil, read_mask());
    Compare(stencil_passes, t.y(), t.z(), function_and_ops(), kFunctionShift);

    const TempComponent operation = t.y();
    // At this point passes() is still the depth result alone, so this must come before the stencil
    // result is merged into it. A stencil failure takes the operation at bit 3, a depth failure
    // the one at bit 9, and a full pass the one at bit 6.
    a_.OpMovC(operation, passes(), Src::LU(kPassShift), Src::LU(kDepthFailShift));
    a_.OpMovC(operation, stencil_passes, operation, Src::LU(kFailShift));
    a_.OpUBFE(operation, Src::LU(kStencilOpBits), operation, function_and_ops());
    a_.OpMovC(passes(), stencil_passes, passes(), kZero);

    // Only the bits of the write mask change.
    const TempComponent value = t.z();
    ApplyStencilOp(operation, stencil, value);
    // With old 0x12, value 0xF4 and write mask 0x0F, the difference 0xE6 is cut to 0x06, and the
    // new stencil is 0x14.
    a_.OpXOr(value, value, stencil);
    a_.OpAnd(value, value, write_mask());
    a_.OpXOr(stencil, stencil, value);
  }

  void ApplyStencilOp(TempComponent operation, TempComponent old, TempComponent value) {
    using enum xenos::StencilOp;
    const auto on = [&](xenos::StencilOp op, auto&& emit) {
      a_.OpCase(Literal(op));
      emit();
      a_.OpBreak();
    };
    // The result for an operation without a case below: the old value is kept.
    a_.OpMov(value, old);
    a_.OpSwitch(operation);
    // Within this method kZero is the stencil operation, not the zero operand used elsewhere, so
    // the zero is written out as a literal.
    on(kZero, [&] { a_.OpMov(value, Src::LU(0)); });
    on(kReplace, [&] { a_.OpMov(value, reference()); });
    on(kIncrementClamp, [&] {
      a_.OpIAdd(value, old, Src::LI(1));
      a_.OpIMin(value, value, kStencilMask);
    });
    on(kDecrementClamp, [&] {
      a_.OpIAdd(value, old, Src::LI(-1));
      // Has to be a signed maximum, so that 0 - 1 is seen as -1 and becomes 0.
      a_.OpIMax(value, value, Src::LI(0));
    });
    on(kInvert, [&] { a_.OpNot(value, old); });
    // 255 + 1 gives 256, whose low 8 bits are 0. The wrap is complete once TestSample() covers the
    // higher bits with the depth.
    on(kIncrementWrap, [&] { a_.OpIAdd(value, old, Src::LI(1)); });
    on(kDecrementWrap, [&] { a_.OpIAdd(value, old, Src::LI(-1)); });
    a_.OpEndSwitch();
  }

  // An early test may store only when nothing later can drop the sample.
  void WriteBack(u32 sample) {
    const auto store = [&] { EmitEdramStore(c_, address(), new_word()); };
    // Keeps the finished word in the component of depth_temp for this sample and marks it for
    // EmitRovDeferredDepthWrites(). Only an early test gets here.
    const auto defer = [&] {
      a_.OpMov(c_.depth_temp[sample], new_word());
      a_.OpOr(state_, state_, Src::LU(kRovDepthDeferred << sample));
    };
    if (!IsRovDepthStencilEarly(c_)) return store();
    // The shader may still discard the pixel, so storing now could leave depth from a pixel that
    // never existed.
    if (c_.shader.kills_pixels()) return defer();
    c_.IfSystemFlag(SystemFlagRovDepthStencilEarlyWrite);
    store();
    a_.OpElse();
    defer();
    a_.OpEndIf();
  }

  // A pixel that has failed must go on while its neighbors need it for derivatives.
  void ReturnIfQuadIsDead() {
    // Spreads "some pixel is alive" across the quad with derivatives. If only the bottom right
    // pixel is alive, the horizontal step makes its whole row alive, and the vertical step then
    // does the same for the top row.
    const ScratchTemp t(c_);
    const TempComponent alive = t.x();
    const TempComponent difference = t.y();
    a_.OpAnd(alive, state_, Src::LU(kRovAnyWorkLeft));
    a_.OpMovC(alive, alive, kOne, kZero);
    // Fine, because each row needs its own difference. After this step both pixels of a row agree,
    // so a coarse derivative is enough vertically. A negative difference counts as well, as only
    // zero is told apart.
    a_.OpDerivRTXFine(difference, alive);
    a_.OpMovC(alive, difference, kOne, alive);
    a_.OpDerivRTYCoarse(difference, alive);
    a_.OpMovC(alive, difference, kOne, alive);
    EmitRovDropPixelIfZero(c_, alive);
  }

  TranslationContext& c_;
  Assembler& a_;
  const TempComponent state_;
  const Src flags_;
  const ScratchTemp plane_;
  const ScratchTemp stencil_state_;  // of the face
  const ScratchTemp sample_;
};

}  // namespace

void EmitRovDropPixelIfZero(TranslationContext& c, TempComponent value) {
  c.a.OpDiscard(false, value);
  // A discard alone need not end execution, so the return makes sure that nothing after it runs
  // for this pixel.
  c.a.OpRetC(false, value);
}

void EmitRovDepthStencilTest(TranslationContext& c) { DepthStencilTest(c).Emit(); }

void EmitRovDeferredDepthWrites(TranslationContext& c) {
  const RovParams params(c);
  const ScratchTemp t(c);
  for (u32 sample = 0; sample < kMaxSamples; ++sample) {
    // Looks at the deferred bit and not at coverage, because a sample that failed may have a
    // changed stencil waiting.
    c.a.OpAnd(t.x(), params.state, Src::LU(kRovDepthDeferred << sample));
    c.a.OpIf(true, t.x());
    // Has to use the same offset as TestSample(), which computed the word from the old contents of
    // that address.
    c.a.OpIAdd(t.x(), params.depth_address,
               Src::LU(EdramGeometry(c.options).DepthSampleOffset(sample)));
    EmitEdramStore(c, t.x(), c.depth_temp[sample]);
    c.a.OpEndIf();
  }
}

}  // namespace qel::graphics::dxbc
