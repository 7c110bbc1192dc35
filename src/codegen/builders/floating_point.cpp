#include "codegen/builders/emitter.h"
#include "codegen/config/config.h"

// Scalar floating point. A single-precision result is computed in double precision and rounded once
// more, which is harmless for all but the multiply-adds. Their operands are in assembler order: the
// factors, then the addend.

namespace qel::codegen {
namespace {

using enum InstructionId;

// $x is the host's conversion. It returns the smallest integer for what it cannot convert, which is
// right only for numbers that are too small.
constexpr std::string_view kToDoubleword =
    "\t$f0.s64 = std::isnan($f1.f64) ? int64_t(0x8000000000000000ULL) : ($f1.f64 >= "
    "double(LLONG_MAX)) ? "
    "LLONG_MAX : simde_mm_$x_si64(simde_mm_load_sd(&$f1.f64));";
constexpr std::string_view kToWord =
    "\t$f0.s64 = std::isnan($f1.f64) ? int64_t(0x80000000U) : ($f1.f64 >= double(INT_MAX)) ? "
    "INT_MAX : simde_mm_$x_si32(simde_mm_load_sd(&$f1.f64));";

// Calls preserve the fields 2 to 4. The compiler would otherwise compare only where the result is
// used, after a call that may have changed the floating-point mode.
void Compare(BuilderContext& builder, const Emitter& emitter) {
  Scalar(builder, emitter);
  const u32 field = builder.operand(0);
  const bool is_preserved = field >= 2 && field <= 4;
  if (is_preserved && builder.environment.config->cr_as_local) {
    builder.emit_text("\tppc_settle($c0);");
  }
}

// The text is the result before it is rounded to a float.
void Single(BuilderContext& builder, const Emitter& emitter) {
  builder.set_flush_mode(false);
  builder.append_text("\t$s0.f32 = float(");
  builder.append_text(emitter.text);
  builder.emit_text(");\n\t$f0.f64 = double($s0.f32);");
  builder.floats.SetSingle(builder.operand(0));
}

// The result is one of these operands, perhaps with another sign. `x` is the text for the locals
// that hold them as floats. It comes first, and so must not change what the other text reads.
template <std::size_t... kOperands>
void Move(BuilderContext& builder, const Emitter& emitter) {
  const u32 sources = ((u32{1} << builder.operand(kOperands)) | ...);
  builder.set_flush_mode(false);
  const std::size_t start = builder.out.size();
  builder.emit_text(emitter.x);
  builder.floats.KeepForSingles(sources, start, builder.out);
  builder.emit_text(emitter.text);
  builder.floats.SetSingle(builder.operand(0), sources);
}

constexpr Emitter kEmitters[] = {
    // On the bits, so that these also hold for what is not a number.
    {{kFabs},
     Move<1>,
     "\t$f0.u64 = $f1.u64 & ~0x8000000000000000;",
     "\t$s0.u32 = $s1.u32 & ~0x80000000;"},
    {{kFnabs},
     Move<1>,
     "\t$f0.u64 = $f1.u64 | 0x8000000000000000;",
     "\t$s0.u32 = $s1.u32 | 0x80000000;"},
    {{kFneg},
     Move<1>,
     "\t$f0.u64 = $f1.u64 ^ 0x8000000000000000;",
     "\t$s0.u32 = $s1.u32 ^ 0x80000000;"},
    {{kFmr}, Move<1>, "\t$f0.f64 = $f1.f64;", "\t$s0.f32 = $s1.f32;"},
    {{kFsel},
     Move<2, 3>,
     "\t$f0.f64 = $f1.f64 >= 0.0 ? $f2.f64 : $f3.f64;",
     "\t$s0.f32 = $f1.f64 >= 0.0 ? $s2.f32 : $s3.f32;"},

    // Reads the register itself: of a float that is widened and narrowed again, the compiler leaves
    // nothing, so a signalling NaN would stay one.
    {{kFrsp}, Single, "$f1.f64"},
    {{kFcfid}, Double, "\t$f0.f64 = double($f1.s64);"},
    {{kFctid}, Double, kToDoubleword, "cvtsd"},
    {{kFctidz}, Double, kToDoubleword, "cvttsd"},
    {{kFctiw}, Double, kToWord, "cvtsd"},
    {{kFctiwz}, Double, kToWord, "cvttsd"},

    {{kFres}, Single, "1.0 / $n1"},
    {{kFrsqrte}, Single, "1.0 / sqrt($n1)"},
    {{kFsqrt}, Double, "\t$f0.f64 = sqrt($n1);"},
    {{kFsqrts}, Single, "sqrt($n1)"},

    {{kFcmpu, kFcmpo}, Compare, "\t$c0.compare($n1, $n2);"},

    {{kFadd}, Double, "\t$f0.f64 = $n1 + $n2;"},
    {{kFadds}, Single, "$n1 + $n2"},
    {{kFsub}, Double, "\t$f0.f64 = $n1 - $n2;"},
    {{kFsubs}, Single, "$n1 - $n2"},
    {{kFmul}, Double, "\t$f0.f64 = $n1 * $n2;"},
    {{kFmuls}, Single, "$n1 * $n2"},
    {{kFdiv}, Double, "\t$f0.f64 = $n1 / $n2;"},
    {{kFdivs}, Single, "$n1 / $n2"},

    {{kFmadd}, Double, "\t$f0.f64 = std::fma($n1, $n2, $n3);"},
    {{kFmadds}, Single, "qel::ppc::MultiplyAdd($n1, $n2, $n3)"},
    {{kFmsub}, Double, "\t$f0.f64 = std::fma($n1, $n2, -$n3);"},
    {{kFmsubs}, Single, "qel::ppc::MultiplySubtract($n1, $n2, $n3)"},
    {{kFnmadd}, Double, "\t$f0.f64 = -std::fma($n1, $n2, $n3);"},
    {{kFnmadds}, Single, "-qel::ppc::MultiplyAdd($n1, $n2, $n3)"},
    {{kFnmsub}, Double, "\t$f0.f64 = -std::fma($n1, $n2, -$n3);"},
    {{kFnmsubs}, Single, "-qel::ppc::MultiplySubtract($n1, $n2, $n3)"},
};

}  // namespace

constinit const std::span<const Emitter> kFloatingPointEmitters = kEmitters;

}  // namespace qel::codegen
