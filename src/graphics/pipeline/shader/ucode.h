#pragma once

// The bit layout of Xenos shader microcode.
//
// A program starts with 48-bit control-flow instructions, two per three dwords. 96-bit ALU and
// fetch instructions follow; instruction address a is dwords 3a to 3a + 2, counted from the start
// of the program. All dwords are in host byte order here.

#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <array>
#include <bit>
#include <span>

namespace qel::graphics::ucode {

// One ALU or fetch instruction, or one pair of control-flow instructions.
using InstructionWords = std::array<u32, 3>;

// The caller checks that the address is below program.size() / 3.
inline InstructionWords ReadInstruction(std::span<const u32> program, u32 address) {
  return {program[address * 3], program[address * 3 + 1], program[address * 3 + 2]};
}

// As many as an operand can name; the register file holds those of both stages.
inline constexpr u32 kStageFloatConstantCount = 256;
inline constexpr u32 kMemExportDataCount = 5;

// Control flow

enum class ControlFlowOpcode : u32 {
  kNop = 0,
  kExec = 1,
  kExecEnd = 2,
  kCondExec = 3,
  kCondExecEnd = 4,
  kCondExecPred = 5,
  kCondExecPredEnd = 6,
  kLoopStart = 7,
  kLoopEnd = 8,
  kCondCall = 9,
  kReturn = 10,
  kCondJump = 11,
  kAlloc = 12,
  kCondExecPredClean = 13,
  kCondExecPredCleanEnd = 14,
  kMarkVertexFetchDone = 15,
};

constexpr bool IsExec(ControlFlowOpcode opcode) {
  using enum ControlFlowOpcode;
  return (opcode >= kExec && opcode <= kCondExecPredEnd) || opcode == kCondExecPredClean ||
         opcode == kCondExecPredCleanEnd;
}

// Whether the program ends after this exec, provided that its condition holds.
constexpr bool IsEndingExec(ControlFlowOpcode opcode) {
  using enum ControlFlowOpcode;
  return opcode == kExecEnd || opcode == kCondExecEnd || opcode == kCondExecPredEnd ||
         opcode == kCondExecPredCleanEnd;
}

// Whether ControlFlowInstruction::target_address is meaningful.
constexpr bool HasTarget(ControlFlowOpcode opcode) {
  using enum ControlFlowOpcode;
  return opcode == kLoopStart || opcode == kLoopEnd || opcode == kCondCall || opcode == kCondJump;
}

enum class AllocType : u32 {
  kNone = 0,
  kPosition = 1,
  kInterpolatorsOrColors = 2,
  kMemory = 3,
};

inline constexpr u32 kMaxExecInstructionCount = 7;
// The sequence field has no room for the seventh instruction, which is always a plain ALU one.
inline constexpr u32 kExecSequenceLength = 6;

// An exec's sequence holds two bits per instruction.
constexpr bool IsFetchInSequence(u32 sequence, u32 index) { return (sequence >> (2 * index)) & 1; }
constexpr bool IsSerializedInSequence(u32 sequence, u32 index) {
  return (sequence >> (2 * index)) & 2;
}

// word0 is the low half of `value`, word1 the 16 bits above it.
union ControlFlowInstruction {
  u64 value = 0;
  // Fields that several opcodes share.
  struct {
    u32 target_address : 13;
    u32 : 19;
    u32 : 2;
    u32 bool_constant : 8;
    u32 condition : 1;
    u32 : 1;
    ControlFlowOpcode opcode : 4;
  };
  struct {
    u32 address : 12;
    u32 count : 3;
    u32 is_yield : 1;
    u32 sequence : 12;
    u32 : 4;
    u32 : 9;
    // Overlaps bool_constant; only for execs that do not test one.
    u32 is_predicate_clean : 1;
  } exec;
  struct {
    u32 : 13;
    u32 is_repeat : 1;  // Loop start only.
    u32 : 2;
    u32 constant : 5;
    u32 is_predicated_break : 1;  // Loop end only.
  } loop;
  // Call and jump.
  struct {
    u32 : 13;
    u32 is_unconditional : 1;
    u32 is_predicated : 1;
  } branch;
  struct {
    u32 size : 3;
    u32 : 29;
    u32 : 9;
    AllocType type : 2;
  } alloc;
};
static_assert(sizeof(ControlFlowInstruction) == sizeof(u64));

// The caller checks that cf_index / 2 is below program.size() / 3.
inline ControlFlowInstruction ReadControlFlowInstruction(std::span<const u32> program,
                                                         u32 cf_index) {
  const auto [d0, d1, d2] = ReadInstruction(program, cf_index / 2);
  return {cf_index % 2 == 0 ? d0 | u64{d1 & 0xFFFF} << 32 : d1 >> 16 | u64{d2} << 16};
}

// Fetch instructions

enum class FetchOpcode : u32 {
  kVertexFetch = 0,
  kTextureFetch = 1,
  kGetBorderColorFraction = 16,
  kGetComputedLod = 17,
  kGetGradients = 18,
  kGetWeights = 19,
  kSetLod = 24,
  kSetGradientH = 25,
  kSetGradientV = 26,
};

enum class VertexFormat : u32 {
  kUndefined = 0,
  k_8_8_8_8 = 6,
  k_2_10_10_10 = 7,
  k_10_11_11 = 16,
  k_11_11_10 = 17,
  k_16_16 = 25,
  k_16_16_16_16 = 26,
  k_16_16_FLOAT = 31,
  k_16_16_16_16_FLOAT = 32,
  k_32 = 33,
  k_32_32 = 34,
  k_32_32_32_32 = 35,
  k_32_FLOAT = 36,
  k_32_32_FLOAT = 37,
  k_32_32_32_32_FLOAT = 38,
  k_32_32_32_FLOAT = 57,
};

struct VertexFormatInfo {
  VertexFormat format;
  const char* name;
  bool is_float;
  // Components are packed from the lowest bit up; 0 for those that the format lacks.
  u8 component_bits[4];
};

std::span<const VertexFormatInfo> GetVertexFormatInfos();
// Null for a value that is not a vertex format.
const VertexFormatInfo* FindVertexFormatInfo(VertexFormat format);
// The mask of an element's dwords that hold the given components.
u32 GetVertexFormatNeededWords(VertexFormat format, u32 used_components);

enum class FetchDimension : u32 { k1D, k2D, k3D, kCube };

// What a fetch writes to one component of its destination.
enum class FetchDestinationSwizzle : u32 { kX, kY, kZ, kW, k0, k1, kAlso0, kKeep };

constexpr FetchDestinationSwizzle GetFetchDestinationSwizzle(u32 swizzle, u32 component) {
  return static_cast<FetchDestinationSwizzle>((swizzle >> (3 * component)) & 7);
}

struct VertexFetchInstruction {
  FetchOpcode opcode : 5;
  u32 source : 6;
  u32 is_source_relative : 1;
  u32 destination : 6;
  u32 is_destination_relative : 1;
  u32 : 1;
  u32 fetch_constant : 5;
  u32 fetch_constant_sub_slot : 2;
  u32 prefetch_count : 3;
  u32 source_component : 2;

  u32 destination_swizzle : 12;
  u32 is_signed : 1;
  u32 is_integer : 1;
  u32 signed_rf_mode : 1;
  u32 is_index_rounded : 1;
  VertexFormat data_format : 6;
  u32 : 2;
  i32 exp_adjust : 6;
  u32 is_mini_fetch : 1;
  u32 is_predicated : 1;

  u32 stride : 8;
  i32 offset : 23;
  u32 predicate_condition : 1;

  // Malformed microcode can name slot 96, which does not exist.
  u32 slot() const { return fetch_constant * 3 + fetch_constant_sub_slot; }
};

// Also the layout of the LOD and gradient instructions.
struct TextureFetchInstruction {
  FetchOpcode opcode : 5;
  u32 source : 6;
  u32 is_source_relative : 1;
  u32 destination : 6;
  u32 is_destination_relative : 1;
  u32 fetch_valid_only : 1;
  u32 fetch_constant : 5;
  u32 unnormalized_coordinates : 1;
  u32 source_swizzle : 6;

  u32 destination_swizzle : 12;
  xenos::TextureFilter mag_filter : 2;
  xenos::TextureFilter min_filter : 2;
  xenos::TextureFilter mip_filter : 2;
  xenos::AnisoFilter aniso_filter : 3;
  u32 : 3;
  xenos::TextureFilter vol_mag_filter : 2;
  xenos::TextureFilter vol_min_filter : 2;
  u32 use_computed_lod : 1;
  u32 use_register_lod : 1;
  u32 : 1;
  u32 is_predicated : 1;

  u32 use_register_gradients : 1;
  u32 : 1;
  i32 lod_bias : 7;  // In 1/16.
  u32 : 5;
  FetchDimension dimension : 2;
  i32 offset_x : 5;  // In half texels.
  i32 offset_y : 5;
  i32 offset_z : 5;
  u32 predicate_condition : 1;
};

inline FetchOpcode GetFetchOpcode(const InstructionWords& words) {
  return std::bit_cast<TextureFetchInstruction>(words).opcode;
}

struct TextureFetchOpcodeInfo {
  FetchOpcode opcode;
  const char* names[4];        // By dimension, or only the first when it does not matter.
  u32 fixed_coordinate_count;  // 0 when the dimension decides.
  bool has_result;

  const char* name(FetchDimension dimension) const {
    return names[fixed_coordinate_count ? 0 : static_cast<u32>(dimension)];
  }
  u32 coordinate_count(FetchDimension dimension) const {
    if (fixed_coordinate_count) return fixed_coordinate_count;
    return dimension == FetchDimension::kCube ? 3 : static_cast<u32>(dimension) + 1;
  }
};

// By value. Anisotropy values 6 and 7 both keep the fetch constant's setting.
inline constexpr const char* kTextureFilterNames[] = {"point", "linear", "basemap", "keep"};
inline constexpr const char* kAnisoFilterNames[] = {"disabled", "max1to1",  "max2to1", "max4to1",
                                                    "max8to1",  "max16to1", "keep"};

// Every fetch opcode except the vertex fetch.
std::span<const TextureFetchOpcodeInfo> GetTextureFetchOpcodeInfos();
// Null for the vertex fetch and for opcodes that do not exist.
const TextureFetchOpcodeInfo* FindTextureFetchOpcodeInfo(FetchOpcode opcode);

// ALU instructions

enum class AluVectorOpcode : u32 {
  kAdd = 0,
  kMul,
  kMax,
  kMin,
  kSeq,
  kSgt,
  kSge,
  kSne,
  kFrc,
  kTrunc,
  kFloor,
  kMad,
  kCndEq,
  kCndGe,
  kCndGt,
  kDp4,
  kDp3,
  kDp2Add,
  kCube,
  kMax4,
  kSetpEqPush,
  kSetpNePush,
  kSetpGtPush,
  kSetpGePush,
  kKillEq,
  kKillGt,
  kKillGe,
  kKillNe,
  kDst,
  kMaxA = 29,
};
inline constexpr u32 kAluVectorOpcodeCount = 32;

// The constant-and-register opcodes come in pairs: the low bit is bit 0 of the register index.
enum class AluScalarOpcode : u32 {
  kAdds = 0,
  kAddsPrev,
  kMuls,
  kMulsPrev,
  kMulsPrev2,
  kMaxs,
  kMins,
  kSeqs,
  kSgts,
  kSges,
  kSnes,
  kFrcs,
  kTruncs,
  kFloors,
  kExp,
  kLogc,
  kLog,
  kRcpc,
  kRcpf,
  kRcp,
  kRsqc,
  kRsqf,
  kRsq,
  kMaxAs,
  kMaxAsf,
  kSubs,
  kSubsPrev,
  kSetpEq,
  kSetpNe,
  kSetpGt,
  kSetpGe,
  kSetpInv,
  kSetpPop,
  kSetpClr,
  kSetpRstr,
  kKillsEq,
  kKillsGt,
  kKillsGe,
  kKillsNe,
  kKillsOne,
  kSqrt = 40,
  kMulsc0 = 42,
  kMulsc1,
  kAddsc0,
  kAddsc1,
  kSubsc0,
  kSubsc1,
  kSin,
  kCos,
  kRetainPrev = 50,
};
inline constexpr u32 kAluScalarOpcodeCount = 64;

// Bits of an opcode's `changed_state`.
enum AluChangedState : u32 {
  kChangesAddressRegister = 1,
  kChangesPredicate = 2,
  kKillsPixel = 4,
};

struct AluVectorOpcodeInfo {
  const char* name;
  u32 operand_components_used[3];
  u32 changed_state;

  constexpr u32 operand_count() const {
    u32 count = 3;
    while (count && !operand_components_used[count - 1]) --count;
    return count;
  }
};

struct AluScalarOpcodeInfo {
  const char* name;
  u32 operand_count;
  bool is_two_component;  // The single operand supplies two values.
  u32 changed_state;
};

const AluVectorOpcodeInfo& GetAluVectorOpcodeInfo(AluVectorOpcode opcode);
const AluScalarOpcodeInfo& GetAluScalarOpcodeInfo(AluScalarOpcode opcode);

enum class ExportRegister : u32 {
  kInterpolator0 = 0,
  kColor0 = 0,
  kExportAddress = 32,
  kExportData0 = 33,
  kDepth = 61,
  kPosition = 62,
  kPointSizeEdgeFlagKillVertex = 63,
};

// The register byte of an ALU operand that is a temporary.
union AluTempOperand {
  u32 value = 0;
  struct {
    u32 index : 6;
    u32 is_relative : 1;
    u32 is_absolute_value : 1;
  };
};

// Each field of an ALU swizzle is stored relative to its position, so 0 is the identity.
constexpr u32 GetAluSwizzleComponent(u32 swizzle, u32 position) {
  return ((swizzle >> (2 * position)) + position) & 3;
}

// A vector and a scalar operation, issued together. The scalar one reads operand 3.
struct AluInstruction {
  u32 vector_destination : 6;  // The export register of both halves when is_export is set.
  u32 is_vector_destination_relative : 1;
  u32 absolute_constants : 1;
  u32 scalar_destination : 6;
  // In an export: write 0 to the components that are in neither mask.
  u32 is_scalar_destination_relative : 1;
  u32 is_export : 1;
  u32 vector_write_mask : 4;
  u32 scalar_write_mask : 4;
  u32 vector_clamp : 1;
  u32 scalar_clamp : 1;
  AluScalarOpcode scalar_opcode : 6;

  u32 swizzle_3 : 8;
  u32 swizzle_2 : 8;
  u32 swizzle_1 : 8;
  u32 negate_3 : 1;
  u32 negate_2 : 1;
  u32 negate_1 : 1;
  u32 predicate_condition : 1;
  u32 is_predicated : 1;
  u32 relative_constants_use_a0 : 1;  // Otherwise aL.
  u32 is_second_constant_relative : 1;
  u32 is_first_constant_relative : 1;

  u32 register_3 : 8;
  u32 register_2 : 8;
  u32 register_1 : 8;
  AluVectorOpcode vector_opcode : 5;
  u32 is_temp_3 : 1;
  u32 is_temp_2 : 1;
  u32 is_temp_1 : 1;

  struct Operand {
    u32 register_byte;
    u32 swizzle;
    bool is_temp;
    bool is_negated;
  };

  // Operands are numbered 1 to 3.
  Operand operand(u32 number) const {
    if (number == 1) return {register_1, swizzle_1, is_temp_1 != 0, negate_1 != 0};
    if (number == 2) return {register_2, swizzle_2, is_temp_2 != 0, negate_2 != 0};
    return {register_3, swizzle_3, is_temp_3 != 0, negate_3 != 0};
  }

  // The first constant among the operands has a relative flag of its own; later ones share one.
  bool IsFirstConstant(u32 number) const {
    return number == 1 || (is_temp_1 && (number == 2 || is_temp_2));
  }
  bool IsConstantRelative(u32 number) const {
    return IsFirstConstant(number) ? is_first_constant_relative : is_second_constant_relative;
  }

  // The temporary of mulsc, addsc and subsc, whose index is scattered over three fields.
  u32 scalar_temp_register() const {
    return (static_cast<u32>(scalar_opcode) & 1) | is_temp_3 << 1 | (swizzle_3 & 0x3C);
  }

  // Components that an export sets to the constants 1 and 0.
  u32 export_ones_mask() const { return vector_write_mask & scalar_write_mask; }
  u32 export_zeros_mask() const {
    return is_scalar_destination_relative ? 0xF & ~(vector_write_mask | scalar_write_mask) : 0;
  }
};

static_assert(sizeof(VertexFetchInstruction) == sizeof(InstructionWords) &&
              sizeof(TextureFetchInstruction) == sizeof(InstructionWords) &&
              sizeof(AluInstruction) == sizeof(InstructionWords));

}  // namespace qel::graphics::ucode
