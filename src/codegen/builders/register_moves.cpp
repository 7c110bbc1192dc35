/*
 * Writes the C++ for loading immediates and for copies between general registers and the link,
 * count, condition, XER and floating-point status registers. Plain copies are text templates.
 * Field masks are resolved while generating, so the output holds only constants. Some functions
 * also update what the builder knows about a register, such as its device address mark, after
 * writing the text.
 */
#include <bit>

#include "codegen/builders/emitter.h"
#include "codegen/config/config.h"

// Immediates and copies between registers. The condition register as a whole is a word with field 0
// in front.

namespace qel::codegen {
namespace {

using enum InstructionId;

// The guest counts bits from the most significant, so shifting this right by n selects bit n.
constexpr u32 kFirstBit = 0x80000000;

void Lis(BuilderContext& builder, const Emitter&) {
  const u32 target = builder.operand(0);
  const u32 half = builder.operand(1);
  // The signed cast extends the word to 64 bits: a half of 0x8000 gives -2147483648, which sets
  // the whole upper half.
  builder.emit_line("\t{}.s64 = {};", builder.gpr(target), static_cast<i32>(half << 16));
  builder.set_mmio_base(target, IsMmioUpperHalf(half & 0xFFFF));
}

void Mr(BuilderContext& builder, const Emitter& emitter) {
  Integer(builder, emitter);
  builder.set_mmio_base(builder.operand(0), builder.is_mmio_base(builder.operand(1)));
}

void LinkRegister(BuilderContext& builder, const Emitter& emitter) {
  // With skip_lr set neither direction writes anything, so the target of a mflr keeps its old
  // value.
  if (!builder.environment.config->skip_lr) Line(builder, emitter);
}

void Mfcr(BuilderContext& builder, const Emitter&) {
  for (u32 bit = 0; bit < 32; ++bit) {
    // Bit 0 assigns and the others OR into the result, which clears the old register first. Bit 5,
    // for example, is the second flag of field 1 and contributes 0x4000000.
    builder.emit_line("\t{}.u64 {}= {}.{} ? 0x{:X} : 0;", builder.gpr(builder.operand(0)),
                      bit == 0 ? "" : "|", builder.cr(bit / 4), kConditionBits[bit % 4],
                      kFirstBit >> bit);
  }
}

// Reads one field, the first that the mask selects.
void Mfocrf(BuilderContext& builder, const Emitter&) {
  const u32 mask = builder.operand(1);
  // A mask of 0x20 has two leading zeros, so it selects field 2 and a shift of 20. An empty mask
  // would count 8 and make the shift wrap below zero, hence the separate case.
  const u32 field = mask == 0 ? 0 : std::countl_zero(static_cast<u8>(mask));
  const u32 shift = 28 - 4 * field;
  const std::string_view cr = builder.cr(field);
  builder.emit_line(
      "\t{}.u64 = uint32_t(({}.lt << {}) | ({}.gt << {}) | ({}.eq << {}) | ({}.so << {}));",
      builder.gpr(builder.operand(0)), cr, shift + 3, cr, shift + 2, cr, shift + 1, cr, shift);
}

void WriteConditionFields(BuilderContext& builder, u32 mask, u32 source) {
  for (u32 bit = 0; bit < 32; ++bit) {
    // The mask's 0x80 stands for field 0 and its 0x01 for field 7. Fields that are not selected
    // get no code and keep their flags.
    if (!(mask & 0x80 >> bit / 4)) continue;
    builder.emit_line("\t{}.{} = ({}.u32 & 0x{:X}) != 0;", builder.cr(bit / 4),
                      kConditionBits[bit % 4], builder.gpr(source), kFirstBit >> bit);
  }
}

void Mtcr(BuilderContext& builder, const Emitter&) {
  WriteConditionFields(builder, 0xFF, builder.operand(0));
}

void Mtcrf(BuilderContext& builder, const Emitter&) {
  WriteConditionFields(builder, builder.operand(0), builder.operand(1));
}

void Mffs(BuilderContext& builder, const Emitter& emitter) {
  Line(builder, emitter);
  builder.floats.SetDouble(builder.operand(0));
}

// Each bit of the mask selects four bits of the register.
void Mtfsf(BuilderContext& builder, const Emitter&) {
  u32 mask = 0;
  for (u32 field = 0; field < 8; ++field) {
    // An operand of 0x81 selects the first and last fields and gives 0xF000000F.
    if (builder.operand(0) & 0x80 >> field) mask |= 0xF0000000 >> 4 * field;
  }
  const std::string_view source = builder.fpr(builder.operand(1));
  if (mask == 0xFFFFFFFF) {
    builder.emit_mode_change(fmt::format("ctx.fpscr.storeFromGuest({}.u32)", source));
  } else {
    // The status bits outside the mask are read back and merged in, so they survive the write; the
    // full mask above needs no such read.
    builder.emit_mode_change(fmt::format(
        "ctx.fpscr.storeFromGuest((ctx.fpscr.loadFromHost() & 0x{:08X}) | ({}.u32 & 0x{:08X}))",
        ~mask, source, mask));
  }
}

// The XER rows mirror each other: so, ov and ca sit in bits 31, 30 and 29 of the word, matching
// 0x80000000, 0x40000000 and 0x20000000.
constexpr Emitter kEmitters[] = {
    {{kLi}, Line, "\t$g0.s64 = $i1;"},
    {{kLis}, Lis},
    {{kMr}, Mr, "\t$g0.u64 = $g1.u64;"},

    {{kMflr}, LinkRegister, "\t$g0.u64 = ctx.lr;"},
    {{kMtlr}, LinkRegister, "\tctx.lr = $g0.u64;"},
    {{kMfctr}, Line, "\t$g0.u64 = $ctr.u64;"},
    {{kMtctr}, Line, "\t$ctr.u64 = $g0.u64;"},
    {{kMfxer}, Line, "\t$g0.u64 = uint32_t(($xer.so << 31) | ($xer.ov << 30) | ($xer.ca << 29));"},
    {{kMtxer},
     Line,
     "\t$xer.so = ($g0.u64 & 0x80000000) != 0;\n"
     "\t$xer.ov = ($g0.u64 & 0x40000000) != 0;\n"
     "\t$xer.ca = ($g0.u64 & 0x20000000) != 0;"},

    {{kMcrf}, Line, "\t$c0 = $c1;"},
    {{kMfcr}, Mfcr},
    {{kMfocrf}, Mfocrf},
    {{kMtcr}, Mtcr},
    {{kMtcrf, kMtocrf}, Mtcrf},

    {{kMffs}, Mffs, "\t$f0.u64 = ctx.fpscr.loadFromHost();"},
    {{kMtfsf}, Mtfsf},
};

}  // namespace

constinit const std::span<const Emitter> kRegisterMoveEmitters = kEmitters;

}  // namespace qel::codegen
