#pragma once

// Decoded microcode instructions, as the analysis, the disassembly and translators consume them.
// Every bit pattern decodes to some record. Each record's Disassemble appends its text; those of
// whole instructions end the line.

#include <qel/string/string_buffer.h>

#include "graphics/pipeline/shader/ucode.h"

namespace qel::graphics {

enum class InstructionStorageTarget : u32 {
  kNone,
  kRegister,
  kInterpolator,
  kPosition,
  kPointSizeEdgeFlagKillVertex,
  kExportAddress,
  kExportData,
  kColor,
  kDepth,
};

enum class InstructionStorageSource : u32 {
  kRegister,
  kFloatConstant,
  kVertexFetchConstant,
  kTextureFetchConstant,
};

enum class InstructionStorageAddressingMode : u32 {
  kAbsolute,
  kAddressRegisterRelative,  // a0
  kLoopRelative,             // aL
};

enum class SwizzleSource : u32 { kX, kY, kZ, kW, k0, k1 };

using Swizzle = std::array<SwizzleSource, 4>;
inline constexpr Swizzle kIdentitySwizzle = {SwizzleSource::kX, SwizzleSource::kY,
                                             SwizzleSource::kZ, SwizzleSource::kW};

struct InstructionResult {
  InstructionStorageTarget storage_target = InstructionStorageTarget::kNone;
  u32 storage_index = 0;
  InstructionStorageAddressingMode addressing_mode = InstructionStorageAddressingMode::kAbsolute;
  bool is_clamped = false;
  u32 write_mask = 0;
  // Where each component of the destination takes its value from.
  Swizzle components = kIdentitySwizzle;

  // The write mask, limited to the components that the target has.
  u32 GetWrittenMask() const;
  // The components of the operation's value that some written component reads.
  u32 GetUsedResultComponents() const;
  bool operator==(const InstructionResult&) const = default;

  void Disassemble(string::StringBuffer& out) const;
};

struct InstructionOperand {
  InstructionStorageSource storage_source = InstructionStorageSource::kRegister;
  u32 storage_index = 0;
  InstructionStorageAddressingMode addressing_mode = InstructionStorageAddressingMode::kAbsolute;
  bool is_negated = false;
  bool is_absolute_value = false;
  u32 component_count = 4;
  // Only the first component_count are meaningful.
  Swizzle components = kIdentitySwizzle;

  bool IsIdentitySwizzle() const { return component_count == 4 && components == kIdentitySwizzle; }
  bool operator==(const InstructionOperand&) const = default;

  void Disassemble(string::StringBuffer& out) const;
};

// What an exec, a call or a jump depends on.
enum class ConditionKind : u32 { kUnconditional, kBoolConstant, kPredicate };

struct ParsedExecInstruction {
  u32 cf_index = 0;
  ucode::ControlFlowOpcode opcode = ucode::ControlFlowOpcode::kNop;
  const char* opcode_name = nullptr;
  u32 instruction_address = 0;
  u32 instruction_count = 0;
  ConditionKind condition_kind = ConditionKind::kUnconditional;
  u32 bool_constant_index = 0;
  bool condition = false;
  bool is_end = false;
  bool is_predicate_clean = false;
  bool is_yield = false;
  u32 sequence = 0;

  void Disassemble(string::StringBuffer& out) const;
};

struct ParsedLoopStartInstruction {
  u32 cf_index = 0;
  u32 loop_constant_index = 0;
  bool is_repeat = false;
  u32 skip_address = 0;

  void Disassemble(string::StringBuffer& out) const;
};

struct ParsedLoopEndInstruction {
  u32 cf_index = 0;
  bool is_predicated_break = false;
  bool predicate_condition = false;
  u32 loop_constant_index = 0;
  u32 body_address = 0;

  void Disassemble(string::StringBuffer& out) const;
};

// The fields that calls and jumps share.
struct ParsedBranchInstruction {
  u32 cf_index = 0;
  u32 target_address = 0;
  ConditionKind condition_kind = ConditionKind::kUnconditional;
  u32 bool_constant_index = 0;
  bool condition = false;
};

struct ParsedCallInstruction : ParsedBranchInstruction {
  void Disassemble(string::StringBuffer& out) const;
};

struct ParsedJumpInstruction : ParsedBranchInstruction {
  void Disassemble(string::StringBuffer& out) const;
};

struct ParsedReturnInstruction {
  u32 cf_index = 0;

  void Disassemble(string::StringBuffer& out) const;
};

struct ParsedAllocInstruction {
  u32 cf_index = 0;
  ucode::AllocType type = ucode::AllocType::kNone;
  u32 count = 0;
  bool is_vertex_shader = false;

  void Disassemble(string::StringBuffer& out) const;
};

struct ParsedVertexFetchInstruction {
  struct Attributes {
    ucode::VertexFormat data_format = ucode::VertexFormat::kUndefined;
    i32 offset = 0;  // In dwords.
    u32 stride = 0;  // In dwords.
    i32 exp_adjust = 0;
    u32 prefetch_count = 0;
    bool is_index_rounded = false;
    bool is_signed = false;
    bool is_integer = false;
    // Signed normalized values map as (2x + 1) / (2^n - 1) instead of x / (2^(n-1) - 1).
    bool signed_rf_mode = false;
  };

  ucode::FetchOpcode opcode = ucode::FetchOpcode::kVertexFetch;
  const char* opcode_name = nullptr;
  // Reuses the element address of the last full fetch.
  bool is_mini_fetch = false;
  bool is_predicated = false;
  bool predicate_condition = false;
  InstructionResult result;
  u32 operand_count = 0;
  // The index register and the vertex fetch constant slot.
  InstructionOperand operands[2];
  Attributes attributes;

  void Disassemble(string::StringBuffer& out) const;
};

// An opcode that does not exist leaves the whole record at its initial values: the opcode is then
// kVertexFetch, the name null and the operand count 0.
struct ParsedTextureFetchInstruction {
  struct Attributes {
    bool fetch_valid_only = true;
    bool unnormalized_coordinates = false;
    xenos::TextureFilter mag_filter = xenos::TextureFilter::kUseFetchConst;
    xenos::TextureFilter min_filter = xenos::TextureFilter::kUseFetchConst;
    xenos::TextureFilter mip_filter = xenos::TextureFilter::kUseFetchConst;
    xenos::AnisoFilter aniso_filter = xenos::AnisoFilter::kUseFetchConst;
    xenos::TextureFilter vol_mag_filter = xenos::TextureFilter::kUseFetchConst;
    xenos::TextureFilter vol_min_filter = xenos::TextureFilter::kUseFetchConst;
    bool use_computed_lod = true;
    bool use_register_lod = false;
    bool use_register_gradients = false;
    float lod_bias = 0;
    float offset_x = 0;
    float offset_y = 0;
    float offset_z = 0;
  };

  ucode::FetchOpcode opcode = ucode::FetchOpcode::kVertexFetch;
  const char* opcode_name = nullptr;
  ucode::FetchDimension dimension = ucode::FetchDimension::k1D;
  bool is_predicated = false;
  bool predicate_condition = false;
  InstructionResult result;
  u32 operand_count = 0;
  // The coordinates and, with a result, the texture fetch constant.
  InstructionOperand operands[2];
  Attributes attributes;

  bool has_result() const { return result.storage_target != InstructionStorageTarget::kNone; }
  // The fetched components that the result reads and that the opcode can make non-zero.
  u32 GetNonZeroResultComponents() const;

  void Disassemble(string::StringBuffer& out) const;
};

struct ParsedAluInstruction {
  ucode::AluVectorOpcode vector_opcode = ucode::AluVectorOpcode::kAdd;
  ucode::AluScalarOpcode scalar_opcode = ucode::AluScalarOpcode::kAdds;
  const char* vector_opcode_name = nullptr;
  const char* scalar_opcode_name = nullptr;
  bool is_predicated = false;
  bool predicate_condition = false;
  // Also carries the constants 0 and 1 that an export writes.
  InstructionResult vector_and_constant_result;
  InstructionResult scalar_result;
  u32 vector_operand_count = 0;
  InstructionOperand vector_operands[3];
  u32 scalar_operand_count = 0;
  InstructionOperand scalar_operands[2];

  // Whether a half is encoded exactly as an omitted one is, so that the disassembly can omit it.
  bool IsVectorOpDefaultNop() const;
  bool IsScalarOpDefaultNop() const;
  // Whether the instruction has no effect at all.
  bool IsNop() const;
  // The float constant that describes the stream when this instruction computes eA in the usual
  // way (mad with the constant as the addend), otherwise -1.
  i32 GetMemExportStreamConstant() const;

  void Disassemble(string::StringBuffer& out) const;
};

void ParseControlFlowExec(ucode::ControlFlowInstruction cf, u32 cf_index,
                          ParsedExecInstruction& out);
void ParseControlFlowCondExec(ucode::ControlFlowInstruction cf, u32 cf_index,
                              ParsedExecInstruction& out);
void ParseControlFlowCondExecPred(ucode::ControlFlowInstruction cf, u32 cf_index,
                                  ParsedExecInstruction& out);
// Picks one of the three above by the opcode.
void ParseControlFlowAnyExec(ucode::ControlFlowInstruction cf, u32 cf_index,
                             ParsedExecInstruction& out);
void ParseControlFlowLoopStart(ucode::ControlFlowInstruction cf, u32 cf_index,
                               ParsedLoopStartInstruction& out);
void ParseControlFlowLoopEnd(ucode::ControlFlowInstruction cf, u32 cf_index,
                             ParsedLoopEndInstruction& out);
void ParseControlFlowCondCall(ucode::ControlFlowInstruction cf, u32 cf_index,
                              ParsedCallInstruction& out);
void ParseControlFlowReturn(ucode::ControlFlowInstruction cf, u32 cf_index,
                            ParsedReturnInstruction& out);
void ParseControlFlowCondJump(ucode::ControlFlowInstruction cf, u32 cf_index,
                              ParsedJumpInstruction& out);
void ParseControlFlowAlloc(ucode::ControlFlowInstruction cf, u32 cf_index, bool is_vertex_shader,
                           ParsedAllocInstruction& out);

// Returns true for a full fetch, which the caller keeps as the next previous_full_fetch.
bool ParseVertexFetchInstruction(const ucode::InstructionWords& words,
                                 const ucode::InstructionWords& previous_full_fetch,
                                 ParsedVertexFetchInstruction& out);
void ParseTextureFetchInstruction(const ucode::InstructionWords& words,
                                  ParsedTextureFetchInstruction& out);
// Returns the write mask.
u32 ParseFetchInstructionResult(u32 destination, u32 swizzle, bool is_relative,
                                InstructionResult& out);

// Logs an export register that the stage does not have; the results then have no target.
void ParseAluInstruction(const ucode::InstructionWords& words, xenos::ShaderType shader_type,
                         ParsedAluInstruction& out);
void ParseAluInstructionOperand(const ucode::InstructionWords& words, u32 operand_number,
                                u32 component_count, InstructionOperand& out);

}  // namespace qel::graphics
