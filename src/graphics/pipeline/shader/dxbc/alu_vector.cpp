/*
 * Translates the vector half of an ALU instruction through a table that gives each opcode an
 * emitter and a shape. The shape decides which operand components are loaded and whether the
 * result is a whole vector or a single value in x. Emitters use the result register as scratch
 * space, at times beyond the components that the store reads, and so rely on operands that stay
 * readable meanwhile. An operation whose opcode info lists a state change runs even when no
 * component is stored.
 */
#include <algorithm>
#include <bit>

#include "graphics/pipeline/shader/dxbc/alu.h"
#include "graphics/pipeline/shader/dxbc/guest_operands.h"

namespace qel::graphics::dxbc {
namespace {

using enum Comparison;
using enum ucode::AluVectorOpcode;

// One vector operation with its operands loaded.
struct Operation {
  TranslationContext& c;
  Assembler& a;
  Temp result;  // masked to the components that the store reads; possibly none
  Src s0, s1, s2;
  u32 identical_mask;  // of s0 and s1
  u8 pending_exports;
};

void Add(const Operation& op) { op.a.OpAdd(op.result, op.s0, op.s1); }

void Multiply(const Operation& op) {
  EmitGuestMultiply(op.c, op.result, op.s0, op.s1, op.identical_mask);
}

// Not fused.
void MultiplyAdd(const Operation& op) {
  // Zero times infinity contributes 0 here, so the sum is s2 instead of NaN.
  Multiply(op);
  op.a.OpAdd(op.result, op.result, op.s2);
}

template <Extremum extremum>
void MinMax(const Operation& op) {
  EmitGuestMinMax(op.a, extremum, op.result, op.s0, op.s1, op.identical_mask);
}

void MaxAndSetAddress(const Operation& op) {
  MinMax<Extremum::kMax>(op);
  EmitSetAddressRegister(op.c, op.s0.Select(3), true);
}

template <Comparison comparison>
void Set(const Operation& op) {
  EmitCompare(op.a, comparison, op.result, op.s0, op.s1);
  op.a.OpAnd(op.result, op.result, kOne);
}

template <Comparison comparison>
void Conditional(const Operation& op) {
  // A NaN in s0 fails these comparisons, so that component takes s2.
  EmitCompare(op.a, comparison, op.result, op.s0, kZero);
  op.a.OpMovC(op.result, op.result, op.s1, op.s2);
}

void Fraction(const Operation& op) { op.a.OpFrc(op.result, op.s0); }
void Truncate(const Operation& op) { op.a.OpRoundZ(op.result, op.s0); }
void Floor(const Operation& op) { op.a.OpRoundNI(op.result, op.s0); }

// Direct3D's dot products have neither the rule for zero nor a fixed order of additions.
template <u32 count>
void Dot(const Operation& op) {
  // Replaces the mask of the result, since the store may read fewer components than the sum needs.
  const Temp products = op.result.Mask(FirstComponents(count));
  EmitGuestMultiply(op.c, products, op.s0, op.s1, op.identical_mask);
  // Adds strictly from left to right: (1, 2, 3) and (4, 5, 6) give 4, then 14, then 32.
  for (u32 i = 1; i < count; ++i) op.a.OpAdd(products.x(), products.x(), products[i]);
}

void Dot2Add(const Operation& op) {
  Dot<2>(op);
  op.a.OpAdd(op.result.x(), op.result.x(), op.s2.Select(0));
}

// xy: the coordinates on the face, z: twice the major axis, w: the face (+X, -X, +Y, -Y, +Z, -Z).
// Ties go to Z, then Y.
void Cube(const Operation& op) {
  Assembler& a = op.a;
  const Temp r = op.result;
  // The guest passes the direction as zzxy.
  const Src x = op.s0.Select(2);
  const Src y = op.s0.Select(3);
  const Src z = op.s0.Select(0);
  const TempComponent is_negative = r.w();
  const auto finish_face = [&](const Src& major, float positive_face) {
    a.OpMul(r.z(), Src::LF(2.0f), major);
    // `is_negative` shares w with the face number, so this must be the last use of the sign. For
    // the direction (1, 2, -4) the result is x -2, y -1, z -8, w 5.
    a.OpMovC(r.w(), is_negative, Src::LF(positive_face + 1), Src::LF(positive_face));
  };

  // The first component tests |z| against |x|, the second against |y|; Z is the major axis only if
  // both hold.
  a.OpGE(r.xy(), z.Abs(), op.s0.Swizzled(Swizzle("zw")).Abs());
  a.OpAnd(r.x(), r.x(), r.y());
  a.OpIf(true, r.x());
  a.OpLT(is_negative, z, kZero);
  a.OpMov(r.x(), -y);
  a.OpMovC(r.y(), is_negative, -x, x);
  finish_face(z, 4);
  a.OpElse();

  a.OpGE(r.x(), y.Abs(), x.Abs());
  a.OpIf(true, r.x());
  a.OpLT(is_negative, y, kZero);
  a.OpMovC(r.x(), is_negative, -z, z);
  a.OpMov(r.y(), x);
  finish_face(y, 2);
  a.OpElse();

  // No test is needed: X is what remains when neither Z nor Y was chosen.
  a.OpLT(is_negative, x, kZero);
  a.OpMov(r.x(), -y);
  a.OpMovC(r.y(), is_negative, z, -z);
  finish_face(x, 0);
  a.OpEndIf();
  a.OpEndIf();
}

void Max4(const Operation& op) {
  u32 distinct = 0;
  // Collects the source components that the swizzle names, each once. For xxyz that is 0b0111,
  // which takes two max instructions instead of three.
  for (u32 i = 0; i < 4; ++i) distinct |= 1u << op.s0.ComponentAt(i);
  Src unswizzled = op.s0;
  unswizzled.swizzle = Src::kXYZW;

  const TempComponent result = op.result.x();
  Src maximum = unswizzled.Select(std::countr_zero(distinct));
  const u32 others = distinct & (distinct - 1);
  if (others == 0) op.a.OpMov(result, maximum);
  ForEachBit(others, [&](u32 component) {
    op.a.OpMax(result, maximum, unswizzled.Select(component));
    maximum = result;
  });
}

// The condition is "s0 is 0 and s1 passes": in w it is the predicate, in x it resets a counter.
template <Comparison comparison>
void SetPredicatePush(const Operation& op) {
  Assembler& a = op.a;
  const Temp r = op.result;
  // Four tests share one register: x and z belong to the counter, y and w to the predicate.
  a.OpEQ(r.xy(), op.s0.Swizzled(Swizzle("xw")), kZero);
  EmitCompare(a, comparison, r.zw(), op.s1.Swizzled(Swizzle("xxxw")), kZero);
  a.OpAnd(op.c.predicate, r.y(), r.w());
  // The predicate is needed even if the store reads nothing; the counter is not.
  if (r.mask == 0) return;
  a.OpAnd(r.x(), r.x(), r.z());
  // -1 plus 1 restarts the counter at 0. Otherwise it counts up: an s0.x of 2 gives 3, and 0 gives
  // 1 when s1.x fails.
  a.OpMovC(r.x(), r.x(), Src::LF(-1.0f), op.s0.Select(0));
  a.OpAdd(r.x(), r.x(), kOne);
}

template <Comparison comparison>
void Kill(const Operation& op) {
  Assembler& a = op.a;
  const Temp r = op.result;
  EmitCompare(a, comparison, r.Mask(0b1111), op.s0, op.s1);
  // Two steps fold four components into x, so one passing component is enough to kill the pixel.
  a.OpOr(r.xy(), r, r.Swizzled(Swizzle("zw")));
  a.OpOr(r.x(), r.x(), r.y());
  EmitPixelKill(op.c, r.x(), op.pending_exports);
  if (r.mask != 0) a.OpAnd(r.x(), r.x(), kOne);
}

void DistanceVector(const Operation& op) {
  const Temp r = op.result;
  // The operands are loaded only for the components in use, so each part is emitted only if the
  // store reads it.
  if (r.mask & 0b0001) op.a.OpMov(r.x(), kOne);
  if (r.mask & 0b0010) EmitGuestMultiply(op.c, r.Mask(0b0010), op.s0, op.s1, op.identical_mask);
  if (r.mask & 0b0100) op.a.OpMov(r.z(), op.s0);
  if (r.mask & 0b1000) op.a.OpMov(r.w(), op.s1);
}

enum class Shape {
  kPerComponent,  // a result component needs only the same component of the operands
  kVector,        // each result component may need any
  kScalar,        // likewise, and the result is only in x
};

struct Emitter {
  ucode::AluVectorOpcode opcode;
  void (*emit)(const Operation&);
  Shape shape = Shape::kPerComponent;
};

// kMaxA is not kPerComponent although its maximum is: the address comes from w of s0, which would
// not be loaded when the store reads only x.
constexpr Emitter kEmitters[] = {
    {kAdd, Add},
    {kMul, Multiply},
    {kMax, MinMax<Extremum::kMax>},
    {kMin, MinMax<Extremum::kMin>},
    {kSeq, Set<kEqual>},
    {kSgt, Set<kGreater>},
    {kSge, Set<kGreaterEqual>},
    {kSne, Set<kNotEqual>},
    {kFrc, Fraction},
    {kTrunc, Truncate},
    {kFloor, Floor},
    {kMad, MultiplyAdd},
    {kCndEq, Conditional<kEqual>},
    {kCndGe, Conditional<kGreaterEqual>},
    {kCndGt, Conditional<kGreater>},
    {kDp4, Dot<4>, Shape::kScalar},
    {kDp3, Dot<3>, Shape::kScalar},
    {kDp2Add, Dot2Add, Shape::kScalar},
    {kCube, Cube, Shape::kVector},
    {kMax4, Max4, Shape::kScalar},
    {kSetpEqPush, SetPredicatePush<kEqual>, Shape::kScalar},
    {kSetpNePush, SetPredicatePush<kNotEqual>, Shape::kScalar},
    {kSetpGtPush, SetPredicatePush<kGreater>, Shape::kScalar},
    {kSetpGePush, SetPredicatePush<kGreaterEqual>, Shape::kScalar},
    {kKillEq, Kill<kEqual>, Shape::kScalar},
    {kKillGt, Kill<kGreater>, Shape::kScalar},
    {kKillGe, Kill<kGreaterEqual>, Shape::kScalar},
    {kKillNe, Kill<kNotEqual>, Shape::kScalar},
    {kDst, DistanceVector},
    {kMaxA, MaxAndSetAddress, Shape::kVector},
};

}  // namespace

Src TranslateAluVectorHalf(TranslationContext& c, const ParsedAluInstruction& alu,
                           u8 pending_exports) {
  const ucode::AluVectorOpcodeInfo& info = ucode::GetAluVectorOpcodeInfo(alu.vector_opcode);
  const u32 used = alu.vector_and_constant_result.GetUsedResultComponents();
  // With no result read and no state changed there is nothing to emit, and what the register holds
  // does not matter.
  if (used == 0 && info.changed_state == 0) return c.result_temp;

  const Emitter* emitter = std::ranges::find(kEmitters, alu.vector_opcode, &Emitter::opcode);
  if (emitter == std::end(kEmitters)) {
    c.report_error("Unknown ALU vector operation", true);
    c.a.OpMov(c.result_temp, kZero);
    return c.result_temp;
  }

  const auto load = [&](u32 i) {
    const u32 needed = emitter->shape == Shape::kPerComponent ? used : 0b1111;
    return GuestOperand(c, alu.vector_operands[i], info.operand_components_used[i] & needed);
  };
  const GuestOperand s0 = load(0);
  const GuestOperand s1 = load(1);
  const GuestOperand s2 = load(2);
  emitter->emit({c, c.a, c.result_temp.Mask(used), s0, s1, s2,
                 IdenticalComponentsMask(alu.vector_operands[0], alu.vector_operands[1]),
                 pending_exports});
  // Repeats x in all components, so a store to w, for example, still gets the single result.
  return emitter->shape == Shape::kScalar ? c.result_temp.x().src() : c.result_temp.src();
}

}  // namespace qel::graphics::dxbc
