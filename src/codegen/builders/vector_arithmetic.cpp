/*
 * Turns guest vector instructions into lines of C++ that do the same work with simde calls. Each
 * table row ties instruction ids to a function and a text template. The function gets the builder
 * and the row, chooses or completes the text, and hands it to the builder, where the row's
 * remaining strings fill `$x` and `$y` or stand in as a second text. Float functions ask for flush
 * mode before they emit anything, and record comparisons emit a second text that reads the result
 * of the first. Other code reaches all of this only through the span at the end.
 */
#include "codegen/builders/emitter.h"

// Vector arithmetic, logic, comparisons and conversions. All of these work lane by lane, so the
// reversed order of a register's elements does not show.

namespace qel::codegen {
namespace {

using enum InstructionId;

// $x is the operation.
constexpr std::string_view kFloat =
    "\tsimde_mm_store_ps($v0.f32, simde_mm_$x_ps(simde_mm_load_ps($v1.f32), "
    "simde_mm_load_ps($v2.f32)));";
// `$x` completes the name of a rounding constant, so a row's string must be the tail of one:
// NEG_INF becomes SIMDE_MM_FROUND_TO_NEG_INF. Naming the direction in the call makes the result
// independent of the host's current rounding mode. For -1.5 the four rows give -2 (NEG_INF), -2
// (NEAREST_INT, ties go to the even number), -1 (POS_INF) and -1 (ZERO).
constexpr std::string_view kRound =
    "\tsimde_mm_store_ps($v0.f32, simde_mm_round_ps(simde_mm_load_ps($v1.f32), "
    "SIMDE_MM_FROUND_TO_$x | SIMDE_MM_FROUND_NO_EXC));";

// 2^x as 2^floor(x), made in the exponent, times a polynomial for the rest. What is not a number
// stays so.
constexpr std::string_view kExponent =
    "\t{\n"
    "\t\tsimde__m128 x = simde_mm_load_ps($v1.f32);\n"
    "\t\tsimde__m128 x_nan = simde_mm_cmpunord_ps(x, x);\n"
    "\t\tx = simde_mm_max_ps(simde_mm_min_ps(x, simde_mm_set1_ps(128.0f)), "
    "simde_mm_set1_ps(-127.0f));\n"
    "\t\tsimde__m128 n = simde_mm_round_ps(x, SIMDE_MM_FROUND_TO_NEG_INF | "
    "SIMDE_MM_FROUND_NO_EXC);\n"
    "\t\tsimde__m128 f = simde_mm_sub_ps(x, n);\n"
    "\t\tsimde__m128 p = simde_mm_set1_ps(1.8775767e-3f);\n"
    "\t\tp = simde_mm_add_ps(simde_mm_mul_ps(p, f), simde_mm_set1_ps(8.9893397e-3f));\n"
    "\t\tp = simde_mm_add_ps(simde_mm_mul_ps(p, f), simde_mm_set1_ps(5.5826318e-2f));\n"
    "\t\tp = simde_mm_add_ps(simde_mm_mul_ps(p, f), simde_mm_set1_ps(2.4015361e-1f));\n"
    "\t\tp = simde_mm_add_ps(simde_mm_mul_ps(p, f), simde_mm_set1_ps(6.9315308e-1f));\n"
    "\t\tp = simde_mm_add_ps(simde_mm_mul_ps(p, f), simde_mm_set1_ps(1.0f));\n"
    "\t\tsimde__m128i exp_bits = simde_mm_slli_epi32(\n"
    "\t\t\tsimde_mm_add_epi32(simde_mm_cvttps_epi32(n), simde_mm_set1_epi32(127)), 23);\n"
    "\t\tsimde_mm_store_ps($v0.f32, simde_mm_or_ps(x_nan, simde_mm_mul_ps(p, "
    "simde_mm_castsi128_ps(exp_bits))));\n"
    "\t}";

// SSE has no logarithm, so this one goes through the scalar log2f, a lane at a time, instead of a
// single vector expression. A lane of the result depends only on the same lane of the source, so
// the destination may be the source register.
void Logarithm(BuilderContext& builder, const Emitter& emitter) {
  // The integer row kVsubsws goes through the same Lanes<4>, so the mode is asked for here, ahead
  // of the text that needs it.
  builder.set_flush_mode(true);
  // The row's text handles one lane, and `$x` in it is the lane's index.
  Lanes<4>(builder, emitter);
}

// $x is the function and $y the view of the lanes.
constexpr std::string_view kInteger =
    "\tsimde_mm_store_si128((simde__m128i*)$v0.$y, $x(simde_mm_load_si128((simde__m128i*)$v1.$y), "
    "simde_mm_load_si128((simde__m128i*)$v2.$y)));";

// On an overflow the sum's sign differs from that of both addends, and the result is the limit with
// the addends' sign.
constexpr std::string_view kSaturatingAdd =
    "\t{\n"
    "\t\tsimde__m128i a = simde_mm_load_si128((simde__m128i*)$v1.u8);\n"
    "\t\tsimde__m128i b = simde_mm_load_si128((simde__m128i*)$v2.u8);\n"
    "\t\tsimde__m128i sum = simde_mm_add_epi32(a, b);\n"
    "\t\tsimde__m128i overflow = simde_mm_and_si128(simde_mm_xor_si128(a, sum), "
    "simde_mm_xor_si128(b, sum));\n"
    "\t\tsimde__m128i sat_val = simde_mm_xor_si128(simde_mm_srai_epi32(a, 31), "
    "simde_mm_set1_epi32(0x7FFFFFFF));\n"
    "\t\tsimde_mm_store_si128((simde__m128i*)$v0.u8, simde_mm_castps_si128(simde_mm_blendv_ps("
    "simde_mm_castsi128_ps(sum), simde_mm_castsi128_ps(sat_val), "
    "simde_mm_castsi128_ps(overflow))));\n"
    "\t}";

// A register combined with itself needs no operation: `x` is the text for that.
void Logic(BuilderContext& builder, const Emitter& emitter) {
  // The test compares register numbers while the code is generated, not register contents at run
  // time. With equal sources, OR becomes a plain copy and XOR becomes zero, which no longer reads
  // the source at all. A row that uses this function must carry a complete statement in `x`;
  // kVand, whose `x` is only a function name, has to stay with Line.
  builder.emit_text(builder.operand(1) == builder.operand(2) ? emitter.x : emitter.text);
}

// Comparisons. A lane becomes all ones where the relation holds. The record forms also report to
// field 6 whether it held in all lanes or in none.
constexpr std::string_view kRecordFloats = "\t$cr6.setFromMask(simde_mm_load_ps($v0.f32), 0xF);";
// An integer vector is tested byte by byte, so the mask for "all lanes" has 16 bits, where the
// float form needs four.
constexpr std::string_view kRecordBytes =
    "\t$cr6.setFromMask(simde_mm_load_si128((simde__m128i*)$v0.s8), 0xFFFF);";
// There are eight lanes here but still 16 mask bits. Both bytes of a halfword are equal after a
// comparison, all ones or all zeros, so the full mask appears exactly when all eight lanes hold.
constexpr std::string_view kRecordHalfwords =
    "\t$cr6.setFromMask(simde_mm_load_si128((simde__m128i*)$v0.u16), 0xFFFF);";
// The cast only relabels the bits and converts nothing. It allows the four-bit test by sign bits,
// which is enough because a lane is all ones or all zeros. For the same reason kVcmpequw can use
// kRecordFloats.
constexpr std::string_view kRecordWords =
    "\t$cr6.setFromMask(simde_mm_castsi128_ps(simde_mm_load_si128((simde__m128i*)$v0.u32)), 0xF);";
// The two top bits of a lane mean above and below the bounds.
constexpr std::string_view kRecordBounds =
    "\t$cr6.setFromMask(simde_mm_castsi128_ps(simde_mm_or_si128(simde_mm_load_si128((simde__m128i*)"
    "$v0.f32), "
    "simde_mm_slli_epi32(simde_mm_load_si128((simde__m128i*)$v0.f32), 1))), 0xF);";

// The record text is a template argument, which leaves the row's own strings free for the
// comparison. It is taken by reference, so it must be a named constant with static storage like
// those above; a string literal written in the table would not compile.
template <const std::string_view& kRecord>
void Compare(BuilderContext& builder, const Emitter& emitter) {
  // This must come first: the record text reads `$v0`, which holds the new lane masks only after
  // the comparison has stored them. Reading the result rather than the sources also keeps the
  // report right when the destination overwrites a source.
  Line(builder, emitter);
  // The plain form must leave field 6 alone, since guest code may still test what an earlier
  // instruction put there.
  if (builder.is_record_form()) builder.emit_text(kRecord);
}

// For the float comparisons; integer ones use Compare directly and ask for no mode. The equal,
// greater-or-equal and greater rows pass kRecordFloats, while the bounds comparison needs
// kRecordBounds because its lanes are not all ones or all zeros.
template <const std::string_view& kRecord>
void CompareFloats(BuilderContext& builder, const Emitter& emitter) {
  // Asked for before Compare, so that it is in force ahead of the comparison's text.
  builder.set_flush_mode(true);
  Compare<kRecord>(builder, emitter);
}

// `$x` is the whole function name and `$y` the view of the sources. The view does not decide
// signedness, because the same 16 bytes are loaded either way: kVcmpgtsb names u8, yet
// simde_mm_cmpgt_epi8 takes 0xFF as -1 and finds it not greater than 1.
constexpr std::string_view kCompare =
    "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, $x(simde_mm_load_si128((simde__m128i*)$v1.$y), "
    "simde_mm_load_si128((simde__m128i*)$v2.$y)));";
// With the sign bits flipped, a signed comparison orders unsigned numbers.
constexpr std::string_view kCompareUnsignedWords =
    "\tsimde_mm_store_si128((simde__m128i*)$v0.u32, simde_mm_cmpgt_epi32("
    "simde_mm_xor_si128(simde_mm_load_si128((simde__m128i*)$v1.u32), "
    "simde_mm_set1_epi32((int32_t)0x80000000)), "
    "simde_mm_xor_si128(simde_mm_load_si128((simde__m128i*)$v2.u32), "
    "simde_mm_set1_epi32((int32_t)0x80000000))));";
// Bit 31 of a lane is set where the first source is above the bound, bit 30 where it is below the
// negated bound. With a bound of 1.0, 2.0 gives 0x80000000, -2.0 gives 0x40000000 and 0.5 gives 0;
// with a bound of -1.0, 0.0 fails both tests and gives 0xC0000000. The first half waits in
// `$vTemp` because `$v0` may also be a source that the second half still has to read.
// kRecordBounds then moves bit 30 up to the sign bit, so one sign test covers both.
constexpr std::string_view kCompareBounds =
    "\tsimde_mm_store_ps($vTemp.f32, simde_mm_and_ps("
    "simde_mm_cmpgt_ps(simde_mm_load_ps($v1.f32), simde_mm_load_ps($v2.f32)), "
    "simde_mm_castsi128_ps(simde_mm_set1_epi32(int(0x80000000)))));\n"
    "\tsimde_mm_store_ps($v0.f32, simde_mm_and_ps(simde_mm_cmplt_ps(simde_mm_load_ps($v1.f32), "
    "simde_mm_xor_ps(simde_mm_load_ps($v2.f32), "
    "simde_mm_castsi128_ps(simde_mm_set1_epi32(int(0x80000000))))), "
    "simde_mm_castsi128_ps(simde_mm_set1_epi32(int(0x40000000)))));\n"
    "\tsimde_mm_store_ps($v0.f32, simde_mm_or_ps(simde_mm_load_ps($vTemp.f32), "
    "simde_mm_load_ps($v0.f32)));";

// Conversions scale by a power of two: $x is 2^n, $y the bits of 2^-n as a float. Without a scale
// the text is `x`.
void Convert(BuilderContext& builder, const Emitter& emitter) {
  // The exponent n of the scale. It must be below 32, or the shift that makes 2^n is undefined.
  const u32 scale = builder.operand(2);
  // Placed before the early return so that the unscaled text gets the mode too.
  builder.set_flush_mode(true);
  // 2^0 is 1, so the multiplication is left out.
  if (scale == 0) return builder.emit_text(emitter.x);
  // For a scale of 4, `$x` is 16 and `$y` is (127 - 4) << 23 = 0x3D800000, the bits of 0.0625. A
  // row uses only one of them. Float to integer multiplies by `$x` before converting, so fraction
  // bits survive: 1.5 becomes 24. Integer to float multiplies by `$y` afterwards: 24 becomes 1.5.
  // Passing bits keeps the factor exact without printing a decimal fraction.
  builder.emit_text(emitter.text, fmt::format("{}", u32{1} << scale),
                    fmt::format("0x{:X}", (127 - scale) << 23));
}

// A row holds ids, function, text, `x` and `y`. Ids may share a row only if their operands come in
// the same order. For Logic and Convert `x` is a second full text, elsewhere a fragment. Some
// texts hide a trick: kVsubuws subtracts the smaller of both sources from the first, so 5 - 7
// becomes 5 - 5 = 0 and never wraps; kVsubsws subtracts in 64 bits and then clamps; kVandc passes
// its second source first, because andnot inverts its first argument.
constexpr Emitter kEmitters[] = {
    {{kVaddfp, kVaddfp128}, VectorFloat, kFloat, "add"},
    {{kVsubfp, kVsubfp128}, VectorFloat, kFloat, "sub"},
    {{kVmulfp128}, VectorFloat, kFloat, "mul"},
    {{kVmaxfp, kVmaxfp128}, VectorFloat, kFloat, "max"},
    {{kVminfp, kVminfp128}, VectorFloat, kFloat, "min"},

    // Two roundings: not every host can fuse them.
    {{kVmaddfp, kVmaddfp128, kVmaddcfp128},
     VectorFloat,
     "\tsimde_mm_store_ps($v0.f32, simde_mm_add_ps("
     "simde_mm_mul_ps(simde_mm_load_ps($v1.f32), simde_mm_load_ps($v2.f32)), "
     "simde_mm_load_ps($v3.f32)));"},
    {{kVnmsubfp, kVnmsubfp128},
     VectorFloat,
     "\tsimde_mm_store_ps($v0.f32, simde_mm_xor_ps(simde_mm_sub_ps("
     "simde_mm_mul_ps(simde_mm_load_ps($v1.f32), simde_mm_load_ps($v2.f32)), "
     "simde_mm_load_ps($v3.f32)), "
     "simde_mm_castsi128_ps(simde_mm_set1_epi32(int(0x80000000)))));"},

    // Dot products, written to every lane. The first three elements are the upper three lanes.
    {{kVmsum3fp128},
     VectorFloat,
     "\tsimde_mm_store_ps($v0.f32, simde_mm_dp_ps("
     "simde_mm_load_ps($v1.f32), simde_mm_load_ps($v2.f32), 0xEF));"},
    {{kVmsum4fp128},
     VectorFloat,
     "\tsimde_mm_store_ps($v0.f32, simde_mm_dp_ps("
     "simde_mm_load_ps($v1.f32), simde_mm_load_ps($v2.f32), 0xFF));"},

    // What the guest estimates is computed in full.
    {{kVrefp, kVrefp128},
     VectorFloat,
     "\tsimde_mm_store_ps($v0.f32, simde_mm_div_ps(simde_mm_set1_ps(1), "
     "simde_mm_load_ps($v1.f32)));"},
    {{kVrsqrtefp, kVrsqrtefp128},
     VectorFloat,
     "\tsimde_mm_store_ps($v0.f32, simde_mm_div_ps(simde_mm_set1_ps(1), "
     "simde_mm_sqrt_ps(simde_mm_load_ps($v1.f32))));"},
    {{kVexptefp, kVexptefp128}, VectorFloat, kExponent},
    {{kVlogefp, kVlogefp128}, Logarithm, "\t$v0.f32[$x] = log2f($v1.f32[$x]);"},

    {{kVrfim, kVrfim128}, VectorFloat, kRound, "NEG_INF"},
    {{kVrfin, kVrfin128}, VectorFloat, kRound, "NEAREST_INT"},
    {{kVrfip, kVrfip128}, VectorFloat, kRound, "POS_INF"},
    {{kVrfiz, kVrfiz128}, VectorFloat, kRound, "ZERO"},

    {{kVaddubm}, Line, kInteger, "simde_mm_add_epi8", "u8"},
    {{kVadduhm}, Line, kInteger, "simde_mm_add_epi16", "u16"},
    {{kVadduwm}, Line, kInteger, "simde_mm_add_epi32", "u32"},
    {{kVaddsbs}, Line, kInteger, "simde_mm_adds_epi8", "s8"},
    {{kVaddshs}, Line, kInteger, "simde_mm_adds_epi16", "s16"},
    {{kVaddsws}, Line, kSaturatingAdd},
    {{kVaddubs}, Line, kInteger, "simde_mm_adds_epu8", "u8"},
    {{kVadduhs}, Line, kInteger, "simde_mm_adds_epu16", "u16"},
    {{kVadduws}, Line, kInteger, "qel::ppc::simde_mm_adds_epu32", "u32"},

    {{kVsububm}, Line, kInteger, "simde_mm_sub_epi8", "u8"},
    {{kVsubuhm}, Line, kInteger, "simde_mm_sub_epi16", "u16"},
    {{kVsubuwm}, Line, kInteger, "simde_mm_sub_epi32", "u32"},
    {{kVsubsbs}, Line, kInteger, "simde_mm_subs_epi8", "s8"},
    {{kVsubshs}, Line, kInteger, "simde_mm_subs_epi16", "s16"},
    {{kVsubsws},
     Lanes<4>,
     "\t$temp.s64 = int64_t($v1.s32[$x]) - int64_t($v2.s32[$x]);\n"
     "\t$v0.s32[$x] = $temp.s64 > INT_MAX ? INT_MAX : $temp.s64 < INT_MIN ? INT_MIN : $temp.s64;"},
    {{kVsububs}, Line, kInteger, "simde_mm_subs_epu8", "u8"},
    {{kVsubuhs}, Line, kInteger, "simde_mm_subs_epu16", "u16"},
    {{kVsubuws},
     Line,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u32, simde_mm_sub_epi32("
     "simde_mm_load_si128((simde__m128i*) $v1.u32), simde_mm_min_epu32("
     "simde_mm_load_si128((simde__m128i*)$v1.u32), "
     "simde_mm_load_si128((simde__m128i*)$v2.u32))));"},

    {{kVmaxsb}, Line, kInteger, "simde_mm_max_epi8", "s8"},
    {{kVmaxsh}, Line, kInteger, "simde_mm_max_epi16", "s16"},
    {{kVmaxsw}, Line, kInteger, "simde_mm_max_epi32", "s32"},
    {{kVmaxub}, Line, kInteger, "simde_mm_max_epu8", "u8"},
    {{kVmaxuh}, Line, kInteger, "simde_mm_max_epu16", "u16"},
    {{kVminsb}, Line, kInteger, "simde_mm_min_epi8", "s8"},
    {{kVminsh}, Line, kInteger, "simde_mm_min_epi16", "s16"},
    {{kVminsw}, Line, kInteger, "simde_mm_min_epi32", "s32"},
    {{kVminub}, Line, kInteger, "simde_mm_min_epu8", "u8"},
    {{kVminuh}, Line, kInteger, "simde_mm_min_epu16", "u16"},
    {{kVminuw}, Line, kInteger, "simde_mm_min_epu32", "u32"},

    {{kVavgsb}, Line, kInteger, "qel::ppc::simde_mm_avg_epi8", "u8"},
    {{kVavgsh}, Line, kInteger, "qel::ppc::simde_mm_avg_epi16", "u16"},
    {{kVavgsw}, Line, kInteger, "qel::ppc::simde_mm_avg_epi32", "s32"},
    {{kVavgub}, Line, kInteger, "simde_mm_avg_epu8", "u8"},
    {{kVavguh}, Line, kInteger, "simde_mm_avg_epu16", "u16"},

    {{kVand, kVand128}, Line, kInteger, "simde_mm_and_si128", "u8"},
    {{kVandc, kVandc128},
     Line,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, simde_mm_andnot_si128("
     "simde_mm_load_si128((simde__m128i*)$v2.u8), simde_mm_load_si128((simde__m128i*)$v1.u8)));"},
    {{kVor, kVor128},
     Logic,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, simde_mm_or_si128("
     "simde_mm_load_si128((simde__m128i*)$v1.u8), simde_mm_load_si128((simde__m128i*)$v2.u8)));",
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, simde_mm_load_si128((simde__m128i*)$v1.u8));"},
    {{kVxor, kVxor128},
     Logic,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, simde_mm_xor_si128("
     "simde_mm_load_si128((simde__m128i*)$v1.u8), simde_mm_load_si128((simde__m128i*)$v2.u8)));",
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, simde_mm_setzero_si128());"},
    {{kVnor, kVnor128},
     Line,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, simde_mm_xor_si128(simde_mm_or_si128("
     "simde_mm_load_si128((simde__m128i*)$v1.u8), simde_mm_load_si128((simde__m128i*)$v2.u8)), "
     "simde_mm_set1_epi32(-1)));"},
    // Each bit of the last operand selects from the second source where it is set.
    {{kVsel, kVsel128},
     Line,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, simde_mm_or_si128("
     "simde_mm_andnot_si128(simde_mm_load_si128((simde__m128i*)$v3.u8), "
     "simde_mm_load_si128((simde__m128i*)$v1.u8)), "
     "simde_mm_and_si128(simde_mm_load_si128((simde__m128i*)$v3.u8), "
     "simde_mm_load_si128((simde__m128i*)$v2.u8))));"},

    {{kVcmpeqfp, kVcmpeqfp128}, CompareFloats<kRecordFloats>, kFloat, "cmpeq"},
    {{kVcmpgefp, kVcmpgefp128}, CompareFloats<kRecordFloats>, kFloat, "cmpge"},
    {{kVcmpgtfp, kVcmpgtfp128}, CompareFloats<kRecordFloats>, kFloat, "cmpgt"},
    {{kVcmpbfp, kVcmpbfp128}, CompareFloats<kRecordBounds>, kCompareBounds},
    {{kVcmpequb}, Compare<kRecordBytes>, kCompare, "simde_mm_cmpeq_epi8", "u8"},
    {{kVcmpequh}, Compare<kRecordHalfwords>, kCompare, "simde_mm_cmpeq_epi16", "u16"},
    {{kVcmpequw, kVcmpequw128}, Compare<kRecordFloats>, kCompare, "simde_mm_cmpeq_epi32", "u32"},
    {{kVcmpgtsb}, Compare<kRecordBytes>, kCompare, "simde_mm_cmpgt_epi8", "u8"},
    {{kVcmpgtsh}, Compare<kRecordHalfwords>, kCompare, "simde_mm_cmpgt_epi16", "u16"},
    {{kVcmpgtsw}, Compare<kRecordWords>, kInteger, "simde_mm_cmpgt_epi32", "u32"},
    {{kVcmpgtub}, Compare<kRecordBytes>, kCompare, "qel::ppc::simde_mm_cmpgt_epu8", "u8"},
    {{kVcmpgtuh}, Compare<kRecordHalfwords>, kCompare, "qel::ppc::simde_mm_cmpgt_epu16", "u16"},
    {{kVcmpgtuw}, Compare<kRecordWords>, kCompareUnsignedWords},

    {{kVctsxs, kVcfpsxws128},
     Convert,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.s32, qel::ppc::simde_mm_vctsxs("
     "simde_mm_mul_ps(simde_mm_load_ps($v1.f32), simde_mm_set1_ps($x))));",
     "\tsimde_mm_store_si128((simde__m128i*)$v0.s32, qel::ppc::simde_mm_vctsxs("
     "simde_mm_load_ps($v1.f32)));"},
    {{kVctuxs, kVcfpuxws128},
     Convert,
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u32, qel::ppc::simde_mm_vctuxs("
     "simde_mm_mul_ps(simde_mm_load_ps($v1.f32), simde_mm_set1_ps($x))));",
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u32, qel::ppc::simde_mm_vctuxs("
     "simde_mm_load_ps($v1.f32)));"},
    {{kVcfsx, kVcsxwfp128},
     Convert,
     "\tsimde_mm_store_ps($v0.f32, simde_mm_mul_ps("
     "simde_mm_cvtepi32_ps(simde_mm_load_si128((simde__m128i*)$v1.u32)), "
     "simde_mm_castsi128_ps(simde_mm_set1_epi32(int($y)))));",
     "\tsimde_mm_store_ps($v0.f32, "
     "simde_mm_cvtepi32_ps(simde_mm_load_si128((simde__m128i*)$v1.u32)));"},
    {{kVcfux, kVcuxwfp128},
     Convert,
     "\tsimde_mm_store_ps($v0.f32, simde_mm_mul_ps("
     "qel::ppc::simde_mm_cvtepu32_ps_(simde_mm_load_si128((simde__m128i*)$v1.u32)), "
     "simde_mm_castsi128_ps(simde_mm_set1_epi32(int($y)))));",
     "\tsimde_mm_store_ps($v0.f32, "
     "qel::ppc::simde_mm_cvtepu32_ps_(simde_mm_load_si128((simde__m128i*)$v1.u32)));"},
};

}  // namespace

// The span refers to the table above and does not copy it; the table has static storage, so the
// reference stays valid. constinit makes the compiler reject anything but constant initialization,
// so static initializers elsewhere can already read the span. A const at namespace scope is local
// to its file unless an extern declaration comes before it, so that declaration must stay visible
// here.
constinit const std::span<const Emitter> kVectorArithmeticEmitters = kEmitters;

}  // namespace qel::codegen
