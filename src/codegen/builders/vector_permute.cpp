#include "codegen/builders/emitter.h"

// Vector merges, permutes, splats, shifts and rotates. A register holds its elements in reverse
// order, so the element and byte numbers of guest instructions are counted from the other end in
// the generated code.

namespace qel::codegen {
namespace {

using enum InstructionId;

// The guest's high half is the host's upper half. The guest's first source is the first of each
// pair, which is the host's higher lane. $x is the operation and $y the view.
constexpr std::string_view kMerge =
    "\tsimde_mm_store_si128((simde__m128i*)$v0.$y, simde_mm_unpack$x("
    "simde_mm_load_si128((simde__m128i*)$v2.$y), simde_mm_load_si128((simde__m128i*)$v1.$y)));";

constexpr std::string_view kShuffleWords =
    "\tsimde_mm_store_si128((simde__m128i*)$v0.u32, "
    "simde_mm_shuffle_epi32(simde_mm_load_si128((simde__m128i*)$v1.u32), 0x$x));";

// $x is a number made from the immediate in an operand.
template <std::size_t kOperand, u32 (*kValue)(u32)>
void Immediate(BuilderContext& builder, const Emitter& emitter) {
  builder.emit_text(emitter.text, fmt::format("{:X}", kValue(builder.operand(kOperand))));
}

constexpr u32 SplatByte(u32 element) { return 15 - (element & 15); }
// A shuffle control for both bytes of a halfword.
constexpr u32 SplatHalfword(u32 element) {
  const u32 low_byte = 14 - 2 * (element & 7);
  return (low_byte + 1) << 8 | low_byte;
}
// A shuffle control that names the same word four times.
constexpr u32 SplatWord(u32 element) { return (3 - (element & 3)) * 0x55; }
// Each two bits name a word.
constexpr u32 PermuteWords(u32 control) { return control ^ 0xFF; }
constexpr u32 Byte(u32 value) { return value & 0xFF; }
constexpr u32 Halfword(u32 value) { return value & 0xFFFF; }
constexpr u32 Word(u32 value) { return value; }

void Vsldoi(BuilderContext& builder, const Emitter& emitter) {
  builder.emit_text(emitter.text, fmt::format_int(16 - builder.operand(3)).c_str());
}

// The mask is not reversed: its lowest bit means the guest's last word, which is the host's first.
void Vrlimi(BuilderContext& builder, const Emitter& emitter) {
  static constexpr std::array kRotations = {"228", "147", "78", "57"};
  builder.emit_text(emitter.text, kRotations[builder.operand(3)],
                    fmt::format_int(builder.operand(2) & 15).c_str());
}

// $x is the function and $y the constant that keeps the counts below the width of a lane.
constexpr std::string_view kShift =
    "\t{\n"
    "\t\tsimde__m128i a = simde_mm_load_si128((simde__m128i*)$v1.u8);\n"
    "\t\tsimde__m128i b = simde_mm_load_si128((simde__m128i*)$v2.u8);\n"
    "\t\tsimde__m128i shift = simde_mm_and_si128(b, simde_mm_set1_$y);\n"
    "\t\tsimde_mm_store_si128((simde__m128i*)$v0.u8, $x(a, shift));\n"
    "\t}";

constexpr std::string_view kRotateHalfwords =
    "\t{\n"
    "\t\tsimde__m128i a = simde_mm_load_si128((simde__m128i*)$v1.u8);\n"
    "\t\tsimde__m128i sh = simde_mm_and_si128(\n"
    "\t\t\tsimde_mm_load_si128((simde__m128i*)$v2.u8), simde_mm_set1_epi16(0xF));\n"
    "\t\tsimde__m128i rsh = simde_mm_sub_epi16(simde_mm_set1_epi16(16), sh);\n"
    "\t\tsimde__m128i result = simde_mm_or_si128(\n"
    "\t\t\tqel::ppc::simde_mm_sllv_epi16(a, sh),\n"
    "\t\t\tqel::ppc::simde_mm_srlv_epi16(a, rsh));\n"
    "\t\tsimde_mm_store_si128((simde__m128i*)$v0.u8, result);\n"
    "\t}";

// Of the whole register.
constexpr std::string_view kShiftRegister =
    "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, qel::ppc::simde_mm_$x("
    "simde_mm_load_si128((simde__m128i*)$v1.u8), simde_mm_load_si128((simde__m128i*)$v2.u8)));";

constexpr Emitter kEmitters[] = {
    {{kVmrghb}, Line, kMerge, "hi_epi8", "u8"},
    {{kVmrghh}, Line, kMerge, "hi_epi16", "u16"},
    {{kVmrghw, kVmrghw128}, Line, kMerge, "hi_epi32", "u32"},
    {{kVmrglb}, Line, kMerge, "lo_epi8", "u8"},
    {{kVmrglh}, Line, kMerge, "lo_epi16", "u16"},
    {{kVmrglw, kVmrglw128}, Line, kMerge, "lo_epi32", "u32"},

    {{kVperm, kVperm128},
     Line,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, qel::ppc::simde_mm_perm_epi8_("
     "simde_mm_load_si128((simde__m128i*)$v1.u8), simde_mm_load_si128((simde__m128i*)$v2.u8), "
     "simde_mm_load_si128((simde__m128i*)$v3.u8)));"},
    {{kVpermwi128}, Immediate<2, PermuteWords>, kShuffleWords},
    {{kVrlimi128},
     Vrlimi,
     "\tsimde_mm_store_ps($v0.f32, simde_mm_blend_ps(simde_mm_load_ps($v0.f32), "
     "simde_mm_permute_ps(simde_mm_load_ps($v1.f32), $x), $y));"},
    {{kVsldoi, kVsldoi128},
     Vsldoi,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, simde_mm_alignr_epi8("
     "simde_mm_load_si128((simde__m128i*)$v1.u8), simde_mm_load_si128((simde__m128i*)$v2.u8), "
     "$x));"},

    {{kVspltb},
     Immediate<2, SplatByte>,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, simde_mm_shuffle_epi8("
     "simde_mm_load_si128((simde__m128i*)$v1.u8), simde_mm_set1_epi8(char(0x$x))));"},
    {{kVsplth},
     Immediate<2, SplatHalfword>,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u16, simde_mm_shuffle_epi8("
     "simde_mm_load_si128((simde__m128i*)$v1.u16), simde_mm_set1_epi16(short(0x$x))));"},
    {{kVspltw, kVspltw128}, Immediate<2, SplatWord>, kShuffleWords},
    {{kVspltisb},
     Immediate<1, Byte>,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, simde_mm_set1_epi8(char(0x$x)));"},
    {{kVspltish},
     Immediate<1, Halfword>,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.s16, simde_mm_set1_epi16(short(0x$x)));"},
    {{kVspltisw, kVspltisw128},
     Immediate<1, Word>,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u32, simde_mm_set1_epi32(int(0x$x)));"},

    {{kVslb}, Line, kShift, "qel::ppc::simde_mm_sllv_epi8", "epi8(0x7)"},
    {{kVslh}, Line, kShift, "qel::ppc::simde_mm_sllv_epi16", "epi16(0xF)"},
    {{kVslw, kVslw128}, Line, kShift, "simde_mm_sllv_epi32", "epi32(0x1F)"},
    {{kVsrh}, Line, kShift, "qel::ppc::simde_mm_srlv_epi16", "epi16(0xF)"},
    {{kVsrah}, Line, kShift, "qel::ppc::simde_mm_srav_epi16", "epi16(0xF)"},
    // The count of a lane is in its lowest byte.
    {{kVsrb}, Lanes<16>, "\t$v0.u8[$x] = $v1.u8[$x] >> ($v2.u8[$y] & 0x7);"},
    {{kVsrab}, Lanes<16>, "\t$v0.s8[$x] = $v1.s8[$x] >> ($v2.u8[$y] & 0x7);"},
    {{kVsrw, kVsrw128}, Lanes<4>, "\t$v0.u32[$x] = $v1.u32[$x] >> ($v2.u8[$y] & 0x1F);"},
    {{kVsraw, kVsraw128}, Lanes<4>, "\t$v0.s32[$x] = $v1.s32[$x] >> ($v2.u8[$y] & 0x1F);"},

    {{kVrlh}, Line, kRotateHalfwords},
    {{kVrlw, kVrlw128},
     Lanes<4>,
     "\t{ uint32_t sh = $v2.u32[$x] & 0x1F;\n"
     "\t$v0.u32[$x] = ($v1.u32[$x] << sh) | (sh ? ($v1.u32[$x] >> (32 - sh)) : 0); }"},

    {{kVsl}, Line, kShiftRegister, "vsl"},
    {{kVsr}, Line, kShiftRegister, "vsr"},
    {{kVslo, kVslo128}, Line, kShiftRegister, "vslo"},
    {{kVsro, kVsro128}, Line, kShiftRegister, "vsro"},
};

}  // namespace

constinit const std::span<const Emitter> kVectorPermuteEmitters = kEmitters;

}  // namespace qel::codegen
