#pragma once

#include <set>
#include <span>
#include <vector>

#include "dxbc/instruction_reader.h"
#include "dxbc/spirv/builder.h"
#include "dxbc/spirv/control_flow.h"
#include "dxbc/spirv/descriptors.h"
#include "dxbc/spirv/registers.h"
#include "dxbc/spirv/stage_interface.h"

namespace qel::graphics::dxbc::spirv {

// Translates one program in one pass. The program becomes a function that `main` calls between
// copying the inputs and the outputs, so `ret` is a plain return that skips neither the outputs nor
// the end of the interlock.
class ProgramTranslator {
 public:
  ProgramTranslator(const SpirvOptions& options, const Signature& inputs, const Signature& outputs);

  std::vector<u32> Translate(std::span<const u32> tokens);

 private:
  // Each of these returns false for an opcode that is not of its kind.
  bool DeclareResource(InstructionReader& instruction);
  bool DeclareRegister(InstructionReader& instruction);
  bool DeclareStageProperty(InstructionReader& instruction);
  bool TranslateFlow(InstructionReader& instruction);
  bool TranslateStageEffect(InstructionReader& instruction);

  void TranslateToken(InstructionReader& instruction);
  void DeclareInputPrimitive(Primitive primitive);
  void DeclareDomain(TessellatorDomain domain);
  void DeclareThreadGroup(InstructionReader& instruction);
  void CheckStageProperties() const;
  void RequireStage(Stage stage) const;
  Id Condition(InstructionReader& instruction);
  void WriteMain(Id program);

  const SpirvOptions& options_;
  Builder builder_;
  StageInterface interface_;
  Descriptors descriptors_{builder_, options_};
  Registers registers_{builder_, interface_, descriptors_};
  ControlFlow flow_{builder_};
  std::set<Opcode> stage_properties_;
  bool is_past_declarations_ = false;
};

}  // namespace qel::graphics::dxbc::spirv
