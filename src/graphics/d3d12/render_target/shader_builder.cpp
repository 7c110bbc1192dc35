/*
 * Gathers a shader as two token streams, declarations and code, along with the reflection data
 * that describes its resources. Each Declare method records a resource in the declarations and in
 * the reflection, then returns the operand with which the code accesses it. Both streams may grow
 * in any order until Finish, which completes them and writes the container, so it must be called
 * last and only once.
 */
#include "graphics/d3d12/render_target/shader_builder.h"

namespace qel::graphics::d3d12 {

using dxbc::Src;

ShaderBuilder::ShaderBuilder(dxbc::ProgramType program_type)
    : contents_{.program_type = program_type} {
  contents_.reflection.compile_flags |= dxbc::kCompileFlagAllResourcesBound;
  // This type gets index 0, to which the variable of each root constant refers.
  contents_.reflection.types.push_back({"dword", dxbc::VariableBaseType::kUInt});
  declarations_.OpDclGlobalFlags(dxbc::kGlobalFlagRefactoringAllowed);
}

Src ShaderBuilder::DeclareRootConstant(std::string_view name, u32 reg) {
  dxbc::Reflection& reflection = contents_.reflection;
  const u32 id = static_cast<u32>(reflection.constant_buffers.size());
  // The buffer is 16 bytes, one whole vector, because constant buffers are declared in vectors.
  // Only the first 4 bytes hold the variable.
  reflection.constant_buffers.push_back(
      {.name = name,
       .id = id,
       .size = 4 * sizeof(u32),
       .variables = {{.name = name, .offset = 0, .size = sizeof(u32), .type = 0}}});
  constant_bindings_.push_back(dxbc::Binding::ForConstantBuffer(name, id, reg));
  declarations_.OpDclConstantBuffer(Src::DclCB(id, reg, reg), 1);
  return Src::CB(id, reg, 0, Src::kXXXX);
}

Src ShaderBuilder::DeclareTexture(std::string_view name, u32 reg, dxbc::ResourceDimension dimension,
                                  dxbc::ResourceReturnType type, u32 components) {
  const auto binding_dimension =
      dimension == dxbc::ResourceDimension::kBuffer        ? dxbc::BindingDimension::kBuffer
      : dimension == dxbc::ResourceDimension::kTexture2DMS ? dxbc::BindingDimension::kTexture2DMS
                                                           : dxbc::BindingDimension::kTexture2D;
  // Ids follow the order of declaration, not the registers: if t3 is the first texture declared,
  // it gets id 0.
  const u32 id = texture_count_++;
  contents_.reflection.bindings.push_back(
      dxbc::Binding::ForTexture(name, id, reg, binding_dimension, type, components));
  declarations_.OpDclResource(dimension, type, Src::DclT(id, reg, reg));
  return Src::T(id, reg);
}

dxbc::Dest ShaderBuilder::DeclareUintBufferUAV(std::string_view name, u32 reg, u32 components) {
  constexpr auto kType = dxbc::ResourceReturnType::kUInt;
  contents_.reflection.bindings.push_back(
      dxbc::Binding::ForTypedBufferUAV(name, reg, reg, kType, components));
  declarations_.OpDclUnorderedAccessViewTyped(dxbc::ResourceDimension::kBuffer, 0, kType,
                                              Src::DclU(reg, reg, reg));
  return dxbc::Dest::U(reg, reg);
}

void ShaderBuilder::Finish(std::vector<u32>& container) {
  code_.OpRet();
  // The count is final only now, since NewTemp can be called for as long as code is being
  // generated.
  declarations_.OpDclTemps(temp_count_);
  dxbc::Reflection& reflection = contents_.reflection;
  reflection.bindings.insert(reflection.bindings.end(), constant_bindings_.begin(),
                             constant_bindings_.end());
  contents_.declarations = declaration_tokens_;
  contents_.code = code_tokens_;
  dxbc::WriteContainer(contents_, container);
}

}  // namespace qel::graphics::d3d12
