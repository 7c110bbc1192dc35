#pragma once

#include <span>
#include <vector>

#include "graphics/pipeline/shader/dxbc/translation_context.h"

// The steps of a translation, grouped by the file that implements them. Each appends DXBC to the
// context's code. A `pending_exports` argument is the mask of eM registers that may hold values not
// yet written to memory.
namespace qel::graphics::dxbc {

// vertex_shader.cpp
void EmitVertexShaderPrologue(TranslationContext& c);
void EmitVertexShaderEpilogue(TranslationContext& c);

// pixel_prologue.cpp, pixel_epilogue.cpp
void EmitPixelShaderPrologue(TranslationContext& c);
void EmitPixelShaderEpilogue(TranslationContext& c);

// control_flow.cpp
void OpenMainLoop(TranslationContext& c);
void CloseMainLoop(TranslationContext& c);
void EmitLabel(TranslationContext& c, u32 cf_index);
void EmitExecBegin(TranslationContext& c, const ParsedExecInstruction& exec);
void EmitExecEnd(TranslationContext& c, const ParsedExecInstruction& exec);
void EmitLoopStart(TranslationContext& c, const ParsedLoopStartInstruction& loop);
void EmitLoopEnd(TranslationContext& c, const ParsedLoopEndInstruction& loop);
void EmitJump(TranslationContext& c, const ParsedJumpInstruction& jump);
void EmitAlloc(TranslationContext& c, const ParsedAllocInstruction& alloc, u8 pending_exports);
// Opens an `if` on the predicate, unless an open one already tests for this condition.
void OpenInstructionPredicate(TranslationContext& c, bool condition);
void CloseInstructionPredicate(TranslationContext& c);
void EmitComment(TranslationContext& c, std::string_view text);

// With source maps on, puts the guest instruction's text into the code.
template <typename Instruction>
void EmitSourceMap(TranslationContext& c, const Instruction& instruction) {
  if (!c.options.emit_source_map) return;
  string::StringBuffer text;
  instruction.Disassemble(text);
  EmitComment(c, text.to_string_view());
}

// Begins an ALU or fetch instruction: keeps, closes or opens the `if` around it.
template <typename Instruction>
void SetInstructionPredicate(TranslationContext& c, const Instruction& instruction) {
  if (!instruction.is_predicated ||
      c.open_conditions.instruction != instruction.predicate_condition) {
    CloseInstructionPredicate(c);
  }
  EmitSourceMap(c, instruction);
  if (instruction.is_predicated) OpenInstructionPredicate(c, instruction.predicate_condition);
}

// alu.cpp
void EmitAluInstruction(TranslationContext& c, const ParsedAluInstruction& alu, u8 pending_exports);

// vertex_fetch.cpp
void EmitVertexFetch(TranslationContext& c, const ParsedVertexFetchInstruction& fetch);

// texture_fetch.cpp
void EmitTextureFetch(TranslationContext& c, const ParsedTextureFetchInstruction& fetch);

// memory_export.cpp: destroys the contents of the exported eM registers.
void EmitMemoryExport(TranslationContext& c, u8 written_mask);

// endian_swap.cpp: applies a run-time xenos::Endian to the masked components of the registers.
void EmitEndianSwap(TranslationContext& c, const Src& endian, std::span<const Temp> values);

// stage_interface.cpp: declares everything that `code` uses and wraps both in a container.
void WriteShaderContainer(TranslationContext& c, std::span<const u32> code,
                          std::vector<u32>& container);

}  // namespace qel::graphics::dxbc
