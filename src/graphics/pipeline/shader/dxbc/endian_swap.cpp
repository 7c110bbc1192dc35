/*
 * Emits DXBC that reorders the bytes of each value in place, by a mode that is known only at run
 * time. A mode that neither switch lists leaves the values as they are.
 */
#include "graphics/pipeline/shader/dxbc/emitters.h"

namespace qel::graphics::dxbc {

// Reversing all four bytes is the two other swaps combined.
void EmitEndianSwap(TranslationContext& c, const Src& endian, std::span<const Temp> values) {
  using enum xenos::Endian;
  constexpr Src kEvenBytes = Src::LU(0x00FF00FF);
  Assembler& a = c.a;
  const ScratchTemp t(c);

  a.OpSwitch(endian);
  a.OpCase(Literal(k8in16));
  a.OpCase(Literal(k8in32));
  for (const Temp& value : values) {
    a.OpAnd(t.Mask(value.mask), value, kEvenBytes);
    a.OpUShR(value, value, Src::LU(8));
    a.OpAnd(value, value, kEvenBytes);
    // 0xAABBCCDD has become t = 0x00BB00DD and value = 0x00AA00CC, which gives 0xBBAADDCC.
    a.OpUMAD(value, t, Src::LU(256), value);
  }
  a.OpBreak();
  a.OpEndSwitch();

  a.OpSwitch(endian);
  a.OpCase(Literal(k8in32));
  a.OpCase(Literal(k16in32));
  for (const Temp& value : values) {
    a.OpUShR(t.Mask(value.mask), value, Src::LU(16));
    a.OpBFI(value, Src::LU(16), Src::LU(16), value, t);
  }
  a.OpBreak();
  a.OpEndSwitch();
}

}  // namespace qel::graphics::dxbc
