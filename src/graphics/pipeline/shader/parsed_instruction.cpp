/*
 * Turns raw shader microcode into parsed structures with operands, results, conditions and names
 * spelled out. Control flow parsers fill the exec, loop, branch and alloc forms, and shared
 * helpers cover the fields they have in common. Fetch and ALU parsers reinterpret the instruction
 * words as bit fields and describe each operand by source, addressing and swizzle, and each result
 * by target and write mask. Queries on the parsed forms then report which components matter and
 * whether an operation can be dropped. Vertex fetches need the words of the preceding full fetch
 * from the caller.
 */
#include "graphics/pipeline/shader/parsed_instruction.h"

#include <qel/logging.h>

namespace qel::graphics {
namespace {

using namespace ucode;
using AddressingMode = InstructionStorageAddressingMode;
using Source = InstructionStorageSource;
using Target = InstructionStorageTarget;

// Temporaries are relative to the loop index only; the address register applies to constants
// alone.
AddressingMode GetTempAddressing(bool is_relative) {
  return is_relative ? AddressingMode::kLoopRelative : AddressingMode::kAbsolute;
}

// Fills what all exec forms share. The conditional parsers call this first and then overwrite the
// name, condition or clean flag where theirs differ.
ParsedExecInstruction ParseExecFields(ControlFlowInstruction cf, u32 cf_index) {
  const bool is_end = IsEndingExec(cf.opcode);
  return {.cf_index = cf_index,
          .opcode = cf.opcode,
          .opcode_name = is_end ? "exece" : "exec",
          .instruction_address = cf.exec.address,
          .instruction_count = cf.exec.count,
          .is_end = is_end,
          .is_predicate_clean = cf.exec.is_predicate_clean != 0,
          .is_yield = cf.exec.is_yield != 0,
          .sequence = cf.exec.sequence};
}

ParsedBranchInstruction ParseBranch(ControlFlowInstruction cf, u32 cf_index) {
  ParsedBranchInstruction branch{.cf_index = cf_index, .target_address = cf.target_address};
  // An unconditional branch keeps the default condition, whatever its remaining condition fields
  // contain.
  if (cf.branch.is_unconditional) return branch;
  branch.condition = cf.condition;
  if (cf.branch.is_predicated) {
    branch.condition_kind = ConditionKind::kPredicate;
  } else {
    branch.condition_kind = ConditionKind::kBoolConstant;
    branch.bool_constant_index = cf.bool_constant;
  }
  return branch;
}

// The same number names different targets in pixel and vertex shaders, so the type is checked
// after the memory export registers, which both share.
InstructionResult ParseExportRegister(u32 number, xenos::ShaderType shader_type) {
  const auto export_register = static_cast<ExportRegister>(number);
  // Wraps to a large value for numbers below kExportData0, which then fail the single comparison
  // with kMemExportDataCount.
  const u32 data_index = number - static_cast<u32>(ExportRegister::kExportData0);
  if (export_register == ExportRegister::kExportAddress) return {Target::kExportAddress};
  if (data_index < kMemExportDataCount) return {Target::kExportData, data_index};
  if (shader_type == xenos::ShaderType::kPixel) {
    if (number < xenos::kMaxColorRenderTargets) return {Target::kColor, number};
    if (export_register == ExportRegister::kDepth) return {Target::kDepth};
  } else {
    if (number < xenos::kMaxInterpolators) return {Target::kInterpolator, number};
    if (export_register == ExportRegister::kPosition) return {Target::kPosition};
    if (export_register == ExportRegister::kPointSizeEdgeFlagKillVertex) {
      return {Target::kPointSizeEdgeFlagKillVertex};
    }
  }
  QEL_LOG_ERROR(log::gpu, "ShaderTranslator::ParseAluInstruction: Unsupported write to export {}",
                number);
  return {};
}

// Describes where the two halves of an ALU instruction write. For exports the masks are made
// disjoint and constant components are moved into the vector result; for registers each half keeps
// its own destination and mask.
void ParseAluResults(const AluInstruction& op, xenos::ShaderType shader_type,
                     InstructionResult& vector, InstructionResult& scalar) {
  if (op.is_export) {
    // Both halves of an export go to the register named by the vector destination.
    vector = scalar = ParseExportRegister(op.vector_destination, shader_type);
    // Components forced to zero count as written by the vector half, with k0 as their source.
    vector.write_mask = op.vector_write_mask | op.export_zeros_mask();
    // Leaves the scalar only what the vector does not write: vector mask 0b0011 and scalar mask
    // 0b0110 leave 0b0100.
    scalar.write_mask = op.scalar_write_mask & ~op.vector_write_mask;
    for (u32 i = 0; i < 4; ++i) {
      if (op.export_zeros_mask() & (1 << i)) vector.components[i] = SwizzleSource::k0;
      if (op.export_ones_mask() & (1 << i)) vector.components[i] = SwizzleSource::k1;
    }
  } else {
    vector = {.storage_target = Target::kRegister,
              .storage_index = op.vector_destination,
              .addressing_mode = GetTempAddressing(op.is_vector_destination_relative),
              .write_mask = op.vector_write_mask};
    scalar = {.storage_target = Target::kRegister,
              .storage_index = op.scalar_destination,
              .addressing_mode = GetTempAddressing(op.is_scalar_destination_relative),
              .write_mask = op.scalar_write_mask};
  }
  // Set after the branches, because both assign the results as a whole and would reset the flags.
  vector.is_clamped = op.vector_clamp;
  scalar.is_clamped = op.scalar_clamp;
}

SwizzleSource GetSwizzleSource(u32 swizzle, u32 position) {
  // The cast relies on SwizzleSource numbering kX to kW from 0 to 3, as GetUsedResultComponents
  // does too.
  return static_cast<SwizzleSource>(GetAluSwizzleComponent(swizzle, position));
}

// Leaves negation, swizzle and component count to the caller, because the packed scalar form takes
// them from different places than an ordinary operand.
InstructionOperand ParseConstantOperand(const AluInstruction& op, u32 number) {
  InstructionOperand operand{.storage_source = Source::kFloatConstant,
                             .storage_index = op.operand(number).register_byte,
                             .is_absolute_value = op.absolute_constants != 0};
  if (op.IsConstantRelative(number)) {
    // One flag chooses the base for all relative constants of the instruction.
    operand.addressing_mode = op.relative_constants_use_a0
                                  ? AddressingMode::kAddressRegisterRelative
                                  : AddressingMode::kLoopRelative;
  }
  return operand;
}

// mulsc, addsc and subsc pack a constant and a temporary into the fields of operand 3.
void ParseConstantAndTempOperands(const AluInstruction& op, InstructionOperand (&operands)[2]) {
  // Passing the array by reference keeps its length of 2 in the type, which this binding needs.
  auto& [constant, temp] = operands;
  constant = ParseConstantOperand(op, 3);
  // The constant uses swizzle position 3 and the temporary position 0, the same w and x positions
  // from which ExecuteScalarOperation loads its a and b.
  constant.components[0] = GetSwizzleSource(op.swizzle_3, 3);
  // Replaces the whole operand, so its component, negation and count have to be set afterwards.
  temp = {.storage_index = op.scalar_temp_register(),
          .is_absolute_value = op.absolute_constants != 0};
  temp.components[0] = GetSwizzleSource(op.swizzle_3, 0);
  constant.is_negated = temp.is_negated = op.negate_3;
  constant.component_count = temp.component_count = 1;
}

// True if the value is used exactly as stored, with no relative addressing, modifier or
// reordering.
bool IsUnmodified(const InstructionOperand& operand) {
  return operand.addressing_mode == AddressingMode::kAbsolute && !operand.is_negated &&
         !operand.is_absolute_value && operand.IsIdentitySwizzle();
}

bool IsPlainR0(const InstructionOperand& operand) {
  return operand.storage_source == Source::kRegister && operand.storage_index == 0 &&
         IsUnmodified(operand);
}

// Nothing is written or clamped, and a register destination must also have index 0 and absolute
// addressing. Other targets pass without a look at their index.
bool IsDefaultNopResult(const InstructionResult& result) {
  return result.write_mask == 0 && !result.is_clamped &&
         (result.storage_target != Target::kRegister ||
          (result.storage_index == 0 && result.addressing_mode == AddressingMode::kAbsolute));
}

}  // namespace

// Limits the mask to components the target really has. A depth export with mask 0b1111 writes only
// 0b0001.
u32 InstructionResult::GetWrittenMask() const {
  switch (storage_target) {
    case Target::kNone:
      return 0;
    case Target::kDepth:
      return write_mask & 0b0001;
    case Target::kPointSizeEdgeFlagKillVertex:
      return write_mask & 0b0111;
    default:
      return write_mask;
  }
}

// Reports which components of the unswizzled result are read. With mask 0b0011 and kY as the
// source of both, the answer is 0b0010. Sources k0 and k1 read nothing, and the fetch interpreter
// uses this to avoid loading unneeded words.
u32 InstructionResult::GetUsedResultComponents() const {
  const u32 written = GetWrittenMask();
  u32 used = 0;
  for (u32 i = 0; i < 4; ++i) {
    if ((written & (1 << i)) && components[i] <= SwizzleSource::kW) {
      used |= 1 << static_cast<u32>(components[i]);
    }
  }
  return used;
}

void ParseControlFlowExec(ControlFlowInstruction cf, u32 cf_index, ParsedExecInstruction& out) {
  out = ParseExecFields(cf, cf_index);
}

void ParseControlFlowCondExec(ControlFlowInstruction cf, u32 cf_index, ParsedExecInstruction& out) {
  out = ParseExecFields(cf, cf_index);
  out.opcode_name = out.is_end ? "cexece" : "cexec";
  out.condition_kind = ConditionKind::kBoolConstant;
  out.bool_constant_index = cf.bool_constant;
  out.condition = cf.condition;
  // ParseExecFields took this flag from the exec field. In this form the opcode decides, so the
  // assignment has to come after that call.
  out.is_predicate_clean = cf.opcode == ControlFlowOpcode::kCondExecPredClean ||
                           cf.opcode == ControlFlowOpcode::kCondExecPredCleanEnd;
}

// Keeps the plain exec name and the clean flag from the shared fields; only the condition is
// added.
void ParseControlFlowCondExecPred(ControlFlowInstruction cf, u32 cf_index,
                                  ParsedExecInstruction& out) {
  out = ParseExecFields(cf, cf_index);
  out.condition_kind = ConditionKind::kPredicate;
  out.condition = cf.condition;
}

// Anything that is not a plain or predicated exec is parsed as a conditional one, so callers must
// pass exec opcodes only.
void ParseControlFlowAnyExec(ControlFlowInstruction cf, u32 cf_index, ParsedExecInstruction& out) {
  switch (cf.opcode) {
    case ControlFlowOpcode::kExec:
    case ControlFlowOpcode::kExecEnd:
      return ParseControlFlowExec(cf, cf_index, out);
    case ControlFlowOpcode::kCondExecPred:
    case ControlFlowOpcode::kCondExecPredEnd:
      return ParseControlFlowCondExecPred(cf, cf_index, out);
    default:
      return ParseControlFlowCondExec(cf, cf_index, out);
  }
}

// The loop start carries the address to continue at when the body is skipped, while the loop end
// carries the address of the body. Both name the loop constant.
void ParseControlFlowLoopStart(ControlFlowInstruction cf, u32 cf_index,
                               ParsedLoopStartInstruction& out) {
  out = {.cf_index = cf_index,
         .loop_constant_index = cf.loop.constant,
         .is_repeat = cf.loop.is_repeat != 0,
         .skip_address = cf.target_address};
}

void ParseControlFlowLoopEnd(ControlFlowInstruction cf, u32 cf_index,
                             ParsedLoopEndInstruction& out) {
  out = {.cf_index = cf_index,
         .is_predicated_break = cf.loop.is_predicated_break != 0,
         .predicate_condition = cf.condition != 0,
         .loop_constant_index = cf.loop.constant,
         .body_address = cf.target_address};
}

void ParseControlFlowCondCall(ControlFlowInstruction cf, u32 cf_index, ParsedCallInstruction& out) {
  // Calls and jumps share their whole encoding, so ParseBranch does the work for both.
  out = {ParseBranch(cf, cf_index)};
}

void ParseControlFlowReturn(ControlFlowInstruction cf, u32 cf_index, ParsedReturnInstruction& out) {
  out = {cf_index};
}

void ParseControlFlowCondJump(ControlFlowInstruction cf, u32 cf_index, ParsedJumpInstruction& out) {
  out = {ParseBranch(cf, cf_index)};
}

void ParseControlFlowAlloc(ControlFlowInstruction cf, u32 cf_index, bool is_vertex_shader,
                           ParsedAllocInstruction& out) {
  // The values are positional and have to follow the member order of ParsedAllocInstruction.
  out = {cf_index, cf.alloc.type, cf.alloc.size, is_vertex_shader};
}

// Describes a fetch destination and returns the write mask, which is 0 if all four components are
// kept.
u32 ParseFetchInstructionResult(u32 destination, u32 swizzle, bool is_relative,
                                InstructionResult& out) {
  // Resets the mask before the loop adds bits to it.
  out = {.storage_target = Target::kRegister,
         .storage_index = destination,
         .addressing_mode = GetTempAddressing(is_relative)};
  for (u32 i = 0; i < 4; ++i) {
    const FetchDestinationSwizzle value = GetFetchDestinationSwizzle(swizzle, i);
    // The two enumerations agree from kX up to k1, which makes the cast valid. Other values become
    // k0, in line with ExecuteFetch, which writes 0 for them unless they mean kKeep.
    out.components[i] = value <= FetchDestinationSwizzle::k1 ? static_cast<SwizzleSource>(value)
                                                             : SwizzleSource::k0;
    // A kept component has no mask bit, so its k0 source is never used.
    if (value != FetchDestinationSwizzle::kKeep) out.write_mask |= 1 << i;
  }
  return out.write_mask;
}

// Returns true for a full fetch, which tells the caller to keep these words and pass them as
// previous_full_fetch for the mini fetches that follow. For a full fetch that argument is not
// read.
bool ParseVertexFetchInstruction(const InstructionWords& words,
                                 const InstructionWords& previous_full_fetch,
                                 ParsedVertexFetchInstruction& out) {
  const auto op = std::bit_cast<VertexFetchInstruction>(words);
  // A mini fetch takes its index source, fetch slot, stride and index rounding from the full
  // fetch. Format, offset, exponent and destination are its own.
  const auto full =
      op.is_mini_fetch ? std::bit_cast<VertexFetchInstruction>(previous_full_fetch) : op;
  out = {.opcode_name = op.is_mini_fetch ? "vfetch_mini" : "vfetch_full",
         .is_mini_fetch = op.is_mini_fetch != 0,
         .is_predicated = op.is_predicated != 0,
         .predicate_condition = op.predicate_condition != 0,
         .operand_count = 2};
  ParseFetchInstructionResult(op.destination, op.destination_swizzle, op.is_destination_relative,
                              out.result);
  out.operands[0] = {.storage_index = full.source,
                     .addressing_mode = GetTempAddressing(full.is_source_relative),
                     .component_count = 1};
  out.operands[0].components[0] = static_cast<SwizzleSource>(full.source_component);
  out.operands[1] = {Source::kVertexFetchConstant, full.slot()};
  out.attributes = {.data_format = op.data_format,
                    .offset = op.offset,
                    .stride = full.stride,
                    .exp_adjust = op.exp_adjust,
                    .prefetch_count = op.prefetch_count,
                    .is_index_rounded = full.is_index_rounded != 0,
                    .is_signed = op.is_signed != 0,
                    .is_integer = op.is_integer != 0,
                    .signed_rf_mode = op.signed_rf_mode != 0};
  return !op.is_mini_fetch;
}

void ParseTextureFetchInstruction(const InstructionWords& words,
                                  ParsedTextureFetchInstruction& out) {
  const auto op = std::bit_cast<TextureFetchInstruction>(words);
  const TextureFetchOpcodeInfo* info = FindTextureFetchOpcodeInfo(op.opcode);
  // An unknown opcode leaves the output untouched, so its earlier contents remain.
  if (!info) return;
  out = {.opcode = op.opcode,
         .opcode_name = info->name(op.dimension),
         .dimension = op.dimension,
         .is_predicated = op.is_predicated != 0,
         .predicate_condition = op.predicate_condition != 0,
         .operand_count = info->has_result ? 2u : 1u};
  InstructionOperand& coordinates = out.operands[0];
  coordinates = {.storage_index = op.source,
                 .addressing_mode = GetTempAddressing(op.is_source_relative),
                 .component_count = info->coordinate_count(op.dimension)};
  // Each coordinate takes two bits, lowest first: in 0b0100 the first selects 0, which is x, and
  // the second selects 1, which is y.
  for (u32 i = 0; i < coordinates.component_count; ++i) {
    coordinates.components[i] = static_cast<SwizzleSource>((op.source_swizzle >> (2 * i)) & 3);
  }
  // The result and attributes then stay at their defaults from the assignment above.
  if (!info->has_result) return;

  ParseFetchInstructionResult(op.destination, op.destination_swizzle, op.is_destination_relative,
                              out.result);
  out.operands[1] = {Source::kTextureFetchConstant, op.fetch_constant};
  // The bias is stored in sixteenths and the offsets in halves: a raw bias of 24 is 1.5, and a raw
  // offset of 3 is 1.5.
  out.attributes = {.fetch_valid_only = op.fetch_valid_only != 0,
                    .unnormalized_coordinates = op.unnormalized_coordinates != 0,
                    .mag_filter = op.mag_filter,
                    .min_filter = op.min_filter,
                    .mip_filter = op.mip_filter,
                    .aniso_filter = op.aniso_filter,
                    .vol_mag_filter = op.vol_mag_filter,
                    .vol_min_filter = op.vol_min_filter,
                    .use_computed_lod = op.use_computed_lod != 0,
                    .use_register_lod = op.use_register_lod != 0,
                    .use_register_gradients = op.use_register_gradients != 0,
                    .lod_bias = op.lod_bias / 16.0f,
                    .offset_x = op.offset_x / 2.0f,
                    .offset_y = op.offset_y / 2.0f,
                    .offset_z = op.offset_z / 2.0f};
}

// Narrows the components the shader uses to those the operation can set to something other than
// zero. Opcodes without a case here report none.
u32 ParsedTextureFetchInstruction::GetNonZeroResultComponents() const {
  const u32 used = result.GetUsedResultComponents();
  switch (opcode) {
    case FetchOpcode::kTextureFetch:
    case FetchOpcode::kGetGradients:
      return used;
    case FetchOpcode::kGetBorderColorFraction:
    case FetchOpcode::kGetComputedLod:
      return used & 0b0001;
    case FetchOpcode::kGetWeights: {
      // Indexed by the numeric value of the dimension, so the order has to match that enumeration.
      // Each entry has one bit per filtered axis.
      constexpr u32 kAxesByDimension[] = {0b001, 0b011, 0b111, 0b011};
      const bool blends_mips = attributes.mip_filter != xenos::TextureFilter::kPoint &&
                               attributes.mip_filter != xenos::TextureFilter::kBaseMap;
      // The w bit is added when mips may be blended. For dimension value 1 this gives 0b011 |
      // 0b1000 = 0b1011, then limited to the used components.
      return used & (kAxesByDimension[static_cast<u32>(dimension)] | (blends_mips ? 0b1000 : 0));
    }
    default:
      return 0;
  }
}

// Parses one ordinary operand field, numbered from 1. The byte is an index with flags for a
// temporary, but the whole index for a constant.
void ParseAluInstructionOperand(const InstructionWords& words, u32 operand_number,
                                u32 component_count, InstructionOperand& out) {
  const auto op = std::bit_cast<AluInstruction>(words);
  const AluInstruction::Operand fields = op.operand(operand_number);
  if (fields.is_temp) {
    const AluTempOperand temp{fields.register_byte};
    out = {.storage_index = temp.index,
           .addressing_mode = GetTempAddressing(temp.is_relative),
           .is_absolute_value = temp.is_absolute_value != 0};
  } else {
    out = ParseConstantOperand(op, operand_number);
  }
  // Set after the branches, since either one replaces the whole operand.
  out.is_negated = fields.is_negated;
  out.component_count = component_count;
  // Scalar operations take their values from the w position, then from x.
  const u32 first_position = component_count <= 2 ? 3 : 0;
  // With one or two components the positions are 3 and then (3 + 1) % 4 = 0. With more they run
  // from 0 upward.
  for (u32 i = 0; i < component_count; ++i) {
    out.components[i] = GetSwizzleSource(fields.swizzle, (first_position + i) % 4);
  }
}

// Parses both halves of an ALU instruction. Vector operands use fields 1 to 3 in order, while the
// scalar half draws on field 3 only, either as an ordinary operand or in the packed form.
void ParseAluInstruction(const InstructionWords& words, xenos::ShaderType shader_type,
                         ParsedAluInstruction& out) {
  const auto op = std::bit_cast<AluInstruction>(words);
  const AluVectorOpcodeInfo& vector = GetAluVectorOpcodeInfo(op.vector_opcode);
  const AluScalarOpcodeInfo& scalar = GetAluScalarOpcodeInfo(op.scalar_opcode);
  // Assigns the whole structure first, so nothing from an earlier instruction remains in results
  // or operands that this one leaves unset.
  out = {.vector_opcode = op.vector_opcode,
         .scalar_opcode = op.scalar_opcode,
         .vector_opcode_name = vector.name,
         .scalar_opcode_name = scalar.name,
         .is_predicated = op.is_predicated != 0,
         .predicate_condition = op.predicate_condition != 0,
         .vector_operand_count = vector.operand_count(),
         .scalar_operand_count = scalar.operand_count};
  ParseAluResults(op, shader_type, out.vector_and_constant_result, out.scalar_result);
  for (u32 i = 0; i < out.vector_operand_count; ++i) {
    ParseAluInstructionOperand(words, i + 1, 4, out.vector_operands[i]);
  }
  if (scalar.operand_count == 1) {
    // Two-component operations read w and x of the same operand; the others read w alone.
    ParseAluInstructionOperand(words, 3, scalar.is_two_component ? 2 : 1, out.scalar_operands[0]);
  } else if (scalar.operand_count == 2) {
    ParseConstantAndTempOperands(op, out.scalar_operands);
  }
}

// kRetainPrev leaves the previous scalar result unchanged, so with a default result the scalar
// half has no effect.
bool ParsedAluInstruction::IsScalarOpDefaultNop() const {
  return scalar_opcode == AluScalarOpcode::kRetainPrev && IsDefaultNopResult(scalar_result);
}

// The default is a kMax of plain r0 with itself that writes nothing. Another register or modifier
// there makes it differ, even though the effect would be the same.
bool ParsedAluInstruction::IsVectorOpDefaultNop() const {
  if (vector_opcode != AluVectorOpcode::kMax || !IsDefaultNopResult(vector_and_constant_result) ||
      !IsPlainR0(vector_operands[0]) || !IsPlainR0(vector_operands[1])) {
    return false;
  }
  // One half of an export has to stay in the text to name the export register.
  return vector_and_constant_result.storage_target == Target::kRegister || !IsScalarOpDefaultNop();
}

// Tests effect, not encoding: unlike the two default checks it accepts arbitrary operands and
// destinations. Any scalar operation but kRetainPrev counts as an effect, because it replaces the
// previous scalar result, and so does a vector operation that changes state.
bool ParsedAluInstruction::IsNop() const {
  return scalar_opcode == AluScalarOpcode::kRetainPrev && !scalar_result.GetWrittenMask() &&
         !vector_and_constant_result.GetWrittenMask() &&
         !GetAluVectorOpcodeInfo(vector_opcode).changed_state;
}

// Returns the index of the float constant that holds the stream of a memory export, or -1 if the
// instruction is not a recognizable address export. It must be a kMad to the export address whose
// addend is an unmodified constant.
i32 ParsedAluInstruction::GetMemExportStreamConstant() const {
  const InstructionResult& result = vector_and_constant_result;
  // The third operand of kMad is the one added to the product.
  const InstructionOperand& addend = vector_operands[2];
  const bool is_stream_address =
      result.storage_target == Target::kExportAddress && vector_opcode == AluVectorOpcode::kMad &&
      result.GetUsedResultComponents() == 0b1111 && !result.is_clamped &&
      addend.storage_source == Source::kFloatConstant && IsUnmodified(addend);
  return is_stream_address ? static_cast<i32>(addend.storage_index) : -1;
}

}  // namespace qel::graphics
