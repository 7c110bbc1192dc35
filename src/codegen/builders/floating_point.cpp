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

constexpr Emitter kEmitters[] = {
    // On the bits, so that these also hold for what is not a number.
    {{kFabs}, Scalar, "\t$f0.u64 = $f1.u64 & ~0x8000000000000000;"},
    {{kFnabs}, Scalar, "\t$f0.u64 = $f1.u64 | 0x8000000000000000;"},
    {{kFneg}, Scalar, "\t$f0.u64 = $f1.u64 ^ 0x8000000000000000;"},
    {{kFmr}, Scalar, "\t$f0.f64 = $f1.f64;"},

    {{kFrsp}, Scalar, "\t$f0.f64 = double(float($f1.f64));"},
    {{kFcfid}, Scalar, "\t$f0.f64 = double($f1.s64);"},
    {{kFctid}, Scalar, kToDoubleword, "cvtsd"},
    {{kFctidz}, Scalar, kToDoubleword, "cvttsd"},
    {{kFctiw}, Scalar, kToWord, "cvtsd"},
    {{kFctiwz}, Scalar, kToWord, "cvttsd"},

    {{kFres}, Scalar, "\t$f0.f64 = double(float(1.0 / $f1.f64));"},
    {{kFrsqrte}, Scalar, "\t$f0.f64 = double(float(1.0 / sqrt($f1.f64)));"},
    {{kFsqrt}, Scalar, "\t$f0.f64 = sqrt($f1.f64);"},
    {{kFsqrts}, Scalar, "\t$f0.f64 = double(float(sqrt($f1.f64)));"},

    {{kFcmpu, kFcmpo}, Compare, "\t$c0.compare($n1, $n2);"},
    {{kFsel}, Scalar, "\t$f0.f64 = $f1.f64 >= 0.0 ? $f2.f64 : $f3.f64;"},

    {{kFadd}, Scalar, "\t$f0.f64 = $n1 + $n2;"},
    {{kFadds}, Scalar, "\t$f0.f64 = double(float($n1 + $n2));"},
    {{kFsub}, Scalar, "\t$f0.f64 = $n1 - $n2;"},
    {{kFsubs}, Scalar, "\t$f0.f64 = double(float($n1 - $n2));"},
    {{kFmul}, Scalar, "\t$f0.f64 = $n1 * $n2;"},
    {{kFmuls}, Scalar, "\t$f0.f64 = double(float($n1 * $n2));"},
    {{kFdiv}, Scalar, "\t$f0.f64 = $n1 / $n2;"},
    {{kFdivs}, Scalar, "\t$f0.f64 = double(float($n1 / $n2));"},

    {{kFmadd}, Scalar, "\t$f0.f64 = std::fma($n1, $n2, $n3);"},
    {{kFmadds}, Scalar, "\t$f0.f64 = qel::ppc::MultiplyAdd($n1, $n2, $n3);"},
    {{kFmsub}, Scalar, "\t$f0.f64 = std::fma($n1, $n2, -$n3);"},
    {{kFmsubs}, Scalar, "\t$f0.f64 = qel::ppc::MultiplySubtract($n1, $n2, $n3);"},
    {{kFnmadd}, Scalar, "\t$f0.f64 = -std::fma($n1, $n2, $n3);"},
    {{kFnmadds}, Scalar, "\t$f0.f64 = -qel::ppc::MultiplyAdd($n1, $n2, $n3);"},
    {{kFnmsub}, Scalar, "\t$f0.f64 = -std::fma($n1, $n2, -$n3);"},
    {{kFnmsubs}, Scalar, "\t$f0.f64 = -qel::ppc::MultiplySubtract($n1, $n2, $n3);"},
};

}  // namespace

constinit const std::span<const Emitter> kFloatingPointEmitters = kEmitters;

}  // namespace qel::codegen
