#pragma once

#include <array>
#include <map>
#include <optional>

#include "dxbc/operands.h"
#include "dxbc/spirv/value.h"
#include "dxbc/spirv_translator.h"

namespace qel::graphics::dxbc::spirv {

// The inputs and outputs of a stage. The program works on private copies of the registers, which
// CopyInputs fills before it and CopyOutputs publishes after it, or at each emit. The meaning of
// every component comes from the signatures, because one register can mix system values and the
// declarations name some of them wrongly.
class StageInterface {
 public:
  StageInterface(Builder& builder, const SpirvOptions& options, const Signature& inputs,
                 const Signature& outputs);

  // Geometry and domain shaders have an array of vertices in each input register.
  void DeclareVertexCount(u32 count);
  u32 vertex_count() const { return vertex_count_; }
  void DeclareInput(const Dest& input, InterpolationMode interpolation);

  Pointer Input(u32 reg, std::optional<Value> vertex);
  Pointer Output(u32 reg);
  // Operands that are no registers, such as vThreadID and oDepth.
  Value SpecialInput(OperandType type);
  Pointer SpecialOutput(OperandType type);

  void CopyInputs();
  void CopyOutputs();

 private:
  static constexpr u32 kRegisterCount = 32;

  struct Register {
    u32 signature_mask = 0;
    Id copy = 0;  // Made at the first declaration or use.
    InterpolationMode interpolation = InterpolationMode::kUndefined;
  };
  using Registers = std::array<Register, kRegisterCount>;

  static void CheckSignature(const Signature& signature, Registers& registers);
  bool has_vertex_arrays() const;
  void RequireStage(bool is_allowed, const SignatureElement& element) const;

  Id BuiltIn(spv::StorageClass storage, spv::BuiltIn built_in, Id type);
  Value LoadBuiltIn(spv::BuiltIn built_in, Scalar scalar, u32 width);
  Pointer BuiltInOutput(spv::BuiltIn built_in, Scalar scalar, u32 width);
  Pointer Distance(spv::StorageClass storage, const SignatureElement& element, u32 component,
                   u32 vertex);
  Pointer Varying(spv::StorageClass storage, const SignatureElement& element,
                  const SignatureElement& placement, u32 vertex);
  void DecorateInterpolation(Id variable, const SignatureElement& element);

  Id InputCopy(u32 reg);
  std::optional<Value> LoadElement(const SignatureElement& element, u32 vertex);
  std::optional<Value> LoadVarying(const SignatureElement& element, u32 vertex);
  Value LoadPosition(u32 vertex);
  void StoreElement(const SignatureElement& element, Value reg);
  void StoreSpecialOutput(OperandType type, Value value);

  Builder& builder_;
  const SpirvOptions& options_;
  const Signature& input_signature_;
  const Signature& output_signature_;
  u32 vertex_count_ = 0;
  Registers inputs_;
  Registers outputs_;
  std::map<OperandType, Id> special_outputs_;
  std::map<std::pair<spv::StorageClass, spv::BuiltIn>, Id> built_ins_;
  std::map<const SignatureElement*, Id> varyings_;
};

}  // namespace qel::graphics::dxbc::spirv
