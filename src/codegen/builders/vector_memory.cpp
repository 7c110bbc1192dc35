#include "codegen/builders/emitter.h"

// Vector loads and stores. A register holds its 16 bytes in reverse order, so a block is
// byte-shuffled between memory and register, and elements are counted from the register's end.
// Loads are volatile, because the compiler would move them out of a loop that only waits for
// another thread. Operands are register, base, index.

namespace qel::codegen {
namespace {

using enum InstructionId;

constexpr std::string_view kLoadBlock =
    "\t$ea = ($a1$g2.u32) & ~0xF;\n"
    "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, simde_mm_shuffle_epi8("
    "*(volatile simde__m128i*)QEL_RAW_ADDR($ea), "
    "simde_mm_load_si128((simde__m128i*)VectorMaskL)));";
constexpr std::string_view kStoreBlock =
    "\t$ea = ($a1$g2.u32) & ~0xF;\n"
    "\tsimde_mm_store_si128((simde__m128i*)QEL_RAW_ADDR($ea), simde_mm_shuffle_epi8("
    "simde_mm_load_si128((simde__m128i*)$v0.u8), "
    "simde_mm_load_si128((simde__m128i*)VectorMaskL)));";

// $x is the table.
constexpr std::string_view kLoadShiftControl =
    "\t$temp.u32 = $a1$g2.u32;\n"
    "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, "
    "simde_mm_load_si128((simde__m128i*)&$x[($temp.u32 & 0xF) * 16]));";

constexpr Emitter kEmitters[] = {
    // The guest leaves all but the addressed element open, so element loads take the whole block.
    {{kLvx, kLvxl, kLvx128, kLvxl128, kLvebx, kLvehx, kLvewx, kLvewx128}, Line, kLoadBlock},
    {{kStvx, kStvxl, kStvx128, kStvxl128}, Line, kStoreBlock},

    // An unaligned load or store is a left one at its address and a right one 16 bytes further on.
    // The right load at an aligned address loads nothing and must not touch memory.
    {{kLvlx, kLvlxl, kLvlx128, kLvlxl128},
     Line,
     "\t$temp.u32 = $a1$g2.u32;\n"
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, simde_mm_shuffle_epi8("
     "*(volatile simde__m128i*)QEL_RAW_ADDR($temp.u32 & ~0xF), "
     "simde_mm_load_si128((simde__m128i*)&VectorMaskL[($temp.u32 & 0xF) * 16])));"},
    {{kLvrx, kLvrxl, kLvrx128, kLvrxl128},
     Line,
     "\t$temp.u32 = $a1$g2.u32;\n"
     "\tsimde_mm_store_si128((simde__m128i*)$v0.u8, $temp.u32 & 0xF ? simde_mm_shuffle_epi8("
     "*(volatile simde__m128i*)QEL_RAW_ADDR($temp.u32 & ~0xF), "
     "simde_mm_load_si128((simde__m128i*)&VectorMaskR[($temp.u32 & 0xF) * 16])) : "
     "simde_mm_setzero_si128());"},
    {{kStvlx, kStvlxl, kStvlx128, kStvlxl128},
     Line,
     "\t$ea = $a1$g2.u32;\n"
     "\tfor (size_t i = 0; i < (16 - ($ea & 0xF)); i++)\n"
     "\t\tQEL_STORE_U8($ea + i, $v0.u8[15 - i]);"},
    {{kStvrx, kStvrxl, kStvrx128, kStvrxl128},
     Line,
     "\t$ea = $a1$g2.u32;\n"
     "\tfor (size_t i = 0; i < ($ea & 0xF); i++)\n"
     "\t\tQEL_STORE_U8($ea - i - 1, $v0.u8[i]);"},

    {{kStvebx},
     Line,
     "\t$ea = $a1$g2.u32;\n"
     "\tQEL_STORE_U8($ea, $v0.u8[15 - ($ea & 0xF)]);"},
    {{kStvehx},
     Line,
     "\t$ea = ($a1$g2.u32) & ~0x1;\n"
     "\tQEL_STORE_U16($ea, $v0.u16[7 - (($ea & 0xF) >> 1)]);"},
    {{kStvewx, kStvewx128},
     Line,
     "\t$ea = ($a1$g2.u32) & ~0x3;\n"
     "\tQEL_STORE_U32($ea, $v0.u32[3 - (($ea & 0xF) >> 2)]);"},

    {{kLvsl, kLvsl128}, Line, kLoadShiftControl, "VectorShiftTableL"},
    {{kLvsr, kLvsr128}, Line, kLoadShiftControl, "VectorShiftTableR"},
};

}  // namespace

constinit const std::span<const Emitter> kVectorMemoryEmitters = kEmitters;

}  // namespace qel::codegen
