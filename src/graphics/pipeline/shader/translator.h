#pragma once

#include <vector>

#include "graphics/pipeline/shader/shader.h"

namespace qel::graphics {

// Walks an analyzed shader in program order and passes each decoded instruction to a hook, which a
// concrete translator overrides to emit host code. A translator is reused for many translations,
// by one thread at a time.
class ShaderTranslator {
 public:
  virtual ~ShaderTranslator() = default;

  virtual u64 GetDefaultVertexShaderModification(
      u32 dynamic_register_count,
      HostVertexShaderType host_vertex_shader_type = HostVertexShaderType::kVertex) const {
    return 0;
  }
  virtual u64 GetDefaultPixelShaderModification(u32 dynamic_register_count) const { return 0; }

  // Fills the translation and returns whether it is valid.
  bool TranslateAnalyzedShader(Shader::Translation& translation);

 protected:
  Shader::Translation& current_translation() const { return *translation_; }
  const Shader& current_shader() const { return translation_->shader(); }
  bool is_vertex_shader() const { return current_shader().type() == xenos::ShaderType::kVertex; }
  bool is_pixel_shader() const { return current_shader().type() == xenos::ShaderType::kPixel; }
  // The number of guest temporaries that the host code must provide.
  u32 register_count() const { return register_count_; }
  u32 cf_index() const { return cf_index_; }

  // Overrides must call the base.
  virtual void Reset();
  // The number of temporaries for a shader that addresses them dynamically.
  virtual u32 GetModificationRegisterCount() const { return xenos::kMaxShaderTempRegisters; }
  // Translation continues after any error; a fatal one makes the result invalid. Errors from
  // CompleteTranslation and PostTranslation are only logged.
  virtual void EmitTranslationError(const char* message, bool is_fatal = true);

  virtual void StartTranslation() {}
  virtual std::vector<u8> CompleteTranslation() { return {}; }
  virtual void PostTranslation() {}

  virtual void ProcessControlFlowInstructionList(
      std::vector<ucode::ControlFlowInstruction> instructions) {}
  virtual void ProcessLabel(u32 cf_index) {}
  virtual void ProcessControlFlowNopInstruction(u32 cf_index) {}
  virtual void ProcessControlFlowInstructionBegin(u32 cf_index) {}
  virtual void ProcessControlFlowInstructionEnd(u32 cf_index) {}
  virtual void ProcessExecInstructionBegin(const ParsedExecInstruction& instruction) {}
  virtual void ProcessExecInstructionEnd(const ParsedExecInstruction& instruction) {}
  virtual void ProcessLoopStartInstruction(const ParsedLoopStartInstruction& instruction) {}
  virtual void ProcessLoopEndInstruction(const ParsedLoopEndInstruction& instruction) {}
  virtual void ProcessCallInstruction(const ParsedCallInstruction& instruction) {}
  virtual void ProcessReturnInstruction(const ParsedReturnInstruction& instruction) {}
  virtual void ProcessJumpInstruction(const ParsedJumpInstruction& instruction) {}
  // `pending_exports` is the mask of eM0 to eM4 that may hold values not yet written to memory.
  virtual void ProcessAllocInstruction(const ParsedAllocInstruction& instruction,
                                       u8 pending_exports) {}
  virtual void ProcessVertexFetchInstruction(const ParsedVertexFetchInstruction& instruction) {}
  virtual void ProcessTextureFetchInstruction(const ParsedTextureFetchInstruction& instruction) {}
  virtual void ProcessAluInstruction(const ParsedAluInstruction& instruction, u8 pending_exports) {}

 private:
  void TranslateControlFlowInstruction(ucode::ControlFlowInstruction cf);
  void TranslateExec(const ParsedExecInstruction& exec);
  void TranslateFetch(const ucode::InstructionWords& words);
  u8 GetPendingExports() const;

  Shader::Translation* translation_ = nullptr;
  std::vector<Shader::Error> errors_;
  u32 register_count_ = 0;
  u32 cf_index_ = 0;
  ucode::InstructionWords previous_full_fetch_{};
};

}  // namespace qel::graphics
