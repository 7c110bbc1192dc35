#include "codegen/builders/emitter.h"
#include "codegen/config/config.h"

// Fences, caches, traps, the machine state and the time base.

namespace qel::codegen {
namespace {

using enum InstructionId;

void Nothing(BuilderContext&, const Emitter&) {}

void Mfmsr(BuilderContext& builder, const Emitter& emitter) {
  if (!builder.environment.config->skip_msr) Line(builder, emitter);
}

// Guest code disables interrupts to keep every other thread out, with r13 as the operand, and
// enables them again from another register. The generated code holds a lock for that time.
void Mtmsrd(BuilderContext& builder, const Emitter& emitter) {
  if (builder.environment.config->skip_msr) return;
  builder.emit_text(emitter.text, builder.operand(0) == 13 ? "ENTER" : "LEAVE");
}

// Traps. Each simplified mnemonic has operands of its own, so the condition is read from the
// instruction word.

u32 TrapBits(const BuilderContext& builder) { return builder.insn.word >> 21 & 31; }
u32 TrapRegister(const BuilderContext& builder) { return builder.insn.word >> 16 & 31; }
i16 TrapImmediate(const BuilderContext& builder) { return static_cast<i16>(builder.insn.word); }

// Compares a register with an operand, given as a signed and as an unsigned expression. `width` is
// the width of the register views.
void EmitTrap(BuilderContext& builder, std::string_view width, std::string_view signed_operand,
              std::string_view unsigned_operand) {
  struct Comparison {
    u32 bit;
    char view;
    std::string_view text;
  };
  static constexpr Comparison kComparisons[] = {
      {0x10, 's', "<"}, {0x08, 's', ">"}, {0x04, 's', "=="}, {0x02, 'u', "<"}, {0x01, 'u', ">"},
  };
  const u32 bits = TrapBits(builder);
  if (bits == 0) return;
  if (bits == 31) return builder.emit_line("\tppc_trap(ctx, base, 0);");

  std::string condition;
  for (const Comparison& comparison : kComparisons) {
    if (!(bits & comparison.bit)) continue;
    condition +=
        fmt::format("{}{}.{}{} {} {}", condition.empty() ? "" : " || ",
                    builder.gpr(TrapRegister(builder)), comparison.view, width, comparison.text,
                    comparison.view == 's' ? signed_operand : unsigned_operand);
  }
  builder.emit_line("\tif ({}) ppc_trap(ctx, base, 0);", condition);
}

// tw and td; $x is the width.
void TrapOnRegister(BuilderContext& builder, const Emitter& emitter) {
  const std::string_view other = builder.gpr(builder.insn.word >> 11 & 31);
  EmitTrap(builder, emitter.x, fmt::format("{}.s{}", other, emitter.x),
           fmt::format("{}.u{}", other, emitter.x));
}

void Twi(BuilderContext& builder, const Emitter&) {
  const i32 immediate = TrapImmediate(builder);
  if (TrapBits(builder) == 31 && TrapRegister(builder) == 0) {
    // A service of the system, with its number as the immediate.
    builder.emit_line("\tppc_trap(ctx, base, {});", static_cast<u16>(immediate));
    return;
  }
  EmitTrap(builder, "32", fmt::format("{}", immediate),
           fmt::format("{}u", static_cast<u32>(immediate)));
}

void Tdi(BuilderContext& builder, const Emitter&) {
  const i64 immediate = TrapImmediate(builder);
  EmitTrap(builder, "64", fmt::format("{}ll", immediate),
           fmt::format("{}ull", static_cast<u64>(immediate)));
}

constexpr Emitter kEmitters[] = {
    {{kSync, kEieio}, Line, "\tstd::atomic_thread_fence(std::memory_order_seq_cst);"},
    {{kLwsync, kIsync}, Line, "\tstd::atomic_thread_fence(std::memory_order_acq_rel);"},

    {{kAttn, kNop}, Nothing},
    {{kDb16cyc, kCctpl, kCctpm, kCctph}, Nothing},
    {{kDcbf, kDcbst, kDcbt, kDcbtst}, Nothing},
    {{kDcbz},
     Line,
     "\t$ea = ($a0$g1.u32) & ~31;\n"
     "\tmemset((void*)QEL_RAW_ADDR($ea), 0, 32);"},
    {{kDcbzl},
     Line,
     "\t$ea = ($a0$g1.u32) & ~127;\n"
     "\tmemset((void*)QEL_RAW_ADDR($ea), 0, 128);"},

    {{kTw}, TrapOnRegister, {}, "32"},
    {{kTd}, TrapOnRegister, {}, "64"},
    {{kTwi}, Twi},
    {{kTdi}, Tdi},

    {{kMfmsr}, Mfmsr, "\t$g0.u64 = QEL_CHECK_GLOBAL_LOCK();"},
    {{kMtmsrd},
     Mtmsrd,
     "\tctx.msr = ($g0.u32 & 0x8020) | (ctx.msr & ~0x8020);\n"
     "\tQEL_$x_GLOBAL_LOCK();"},
    {{kMftb}, Line, "\t$g0.u64 = QEL_QUERY_TIMEBASE();"},
    {{kMftbu}, Line, "\t$g0.u64 = QEL_QUERY_TIMEBASE() >> 32;"},
};

}  // namespace

constinit const std::span<const Emitter> kSystemEmitters = kEmitters;

}  // namespace qel::codegen
