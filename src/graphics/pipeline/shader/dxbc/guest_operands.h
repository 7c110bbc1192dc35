#pragma once

#include <optional>

#include "graphics/pipeline/shader/dxbc/translation_context.h"

namespace qel::graphics::dxbc {

// A guest operand as a DXBC source, with its swizzle and modifiers. An indexed register is copied
// to a scratch temporary, which is held for the life of this object.
class GuestOperand : public Src {
 public:
  // Only the components in `used_components` can be read; with none, the operand is zero.
  GuestOperand(TranslationContext& c, const InstructionOperand& operand, u32 used_components);

 private:
  std::optional<ScratchTemp> copy_;
};

// Writes `value` to a guest destination through its mask, swizzle, constants and clamp. The export
// address is written only by a caller that has checked how the value was computed.
void StoreGuestResult(TranslationContext& c, const InstructionResult& result, const Src& value,
                      bool can_store_memexport_address = false);

// The components in which two operands always have the same value.
u32 IdenticalComponentsMask(const InstructionOperand& a, const InstructionOperand& b);

}  // namespace qel::graphics::dxbc
