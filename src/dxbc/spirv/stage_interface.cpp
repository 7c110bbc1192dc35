/*
 * Maps the registers of a DXBC stage to SPIR-V interface variables. The constructor checks the
 * signatures; after that Input, Output and the special operands hand the translator private
 * copies, made on demand. CopyInputs loads built-ins and varyings and merges them into those
 * copies, and CopyOutputs stores the copies to the real output variables. Copies hold raw unsigned
 * bits, so components of different types can share a register. Geometry and domain shaders must
 * declare their vertex count before an input copy is made, and CopyInputs fills only registers
 * that have a copy when it is called.
 */
#include "dxbc/spirv/stage_interface.h"

#include <strings.h>

#include <algorithm>
#include <bit>

#include "dxbc/malformed_shader.h"

namespace qel::graphics::dxbc::spirv {

namespace {

constexpr auto kInput = spv::StorageClassInput;
constexpr auto kOutput = spv::StorageClassOutput;
constexpr auto kPrivate = spv::StorageClassPrivate;
// A Direct3D patch has at most 32 control points, and no other primitive has more vertices.
constexpr u32 kMaxVertexCount = 32;

Scalar ScalarOf(ComponentType type) {
  if (type == ComponentType::kUInt) return Scalar::kUInt;
  return type == ComponentType::kSInt ? Scalar::kSInt : Scalar::kFloat;
}

// Bit 0 of a mask is x, so 0b0110 is two components wide and starts at component 1.
u32 WidthOf(const SignatureElement& element) { return std::popcount(element.mask); }
// A mask of 0 would give 32, too far for a shift of a u32, so HasValidMask rejects 0 before it
// calls this.
u32 FirstComponent(const SignatureElement& element) { return std::countr_zero(element.mask); }

// Direct3D ignores the case of semantic names, so TEXCOORD1 and texcoord1 name the same element.
bool HasSameSemantic(const SignatureElement& a, const SignatureElement& b) {
  return a.semantic_index == b.semantic_index &&
         strcasecmp(a.semantic_name.c_str(), b.semantic_name.c_str()) == 0;
}

bool HasValidMask(const SignatureElement& element) {
  if (element.mask == 0 || element.mask > 0b1111) return false;
  // Shifted down, a mask without gaps is one less than a power of two: 0b0110 becomes 0b11 and
  // then 0b100, which has a single bit. 0b0101 becomes 0b110 and fails. Varyings need this,
  // because a variable covers consecutive components from its first one.
  const bool is_contiguous = std::has_single_bit((element.mask >> FirstComponent(element)) + 1);
  switch (element.system_value) {
    case Name::kPosition:
      // StoreElement writes the whole register to the position, so all four components have to
      // belong to it.
      return element.mask == 0b1111;
    case Name::kVertexID:
    case Name::kIsFrontFace:
    case Name::kSampleIndex:
      return WidthOf(element) == 1;
    default:
      return is_contiguous;
  }
}

// The float that converts back to round(x * (2^24 - 1)) in 24 bits. That product needs more bits
// than a float has, so it is computed as x * 2^24 - x.
Value RoundToUnorm24(Value depth) {
  const Value x = Saturate(depth);
  // Scaling by a power of two changes only the exponent, so this product is exact.
  const Value scaled = x * x.Float(0x1p24f);
  const Value whole = Call(GLSLstd450Floor, {scaled});
  // The whole part is split off so that the small terms keep their bits. For x = 1, whole is 2^24
  // and the second floor is floor(0.5 - 1) = -1, which gives 2^24 - 1.
  const Value unorm = whole + Call(GLSLstd450Floor, {scaled - whole + x.Float(0.5f) - x});
  // Dividing by 2^24 instead of 2^24 - 1 gives slightly too little, and adding 1 to the bits moves
  // to the next float. For x = 1, 0x3F7FFFFF becomes 0x3F800000, exactly 1. Zero is kept apart, as
  // the step would turn it into the smallest denormal.
  const Value bits = (unorm * x.Float(0x1p-24f)).As(Scalar::kUInt);
  return Select(Compare(spv::OpFOrdEqual, unorm, x.Float(0)), x.UInt(0), bits + x.UInt(1));
}

}  // namespace

// The options and signatures are held by reference and must outlive this object. Varyings are also
// keyed by the addresses of signature elements, so the signatures must not be changed or moved
// meanwhile.
StageInterface::StageInterface(Builder& builder, const SpirvOptions& options,
                               const Signature& inputs, const Signature& outputs)
    : builder_(builder), options_(options), input_signature_(inputs), output_signature_(outputs) {
  if (options.stage == Stage::kCompute && !(inputs.empty() && outputs.empty())) {
    throw MalformedShader("a compute shader has a signature");
  }
  CheckSignature(inputs, inputs_);
  CheckSignature(outputs, outputs_);
}

void StageInterface::CheckSignature(const Signature& signature, Registers& registers) {
  for (const SignatureElement& element : signature) {
    // An element without a register skips these checks, but it still counts when another element
    // is tested for a repeated semantic.
    if (element.register_index == kNoRegister) continue;
    const auto same_semantic = [&](const auto& other) { return HasSameSemantic(element, other); };
    // Elements may share a register if their masks are disjoint, such as 0b0011 and 0b1100. Each
    // element matches its own semantic once, so a count above 1 means a duplicate.
    if (element.register_index >= kRegisterCount || !HasValidMask(element) ||
        (registers[element.register_index].signature_mask & element.mask) ||
        std::ranges::count_if(signature, same_semantic) > 1) {
      throw MalformedShader(
          "the signature element {}{} is repeated or has an invalid register or mask",
          element.semantic_name, element.semantic_index);
    }
    registers[element.register_index].signature_mask |= element.mask;
  }
}

bool StageInterface::has_vertex_arrays() const {
  return options_.stage == Stage::kGeometry || options_.stage == Stage::kDomain;
}

void StageInterface::RequireStage(bool is_allowed, const SignatureElement& element) const {
  if (is_allowed) return;
  throw MalformedShader("the system value {} of {} is not supported here",
                        u32(element.system_value), element.semantic_name);
}

// The count becomes the length of the input arrays, so it has to be set before InputCopy makes the
// first one.
void StageInterface::DeclareVertexCount(u32 count) {
  if (count == 0 || count > kMaxVertexCount)
    throw MalformedShader("{} input vertices are declared", count);
  vertex_count_ = count;
}

void StageInterface::DeclareInput(const Dest& input, InterpolationMode interpolation) {
  if (input.type != OperandType::kInput || options_.stage != Stage::kPixel) return;
  // Declared inputs count as used, because some make the shader run for each sample.
  InputCopy(input.index[0].index);
  // InputCopy throws for a register that is out of range or not in the signature, so this index is
  // valid. DecorateInterpolation reads the mode later, when the varying is made.
  inputs_[input.index[0].index].interpolation = interpolation;
  // The comparison relies on the per-sample modes being the last values of the enumeration.
  if (interpolation >= InterpolationMode::kLinearSample)
    builder_.AddCapability(spv::CapabilitySampleRateShading);
}

// Returns the one private variable of a register and makes it at the first call. Its existence is
// also the mark by which CopyInputs knows that the register is needed.
Id StageInterface::InputCopy(u32 reg) {
  if (reg >= kRegisterCount || !inputs_[reg].signature_mask) {
    throw MalformedShader("v{} is not in the input signature", reg);
  }
  Id& copy = inputs_[reg].copy;
  if (!copy) {
    const Id type = builder_.Type(Scalar::kUInt, 4);
    copy = builder_.Variable(kPrivate,
                             has_vertex_arrays() ? builder_.ArrayType(type, vertex_count_) : type);
  }
  return copy;
}

// The vertex index must be present exactly when the stage has vertex arrays. It may be a value
// computed at run time, because it goes into an access chain.
Pointer StageInterface::Input(u32 reg, std::optional<Value> vertex) {
  if (vertex.has_value() != has_vertex_arrays())
    throw MalformedShader("v{} has the wrong number of indices", reg);
  if (!vertex) return {&builder_, InputCopy(reg)};
  return Pointer::Into(builder_, kPrivate, {InputCopy(reg), vertex->id});
}

Pointer StageInterface::Output(u32 reg) {
  if (reg >= kRegisterCount || !outputs_[reg].signature_mask) {
    throw MalformedShader("o{} is not in the output signature", reg);
  }
  Id& copy = outputs_[reg].copy;
  if (!copy) copy = builder_.Variable(kPrivate, builder_.Type(Scalar::kUInt, 4));
  return {&builder_, copy};
}

// Results are returned directly instead of through a private copy, since the program cannot write
// them. An operand that does not fit the stage throws.
Value StageInterface::SpecialInput(OperandType type) {
  // Appends a zero as w, so three-component built-ins can be swizzled like a full register.
  const auto pad = [](Value xyz) { return Compose({xyz, Constant(*xyz.builder, 0)}); };
  const Stage stage = options_.stage;
  if (type == OperandType::kInputThreadID && stage == Stage::kCompute) {
    return pad(LoadBuiltIn(spv::BuiltInGlobalInvocationId, Scalar::kUInt, 3));
  }
  if (type == OperandType::kInputDomainPoint && stage == Stage::kDomain) {
    return pad(LoadBuiltIn(spv::BuiltInTessCoord, Scalar::kFloat, 3).As(Scalar::kUInt));
  }
  if (type == OperandType::kInputPrimitiveID && has_vertex_arrays()) {
    return LoadBuiltIn(spv::BuiltInPrimitiveId, Scalar::kUInt, 1);
  }
  if (type == OperandType::kInputCoverageMask && stage == Stage::kPixel) {
    // SPIR-V defines the sample mask as an array of 32-bit words. One word covers 32 samples.
    const Id masks = BuiltIn(kInput, spv::BuiltInSampleMask,
                             builder_.ArrayType(builder_.Type(Scalar::kUInt), 1));
    return Pointer::Into(builder_, kInput, {masks, builder_.Constant(0)}, Scalar::kUInt, 1).Load();
  }
  throw MalformedShader("operand type {} cannot be read here", u32(type));
}

Pointer StageInterface::SpecialOutput(OperandType type) {
  using enum OperandType;
  const bool is_known = type == kOutputDepth || type == kOutputDepthLessEqual ||
                        type == kOutputCoverageMask || type == kOutputStencilRef;
  if (!is_known || options_.stage != Stage::kPixel) {
    throw MalformedShader("operand type {} cannot be written here", u32(type));
  }
  // The lookup already enters the type into the map, so the test below finds a second depth output
  // whichever of the two came first.
  Id& copy = special_outputs_[type];
  if (!copy) copy = builder_.Variable(kPrivate, builder_.Type(Scalar::kUInt, 4));
  if (special_outputs_.contains(kOutputDepth) && special_outputs_.contains(kOutputDepthLessEqual)) {
    throw MalformedShader("the shader has two depth outputs");
  }
  return {&builder_, copy};
}

// Built-ins are loose variables: blocks of different shapes would not link between stages.
Id StageInterface::BuiltIn(spv::StorageClass storage, spv::BuiltIn built_in, Id type) {
  // One variable serves all uses of a built-in in a storage class, because an entry point may not
  // have two. The type of the first call stays, so callers must ask for the same type each time.
  Id& variable = built_ins_[{storage, built_in}];
  if (variable) return variable;
  variable = builder_.Variable(storage, type);
  builder_.Decorate(variable, spv::DecorationBuiltIn, {built_in});
  // Vulkan requires Flat on integer inputs of a fragment shader, and these are the two integer
  // built-ins that a pixel shader reads here.
  if (storage == kInput &&
      (built_in == spv::BuiltInSampleId || built_in == spv::BuiltInSampleMask)) {
    builder_.Decorate(variable, spv::DecorationFlat);
  }
  // Multipass rendering tests for equal depth, so every pipeline must compute the same position.
  // Direct3D guarantees that; a Vulkan driver may otherwise optimize each one differently.
  if (storage == kOutput && built_in == spv::BuiltInPosition)
    builder_.Decorate(variable, spv::DecorationInvariant);
  return variable;
}

Value StageInterface::LoadBuiltIn(spv::BuiltIn built_in, Scalar scalar, u32 width) {
  return Pointer{&builder_, BuiltIn(kInput, built_in, builder_.Type(scalar, width)), scalar, width}
      .Load();
}

Pointer StageInterface::BuiltInOutput(spv::BuiltIn built_in, Scalar scalar, u32 width) {
  return {&builder_, BuiltIn(kOutput, built_in, builder_.Type(scalar, width)), scalar, width};
}

// The clip distances form one array in the order of the signature, and so do the cull distances.
Pointer StageInterface::Distance(spv::StorageClass storage, const SignatureElement& element,
                                 u32 component, u32 vertex) {
  u32 index = component;
  u32 count = 0;
  // The index is the component plus the widths of earlier elements of the same kind. With elements
  // of widths 3 and 2, component 1 of the second gets index 1 + 3 = 4. The loop runs on past the
  // element because the array needs the full count of 5, the same at every call.
  for (const SignatureElement& other : storage == kInput ? input_signature_ : output_signature_) {
    // Elements are compared by address, so the argument must be a reference into the signature
    // itself and not a copy.
    if (&other == &element) index += count;
    if (other.system_value == element.system_value) count += WidthOf(other);
  }
  const bool is_clip = element.system_value == Name::kClipDistance;
  builder_.AddCapability(is_clip ? spv::CapabilityClipDistance : spv::CapabilityCullDistance);
  const spv::BuiltIn built_in = is_clip ? spv::BuiltInClipDistance : spv::BuiltInCullDistance;
  const Id type = builder_.ArrayType(builder_.Type(Scalar::kFloat), count);
  if (storage == kInput && has_vertex_arrays()) {
    const Id variable = BuiltIn(storage, built_in, builder_.ArrayType(type, vertex_count_));
    return Pointer::Into(builder_, storage,
                         {variable, builder_.Constant(vertex), builder_.Constant(index)},
                         Scalar::kFloat, 1);
  }
  return Pointer::Into(builder_, storage,
                       {BuiltIn(storage, built_in, type), builder_.Constant(index)}, Scalar::kFloat,
                       1);
}

// The variable of `element`, at the register and components of `placement`.
Pointer StageInterface::Varying(spv::StorageClass storage, const SignatureElement& element,
                                const SignatureElement& placement, u32 vertex) {
  const Scalar scalar = ScalarOf(element.component_type);
  // The stages may disagree on the width. If the input has four components and the previous stage
  // wrote two, only two are declared and loaded.
  const u32 width = std::min(WidthOf(element), WidthOf(placement));
  // Outputs are never arrays here, since a geometry shader publishes one vertex at each emit.
  const bool is_array = storage == kInput && has_vertex_arrays();
  // The first call fixes the type and the placement. Later calls, for other vertices or emits,
  // reuse the variable.
  Id& variable = varyings_[&element];
  if (!variable) {
    const Id type = builder_.Type(scalar, width);
    variable =
        builder_.Variable(storage, is_array ? builder_.ArrayType(type, vertex_count_) : type);
    builder_.Decorate(variable, spv::DecorationLocation, {placement.register_index});
    // Elements packed into one register share a location and differ by component: a mask of 0b1100
    // starts at component 2.
    if (const u32 first = FirstComponent(placement))
      builder_.Decorate(variable, spv::DecorationComponent, {first});
    if (storage == kInput && options_.stage == Stage::kPixel)
      DecorateInterpolation(variable, element);
  }
  if (!is_array) return {&builder_, variable, scalar, width};
  return Pointer::Into(builder_, storage, {variable, builder_.Constant(vertex)}, scalar, width);
}

void StageInterface::DecorateInterpolation(Id variable, const SignatureElement& element) {
  using enum InterpolationMode;
  const InterpolationMode mode = inputs_[element.register_index].interpolation;
  // Vulkan cannot interpolate integers, so they are flat whatever mode was declared. Floats with
  // an undefined mode get no decoration and are interpolated with perspective.
  if (mode == kConstant || ScalarOf(element.component_type) != Scalar::kFloat) {
    return builder_.Decorate(variable, spv::DecorationFlat);
  }
  if (mode == kLinearNoPerspective || mode == kLinearNoPerspectiveCentroid ||
      mode == kLinearNoPerspectiveSample) {
    builder_.Decorate(variable, spv::DecorationNoPerspective);
  }
  if (mode == kLinearCentroid || mode == kLinearNoPerspectiveCentroid)
    builder_.Decorate(variable, spv::DecorationCentroid);
  if (mode >= kLinearSample) builder_.Decorate(variable, spv::DecorationSample);
}

void StageInterface::CopyInputs() {
  for (const SignatureElement& element : input_signature_) {
    // A register without a copy has not been declared or read, so its variables are not made. One
    // first read after this call would stay unfilled.
    if (element.register_index == kNoRegister || !inputs_[element.register_index].copy) continue;
    // The count is 0 if none was declared, and such a stage still needs one pass.
    for (u32 vertex = 0; vertex < std::max(vertex_count_, 1u); ++vertex) {
      const std::optional<Value> value = LoadElement(element, vertex);
      if (!value) continue;
      const Pointer copy =
          Input(element.register_index,
                has_vertex_arrays() ? std::optional(Constant(builder_, vertex)) : std::nullopt);
      // The mask uses the loaded width, which can be smaller than the element's. Two components
      // from component 1 give 0b11 << 1 = 0b0110.
      const u32 mask = ((1u << value->width) - 1) << FirstComponent(element);
      // The register is read back and merged, so elements loaded earlier into its other components
      // survive.
      copy.Store(copy.Load().Merge(mask, value->As(Scalar::kUInt)));
    }
  }
}

// Only a varying can be absent and give no value. A system value either loads or throws because
// the stage does not support it.
std::optional<Value> StageInterface::LoadElement(const SignatureElement& element, u32 vertex) {
  const Stage stage = options_.stage;
  switch (element.system_value) {
    case Name::kUndefined:
      return LoadVarying(element, vertex);
    case Name::kPosition:
      RequireStage(stage != Stage::kVertex, element);
      return LoadPosition(vertex);
    case Name::kClipDistance:
    case Name::kCullDistance: {
      RequireStage(stage != Stage::kVertex, element);
      Value distances[4];
      for (u32 i = 0; i < WidthOf(element); ++i)
        distances[i] = Distance(kInput, element, i, vertex).Load();
      return Compose({distances, WidthOf(element)});
    }
    case Name::kVertexID:
      RequireStage(stage == Stage::kVertex, element);
      builder_.AddCapability(spv::CapabilityDrawParameters);
      // Vulkan's vertex index includes the base vertex and Direct3D's does not, so index 105 with
      // base 100 must read as 5.
      return LoadBuiltIn(spv::BuiltInVertexIndex, Scalar::kUInt, 1) -
             LoadBuiltIn(spv::BuiltInBaseVertex, Scalar::kUInt, 1);
    case Name::kIsFrontFace:
      RequireStage(stage == Stage::kPixel, element);
      // DXBC expects a boolean as a mask of all ones or zero. A SPIR-V boolean has no defined bits
      // to cast, so it is selected.
      return Select(LoadBuiltIn(spv::BuiltInFrontFacing, Scalar::kBool, 1), Constant(builder_, ~0u),
                    Constant(builder_, 0));
    default:
      RequireStage(element.system_value == Name::kSampleIndex && stage == Stage::kPixel, element);
      builder_.AddCapability(spv::CapabilitySampleRateShading);
      return LoadBuiltIn(spv::BuiltInSampleId, Scalar::kUInt, 1);
  }
}

// Matches stages by semantic and takes the register and components from the output, since the two
// signatures can place an element differently. Without the previous outputs, the element's own
// placement is used.
std::optional<Value> StageInterface::LoadVarying(const SignatureElement& element, u32 vertex) {
  if (!options_.previous_outputs) return Varying(kInput, element, element, vertex).Load();
  for (const SignatureElement& output : *options_.previous_outputs) {
    if (HasSameSemantic(element, output) && output.system_value == Name::kUndefined &&
        output.register_index != kNoRegister) {
      return Varying(kInput, element, output, vertex).Load();
    }
  }
  // The previous stage does not write this input, so no variable is declared and CopyInputs leaves
  // the components alone.
  return std::nullopt;
}

Value StageInterface::LoadPosition(u32 vertex) {
  if (has_vertex_arrays()) {
    const Id type = builder_.ArrayType(builder_.Type(Scalar::kFloat, 4), vertex_count_);
    const Id positions = BuiltIn(kInput, spv::BuiltInPosition, type);
    return Pointer::Into(builder_, kInput, {positions, builder_.Constant(vertex)}, Scalar::kFloat)
        .Load();
  }
  // FragCoord has 1 / w.
  const Value position = LoadBuiltIn(spv::BuiltInFragCoord, Scalar::kFloat, 4);
  const Value reciprocal = position[3];
  // Only w is replaced: for w = 4 the built-in holds 0.25, and 1 / 0.25 restores 4.
  return position.Merge(0b1000, Binary(spv::OpFDiv, reciprocal.Float(1), reciprocal));
}

void StageInterface::CopyOutputs() {
  for (const SignatureElement& element : output_signature_) {
    // Output makes a copy even for a register the program never wrote, so the variable is declared
    // and stored all the same.
    if (element.register_index != kNoRegister)
      StoreElement(element, Output(element.register_index).Load());
  }
  for (const auto& [type, copy] : special_outputs_)
    StoreSpecialOutput(type, Pointer{&builder_, copy}.Load()[0]);
  if (options_.write_point_size && options_.stage == Stage::kVertex) {
    // Float takes only the builder and the width from the constant, so the 0 is not used and 1 is
    // stored.
    BuiltInOutput(spv::BuiltInPointSize, Scalar::kFloat, 1).Store(Constant(builder_, 0).Float(1));
  }
}

void StageInterface::StoreElement(const SignatureElement& element, Value reg) {
  const bool is_pixel = options_.stage == Stage::kPixel;
  switch (element.system_value) {
    case Name::kUndefined:
      // The masked components are packed to match the variable: 0b1100 stores z and w as a
      // two-component vector. In a pixel shader the location, taken from the register, selects the
      // color attachment.
      Varying(kOutput, element, element, 0).Store(reg.Masked(element.mask));
      break;
    case Name::kClipDistance:
    case Name::kCullDistance:
      RequireStage(!is_pixel, element);
      for (u32 i = 0; i < WidthOf(element); ++i)
        Distance(kOutput, element, i, 0).Store(reg[FirstComponent(element) + i]);
      break;
    default:
      RequireStage(element.system_value == Name::kPosition && !is_pixel, element);
      BuiltInOutput(spv::BuiltInPosition, Scalar::kFloat, 4).Store(reg);
  }
}

void StageInterface::StoreSpecialOutput(OperandType type, Value value) {
  if (type == OperandType::kOutputCoverageMask) {
    const Id masks = BuiltIn(kOutput, spv::BuiltInSampleMask, builder_.ArrayType(value.type(), 1));
    Pointer::Into(builder_, kOutput, {masks, builder_.Constant(0)}, Scalar::kUInt, 1).Store(value);
  } else if (type == OperandType::kOutputStencilRef) {
    builder_.AddExtension("SPV_EXT_shader_stencil_export");
    builder_.AddCapability(spv::CapabilityStencilExportEXT);
    builder_.AddExecutionMode(spv::ExecutionModeStencilRefReplacingEXT);
    // The store casts the bits to a signed integer and does not convert the number.
    BuiltInOutput(spv::BuiltInFragStencilRefEXT, Scalar::kSInt, 1).Store(value);
  } else {
    // Vulkan requires this mode of a shader that writes FragDepth.
    builder_.AddExecutionMode(spv::ExecutionModeDepthReplacing);
    // Rounding can raise the depth, which would break the promise of "less or equal".
    const bool rounds = options_.round_depth_to_unorm24;
    if (type == OperandType::kOutputDepthLessEqual && !rounds)
      builder_.AddExecutionMode(spv::ExecutionModeDepthLess);
    BuiltInOutput(spv::BuiltInFragDepth, Scalar::kFloat, 1)
        .Store(rounds ? RoundToUnorm24(value) : value);
  }
}

}  // namespace qel::graphics::dxbc::spirv
