#include "codegen/builders/emitter.h"

// Rotates and shifts. The masks of the rotates are constants in the generated code. A word is
// rotated as a doubleword that holds it twice, so a mask that wraps around also covers the upper
// word, as on the guest.

namespace qel::codegen {
namespace {

using enum InstructionId;

// Bits `first` to `last`, counted from the most significant; around the ends when `first` is above
// `last`.
constexpr u64 Mask(u32 first, u32 last) {
  const u64 from_first = ~u64{0} >> first;
  const u64 after_last = last == 63 ? 0 : ~u64{0} >> (last + 1);
  return first <= last ? from_first ^ after_last : ~(from_first ^ after_last);
}

u64 WordMask(const BuilderContext& b) { return Mask(b.operand(3) + 32, b.operand(4) + 32); }
u64 WordTail(const BuilderContext& b) { return Mask(b.operand(2) + 32, 63); }
u64 DoublewordTail(const BuilderContext& b) { return Mask(b.operand(2), 63); }
u64 HeadMask(const BuilderContext& b) { return Mask(0, b.operand(3)); }
u64 TailMask(const BuilderContext& b) { return Mask(b.operand(3), 63); }
u64 FieldMask(const BuilderContext& b) { return Mask(b.operand(3), 63 - b.operand(2)); }

constexpr std::string_view kAndMask = "\t$g0.u64 = $g1.u64 & $x;";

// $x is the mask, $y its complement.
void EmitMasked(BuilderContext& builder, std::string_view text, u64 mask) {
  builder.emit_text(text, fmt::format("0x{:X}", mask), fmt::format("0x{:X}", ~mask));
  builder.emit_record_form();
}

template <u64 (*kMask)(const BuilderContext&)>
void Masked(BuilderContext& builder, const Emitter& emitter) {
  EmitMasked(builder, emitter.text, kMask(builder));
}

void Rldic(BuilderContext& builder, const Emitter& emitter) {
  EmitMasked(builder, builder.operand(2) == 0 ? kAndMask : emitter.text, FieldMask(builder));
}

// $x is the mask of the bits that are shifted out, $y the width. A negative number that loses a bit
// sets the carry.
void ShiftRightImmediate(BuilderContext& builder, const Emitter& emitter) {
  const u32 count = builder.operand(2);
  if (count == 0) {
    builder.emit_text("\t$xer.ca = 0;\n\t$g0.s64 = $g1.s$y;", {}, emitter.y);
  } else {
    builder.emit_text(emitter.text, fmt::format("0x{:X}", (u64{1} << count) - 1), emitter.y);
  }
  builder.emit_record_form();
}

constexpr std::string_view kRotateAndMask =
    "\t$g0.u64 = __builtin_rotateleft64($g1.u64, $u2) & $x;";
constexpr std::string_view kRotateByRegisterAndMask =
    "\t$g0.u64 = __builtin_rotateleft64($g1.u64, $g2.u8 & 0x3F) & $x;";

constexpr std::string_view kShiftRightImmediate =
    "\t$xer.ca = ($g1.s$y < 0) & (($g1.u$y & $x) != 0);\n"
    "\t$g0.s64 = $g1.s$y >> $u2;";

constexpr Emitter kEmitters[] = {
    {{kClrlwi}, Masked<WordTail>, "\t$g0.u64 = $g1.u32 & $x;"},
    {{kClrldi}, Masked<DoublewordTail>, kAndMask},
    {{kRlwinm},
     Masked<WordMask>,
     "\t$g0.u64 = __builtin_rotateleft64($g1.u32 | ($g1.u64 << 32), $u2) & $x;"},
    {{kRlwimi},
     Masked<WordMask>,
     "\t$g0.u64 = (__builtin_rotateleft64($g1.u32 | ($g1.u64 << 32), $u2) & $x) | ($g0.u64 & $y);"},
    {{kRlwnm},
     Masked<WordMask>,
     "\t$g0.u64 = __builtin_rotateleft64($g1.u32 | ($g1.u64 << 32), $g2.u8 & 0x1F) & $x;"},
    {{kRotlw}, Integer, "\t$g0.u64 = __builtin_rotateleft32($g1.u32, $g2.u8 & 0x1F);"},
    {{kRotlwi}, Integer, "\t$g0.u64 = __builtin_rotateleft32($g1.u32, $u2);"},

    {{kRldicl}, Masked<TailMask>, kRotateAndMask},
    {{kRldicr}, Masked<HeadMask>, kRotateAndMask},
    {{kRldic}, Rldic, kRotateAndMask},
    {{kRldimi},
     Masked<FieldMask>,
     "\t$g0.u64 = (__builtin_rotateleft64($g1.u64, $u2) & $x) | ($g0.u64 & $y);"},
    {{kRldcl}, Masked<TailMask>, kRotateByRegisterAndMask},
    {{kRldcr}, Masked<HeadMask>, kRotateByRegisterAndMask},
    {{kRotldi}, Integer, "\t$g0.u64 = __builtin_rotateleft64($g1.u64, $u2);"},

    // A count may reach twice the width, from where on nothing is left.
    {{kSlw}, Integer, "\t$g0.u64 = $g2.u8 & 0x20 ? 0 : ($g1.u32 << ($g2.u8 & 0x3F));"},
    {{kSrw}, Integer, "\t$g0.u64 = $g2.u8 & 0x20 ? 0 : ($g1.u32 >> ($g2.u8 & 0x3F));"},
    {{kSld}, Integer, "\t$g0.u64 = $g2.u8 & 0x40 ? 0 : ($g1.u64 << ($g2.u8 & 0x7F));"},
    {{kSrd}, Integer, "\t$g0.u64 = $g2.u8 & 0x40 ? 0 : ($g1.u64 >> ($g2.u8 & 0x7F));"},
    {{kSraw},
     Integer,
     "\t$temp.u32 = $g2.u32 & 0x3F;\n"
     "\t$xer.ca = $g1.s32 < 0 && "
     "($temp.u32 > 0x1F || (($g1.s32 >> $temp.u32) << $temp.u32) != $g1.s32);\n"
     "\tif ($temp.u32 > 0x1F) $temp.u32 = 0x1F;\n"
     "\t$g0.s64 = $g1.s32 >> $temp.u32;"},
    {{kSrad},
     Integer,
     "\t$temp.u64 = $g2.u64 & 0x7F;\n"
     "\t$xer.ca = $g1.s64 < 0 && "
     "($temp.u64 > 0x3F || (($g1.s64 >> $temp.u64) << $temp.u64) != $g1.s64);\n"
     "\tif ($temp.u64 > 0x3F) $temp.u64 = 0x3F;\n"
     "\t$g0.s64 = $g1.s64 >> $temp.u64;"},
    {{kSrawi}, ShiftRightImmediate, kShiftRightImmediate, {}, "32"},
    {{kSradi}, ShiftRightImmediate, kShiftRightImmediate, {}, "64"},
};

}  // namespace

constinit const std::span<const Emitter> kRotateEmitters = kEmitters;

}  // namespace qel::codegen
