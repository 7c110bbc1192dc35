#pragma once

#include <map>
#include <vector>

#include "dxbc/operands.h"
#include "dxbc/spirv/descriptors.h"
#include "dxbc/spirv/stage_interface.h"
#include "dxbc/spirv/value.h"

namespace qel::graphics::dxbc::spirv {

// How an instruction interprets a source, which also decides what its modifiers mean.
enum class DataType {
  kFloat,
  kInteger,
  kBits,  // Moves: float modifiers, but no bit changes other than the sign.
};

// Reads and writes operands. Registers hold four uints each. Values are packed: a mask of yw
// corresponds to a vector of two.
class Registers {
 public:
  Registers(Builder& builder, StageInterface& stage_interface, Descriptors& descriptors)
      : builder_(builder), interface_(stage_interface), descriptors_(descriptors) {}

  void DeclareTemps(u32 count);
  void DeclareIndexableTemp(u32 index, u32 size);

  Builder& builder() const { return builder_; }

  // `mask` is not 0.
  Value Load(const Src& source, u32 mask, DataType type);
  // A scalar goes to every component of the mask.
  void Store(const Dest& dest, Value value, bool saturate = false);
  Descriptors::Descriptor FindDescriptor(const OperandAddress& operand,
                                         RegisterClass register_class);

 private:
  struct IndexableTemp {
    u32 size;
    Id variable;
  };

  Value LoadRegister(const Src& source);
  Value LoadInput(const Src& source);
  Value LoadConstant(const Src& source);
  Pointer Destination(const Dest& dest);
  Pointer Temp(u32 index);
  Pointer IndexableTempElement(const OperandAddress& operand, bool is_written);
  Value RelativeTemp(const Index& index);
  Value IndexBelow(const Index& index, u32 size, const char* what);

  Builder& builder_;
  StageInterface& interface_;
  Descriptors& descriptors_;
  std::vector<Id> temps_;  // Made at first use.
  std::map<u32, IndexableTemp> indexable_temps_;
};

// The components of `value` that the source's swizzle puts at the positions in `mask`.
Value ApplySwizzle(Value value, const Src& source, u32 mask);

}  // namespace qel::graphics::dxbc::spirv
