// Guest control flow is unstructured and DXBC's is not. The whole program therefore becomes one
// loop that dispatches on the label to run next, with a switch or with a chain of `if` blocks. A
// jump sets that label and continues the loop; running off the last block leaves it.

#include "graphics/pipeline/shader/dxbc/emitters.h"
#include "graphics/pipeline/shader/dxbc/flags.h"

namespace qel::graphics::dxbc {
namespace {

constexpr u32 kIntelVendorId = 0x8086;
constexpr u32 kEndLabel = 0xFFFFFFFF;

void JumpToLabel(TranslationContext& c, u32 label) {
  c.a.OpMov(c.next_label, Src::LU(label));
  c.a.OpContinue();
}

void CloseExecConditions(TranslationContext& c) {
  CloseInstructionPredicate(c);
  if (c.open_conditions.exec) c.a.OpEndIf();
  c.open_conditions = {};
}

// For an exec or a jump. Consecutive ones with the same condition share one `if`.
template <typename Instruction>
void SetExecCondition(TranslationContext& c, const Instruction& instruction) {
  std::optional<OpenConditions::Exec> wanted;
  if (instruction.condition_kind == ConditionKind::kBoolConstant) {
    wanted = {instruction.bool_constant_index, instruction.condition};
  } else if (instruction.condition_kind == ConditionKind::kPredicate) {
    wanted = {std::nullopt, instruction.condition};
  }

  const bool is_stale = instruction.condition_kind == ConditionKind::kPredicate &&
                        c.open_conditions.predicate_written;
  const bool is_open = c.open_conditions.exec == wanted && !is_stale;
  if (!is_open) CloseExecConditions(c);
  EmitSourceMap(c, instruction);
  if (is_open || !wanted) return;

  if (const std::optional<u32> index = wanted->bool_constant) {
    const ScratchTemp t(c);
    c.a.OpAnd(t.x(), c.resources.BoolConstantDword(*index), Src::LU(1u << (*index % 32)));
    c.a.OpIf(wanted->condition, t.x());
  } else {
    c.a.OpIf(wanted->condition, c.predicate);
  }
  c.open_conditions.exec = wanted;
}

// Leaves x as it is. A fifth nested loop pushes the outermost one out.
void PushLoopStack(TranslationContext& c, Temp stack) {
  c.a.OpMov(stack.Mask(0b1110), stack.Swizzled(Swizzle("xxyz")));
}

void PopLoopStack(TranslationContext& c, Temp stack) {
  c.a.OpMov(stack.xyz(), stack.Swizzled(Swizzle("yzwx")));
  c.a.OpMov(stack.w(), kZero);
}

}  // namespace

void OpenMainLoop(TranslationContext& c) {
  c.uses_switch = FLAGS_dxbc_switch_storage_() && c.options.vendor_id != kIntelVendorId;
  c.a.OpLoop();
  if (c.uses_switch) {
    c.a.OpSwitch(c.next_label);
    c.a.OpCase(kZero);
  } else {
    c.a.OpIf(false, c.next_label);
  }
}

void CloseMainLoop(TranslationContext& c) {
  CloseExecConditions(c);
  if (c.uses_switch) {
    c.a.OpBreak();
    c.a.OpEndSwitch();
  } else {
    c.a.OpEndIf();
  }
  c.a.OpBreak();
  c.a.OpEndLoop();
}

void EmitLabel(TranslationContext& c, u32 cf_index) {
  if (cf_index == 0) return;  // opened with the main loop
  CloseExecConditions(c);
  if (c.uses_switch) {
    // A case with code cannot fall through, so it goes through the dispatch again.
    JumpToLabel(c, cf_index);
    c.a.OpBreak();
    c.a.OpCase(Src::LU(cf_index));
  } else {
    // Every block from the jump's target on runs.
    c.a.OpEndIf();
    const ScratchTemp t(c);
    c.a.OpUGE(t.x(), Src::LU(cf_index), c.next_label);
    c.a.OpIf(true, t.x());
  }
}

void EmitExecBegin(TranslationContext& c, const ParsedExecInstruction& exec) {
  SetExecCondition(c, exec);
}

void EmitExecEnd(TranslationContext& c, const ParsedExecInstruction& exec) {
  if (!exec.is_end) return;
  CloseInstructionPredicate(c);
  if (c.uses_switch) {
    JumpToLabel(c, kEndLabel);  // a break would only leave the switch
  } else {
    c.a.OpBreak();
  }
}

void EmitLoopStart(TranslationContext& c, const ParsedLoopStartInstruction& loop) {
  CloseExecConditions(c);
  EmitSourceMap(c, loop);
  Assembler& a = c.a;
  const Src constant = c.resources.LoopConstant(loop.loop_constant_index);

  const ScratchTemp t(c);
  const TempComponent count = t.x();
  a.OpAnd(count, constant, Src::LU(0xFF));
  a.OpIf(false, count);
  JumpToLabel(c, loop.skip_address);
  a.OpEndIf();

  PushLoopStack(c, c.loop_count_stack);
  a.OpMov(c.loop_count_stack.x(), count);
  PushLoopStack(c, c.loop_index_stack);
  // A repeat loop continues with the index of the enclosing loop.
  if (!loop.is_repeat) a.OpUBFE(c.loop_index_stack.x(), Src::LU(8), Src::LU(8), constant);
}

void EmitLoopEnd(TranslationContext& c, const ParsedLoopEndInstruction& loop) {
  CloseExecConditions(c);
  EmitSourceMap(c, loop);
  Assembler& a = c.a;
  const ScratchTemp t(c);
  const TempComponent remaining = c.loop_count_stack.x();

  a.OpIAdd(remaining, remaining, Src::LI(-1));
  if (!loop.is_predicated_break) {
    a.OpIf(false, remaining);
  } else {
    if (loop.predicate_condition) {
      a.OpMovC(t.x(), c.predicate, kZero, remaining);
    } else {
      a.OpMovC(t.x(), c.predicate, remaining, kZero);
    }
    a.OpIf(false, t.x());
  }
  PopLoopStack(c, c.loop_count_stack);
  PopLoopStack(c, c.loop_index_stack);
  a.OpElse();
  const TempComponent step = t.x();
  a.OpIBFE(step, Src::LU(8), Src::LU(16), c.resources.LoopConstant(loop.loop_constant_index));
  a.OpIAdd(c.loop_index_stack.x(), c.loop_index_stack.x(), step);
  JumpToLabel(c, loop.body_address);
  a.OpEndIf();
}

void EmitJump(TranslationContext& c, const ParsedJumpInstruction& jump) {
  SetExecCondition(c, jump);
  CloseInstructionPredicate(c);
  JumpToLabel(c, jump.target_address);
}

void EmitAlloc(TranslationContext& c, const ParsedAllocInstruction& alloc, u8 pending_exports) {
  const bool starts_export = alloc.type == ucode::AllocType::kMemory && c.exports_memory();
  if (pending_exports != 0 || starts_export) CloseExecConditions(c);
  EmitSourceMap(c, alloc);
  if (pending_exports != 0) {
    EmitMemoryExport(c, pending_exports);
    c.a.OpMov(c.memexport_state_temp.y(), kZero);
    ForEachBit(pending_exports, [&](u32 i) { c.a.OpMov(c.memexport_data_temps[i], kZero); });
  }
  if (starts_export) c.a.OpMov(c.memexport_address_temp, kZero);
}

void OpenInstructionPredicate(TranslationContext& c, bool condition) {
  OpenConditions& open = c.open_conditions;
  const bool is_covered_by_exec =
      !open.predicate_written && open.exec == OpenConditions::Exec{std::nullopt, condition};
  if (open.instruction || is_covered_by_exec) return;
  c.a.OpIf(condition, c.predicate);
  open.instruction = condition;
}

void CloseInstructionPredicate(TranslationContext& c) {
  if (c.open_conditions.instruction) c.a.OpEndIf();
  c.open_conditions.instruction.reset();
}

void EmitComment(TranslationContext& c, std::string_view text) {
  while (text.starts_with(' ')) text.remove_prefix(1);
  while (text.ends_with('\n')) text.remove_suffix(1);
  if (!text.empty()) c.a.Comment(text);
}

}  // namespace qel::graphics::dxbc
