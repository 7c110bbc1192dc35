/*
 * Translates the guest's integer arithmetic into lines of C++ text, through a constant table whose
 * rows pair an instruction with a function and usually a template. BuilderContext::append_text
 * replaces the placeholders of a template with register names and immediates. The functions
 * defined here serve rows whose text depends on an operand's value: a register number of 0, or an
 * immediate that is shifted or complemented first.
 */
#include "codegen/builders/emitter.h"

// Integer addition, subtraction, multiplication and division. Carries are those of the low word.
// Every line that reads a source precedes the one that may overwrite it.

namespace qel::codegen {
namespace {

using enum InstructionId;

// Register 0 as the source means the value 0.
void AddImmediate(BuilderContext& builder, i32 value) {
  // Testing the number before calling gpr also keeps r0 from being marked as a used local by an
  // instruction that does not read it.
  if (builder.operand(1) == 0) {
    builder.emit_line("\t{}.s64 = {};", builder.gpr(builder.operand(0)), value);
  } else {
    builder.emit_line("\t{}.s64 = {}.s64 + {};", builder.gpr(builder.operand(0)),
                      builder.gpr(builder.operand(1)), value);
  }
}

void Addi(BuilderContext& builder, const Emitter&) {
  AddImmediate(builder, static_cast<i32>(builder.operand(2)));
}

// The shift works on the unsigned operand, and the cast then gives the 64-bit sum its sign: 0x8000
// becomes 0x80000000, printed as -2147483648.
void Addis(BuilderContext& builder, const Emitter&) {
  AddImmediate(builder, static_cast<i32>(builder.operand(2) << 16));
}

// The low word carries exactly when the source is greater than the complement of the immediate,
// which goes in as $x. For an immediate of 1 that is 4294967294, so only 0xFFFFFFFF carries. The
// record form comes last because it reads the result.
void Addic(BuilderContext& builder, const Emitter& emitter) {
  builder.emit_text(emitter.text, fmt::format_int(~builder.operand(2)).c_str());
  builder.emit_record_form();
}

// kAdde needs the old carry for its sum, so $temp holds the new one until then. Either of its two
// additions may wrap, and both are tested: 0xFFFFFFFF + 0 does not, but adding a carry of 1 gives
// 0, which is less than 1. Subtraction adds the complement of $g1, so a carry of 1 means no
// borrow.
constexpr Emitter kEmitters[] = {
    {{kAdd}, Integer, "\t$g0.u64 = $g1.u64 + $g2.u64;"},
    {{kAddc},
     Integer,
     "\t$xer.ca = $g1.u32 + $g2.u32 < $g1.u32;\n"
     "\t$g0.u64 = $g1.u64 + $g2.u64;"},
    {{kAdde},
     Integer,
     "\t$temp.u8 = ($g1.u32 + $g2.u32 < $g1.u32) | ($g1.u32 + $g2.u32 + $xer.ca < $xer.ca);\n"
     "\t$g0.u64 = $g1.u64 + $g2.u64 + $xer.ca;\n"
     "\t$xer.ca = $temp.u8;"},
    {{kAddi}, Addi},
    {{kAddis}, Addis},
    {{kAddic},
     Addic,
     "\t$xer.ca = $g1.u32 > $x;\n"
     "\t$g0.s64 = $g1.s64 + $i2;"},
    {{kAddme},
     Integer,
     "\t$temp.u8 = ($g1.u32 + 0xFFFFFFFFu < $g1.u32) | "
     "($g1.u32 + 0xFFFFFFFFu + $xer.ca < $xer.ca);\n"
     "\t$g0.u64 = $g1.u64 + $xer.ca + 0xFFFFFFFFFFFFFFFFull;\n"
     "\t$xer.ca = $temp.u8;"},
    {{kAddze},
     Integer,
     "\t$temp.s64 = $g1.s64 + $xer.ca;\n"
     "\t$xer.ca = $temp.u32 < $g1.u32;\n"
     "\t$g0.s64 = $temp.s64;"},

    {{kSubf}, Integer, "\t$g0.u64 = $g2.u64 - $g1.u64;"},
    {{kSubfc},
     Integer,
     "\t$xer.ca = $g2.u32 >= $g1.u32;\n"
     "\t$g0.u64 = $g2.u64 - $g1.u64;"},
    {{kSubfe},
     Integer,
     "\t$temp.u8 = (~$g1.u32 + $g2.u32 < ~$g1.u32) | (~$g1.u32 + $g2.u32 + $xer.ca < $xer.ca);\n"
     "\t$g0.u64 = ~$g1.u64 + $g2.u64 + $xer.ca;\n"
     "\t$xer.ca = $temp.u8;"},
    {{kSubfic},
     Line,
     "\t$xer.ca = $g1.u32 <= $u2;\n"
     "\t$g0.u64 = static_cast<uint64_t>($i2) - $g1.u64;"},
    {{kSubfme},
     Integer,
     "\t$temp.u8 = (~$g1.u32 + 0xFFFFFFFFu < ~$g1.u32) | "
     "(~$g1.u32 + 0xFFFFFFFFu + $xer.ca < $xer.ca);\n"
     "\t$g0.u64 = ~$g1.u64 + $xer.ca + 0xFFFFFFFFFFFFFFFFull;\n"
     "\t$xer.ca = $temp.u8;"},
    {{kSubfze},
     Integer,
     "\t$temp.u8 = ~$g1.u32 + $xer.ca < ~$g1.u32;\n"
     "\t$g0.u64 = ~$g1.u64 + $xer.ca;\n"
     "\t$xer.ca = $temp.u8;"},
    {{kNeg}, Integer, "\t$g0.s64 = static_cast<int64_t>(-$g1.u64);"},

    {{kMullw}, Integer, "\t$g0.s64 = int64_t($g1.s32) * int64_t($g2.s32);"},
    {{kMulhw}, Integer, "\t$g0.s64 = (int64_t($g1.s32) * int64_t($g2.s32)) >> 32;"},
    {{kMulhwu}, Integer, "\t$g0.u64 = (uint64_t($g1.u32) * uint64_t($g2.u32)) >> 32;"},
    {{kMulld}, Integer, "\t$g0.s64 = static_cast<int64_t>($g1.u64 * $g2.u64);"},
    {{kMulhd},
     Integer,
     "\t$g0.s64 = static_cast<int64_t>((static_cast<__int128>(static_cast<int64_t>($g1.s64)) * "
     "static_cast<__int128>(static_cast<int64_t>($g2.s64))) >> 64);"},
    {{kMulhdu},
     Integer,
     "\t$g0.u64 = static_cast<uint64_t>((static_cast<__uint128_t>($g1.u64) * "
     "static_cast<__uint128_t>($g2.u64)) >> 64);"},
    {{kMulli}, Line, "\t$g0.s64 = static_cast<int64_t>($g1.u64 * static_cast<uint64_t>($i2));"},

    // A division without a defined quotient yields 0, where the host would trap.
    {{kDivw},
     Integer,
     "\t$g0.u64 = uint32_t(($g2.s32 && !($g1.s32 == INT32_MIN && $g2.s32 == -1)) "
     "? $g1.s32 / $g2.s32 : 0);"},
    {{kDivwu}, Integer, "\t$g0.u64 = uint32_t($g2.u32 ? $g1.u32 / $g2.u32 : 0);"},
    {{kDivd},
     Integer,
     "\t$g0.s64 = ($g2.s64 && !($g1.s64 == INT64_MIN && $g2.s64 == -1)) ? $g1.s64 / $g2.s64 : 0;"},
    {{kDivdu}, Integer, "\t$g0.u64 = $g2.u64 ? $g1.u64 / $g2.u64 : 0;"},
};

}  // namespace

// With constinit, the span is ready before any initialisation that runs code.
constinit const std::span<const Emitter> kArithmeticEmitters = kEmitters;

}  // namespace qel::codegen
