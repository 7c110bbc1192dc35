/*
 * Holds the text templates for bitwise logic, leading-zero counts and sign extension, with the
 * functions that fill them in. Most rows need only a shared writer. The OR family also tracks
 * which registers may hold a device address, because such an address is often put together from
 * two halves.
 */
#include "codegen/builders/emitter.h"

// Integer logic, counts and sign extension.

namespace qel::codegen {
namespace {

using enum InstructionId;

void Or(BuilderContext& builder, const Emitter& emitter) {
  Integer(builder, emitter);
  // One marked source is enough to mark the target, and two unmarked ones clear it. Both marks are
  // read before the target's is set, so a target that is also a source is handled correctly.
  builder.set_mmio_base(builder.operand(0), builder.is_mmio_base(builder.operand(1)) ||
                                                builder.is_mmio_base(builder.operand(2)));
}

void Ori(BuilderContext& builder, const Emitter& emitter) {
  Line(builder, emitter);
  builder.set_mmio_base(builder.operand(0), builder.is_mmio_base(builder.operand(1)));
}

// Adds an upper half to a register. That may turn it into a device address, but says nothing about
// it otherwise.
void Oris(BuilderContext& builder, const Emitter& emitter) {
  Line(builder, emitter);
  // With any other half the target's mark stays as it was.
  if (IsMmioUpperHalf(builder.operand(2))) builder.set_mmio_base(builder.operand(0), true);
}

// The logic works on all 64 bits, so a complement also flips the upper half. Sign extension comes
// from assigning a narrow signed view to s64: a byte 0x80 becomes 0xFFFFFFFFFFFFFF80.
constexpr Emitter kEmitters[] = {
    {{kAnd}, Integer, "\t$g0.u64 = $g1.u64 & $g2.u64;"},
    {{kAndc}, Integer, "\t$g0.u64 = $g1.u64 & ~$g2.u64;"},
    {{kAndi}, Integer, "\t$g0.u64 = $g1.u64 & $u2;"},
    {{kAndis}, Integer, "\t$g0.u64 = $g1.u64 & $h2;"},
    {{kNand}, Integer, "\t$g0.u64 = ~($g1.u64 & $g2.u64);"},
    {{kNor}, Integer, "\t$g0.u64 = ~($g1.u64 | $g2.u64);"},
    {{kNot}, Integer, "\t$g0.u64 = ~$g1.u64;"},
    {{kOr}, Or, "\t$g0.u64 = $g1.u64 | $g2.u64;"},
    {{kOrc}, Integer, "\t$g0.u64 = $g1.u64 | ~$g2.u64;"},
    {{kOri}, Ori, "\t$g0.u64 = $g1.u64 | $u2;"},
    {{kOris}, Oris, "\t$g0.u64 = $g1.u64 | $h2;"},
    {{kXor}, Integer, "\t$g0.u64 = $g1.u64 ^ $g2.u64;"},
    {{kXori}, Line, "\t$g0.u64 = $g1.u64 ^ $u2;"},
    {{kXoris}, Line, "\t$g0.u64 = $g1.u64 ^ $h2;"},
    {{kEqv}, Integer, "\t$g0.u64 = ~($g1.u64 ^ $g2.u64);"},

    // The builtins leave the count of zero open.
    {{kCntlzd}, Integer, "\t$g0.u64 = $g1.u64 == 0 ? 64 : __builtin_clzll($g1.u64);"},
    {{kCntlzw}, Integer, "\t$g0.u64 = $g1.u32 == 0 ? 32 : __builtin_clz($g1.u32);"},

    {{kExtsb}, Integer, "\t$g0.s64 = $g1.s8;"},
    {{kExtsh}, Integer, "\t$g0.s64 = $g1.s16;"},
    {{kExtsw}, Integer, "\t$g0.s64 = $g1.s32;"},
};

}  // namespace

constinit const std::span<const Emitter> kLogicalEmitters = kEmitters;

}  // namespace qel::codegen
