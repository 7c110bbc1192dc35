#pragma once

#include "graphics/pipeline/shader/dxbc/translation_context.h"

// What the two halves of an ALU instruction share: the guest's arithmetic where it differs from
// Direct3D's.
namespace qel::graphics::dxbc {

enum class Comparison { kEqual, kNotEqual, kGreater, kGreaterEqual };

// Writes all ones or 0.
void EmitCompare(Assembler& a, Comparison comparison, const Dest& dest, const Src& left,
                 const Src& right);

// Zero times anything is zero, also for infinity and NaN. Components in `identical_mask` have the
// same value in both factors and need no fix. `dest` may be a factor.
void EmitGuestMultiply(TranslationContext& c, Temp dest, const Src& left, const Src& right,
                       u32 identical_mask);

enum class Extremum { kMin, kMax };

// Selects by comparison, so a NaN on either side yields `right`.
void EmitGuestMinMax(Assembler& a, Extremum extremum, Temp dest, const Src& left, const Src& right,
                     u32 identical_mask);

// a0 = clamp(floor(value), -256, 255), after adding 0.5 when `round` is set. Operands that are
// relative to a0 change with it, so this must be the last step of an operation.
void EmitSetAddressRegister(TranslationContext& c, const Src& value, bool round);

// Ends the pixel when `condition` is not zero. Does nothing in other stages.
void EmitPixelKill(TranslationContext& c, const Src& condition, u8 pending_exports);

// Leaves the result in `result_temp` and returns it with the swizzle that the store needs.
Src TranslateAluVectorHalf(TranslationContext& c, const ParsedAluInstruction& alu,
                           u8 pending_exports);
// Leaves the result in `previous_scalar`.
void TranslateAluScalarHalf(TranslationContext& c, const ParsedAluInstruction& alu,
                            u8 pending_exports);

}  // namespace qel::graphics::dxbc
