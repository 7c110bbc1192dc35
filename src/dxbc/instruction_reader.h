#pragma once

#include <qel/types.h>

#include <span>

#include "dxbc/operands.h"
#include "dxbc/tokens.h"

namespace qel::graphics::dxbc {

// One instruction or declaration, whose operands are read in order. Throws MalformedShader.
class InstructionReader {
 public:
  // Reads the instruction that `tokens`, which is not empty, starts with.
  explicit InstructionReader(std::span<const u32> tokens);

  Opcode opcode() const { return Opcode(token_ & ((1u << kOpcodeControlsShift) - 1)); }
  // The number of words in the instruction.
  std::size_t length() const { return length_; }
  bool has_flag(u32 flag) const { return token_ & flag; }
  // The value that a declaration has in the low `bits` of its controls.
  u32 control(u32 bits) const { return token_ >> kOpcodeControlsShift & ((1u << bits) - 1); }
  const SampleControlsToken& texel_offsets() const { return texel_offsets_; }

  u32 ReadWord();
  Dest ReadDest();
  // A scalar form comes back as a swizzle that repeats its component.
  Src ReadSrc();

  bool at_end() const { return rest_.empty(); }
  void SkipRest() { rest_ = {}; }

 private:
  void ReadAddress(OperandToken token, OperandAddress& address);
  u32 ReadRelativeTemp();

  u32 token_;
  std::size_t length_;
  SampleControlsToken texel_offsets_ = {};
  std::span<const u32> rest_;
};

}  // namespace qel::graphics::dxbc
