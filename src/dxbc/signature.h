#pragma once

#include <qel/types.h>

#include <string>
#include <vector>

#include "dxbc/tokens.h"

namespace qel::graphics::dxbc {

enum class ComponentType : u32 { kUInt = 1, kSInt = 2, kFloat = 3 };

// The register of outputs such as the depth, which have operand types of their own.
constexpr u32 kNoRegister = 0xFFFFFFFF;

struct SignatureElement {
  std::string semantic_name;
  u32 semantic_index = 0;
  Name system_value = Name::kUndefined;
  ComponentType component_type = ComponentType::kFloat;
  u32 register_index = 0;
  u32 mask = 0b1111;
  // Inputs only: the components that the shader reads. For an output the container has the
  // complement of `mask` in this place.
  u32 read_mask = 0;

  bool operator==(const SignatureElement&) const = default;
};

using Signature = std::vector<SignatureElement>;

}  // namespace qel::graphics::dxbc
