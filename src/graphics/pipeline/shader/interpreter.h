#pragma once

#include <array>
#include <span>

#include "graphics/pipeline/shader/shader.h"

namespace qel::memory {
class Memory;
}

namespace qel::graphics {

class RegisterFile;

// Runs a guest shader on the CPU, one vertex at a time. Textures are not sampled: every texture
// fetch returns zeros.
class ShaderInterpreter {
 public:
  using Vector = std::array<float, 4>;

  class ExportSink {
   public:
    virtual ~ExportSink() = default;
    virtual void AllocExport(ucode::AllocType type, u32 size) {}
    virtual void Export(ucode::ExportRegister export_register, const float values[4], u32 mask) {}
  };

  ShaderInterpreter(const RegisterFile& register_file, const memory::Memory& memory)
      : register_file_(register_file), memory_(memory) {}

  // Exports are dropped while the sink is null.
  void SetExportSink(ExportSink* sink) { export_sink_ = sink; }
  // The microcode is in host byte order and must outlive its use.
  void SetShader(xenos::ShaderType type, std::span<const u32> microcode) {
    shader_type_ = type;
    microcode_ = microcode;
  }
  void SetShader(const Shader& shader) { SetShader(shader.type(), shader.ucode_dwords()); }

  // Execute does not clear them; the caller puts the vertex index in temps()[0][0].
  std::array<Vector, xenos::kMaxShaderTempRegisters>& temps() { return temps_; }

  // Runs until an ending exec has run or execution leaves the microcode.
  void Execute();

 private:
  static constexpr u32 kMaxNesting = 4;

  struct Loop {
    xenos::LoopConstant constant{};
    u32 iteration = 0;
  };

  // What Execute resets.
  struct State {
    ucode::VertexFetchInstruction last_full_fetch{};
    u32 vertex_fetch_address = 0;  // In dwords.
    float previous_scalar = 0;
    u32 call_depth = 0;
    std::array<u32, kMaxNesting> return_addresses{};
    u32 loop_depth = 0;
    std::array<Loop, kMaxNesting> loops{};
    i32 address_register = 0;
    bool predicate = false;
  };

  // Control flow. The u32 results are the next control-flow index.
  u32 ExecuteControlFlow(ucode::ControlFlowInstruction cf, u32 next);
  u32 ExecuteExec(ucode::ControlFlowInstruction cf, u32 next);
  u32 ExecuteLoopStart(ucode::ControlFlowInstruction cf, u32 next);
  u32 ExecuteLoopEnd(ucode::ControlFlowInstruction cf, u32 next);
  bool IsBranchTaken(ucode::ControlFlowInstruction cf) const;
  bool BoolConstantMatches(ucode::ControlFlowInstruction cf) const;
  bool PredicateMatches(u32 condition) const { return state_.predicate == (condition != 0); }
  i32 GetLoopIndex() const;
  Vector& GetTemp(u32 index, bool is_loop_relative);

  // interpreter_alu.cpp
  void ExecuteAlu(const ucode::AluInstruction& op);
  Vector ExecuteVectorOperation(const ucode::AluInstruction& op);
  float ExecuteScalarOperation(const ucode::AluInstruction& op);
  Vector LoadOperand(const ucode::AluInstruction& op, u32 number);
  Vector LoadFloatConstant(const ucode::AluInstruction& op, u32 number) const;

  // interpreter_fetch.cpp
  void ExecuteFetch(const ucode::InstructionWords& words);
  Vector FetchVertex(const ucode::VertexFetchInstruction& op);

  const RegisterFile& register_file_;
  const memory::Memory& memory_;
  ExportSink* export_sink_ = nullptr;
  xenos::ShaderType shader_type_ = xenos::ShaderType::kVertex;
  std::span<const u32> microcode_;
  std::array<Vector, xenos::kMaxShaderTempRegisters> temps_{};
  State state_;
};

}  // namespace qel::graphics
