/*
 * Turns one DXBC token stream into a SPIR-V module in a single pass. Translate feeds the stream
 * one instruction at a time to TranslateToken, which offers it to the Declare methods until the
 * first other instruction, then to the control flow, arithmetic, resource and stage handlers.
 * Declarations fill descriptors_, registers_ and interface_, which the body then reads, so they
 * must come first. flow_ tracks whether the current point can be reached, and dead instructions
 * are read but not emitted. WriteMain comes last, because it wraps the finished function in an
 * entry point whose shape depends on what was declared.
 */
#include "dxbc/spirv/program_translator.h"

#include <algorithm>

#include "dxbc/malformed_shader.h"
#include "dxbc/spirv/arithmetic.h"
#include "dxbc/spirv/resource_access.h"

namespace qel::graphics::dxbc::spirv {

namespace {

// By Stage.
constexpr spv::ExecutionModel kModels[] = {
    spv::ExecutionModelVertex,
    spv::ExecutionModelTessellationControl,
    spv::ExecutionModelTessellationEvaluation,
    spv::ExecutionModelGeometry,
    spv::ExecutionModelFragment,
    spv::ExecutionModelGLCompute,
};

// The declarations that a stage must have once and that no other stage may have.
constexpr struct {
  Opcode opcode;
  Stage stage;
} kStageProperties[] = {
    {Opcode::kDclGSInputPrimitive, Stage::kGeometry},
    {Opcode::kDclGSOutputPrimitiveTopology, Stage::kGeometry},
    {Opcode::kDclMaxOutputVertexCount, Stage::kGeometry},
    {Opcode::kDclInputControlPointCount, Stage::kDomain},
    {Opcode::kDclTessDomain, Stage::kDomain},
    {Opcode::kDclThreadGroup, Stage::kCompute},
};

// The least that Vulkan guarantees, and the limit of Shader Model 5.
constexpr u32 kMaxOutputVertices = 256;
constexpr u32 kMaxThreadGroupSize = 1024;

// Reads a whole word but keeps only its lowest four bits: the format packs one type for each
// component, and a view here has a single scalar type for its texels.
Scalar ReadReturnType(InstructionReader& instruction) {
  switch (ResourceReturnType(instruction.ReadWord() & 0xF)) {
    case ResourceReturnType::kFloat:
      return Scalar::kFloat;
    case ResourceReturnType::kUInt:
      return Scalar::kUInt;
    case ResourceReturnType::kSInt:
      return Scalar::kSInt;
    default:
      throw MalformedShader("the resource's return type is not supported");
  }
}

spv::ExecutionMode SpacingOf(Partitioning partitioning) {
  if (partitioning == Partitioning::kFractionalOdd) return spv::ExecutionModeSpacingFractionalOdd;
  if (partitioning == Partitioning::kFractionalEven) return spv::ExecutionModeSpacingFractionalEven;
  return spv::ExecutionModeSpacingEqual;
}

}  // namespace

// Keeps a reference to `options`, so the caller's object must outlive the translator. interface_
// is built from the signatures at once, while registers and resources wait for their declarations.
ProgramTranslator::ProgramTranslator(const SpirvOptions& options, const Signature& inputs,
                                     const Signature& outputs)
    : options_(options), interface_(builder_, options, inputs, outputs) {
  // Without this mode the driver may fold 0 * infinity to 0 and drop tests for NaN.
  builder_.AddCapability(spv::CapabilitySignedZeroInfNanPreserve);
  builder_.AddExecutionMode(spv::ExecutionModeSignedZeroInfNanPreserve, {32});
  if (options.has_denorm_flush) {
    builder_.AddCapability(spv::CapabilityDenormFlushToZero);
    builder_.AddExecutionMode(spv::ExecutionModeDenormFlushToZero, {32});
  }
  // Vulkan requires this origin of every fragment shader.
  if (options.stage == Stage::kPixel) builder_.AddExecutionMode(spv::ExecutionModeOriginUpperLeft);
}

// Each pass of the loop starts a reader at the current instruction and then advances by the length
// that the instruction states. After the loop, flow_ must be finished while the function is still
// open, and main can only be begun once it is closed.
std::vector<u32> ProgramTranslator::Translate(std::span<const u32> tokens) {
  const Id program = builder_.NewId();
  builder_.BeginFunction(program);
  for (std::size_t position = 0; position < tokens.size();) {
    try {
      InstructionReader instruction(tokens.subspan(position));
      TranslateToken(instruction);
      // An instruction must be used up exactly. Handlers that ignore operands call SkipRest, so
      // words left here mean that the operands were not what the handler expected.
      if (!instruction.at_end()) throw MalformedShader("the instruction is too long");
      position += instruction.length();
    } catch (const MalformedShader& error) {
      throw MalformedShader("{} (token {:#010x} at word {} of the program)", error.what(),
                            tokens[position], position);
    }
  }
  // Catches a program that ends before any instruction follows its declarations, for which
  // TranslateToken never made this check.
  CheckStageProperties();
  flow_.Finish();
  builder_.EndFunction();
  WriteMain(program);
  return builder_.Finish(kModels[u32(options_.stage)]);
}

void ProgramTranslator::TranslateToken(InstructionReader& instruction) {
  if (instruction.opcode() == Opcode::kCustomData) return instruction.SkipRest();
  if (!is_past_declarations_) {
    // Each method gives back false before it reads an operand, so the next one still finds the
    // instruction whole.
    if (DeclareResource(instruction) || DeclareRegister(instruction) ||
        DeclareStageProperty(instruction))
      return;
    // The body relies on these declarations; Registers, for example, checks vertex indices against
    // the declared vertex count. Missing ones must therefore be found before the first instruction
    // is translated.
    CheckStageProperties();
    is_past_declarations_ = true;
  }
  // Control flow is followed even in dead code, since an `else`, `endif` or `case` there can make
  // the code reachable again.
  if (TranslateFlow(instruction)) return;
  // The operands still have to be consumed, or Translate would report the instruction as too long.
  if (!flow_.reachable()) return instruction.SkipRest();
  if (!TranslateArithmetic(instruction, registers_, options_.stage) &&
      !TranslateResourceAccess(instruction, registers_, options_.stage) &&
      !TranslateStageEffect(instruction)) {
    throw MalformedShader("unknown opcode {}", u32(instruction.opcode()));
  }
}

// The words are read in the order of the encoding: the operand, then a row count or return type if
// the kind has one, and the register space last. Swapping the reads would assign words to the
// wrong fields.
bool ProgramTranslator::DeclareResource(InstructionReader& instruction) {
  RegisterClass register_class;
  const Opcode opcode = instruction.opcode();
  switch (opcode) {
    case Opcode::kDclConstantBuffer:
      register_class = RegisterClass::kConstantBuffer;
      break;
    case Opcode::kDclSampler:
      register_class = RegisterClass::kSampler;
      break;
    case Opcode::kDclResource:
    case Opcode::kDclResourceRaw:
      register_class = RegisterClass::kResource;
      break;
    case Opcode::kDclUnorderedAccessViewTyped:
    case Opcode::kDclUnorderedAccessViewRaw:
      register_class = RegisterClass::kUnorderedAccessView;
      break;
    default:
      return false;
  }
  const Src operand = instruction.ReadSrc();
  Declaration declaration{};
  if (opcode == Opcode::kDclConstantBuffer) {
    declaration.row_count = instruction.ReadWord();
  } else if (opcode == Opcode::kDclResource || opcode == Opcode::kDclUnorderedAccessViewTyped) {
    declaration.dimension = ResourceDimension(instruction.control(5));
    declaration.scalar = ReadReturnType(instruction);
  } else if (opcode != Opcode::kDclSampler) {
    declaration.dimension = ResourceDimension::kBuffer;
    declaration.is_raw = true;
  }
  if (register_class == RegisterClass::kUnorderedAccessView &&
      instruction.has_flag(kUAVFlagRasterizerOrdered)) {
    RequireStage(Stage::kPixel);
    declaration.is_rasterizer_ordered = true;
  }
  declaration.space = instruction.ReadWord();
  descriptors_.Declare(operand, register_class, declaration);
  return true;
}

// The names of system values are skipped: they come from the signatures.
bool ProgramTranslator::DeclareRegister(InstructionReader& instruction) {
  switch (instruction.opcode()) {
    case Opcode::kDclTemps:
      registers_.DeclareTemps(instruction.ReadWord());
      break;
    case Opcode::kDclIndexableTemp: {
      // Read in a statement of its own, because C++ does not fix the order in which the arguments
      // of a call are evaluated.
      const u32 index = instruction.ReadWord();
      registers_.DeclareIndexableTemp(index, instruction.ReadWord());
      break;
    }
    case Opcode::kDclInputPS:
    case Opcode::kDclInputPSSGV:
    case Opcode::kDclInputPSSIV:
      interface_.DeclareInput(instruction.ReadDest(), InterpolationMode(instruction.control(3)));
      break;
    case Opcode::kDclGlobalFlags:
      if (instruction.has_flag(kGlobalFlagForceEarlyDepthStencil)) {
        RequireStage(Stage::kPixel);
        builder_.AddExecutionMode(spv::ExecutionModeEarlyFragmentTests);
      }
      break;
    case Opcode::kDclInput:
    case Opcode::kDclInputSGV:
    case Opcode::kDclInputSIV:
    case Opcode::kDclOutput:
    case Opcode::kDclOutputSIV:
    case Opcode::kDclStream:
      break;
    default:
      return false;
  }
  // Drops what the cases left unread, such as the component count of an indexable temporary.
  instruction.SkipRest();
  return true;
}

bool ProgramTranslator::DeclareStageProperty(InstructionReader& instruction) {
  const Opcode opcode = instruction.opcode();
  const auto property =
      std::ranges::find(kStageProperties, opcode, [](const auto& row) { return row.opcode; });
  if (property == std::end(kStageProperties)) return false;
  RequireStage(property->stage);
  if (!stage_properties_.insert(opcode).second)
    throw MalformedShader("the declaration is repeated");

  switch (opcode) {
    case Opcode::kDclGSInputPrimitive:
      DeclareInputPrimitive(Primitive(instruction.control(6)));
      break;
    case Opcode::kDclGSOutputPrimitiveTopology:
      if (PrimitiveTopology(instruction.control(6)) != PrimitiveTopology::kTriangleStrip) {
        throw MalformedShader("the output topology must be a triangle strip");
      }
      builder_.AddExecutionMode(spv::ExecutionModeOutputTriangleStrip);
      break;
    case Opcode::kDclMaxOutputVertexCount: {
      const u32 count = instruction.ReadWord();
      if (count == 0 || count > kMaxOutputVertices)
        throw MalformedShader("{} output vertices are declared", count);
      builder_.AddExecutionMode(spv::ExecutionModeOutputVertices, {count});
      break;
    }
    case Opcode::kDclInputControlPointCount:
      interface_.DeclareVertexCount(instruction.control(6));
      break;
    case Opcode::kDclTessDomain:
      DeclareDomain(TessellatorDomain(instruction.control(2)));
      break;
    default:
      // Only kDclThreadGroup can get here, since the other opcodes of kStageProperties have a case
      // above. A new row in the table needs its own case, or its words would be read as a group
      // size.
      DeclareThreadGroup(instruction);
  }
  return true;
}

// The primitive fixes the number of input vertices, which becomes the limit for vertex indices:
// with a triangle the count is 3, so LoadInput clamps a relative index to 2 at most.
void ProgramTranslator::DeclareInputPrimitive(Primitive primitive) {
  const auto declare = [&](spv::ExecutionMode mode, u32 vertex_count) {
    builder_.AddCapability(spv::CapabilityGeometry);
    builder_.AddExecutionMode(mode);
    builder_.AddExecutionMode(spv::ExecutionModeInvocations, {1});
    interface_.DeclareVertexCount(vertex_count);
  };
  switch (primitive) {
    case Primitive::kPoint:
      return declare(spv::ExecutionModeInputPoints, 1);
    case Primitive::kTriangle:
      return declare(spv::ExecutionModeTriangles, 3);
    case Primitive::kLineWithAdjacency:
      return declare(spv::ExecutionModeInputLinesAdjacency, 4);
    default:
      throw MalformedShader("input primitive {} is not supported", u32(primitive));
  }
}

void ProgramTranslator::DeclareDomain(TessellatorDomain domain) {
  if (domain != TessellatorDomain::kTriangle && domain != TessellatorDomain::kQuad) {
    throw MalformedShader("tessellator domain {} is not supported", u32(domain));
  }
  builder_.AddCapability(spv::CapabilityTessellation);
  builder_.AddExecutionMode(domain == TessellatorDomain::kQuad ? spv::ExecutionModeQuads
                                                               : spv::ExecutionModeTriangles);
  // In Direct3D the hull shader declares the partitioning, so a domain program does not contain it
  // and the options have to supply it.
  builder_.AddExecutionMode(SpacingOf(options_.partitioning));
  builder_.AddExecutionMode(spv::ExecutionModeVertexOrderCw);
}

void ProgramTranslator::DeclareThreadGroup(InstructionReader& instruction) {
  const u32 size[] = {instruction.ReadWord(), instruction.ReadWord(), instruction.ReadWord()};
  const u64 threads = u64(size[0]) * size[1] * size[2];
  // The product of three 32-bit sizes can exceed 64 bits and wrap to a small number, so each size
  // is held to the limit too. 32 x 32 x 1 gives 1024 and passes, 64 x 32 x 1 gives 2048 and fails,
  // and a size of 0 makes the product 0.
  if (threads == 0 || threads > kMaxThreadGroupSize ||
      std::ranges::max(size) > kMaxThreadGroupSize) {
    throw MalformedShader("the thread group is {} x {} x {}", size[0], size[1], size[2]);
  }
  builder_.AddExecutionMode(spv::ExecutionModeLocalSize, {size[0], size[1], size[2]});
}

void ProgramTranslator::CheckStageProperties() const {
  for (const auto& [opcode, stage] : kStageProperties) {
    if (stage == options_.stage && !stage_properties_.contains(opcode)) {
      throw MalformedShader("the declaration with opcode {} is missing", u32(opcode));
    }
  }
}

void ProgramTranslator::RequireStage(Stage stage) const {
  if (options_.stage != stage)
    throw MalformedShader("the opcode or its flags belong to another stage");
}

// Reads the operand before testing reachability, so that the instruction is consumed in dead code
// as well. There it returns 0, which is not a valid SPIR-V id, and emits nothing.
Id ProgramTranslator::Condition(InstructionReader& instruction) {
  const Src source = instruction.ReadSrc();
  if (!flow_.reachable()) return 0;
  // The test looks at the bits as an integer, so 0x80000000, which is -0 as a float, counts as
  // non-zero.
  const Value test = registers_.Load(source, 0b0001, DataType::kInteger);
  return (instruction.has_flag(kOpcodeFlagTestNonZero) ? IsNonZero(test) : IsZero(test)).id;
}

bool ProgramTranslator::TranslateFlow(InstructionReader& instruction) {
  // clang-format off
  switch (instruction.opcode()) {
    case Opcode::kIf:        flow_.If(Condition(instruction)); break;
    case Opcode::kElse:      flow_.Else(); break;
    case Opcode::kEndIf:     flow_.EndIf(); break;
    case Opcode::kLoop:      flow_.Loop(); break;
    case Opcode::kEndLoop:   flow_.EndLoop(); break;
    case Opcode::kDefault:   flow_.Case(std::nullopt); break;
    case Opcode::kEndSwitch: flow_.EndSwitch(); break;
    case Opcode::kBreak:     flow_.Break(); break;
    case Opcode::kContinue:  flow_.Continue(); break;
    case Opcode::kRet:       flow_.Return(); break;
    // clang-format on
    case Opcode::kSwitch: {
      const Src selector = instruction.ReadSrc();
      flow_.Switch(flow_.reachable() ? registers_.Load(selector, 0b0001, DataType::kInteger).id
                                     : 0);
      break;
    }
    case Opcode::kCase: {
      const Src literal = instruction.ReadSrc();
      if (literal.type != OperandType::kImmediate32)
        throw MalformedShader("a case must be a literal");
      flow_.Case(literal.immediate[0]);
      break;
    }
    case Opcode::kRetC:
      // A conditional return is built from three steps. After EndIf, the code goes on along the
      // path on which the condition failed.
      flow_.If(Condition(instruction));
      flow_.Return();
      flow_.EndIf();
      break;
    default:
      return false;
  }
  return true;
}

bool ProgramTranslator::TranslateStageEffect(InstructionReader& instruction) {
  switch (instruction.opcode()) {
    case Opcode::kDiscard:
      // A demoted pixel keeps running for its neighbours' derivatives.
      RequireStage(Stage::kPixel);
      builder_.AddCapability(spv::CapabilityDemoteToHelperInvocation);
      flow_.If(Condition(instruction));
      builder_.Do(spv::OpDemoteToHelperInvocation);
      flow_.EndIf();
      return true;
    case Opcode::kEmitStream:
    case Opcode::kCutStream: {
      RequireStage(Stage::kGeometry);
      if (instruction.ReadDest().index[0].index != 0)
        throw MalformedShader("only stream 0 is supported");
      const bool emits = instruction.opcode() == Opcode::kEmitStream;
      // OpEmitVertex leaves the output variables undefined, so they are written afresh before each
      // vertex. Ending a strip emits no vertex and needs no copy.
      if (emits) interface_.CopyOutputs();
      builder_.Do(emits ? spv::OpEmitVertex : spv::OpEndPrimitive);
      return true;
    }
    default:
      return false;
  }
}

void ProgramTranslator::WriteMain(Id program) {
  const bool interlocks = options_.has_interlock && descriptors_.has_rasterizer_ordered_views();
  builder_.BeginFunction(builder_.entry_point());
  interface_.CopyInputs();
  if (interlocks) {
    builder_.AddExtension("SPV_EXT_fragment_shader_interlock");
    builder_.AddCapability(spv::CapabilityFragmentShaderPixelInterlockEXT);
    builder_.AddExecutionMode(spv::ExecutionModePixelInterlockOrderedEXT);
    // The section opens after the inputs are copied and spans the whole program, since the views
    // may be used anywhere in it.
    builder_.Do(spv::OpBeginInvocationInterlockEXT);
  }
  builder_.Emit(spv::OpFunctionCall, builder_.Type(spv::OpTypeVoid), {program});
  if (interlocks) builder_.Do(spv::OpEndInvocationInterlockEXT);
  // A geometry shader has already copied its outputs at each emitted vertex.
  if (options_.stage != Stage::kGeometry) interface_.CopyOutputs();
  builder_.Do(spv::OpReturn);
  builder_.EndFunction();
}

}  // namespace qel::graphics::dxbc::spirv
