#include "codegen/builders/emitter.h"

// Integer comparisons and the logic of condition bits.

namespace qel::codegen {
namespace {

using enum InstructionId;

constexpr std::string_view kCompare = "\t$c0.compare<$x>($g1.$y, $g2.$y, $xer);";
constexpr std::string_view kCompareSigned = "\t$c0.compare<$x>($g1.$y, $i2, $xer);";
constexpr std::string_view kCompareUnsigned = "\t$c0.compare<$x>($g1.$y, $u2, $xer);";

constexpr Emitter kEmitters[] = {
    {{kCmpw}, Line, kCompare, "int32_t", "s32"},
    {{kCmplw}, Line, kCompare, "uint32_t", "u32"},
    {{kCmpd}, Line, kCompare, "int64_t", "s64"},
    {{kCmpld}, Line, kCompare, "uint64_t", "u64"},
    {{kCmpwi}, Line, kCompareSigned, "int32_t", "s32"},
    {{kCmplwi}, Line, kCompareUnsigned, "uint32_t", "u32"},
    {{kCmpdi}, Line, kCompareSigned, "int64_t", "s64"},
    {{kCmpldi}, Line, kCompareUnsigned, "uint64_t", "u64"},

    // The bits are numbers 0 and 1, so they are negated as conditions, never bit by bit.
    {{kCrand}, Line, "\t$b0 = $b1 & $b2;"},
    {{kCrandc}, Line, "\t$b0 = $b1 & !($b2);"},
    {{kCrnand}, Line, "\t$b0 = !($b1 & $b2);"},
    {{kCror}, Line, "\t$b0 = $b1 | $b2;"},
    {{kCrorc}, Line, "\t$b0 = $b1 | !($b2);"},
    {{kCrnor}, Line, "\t$b0 = !($b1 | $b2);"},
    {{kCrxor}, Line, "\t$b0 = $b1 ^ $b2;"},
    {{kCreqv}, Line, "\t$b0 = !($b1 ^ $b2);"},
};

}  // namespace

constinit const std::span<const Emitter> kCompareEmitters = kEmitters;

}  // namespace qel::codegen
