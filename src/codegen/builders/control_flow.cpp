/*
 * Writes the C++ for the guest's branches, calls, returns and jump tables. A handler asks the
 * function graph what its target is and appends a goto, a call or a fatal error to the builder's
 * text. Beside the text it records steps in `builder.floats`, from which the floating-point state
 * at the labels is solved once the function is complete, so a goto, a call and a finished switch
 * need their step too.
 */
#include <qel/logging.h>

#include <set>

#include "codegen/analysis/function_graph.h"
#include "codegen/builders/emitter.h"
#include "codegen/config/config.h"
#include "codegen/log.h"

// Branches. Inside a function they become jumps to labels, between functions calls. A branch that
// does not link ends the generated function after its call, as the guest's callee returns to the
// caller's caller.

namespace qel::codegen {
namespace {

using enum InstructionId;

BranchTarget Classify(const BuilderContext& builder, u32 target, BranchTarget to_self) {
  return builder.environment.graph->classifyBranchTarget(target, builder.function.address, to_self);
}

bool IsInFunction(const BuilderContext& builder, u32 address) {
  // The subtraction is unsigned, so one comparison covers both ends. For a function at 0x1000 of
  // size 0x100, 0x10FC gives 0xFC and is inside, 0x1100 gives 0x100 and is not, and 0xFFC wraps to
  // 0xFFFFFFFC and is not either.
  return address - builder.function.address < builder.function.size;
}

void EmitLinkRegister(BuilderContext& builder) {
  if (builder.environment.config->skip_lr) return;
  builder.emit_line("\tctx.lr = 0x{:X};", builder.address + 4);
}

void EmitGoto(BuilderContext& builder, u32 target) {
  builder.emit_line("\tgoto loc_{:X};", builder.label(target));
  builder.floats.End();
}

void B(BuilderContext& builder, const Emitter&) {
  const u32 target = builder.operand(0);
  const BranchTarget kind = Classify(builder, target, BranchTarget::kLabel);
  // An address that the graph cannot classify but that lies in the function's range is also a
  // goto. If no block holds it, FunctionEmitter adds its label at the end with a fatal error.
  if (kind == BranchTarget::kLabel ||
      (kind == BranchTarget::kUnknown && IsInFunction(builder, target))) {
    return EmitGoto(builder, target);
  }
  if (kind == BranchTarget::kUnknown) {
    QEL_LOG_WARN(log::codegen, "Unresolved b target 0x{:08X} from 0x{:08X}", target,
                 builder.address);
  }
  builder.emit_function_call(target);
  builder.emit_return();
}

void Bl(BuilderContext& builder, const Emitter&) {
  const u32 target = builder.operand(0);
  // The guest's bl sets the register even where it only jumps within the function, so this comes
  // before the target's kind matters.
  EmitLinkRegister(builder);
  // The label pass asks the graph with the same arguments in JumpsToLabel. If the two differed, a
  // goto could lead to an address that got no label in its place.
  switch (Classify(builder, target, BranchTarget::kFunction)) {
    case BranchTarget::kLabel:
      EmitGoto(builder, target);
      break;
    case BranchTarget::kFunction:
    case BranchTarget::kImport:
      builder.emit_function_call(target);
      builder.floats.Forget();
      break;
    case BranchTarget::kUnknown:
      QEL_LOG_ERROR(log::codegen, "Unresolved bl target 0x{:08X} from 0x{:08X}", target,
                    builder.address);
      builder.emit_line("\t// ERROR: unresolved bl target 0x{:08X}", target);
      builder.emit_line("\tQEL_FATAL(\"Unresolved call from 0x{:08X} to 0x{:08X}\");",
                        builder.address, target);
      break;
  }
}

void Blr(BuilderContext& builder, const Emitter&) { builder.emit_return(); }

// The link register is the target and also takes the return address.
void Blrl(BuilderContext& builder, const Emitter&) {
  // The target is saved before the next line can overwrite it. The braces give old_lr a scope of
  // its own, so a second blrl does not declare it again and no goto crosses its initialization.
  builder.emit_line("\t{{ auto old_lr = ctx.lr;");
  EmitLinkRegister(builder);
  builder.emit_line("\tQEL_CALL_INDIRECT_FUNC(uint32_t(old_lr)); }}");
  builder.floats.Forget();
}

void Bctrl(BuilderContext& builder, const Emitter&) {
  EmitLinkRegister(builder);
  builder.emit_text("\tQEL_CALL_INDIRECT_FUNC($ctr.u32);");
  builder.floats.Forget();
}

void EmitCase(BuilderContext& builder, u32 target) {
  // Only a table with an index register gets here with zero, as the switch over addresses skips
  // it. The case stays, so that the numbering still matches the table.
  if (target == 0) {
    builder.emit_line("\t\tQEL_FATAL(\"Switch case without a target at bctr 0x{:08X}\");",
                      builder.address);
    return;
  }
  switch (Classify(builder, target, BranchTarget::kLabel)) {
    case BranchTarget::kLabel:
      builder.emit_line("\t\tgoto loc_{:X};", builder.label(target));
      break;
    case BranchTarget::kFunction:
    case BranchTarget::kImport:
      builder.emit_call("\t\t", *builder.environment.graph->getFunction(target));
      builder.emit_line("\t\treturn;");
      break;
    case BranchTarget::kUnknown:
      QEL_LOG_ERROR(log::codegen, "Jump target 0x{:08X} unresolved at bctr 0x{:08X}", target,
                    builder.address);
      builder.emit_line("\t\tQEL_FATAL(\"Jump target 0x{:08X} unresolved at bctr 0x{:08X}\");",
                        target, builder.address);
      break;
  }
}

// The guest has computed the target itself, so a table that was misread cannot select a wrong case.
void EmitSwitchOverAddresses(BuilderContext& builder, const JumpTable& table) {
  builder.emit_text("\tswitch ($ctr.u32) {");
  // The set drops repeated targets, since C++ rejects two equal case labels: {0x200, 0x100, 0x200}
  // gives the cases 0x100 and 0x200.
  for (u32 target : std::set(table.targets.begin(), table.targets.end())) {
    if (target == 0) continue;
    builder.emit_line("\tcase 0x{:X}:", target);
    EmitCase(builder, target);
  }
  builder.emit_text("\tdefault:\n\t\tQEL_CALL_INDIRECT_FUNC($ctr.u32);\n\t\treturn;\n\t}");
  builder.floats.End();
}

// A configured table numbers its cases, and the register that it names selects them.
void Bctr(BuilderContext& builder, const Emitter&) {
  const JumpTable* table =
      builder.jump_table ? builder.jump_table : builder.function.findJumpTable(builder.address);
  if (!table) {
    builder.emit_text("\tQEL_CALL_INDIRECT_FUNC($ctr.u32);");
    return builder.emit_return();
  }
  if (table->index_register == JumpTable::kNoIndexRegister) {
    EmitSwitchOverAddresses(builder, *table);
    return;
  }
  builder.emit_line("\tswitch ({}.u32) {{", builder.gpr(table->index_register));
  // Here targets may repeat, as the index tells the cases apart: targets A, B, A give the cases 0,
  // 1 and 2, of which the first and last go to the same place.
  for (std::size_t i = 0; i < table->targets.size(); ++i) {
    builder.emit_line("\tcase {}:", i);
    EmitCase(builder, table->targets[i]);
  }
  builder.emit_line(
      "\tdefault:\n\t\tQEL_FATAL(\"Switch case out of range at bctr 0x{:08X}\");\n\t}}",
      builder.address);
  builder.floats.End();
}

// The text of these is the condition.
void ConditionalBranch(BuilderContext& builder, const Emitter& emitter) {
  builder.emit_conditional_branch(emitter.text, builder.operand(1));
}

// The whole register counts, but only its low word is tested. In a local variable the upper half
// dies with the function, and the host's loops are shorter when it stays as it is.
template <std::size_t kTarget>
void CountingBranch(BuilderContext& builder, const Emitter& emitter) {
  const u32 target = builder.operand(kTarget);
  // The decrement precedes the test: a count of 1 becomes 0 and ends a bdnz loop, while 0 wraps to
  // 0xFFFFFFFF in the low word and goes on.
  builder.emit_text(builder.environment.config->ctr_as_local ? "\t--$ctr.u32;" : "\t--$ctr.u64;");
  if (Classify(builder, target, BranchTarget::kLabel) != BranchTarget::kLabel) {
    QEL_LOG_WARN(log::codegen, "{} at {:X} branches outside function to {:X}",
                 builder.insn.opcode->name, builder.address, target);
  }
  builder.emit_conditional_branch(emitter.text, target);
}

// bge and ble test that a bit is clear, so after an unordered comparison, which sets neither lt
// nor gt, both are taken.
constexpr Emitter kEmitters[] = {
    {{kB}, B},
    {{kBl}, Bl},
    {{kBlr}, Blr},
    {{kBlrl}, Blrl},
    {{kBctr}, Bctr},
    {{kBctrl}, Bctrl},
    {{kBnectr},
     Line,
     "\tif (!$c0.eq) {\n"
     "\t\tQEL_CALL_INDIRECT_FUNC($ctr.u32);\n"
     "\t\treturn;\n"
     "\t}"},

    {{kBlt}, ConditionalBranch, "$c0.lt"},
    {{kBge}, ConditionalBranch, "!$c0.lt"},
    {{kBgt}, ConditionalBranch, "$c0.gt"},
    {{kBle}, ConditionalBranch, "!$c0.gt"},
    {{kBeq}, ConditionalBranch, "$c0.eq"},
    {{kBne}, ConditionalBranch, "!$c0.eq"},
    {{kBso}, ConditionalBranch, "$c0.so"},
    {{kBns}, ConditionalBranch, "!$c0.so"},

    {{kBltlr}, Line, "\tif ($c0.lt) return;"},
    {{kBgelr}, Line, "\tif (!$c0.lt) return;"},
    {{kBgtlr}, Line, "\tif ($c0.gt) return;"},
    {{kBlelr}, Line, "\tif (!$c0.gt) return;"},
    {{kBeqlr}, Line, "\tif ($c0.eq) return;"},
    {{kBnelr}, Line, "\tif (!$c0.eq) return;"},
    {{kBsolr}, Line, "\tif ($c0.so) return;"},
    {{kBnslr}, Line, "\tif (!$c0.so) return;"},

    {{kBdz}, CountingBranch<0>, "$ctr.u32 == 0"},
    {{kBdnz}, CountingBranch<0>, "$ctr.u32 != 0"},
    {{kBdzf}, CountingBranch<1>, "$ctr.u32 == 0 && !$b0"},
    {{kBdnzf}, CountingBranch<1>, "$ctr.u32 != 0 && !$b0"},
    {{kBdnzt}, CountingBranch<1>, "$ctr.u32 != 0 && $b0"},
    {{kBdzlr}, Line, "\t--$ctr.u64;\n\tif ($ctr.u32 == 0) return;"},
    {{kBdnzlr}, Line, "\t--$ctr.u64;\n\tif ($ctr.u32 != 0) return;"},
};

}  // namespace

// constinit has the span ready before dynamic initialization in any source file, so its readers do
// not depend on the order of that.
constinit const std::span<const Emitter> kControlFlowEmitters = kEmitters;

}  // namespace qel::codegen
