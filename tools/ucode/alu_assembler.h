#pragma once

#include <vector>

#include "ucode/line_reader.h"

namespace qel::ucode_tool {

// Collects the one or two lines of an ALU instruction. Without any, it is a nop.
class AluAssembler {
 public:
  AluAssembler(graphics::xenos::ShaderType stage, Predicate predicate)
      : stage_(stage), predicate_(predicate) {}

  Predicate predicate() const { return predicate_; }

  // Read what follows the name. False when `name` is not an opcode of that half.
  bool ReadVectorHalf(std::string_view name, LineReader& reader);
  bool ReadScalarHalf(std::string_view name, LineReader& reader);

  // Throws SyntaxError when the operands need different values in a field that they share.
  graphics::ucode::InstructionWords Encode() const;

 private:
  struct Half {
    u32 opcode;
    graphics::InstructionResult result;
    std::vector<graphics::InstructionOperand> operands;
  };

  Half ReadHalf(u32 opcode, bool is_clamped, u32 operand_count, u32 component_count,
                LineReader& reader) const;
  void EncodeResults(graphics::ucode::AluInstruction& op) const;
  void EncodeOperands(graphics::ucode::AluInstruction& op) const;
  void Verify(const graphics::ucode::InstructionWords& words) const;

  graphics::xenos::ShaderType stage_;
  Predicate predicate_;
  std::optional<Half> vector_;
  std::optional<Half> scalar_;
};

}  // namespace qel::ucode_tool
