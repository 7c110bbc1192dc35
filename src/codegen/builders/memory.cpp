#include "codegen/builders/emitter.h"

// Loads and stores of the general-purpose and floating-point registers, and the load-reserve and
// store-conditional pairs. In the texts $x is the suffix of the accessor's name after "QEL_" or
// "QEL_MM_", and $y the view of the register.
//
// Operands are register, displacement, base, or register, base, index. The forms with update also
// write the address back to the base register, last, and read register 0 like any other. They write
// all 64 bits: the upper half is undefined for the guest, and a 64-bit load right after a 32-bit
// store stalls the host's processor in every function that creates a stack frame.

namespace qel::codegen {
namespace {

using enum InstructionId;

constexpr std::string_view kLoad = "\t$g0.u64 = QEL_$mmd$x($a2$i1);";
constexpr std::string_view kLoadIndexed = "\t$g0.u64 = QEL_$mmx$x($a1$g2.u32);";
constexpr std::string_view kLoadUpdate =
    "\t$ea = $i1 + $g2.u32;\n"
    "\t$g0.u64 = QEL_$x($ea);\n"
    "\t$g2.u64 = $ea;";
constexpr std::string_view kLoadUpdateIndexed =
    "\t$ea = $g1.u32 + $g2.u32;\n"
    "\t$g0.u64 = QEL_$x($ea);\n"
    "\t$g1.u64 = $ea;";

// Sign-extending: $y is the type that does it.
constexpr std::string_view kLoadAlgebraic = "\t$g0.s64 = $y(QEL_$x($a2$i1));";
constexpr std::string_view kLoadAlgebraicIndexed = "\t$g0.s64 = $y(QEL_$x($a1$g2.u32));";
constexpr std::string_view kLoadAlgebraicUpdate =
    "\t$ea = $i1 + $g2.u32;\n"
    "\t$g0.s64 = $y(QEL_$x($ea));\n"
    "\t$g2.u64 = $ea;";
constexpr std::string_view kLoadAlgebraicUpdateIndexed =
    "\t$ea = $g1.u32 + $g2.u32;\n"
    "\t$g0.s64 = $y(QEL_$x($ea));\n"
    "\t$g1.u64 = $ea;";

constexpr std::string_view kStore = "\tQEL_$mmd$x($a2$i1, $g0.$y);";
constexpr std::string_view kStoreIndexed = "\tQEL_$mmx$x($a1$g2.u32, $g0.$y);";
constexpr std::string_view kStoreUpdate =
    "\t$ea = $i1 + $g2.u32;\n"
    "\tQEL_$x($ea, $g0.$y);\n"
    "\t$g2.u64 = $ea;";
constexpr std::string_view kStoreUpdateIndexed =
    "\t$ea = $g1.u32 + $g2.u32;\n"
    "\tQEL_$mmx$x($ea, $g0.$y);\n"
    "\t$g1.u64 = $ea;";

void Stmw(BuilderContext& builder, const Emitter&) {
  const u32 first = builder.operand(0);
  if (builder.operand(2) == 0) {
    builder.emit_text("\t$ea = $i1;");
  } else {
    builder.emit_text("\t$ea = $g2.u32 + $i1;");
  }
  for (u32 source = first; source < 32; ++source) {
    builder.emit_line("\tQEL_STORE_U32({} + {}, {}.u32);", builder.ea(), 4 * (source - first),
                      builder.gpr(source));
  }
}

void LoadSingle(BuilderContext& builder, const Emitter& emitter) {
  Scalar(builder, emitter);
  builder.emit_text("\t$f0.f64 = qel::ppc::WidenSingle($s0.u32);");
  builder.floats.SetSingle(builder.operand(0));
}

// The reservation is the memory word that the load saw, in guest byte order: the store succeeds
// when the word is still the same. The load is volatile, because the compiler would move it out of
// a loop that only waits for another thread. $x is the width.
constexpr std::string_view kLoadReserved =
    "\t$ea = $a1$g2.u32;\n"
    "\t$reserved.u$x = *(volatile uint$x_t*)QEL_RAW_ADDR($ea);\n"
    "\t$g0.u64 = __builtin_bswap$x($reserved.u$x);";
constexpr std::string_view kStoreConditional =
    "\t$ea = $a1$g2.u32;\n"
    "\t$cr0.lt = 0;\n"
    "\t$cr0.gt = 0;\n"
    "\t$cr0.eq = "
    "reinterpret_cast<std::atomic<uint$x_t>*>(QEL_RAW_ADDR($ea))->compare_exchange_strong("
    "$reserved.u$x, __builtin_bswap$x($g0.u$x), std::memory_order_acq_rel, "
    "std::memory_order_acquire);";

constexpr Emitter kEmitters[] = {
    {{kLbz}, Line, kLoad, "LOAD_U8"},
    {{kLhz}, Line, kLoad, "LOAD_U16"},
    {{kLwz}, Line, kLoad, "LOAD_U32"},
    {{kLd}, Line, kLoad, "LOAD_U64"},
    {{kLbzx}, Line, kLoadIndexed, "LOAD_U8"},
    {{kLhzx}, Line, kLoadIndexed, "LOAD_U16"},
    {{kLwzx}, Line, kLoadIndexed, "LOAD_U32"},
    {{kLdx}, Line, kLoadIndexed, "LOAD_U64"},
    {{kLbzu}, Line, kLoadUpdate, "LOAD_U8"},
    {{kLhzu}, Line, kLoadUpdate, "LOAD_U16"},
    {{kLwzu}, Line, kLoadUpdate, "LOAD_U32"},
    {{kLdu}, Line, kLoadUpdate, "LOAD_U64"},
    {{kLbzux}, Line, kLoadUpdateIndexed, "LOAD_U8"},
    {{kLhzux}, Line, kLoadUpdateIndexed, "LOAD_U16"},
    {{kLwzux}, Line, kLoadUpdateIndexed, "LOAD_U32"},
    {{kLdux}, Line, kLoadUpdateIndexed, "LOAD_U64"},

    {{kLha}, Line, kLoadAlgebraic, "LOAD_U16", "int16_t"},
    {{kLwa}, Line, kLoadAlgebraic, "LOAD_U32", "int32_t"},
    {{kLhax}, Line, kLoadAlgebraicIndexed, "LOAD_U16", "int16_t"},
    {{kLwax}, Line, kLoadAlgebraicIndexed, "LOAD_U32", "int32_t"},
    {{kLhau}, Line, kLoadAlgebraicUpdate, "LOAD_U16", "int16_t"},
    {{kLhaux}, Line, kLoadAlgebraicUpdateIndexed, "LOAD_U16", "int16_t"},
    {{kLwaux}, Line, kLoadAlgebraicUpdateIndexed, "LOAD_U32", "int32_t"},

    {{kLhbrx}, Line, "\t$g0.u64 = __builtin_bswap16(QEL_$mmxLOAD_U16($a1$g2.u32));"},
    {{kLwbrx},
     Line,
     "\t$g0.u64 = ppc_reversed_word_(__builtin_bswap32(QEL_$mmxLOAD_U32($a1$g2.u32)));"},

    {{kStb}, Line, kStore, "STORE_U8", "u8"},
    {{kSth}, Line, kStore, "STORE_U16", "u16"},
    {{kStw}, Line, kStore, "STORE_U32", "u32"},
    {{kStd}, Line, kStore, "STORE_U64", "u64"},
    {{kStbx}, Line, kStoreIndexed, "STORE_U8", "u8"},
    {{kSthx}, Line, kStoreIndexed, "STORE_U16", "u16"},
    {{kStwx}, Line, kStoreIndexed, "STORE_U32", "u32"},
    {{kStdx}, Line, kStoreIndexed, "STORE_U64", "u64"},
    {{kStbu}, Line, kStoreUpdate, "STORE_U8", "u8"},
    {{kSthu}, Line, kStoreUpdate, "STORE_U16", "u16"},
    {{kStwu}, Line, kStoreUpdate, "STORE_U32", "u32"},
    {{kStdu}, Line, kStoreUpdate, "STORE_U64", "u64"},
    {{kStbux}, Line, kStoreUpdateIndexed, "STORE_U8", "u8"},
    {{kSthux}, Line, kStoreUpdateIndexed, "STORE_U16", "u16"},
    {{kStwux}, Line, kStoreUpdateIndexed, "STORE_U32", "u32"},
    {{kStdux}, Line, kStoreUpdateIndexed, "STORE_U64", "u64"},

    {{kSthbrx}, Line, "\tQEL_$mmxSTORE_U16($a1$g2.u32, __builtin_bswap16($g0.u16));"},
    {{kStwbrx}, Line, "\tQEL_$mmxSTORE_U32($a1$g2.u32, __builtin_bswap32($g0.u32));"},
    {{kStmw}, Stmw},

    {{kLfs}, LoadSingle, "\t$s0.u32 = QEL_LOAD_U32($a2$i1);"},
    {{kLfsx}, LoadSingle, "\t$s0.u32 = QEL_LOAD_U32($a1$g2.u32);"},
    {{kLfsu},
     LoadSingle,
     "\t$ea = $i1 + $g2.u32;\n"
     "\t$s0.u32 = QEL_LOAD_U32($ea);\n"
     "\t$g2.u64 = $ea;"},
    {{kLfsux},
     LoadSingle,
     "\t$ea = $g1.u32 + $g2.u32;\n"
     "\t$s0.u32 = QEL_LOAD_U32($ea);\n"
     "\t$g1.u64 = $ea;"},
    {{kLfd}, Double, "\t$f0.u64 = QEL_LOAD_U64($a2$i1);"},
    {{kLfdx}, Double, "\t$f0.u64 = QEL_LOAD_U64($a1$g2.u32);"},
    {{kLfdu}, Double, "\t$ea = $i1 + $g2.u32;\n\t$f0.u64 = QEL_LOAD_U64($ea);\n\t$g2.u64 = $ea;"},
    {{kLfdux},
     Double,
     "\t$ea = $g1.u32 + $g2.u32;\n\t$f0.u64 = QEL_LOAD_U64($ea);\n\t$g1.u64 = $ea;"},

    {{kStfs}, Scalar, "\tQEL_$mmdSTORE_U32($a2$i1, $w0);"},
    {{kStfsx}, Scalar, "\tQEL_$mmxSTORE_U32($a1$g2.u32, $w0);"},
    {{kStfsu},
     Scalar,
     "\t$ea = $i1 + $g2.u32;\n"
     "\tQEL_STORE_U32($ea, $w0);\n"
     "\t$g2.u64 = $ea;"},
    {{kStfsux},
     Scalar,
     "\t$ea = $g1.u32 + $g2.u32;\n"
     "\tQEL_$mmxSTORE_U32($ea, $w0);\n"
     "\t$g1.u64 = $ea;"},
    {{kStfd}, Scalar, "\tQEL_$mmdSTORE_U64($a2$i1, $f0.u64);"},
    {{kStfdx}, Scalar, "\tQEL_$mmxSTORE_U64($a1$g2.u32, $f0.u64);"},
    {{kStfdu}, Scalar, "\t$ea = $i1 + $g2.u32;\n\tQEL_STORE_U64($ea, $f0.u64);\n\t$g2.u64 = $ea;"},
    {{kStfdux},
     Scalar,
     "\t$ea = $g1.u32 + $g2.u32;\n\tQEL_STORE_U64($ea, $f0.u64);\n\t$g1.u64 = $ea;"},
    {{kStfiwx}, Scalar, "\tQEL_$mmxSTORE_U32($a1$g2.u32, $f0.u32);"},

    {{kLwarx}, Line, kLoadReserved, "32"},
    {{kLdarx}, Line, kLoadReserved, "64"},
    {{kStwcx}, Line, kStoreConditional, "32"},
    {{kStdcx}, Line, kStoreConditional, "64"},
};

}  // namespace

constinit const std::span<const Emitter> kMemoryEmitters = kEmitters;

}  // namespace qel::codegen
