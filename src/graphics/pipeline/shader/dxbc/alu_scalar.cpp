/*
 * Translates the scalar half of an ALU instruction by finding its opcode in a table and calling
 * the emitter listed there. Emitters take loaded operands from an Operation and write to
 * `previous_scalar`, which is also the input of the operations on the previous result. Order
 * therefore matters: what depends on the old value has to be emitted before the register is
 * overwritten. Opcodes can share an emitter because the loading step has already settled where the
 * operands come from.
 */
#include <algorithm>
#include <limits>

#include "graphics/pipeline/shader/dxbc/alu.h"
#include "graphics/pipeline/shader/dxbc/guest_operands.h"

namespace qel::graphics::dxbc {
namespace {

using enum Comparison;
using enum ucode::AluScalarOpcode;

constexpr Src kFloatMax = Src::LF(std::numeric_limits<float>::max());
constexpr Src kInfinity = Src::LF(std::numeric_limits<float>::infinity());

// One scalar operation with its operands loaded.
struct Operation {
  TranslationContext& c;
  Assembler& a;
  TempComponent ps;  // the result, and until it is written the previous one
  TempComponent predicate;
  // Two components of one operand, or a constant and a register.
  Src s0, s1;
  bool is_identical;
  u8 pending_exports;

  Temp result() const { return {ps.reg, 1u << ps.component}; }
  // The result may be in any component, so all four bits are set; the helpers intersect them with
  // the mask of `dest`.
  u32 identical_mask() const { return is_identical ? 0b1111 : 0; }
};

using UnaryOp = void (Assembler::*)(const Dest&, const Src&, bool);

template <UnaryOp host_op>
void Unary(const Operation& op) {
  (op.a.*host_op)(op.ps, op.s0, false);
}

void Add(const Operation& op) { op.a.OpAdd(op.ps, op.s0, op.s1); }
void AddPrevious(const Operation& op) { op.a.OpAdd(op.ps, op.s0, op.ps); }
void Subtract(const Operation& op) { op.a.OpAdd(op.ps, op.s0, -op.s1); }
void SubtractPrevious(const Operation& op) { op.a.OpAdd(op.ps, op.s0, -op.ps); }
void Sine(const Operation& op) { op.a.OpSinCos(op.ps, Dest::Null(), op.s0); }
void Cosine(const Operation& op) { op.a.OpSinCos(Dest::Null(), op.ps, op.s0); }

void Multiply(const Operation& op) {
  EmitGuestMultiply(op.c, op.result(), op.s0, op.s1, op.identical_mask());
}

void MultiplyPrevious(const Operation& op) {
  EmitGuestMultiply(op.c, op.result(), op.s0, op.ps, 0);
}

// A step of the specular term of `lit`. The result is -FLT_MAX unless the previous scalar is
// finite and not -FLT_MAX, and s1 is finite and positive.
void MultiplyPrevious2(const Operation& op) {
  Assembler& a = op.a;
  const ScratchTemp t(op.c);
  // These tests must come before the multiplication, which overwrites `ps`. A NaN in `ps` passes
  // the first one but fails the second.
  a.OpNE(t.x(), op.ps, -kFloatMax);
  a.OpGE(t.y(), kFloatMax, op.ps.Abs());
  a.OpGE(t.z(), kFloatMax, op.s1.Abs());
  a.OpLT(t.w(), kZero, op.s1);
  a.OpAnd(t.xy(), t, t.Swizzled(Swizzle("zw")));
  a.OpAnd(t.x(), t.x(), t.y());
  MultiplyPrevious(op);
  a.OpMovC(op.ps, t.x(), op.ps, -kFloatMax);
}

template <Extremum extremum>
void MinMax(const Operation& op) {
  EmitGuestMinMax(op.a, extremum, op.result(), op.s0, op.s1, op.identical_mask());
}

template <bool round>
void MaxAndSetAddress(const Operation& op) {
  // The maximum goes first because its operands may be relative to a0, which the next call
  // changes.
  MinMax<Extremum::kMax>(op);
  EmitSetAddressRegister(op.c, op.s0, round);
}

template <Comparison comparison>
void Set(const Operation& op) {
  EmitCompare(op.a, comparison, op.ps, op.s0, kZero);
  // All ones AND the bits of 1.0 is 1.0, so the comparison becomes 1.0 or 0 without a select.
  op.a.OpAnd(op.ps, op.ps, kOne);
}

void LogClamped(const Operation& op) {
  const ScratchTemp t(op.c);
  op.a.OpLog(op.ps, op.s0);
  // Only minus infinity, the logarithm of 0, is replaced; plus infinity and NaN pass through.
  op.a.OpEQ(t.x(), op.ps, -kInfinity);
  op.a.OpMovC(op.ps, t.x(), -kFloatMax, op.ps);
}

// The bits of an infinity minus one are FLT_MAX with the same sign.
template <UnaryOp host_op>
void InfinityToMax(const Operation& op) {
  const ScratchTemp t(op.c);
  Unary<host_op>(op);
  op.a.OpEQ(t.x(), op.ps.Abs(), kInfinity);
  // A true comparison is -1 as an integer, so this subtracts one from an infinity and adds 0
  // otherwise: 0xFF800000 becomes 0xFF7FFFFF.
  op.a.OpIAdd(op.ps, op.ps, t.x());
}

// Keeps the sign.
template <UnaryOp host_op>
void InfinityToZero(const Operation& op) {
  const ScratchTemp t(op.c);
  Unary<host_op>(op);
  op.a.OpNE(t.x(), op.ps.Abs(), kInfinity);
  // The mask is all ones for other values and just the sign bit for an infinity, so minus infinity
  // becomes -0.
  op.a.OpOr(t.x(), t.x(), Src::LU(0x80000000));
  op.a.OpAnd(op.ps, op.ps, t.x());
}

// The predicate operations keep a nesting depth in their result, which is 0 when p0 is true.

template <Comparison comparison>
void SetPredicate(const Operation& op) {
  EmitCompare(op.a, comparison, op.predicate, op.s0, kZero);
  op.a.OpMovC(op.ps, op.predicate, kZero, kOne);
}

void InvertPredicate(const Operation& op) {
  // A depth of 0 becomes 1 with p0 false, 1 becomes 0 with p0 true, and a deeper 3 stays 3 with p0
  // false.
  op.a.OpEQ(op.ps, op.s0, kZero);
  op.a.OpMovC(op.ps, op.ps, kOne, op.s0);
  op.a.OpEQ(op.predicate, op.s0, kOne);
  op.a.OpMovC(op.ps, op.predicate, kZero, op.ps);
}

void PopPredicate(const Operation& op) {
  // Leaves one level: 3 gives 2 with p0 false, 1 gives 0 with p0 true. A depth that is already 0
  // would give -1 and is held at 0.
  op.a.OpAdd(op.ps, op.s0, Src::LF(-1.0f));
  op.a.OpGE(op.predicate, kZero, op.ps);
  op.a.OpMovC(op.ps, op.predicate, kZero, op.ps);
}

void ClearPredicate(const Operation& op) {
  // At this size subtracting 1 changes nothing in float arithmetic, so pops cannot bring the depth
  // back to 0.
  op.a.OpMov(op.ps, kFloatMax);
  op.a.OpMov(op.predicate, kZero);
}

void RestorePredicate(const Operation& op) {
  op.a.OpEQ(op.predicate, op.s0, kZero);
  op.a.OpMovC(op.ps, op.predicate, kZero, op.s0);
}

void KillIf(const Operation& op, Comparison comparison, const Src& reference) {
  EmitCompare(op.a, comparison, op.ps, op.s0, reference);
  // The kill only needs a nonzero condition; the value is turned into 1.0 or 0 afterwards, also in
  // stages where nothing is killed.
  EmitPixelKill(op.c, op.ps, op.pending_exports);
  op.a.OpAnd(op.ps, op.ps, kOne);
}

template <Comparison comparison>
void Kill(const Operation& op) {
  KillIf(op, comparison, kZero);
}

void KillIfOne(const Operation& op) { KillIf(op, kEqual, kOne); }

struct Emitter {
  ucode::AluScalarOpcode opcode;
  void (*emit)(const Operation&);
};

// Searched by opcode, so the order is free. kRetainPrev has no entry because it returns before the
// search.
constexpr Emitter kEmitters[] = {
    {kAdds, Add},
    {kAddsPrev, AddPrevious},
    {kMuls, Multiply},
    {kMulsPrev, MultiplyPrevious},
    {kMulsPrev2, MultiplyPrevious2},
    {kMaxs, MinMax<Extremum::kMax>},
    {kMins, MinMax<Extremum::kMin>},
    {kSeqs, Set<kEqual>},
    {kSgts, Set<kGreater>},
    {kSges, Set<kGreaterEqual>},
    {kSnes, Set<kNotEqual>},
    {kFrcs, Unary<&Assembler::OpFrc>},
    {kTruncs, Unary<&Assembler::OpRoundZ>},
    {kFloors, Unary<&Assembler::OpRoundNI>},
    {kExp, Unary<&Assembler::OpExp>},
    {kLogc, LogClamped},
    {kLog, Unary<&Assembler::OpLog>},
    {kRcpc, InfinityToMax<&Assembler::OpRcp>},
    {kRcpf, InfinityToZero<&Assembler::OpRcp>},
    {kRcp, Unary<&Assembler::OpRcp>},
    {kRsqc, InfinityToMax<&Assembler::OpRSQ>},
    {kRsqf, InfinityToZero<&Assembler::OpRSQ>},
    {kRsq, Unary<&Assembler::OpRSQ>},
    {kMaxAs, MaxAndSetAddress<true>},
    {kMaxAsf, MaxAndSetAddress<false>},
    {kSubs, Subtract},
    {kSubsPrev, SubtractPrevious},
    {kSetpEq, SetPredicate<kEqual>},
    {kSetpNe, SetPredicate<kNotEqual>},
    {kSetpGt, SetPredicate<kGreater>},
    {kSetpGe, SetPredicate<kGreaterEqual>},
    {kSetpInv, InvertPredicate},
    {kSetpPop, PopPredicate},
    {kSetpClr, ClearPredicate},
    {kSetpRstr, RestorePredicate},
    {kKillsEq, Kill<kEqual>},
    {kKillsGt, Kill<kGreater>},
    {kKillsGe, Kill<kGreaterEqual>},
    {kKillsNe, Kill<kNotEqual>},
    {kKillsOne, KillIfOne},
    {kSqrt, Unary<&Assembler::OpSqrt>},
    {kMulsc0, Multiply},
    {kMulsc1, Multiply},
    {kAddsc0, Add},
    {kAddsc1, Add},
    {kSubsc0, Subtract},
    {kSubsc1, Subtract},
    {kSin, Sine},
    {kCos, Cosine},
};

}  // namespace

void TranslateAluScalarHalf(TranslationContext& c, const ParsedAluInstruction& alu,
                            u8 pending_exports) {
  // The register still holds the old result, which the caller then stores like a new one.
  if (alu.scalar_opcode == kRetainPrev) return;
  const Emitter* emitter = std::ranges::find(kEmitters, alu.scalar_opcode, &Emitter::opcode);
  if (emitter == std::end(kEmitters)) {
    c.report_error("Unknown ALU scalar operation", true);
    c.a.OpMov(c.previous_scalar, kZero);
    return;
  }

  const auto load = [&](u32 i) {
    const InstructionOperand& operand = alu.scalar_operands[i];
    return GuestOperand(
        c, operand, i < alu.scalar_operand_count ? FirstComponents(operand.component_count) : 0);
  };
  const GuestOperand first = load(0);
  const GuestOperand second = load(1);
  // Of two operands, one is a constant and the other a register.
  const bool has_two_operands = alu.scalar_operand_count == 2;
  // True for a single operand such as r1.xx: a maximum is then a move, and a product is a square,
  // which needs no fix for zero.
  const bool is_identical = !has_two_operands && first.ComponentAt(0) == first.ComponentAt(1);
  emitter->emit({c, c.a, c.previous_scalar, c.predicate, first.Select(0),
                 has_two_operands ? second.Select(0) : first.Select(1), is_identical,
                 pending_exports});
}

}  // namespace qel::graphics::dxbc
