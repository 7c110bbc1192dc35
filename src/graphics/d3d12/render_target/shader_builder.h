#pragma once

#include <qel/types.h>

#include <string_view>
#include <vector>

#include "dxbc/assembler.h"
#include "dxbc/container.h"

namespace qel::graphics::d3d12 {

// Collects the declarations, the reflection data and the code of a transfer or a dump shader, so
// that a generator can declare a resource or a temporary at the point where it first needs it.
class ShaderBuilder {
 public:
  explicit ShaderBuilder(dxbc::ProgramType program_type);
  ShaderBuilder(const ShaderBuilder&) = delete;
  ShaderBuilder& operator=(const ShaderBuilder&) = delete;

  dxbc::Assembler& declarations() { return declarations_; }
  dxbc::Assembler& code() { return code_; }
  dxbc::ContainerContents& contents() { return contents_; }

  u32 NewTemp() { return temp_count_++; }

  // Each returns the operand that accesses the resource. The names must be literals.
  dxbc::Src DeclareRootConstant(std::string_view name, u32 reg);
  dxbc::Src DeclareTexture(std::string_view name, u32 reg, dxbc::ResourceDimension dimension,
                           dxbc::ResourceReturnType type, u32 components);
  dxbc::Dest DeclareUintBufferUAV(std::string_view name, u32 reg, u32 components);

  // Ends the program and writes its container.
  void Finish(std::vector<u32>& container);

 private:
  dxbc::ContainerContents contents_;
  std::vector<dxbc::Binding> constant_bindings_;  // listed after all others
  std::vector<u32> declaration_tokens_;
  std::vector<u32> code_tokens_;
  dxbc::Assembler declarations_{declaration_tokens_, contents_.statistics};
  dxbc::Assembler code_{code_tokens_, contents_.statistics};
  u32 temp_count_ = 0;
  u32 texture_count_ = 0;
};

}  // namespace qel::graphics::d3d12
