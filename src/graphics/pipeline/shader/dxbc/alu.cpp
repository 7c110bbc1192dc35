/*
 * Emits the guest's comparisons, multiply, minimum, maximum, address register write and pixel kill
 * as host instructions, for use by the vector and the scalar half. EmitAluInstruction drives one
 * instruction: it sets up the predicate, lets the halves leave their results in `result_temp` and
 * `previous_scalar`, and only then stores both. A change of the predicate is handled last.
 */
#include "graphics/pipeline/shader/dxbc/alu.h"

#include "graphics/pipeline/shader/dxbc/emitters.h"
#include "graphics/pipeline/shader/dxbc/guest_operands.h"
#include "graphics/pipeline/shader/dxbc/rov.h"

namespace qel::graphics::dxbc {

void EmitCompare(Assembler& a, Comparison comparison, const Dest& dest, const Src& left,
                 const Src& right) {
  switch (comparison) {
    case Comparison::kEqual:
      return a.OpEQ(dest, left, right);
    case Comparison::kNotEqual:
      return a.OpNE(dest, left, right);
    case Comparison::kGreater:
      // There is no greater-than instruction, so less-than takes the operands swapped; a NaN fails
      // either way.
      return a.OpLT(dest, right, left);
    case Comparison::kGreaterEqual:
      return a.OpGE(dest, left, right);
  }
}

void EmitGuestMultiply(TranslationContext& c, Temp dest, const Src& left, const Src& right,
                       u32 identical_mask) {
  Assembler& a = c.a;
  const u32 different_mask = dest.mask & ~identical_mask;
  if (different_mask == 0) return a.OpMul(dest, left, right);

  // The test for zero goes before the multiplication because `dest` may be a factor. For 0 and
  // infinity the minimum is 0, so the NaN product is replaced by 0.
  const ScratchTemp t(c);
  const Temp has_zero = t.Mask(different_mask);
  // min returns the other operand for a NaN.
  a.OpMin(has_zero, left.Abs(), right.Abs());
  a.OpEQ(has_zero, has_zero, kZero);
  a.OpMul(dest, left, right);
  a.OpMovC(dest.Mask(different_mask), has_zero, kZero, dest);
}

void EmitGuestMinMax(Assembler& a, Extremum extremum, Temp dest, const Src& left, const Src& right,
                     u32 identical_mask) {
  // `dest` holds the comparison before the operands are read again, so unlike in EmitGuestMultiply
  // it must not be one of them.
  if (const Temp different = dest.Mask(dest.mask & ~identical_mask); different.mask != 0) {
    if (extremum == Extremum::kMax) {
      a.OpGE(different, left, right);
    } else {
      a.OpLT(different, left, right);
    }
    a.OpMovC(different, different, left, right);
  }
  // The guest has no move; its compiler writes max r0, r1, r1.
  if (const u32 mask = dest.mask & identical_mask) a.OpMov(dest.Mask(mask), left);
}

void EmitSetAddressRegister(TranslationContext& c, const Src& value, bool round) {
  Assembler& a = c.a;
  const TempComponent a0 = c.address_register;
  if (round) a.OpAdd(a0, value, Src::LF(0.5f));
  a.OpRoundNI(a0, round ? a0.src() : value);
  // A NaN ends up as -256 here, since max returns the other operand. With `round`, 2.5 becomes 3,
  // and 300 is cut to 255 below.
  a.OpMax(a0, a0, Src::LF(-256.0f));
  a.OpMin(a0, a0, Src::LF(255.0f));
  a.OpFToI(a0, a0);
}

void EmitPixelKill(TranslationContext& c, const Src& condition, u8 pending_exports) {
  if (!c.is_pixel_shader()) return;
  c.a.OpIf(true, condition);
  // A discarded pixel can no longer write to memory.
  EmitMemoryExport(c, pending_exports);
  c.a.OpDiscard(true, kAllOnes);
  if (c.uses_rov()) c.a.OpMov(RovParams(c).state, kZero);
  c.a.OpEndIf();
}

void EmitAluInstruction(TranslationContext& c, const ParsedAluInstruction& alu,
                        u8 pending_exports) {
  if (alu.IsNop()) return;
  SetInstructionPredicate(c, alu);

  // Both halves read their operands before either result is stored.
  const Src vector_result = TranslateAluVectorHalf(c, alu, pending_exports);
  TranslateAluScalarHalf(c, alu, pending_exports);
  StoreGuestResult(c, alu.vector_and_constant_result, vector_result,
                   alu.GetMemExportStreamConstant() != -1);
  StoreGuestResult(c, alu.scalar_result, c.previous_scalar);

  const u32 changed_state = ucode::GetAluVectorOpcodeInfo(alu.vector_opcode).changed_state |
                            ucode::GetAluScalarOpcodeInfo(alu.scalar_opcode).changed_state;
  if (changed_state & ucode::kChangesPredicate) {
    // Closed only after both stores, so that they stay under the condition that the instruction
    // began with.
    c.open_conditions.predicate_written = true;
    CloseInstructionPredicate(c);
  }
}

}  // namespace qel::graphics::dxbc
