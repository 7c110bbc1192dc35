// The numbers and packed words of the tokenized program format, shared by the writer and the
// reader.
#pragma once

#include <qel/types.h>

namespace qel::graphics::dxbc {

// Fills the upper half of VersionToken, so the order is fixed. Stage in spirv_translator.h has an
// order of its own and must not be cast to this type.
enum class ProgramType : u32 { kPixel, kVertex, kGeometry, kHull, kDomain, kCompute };

// The numbers are those of the format, gaps included. Every value is written out, so adding an
// opcode cannot shift the others. OpcodeToken leaves 11 bits for them.
enum class Opcode : u32 {
  kAdd = 0,
  kAnd = 1,
  kBreak = 2,
  kCase = 6,
  kContinue = 7,
  kDefault = 10,
  kDiscard = 13,
  kDiv = 14,
  kDP2 = 15,
  kDP4 = 17,
  kElse = 18,
  kEndIf = 21,
  kEndLoop = 22,
  kEndSwitch = 23,
  kEQ = 24,
  kExp = 25,
  kFrc = 26,
  kFToI = 27,
  kFToU = 28,
  kGE = 29,
  kIAdd = 30,
  kIf = 31,
  kIEq = 32,
  kILT = 34,
  kIMAD = 35,
  kIMax = 36,
  kIMin = 37,
  kINE = 39,
  kIShL = 41,
  kIToF = 43,
  kLd = 45,
  kLdMS = 46,
  kLog = 47,
  kLoop = 48,
  kLT = 49,
  kMAD = 50,
  kMin = 51,
  kMax = 52,
  kCustomData = 53,
  kMov = 54,
  kMovC = 55,
  kMul = 56,
  kNE = 57,
  kNot = 59,
  kOr = 60,
  kRet = 62,
  kRetC = 63,
  kRoundNE = 64,
  kRoundNI = 65,
  kRoundZ = 67,
  kRSQ = 68,
  kSampleL = 72,
  kSampleD = 73,
  kSampleB = 74,
  kSqrt = 75,
  kSwitch = 76,
  kSinCos = 77,
  kUDiv = 78,
  kULT = 79,
  kUGE = 80,
  kUMul = 81,
  kUMAD = 82,
  kUMax = 83,
  kUMin = 84,
  kUShR = 85,
  kUToF = 86,
  kXOr = 87,
  kDclResource = 88,
  kDclConstantBuffer = 89,
  kDclSampler = 90,
  kDclGSOutputPrimitiveTopology = 92,
  kDclGSInputPrimitive = 93,
  kDclMaxOutputVertexCount = 94,
  kDclInput = 95,
  kDclInputSGV = 96,
  kDclInputSIV = 97,
  kDclInputPS = 98,
  kDclInputPSSGV = 99,
  kDclInputPSSIV = 100,
  kDclOutput = 101,
  kDclOutputSIV = 103,
  kDclTemps = 104,
  kDclIndexableTemp = 105,
  kDclGlobalFlags = 106,
  kLOD = 108,
  kEmitStream = 117,
  kCutStream = 118,
  kDerivRTXCoarse = 122,
  kDerivRTXFine = 123,
  kDerivRTYCoarse = 124,
  kRcp = 129,
  kF32ToF16 = 130,
  kF16ToF32 = 131,
  kFirstBitHi = 135,
  kFirstBitLo = 136,
  kUBFE = 138,
  kIBFE = 139,
  kBFI = 140,
  kBFRev = 141,
  kDclStream = 143,
  kDclInputControlPointCount = 147,
  kDclTessDomain = 149,
  kDclThreadGroup = 155,
  kDclUnorderedAccessViewTyped = 156,
  kDclUnorderedAccessViewRaw = 157,
  kDclResourceRaw = 161,
  kLdUAVTyped = 163,
  kStoreUAVTyped = 164,
  kLdRaw = 165,
  kStoreRaw = 166,
  kAtomicAnd = 169,
  kAtomicOr = 170,
};

// Goes into the eight-bit `type` of OperandToken, so values must stay below 256.
enum class OperandType : u32 {
  kTemp = 0,
  kInput = 1,
  kOutput = 2,
  kIndexableTemp = 3,
  kImmediate32 = 4,
  kSampler = 6,
  kResource = 7,
  kConstantBuffer = 8,
  kLabel = 10,
  kInputPrimitiveID = 11,
  kOutputDepth = 12,
  kNull = 13,
  kOutputCoverageMask = 15,
  kStream = 16,
  kInputControlPoint = 25,
  kInputDomainPoint = 28,
  kUnorderedAccessView = 30,
  kInputThreadID = 32,
  kInputCoverageMask = 35,
  kOutputDepthLessEqual = 39,
  kOutputStencilRef = 41,
};

// System values, in declarations and in signatures.
enum class Name : u32 {
  kUndefined = 0,
  kPosition = 1,
  kClipDistance = 2,
  kCullDistance = 3,
  kVertexID = 6,
  kIsFrontFace = 9,
  kSampleIndex = 10,
  kQuadEdgeTessFactor = 11,
  kQuadInsideTessFactor = 12,
  kTriEdgeTessFactor = 13,
  kTriInsideTessFactor = 14,
};

// Numbered by position, from 0 to 7. An enumerator inserted in the middle would change the
// encoding of those after it.
enum class InterpolationMode : u32 {
  kUndefined,
  kConstant,
  kLinear,
  kLinearCentroid,
  kLinearNoPerspective,
  kLinearNoPerspectiveCentroid,
  kLinearSample,
  kLinearNoPerspectiveSample,
};

// As in declarations. Reflection data numbers them differently: see BindingDimension.
enum class ResourceDimension : u32 {
  kUnknown = 0,
  kBuffer = 1,
  kTexture2D = 3,
  kTexture2DMS = 4,
  kTexture3D = 5,
  kTextureCube = 6,
  kTexture2DArray = 8,
};

enum class ResourceReturnType : u32 { kVoid = 0, kSInt = 3, kUInt = 4, kFloat = 5, kMixed = 6 };
enum class ConstantBufferAccessPattern : u32 { kImmediateIndexed, kDynamicIndexed };
enum class SamplerMode : u32 { kDefault };
// Primitive and PrimitiveTopology are separate numberings, a triangle being 3 in one and a
// triangle strip 5 in the other, so they cannot be cast to each other.
enum class Primitive : u32 { kUndefined = 0, kPoint = 1, kTriangle = 3, kLineWithAdjacency = 6 };
enum class PrimitiveTopology : u32 { kUndefined = 0, kTriangleStrip = 5 };
enum class TessellatorDomain : u32 { kUndefined = 0, kTriangle = 2, kQuad = 3 };

// Flags at their place in the opcode token.
constexpr u32 kGlobalFlagRefactoringAllowed = 1u << 11;
// Shares bit 13 with kOpcodeFlagSaturate. The opcode of the token decides which of the two is
// meant.
constexpr u32 kGlobalFlagForceEarlyDepthStencil = 1u << 13;
constexpr u32 kGlobalFlagAllResourcesBound = 1u << 19;
constexpr u32 kUAVFlagRasterizerOrdered = 1u << 17;
constexpr u32 kOpcodeFlagSaturate = 1u << 13;
constexpr u32 kOpcodeFlagTestNonZero = 1u << 18;
// The lowest bit of OpcodeToken::controls. The flags above count from bit 0 of the whole token, so
// they must be shifted down by this before they go into `controls`: kOpcodeFlagTestNonZero, bit
// 18, is bit 7 there.
constexpr u32 kOpcodeControlsShift = 11;

// The upper bound of a register range without an end.
constexpr u32 kUnbounded = 0xFFFFFFFF;

// The fields of the packed words run from the lowest bit up. A vertex shader of version 5.0 has
// major 5 at bit 4 and type 1 at bit 16, which gives 0x00010050.
struct VersionToken {
  u32 minor : 4;
  u32 major : 4;
  u32 reserved : 8;
  ProgramType program_type : 16;
};

// An add with saturation and a length of 7 is 0x07002000: opcode 0, bit 13 set, and 7 from bit 24
// on. Seven bits limit `length` to 127.
struct OpcodeToken {
  Opcode opcode : 11;
  u32 controls : 13;
  u32 length : 7;
  u32 is_extended : 1;
};

// The extended opcode token that carries texel offsets.
struct SampleControlsToken {
  static constexpr u32 kType = 1;
  u32 type : 6;
  u32 reserved_6 : 3;
  // Signed, so each offset runs from -8 to 7. With u = -1 and the others 0 the token is
  // 0x00001E01: type 1, and four set bits from bit 9 on.
  i32 u : 4;
  i32 v : 4;
  i32 w : 4;
  u32 reserved_21 : 10;
  u32 is_extended : 1;
};

enum class ComponentCount : u32 { kNone, kOne, kFour };
enum class ComponentSelection : u32 { kMask, kSwizzle, kSelectOne };
enum class IndexRepresentation : u32 { kImmediate = 0, kRelative = 2, kImmediatePlusRelative = 3 };

// A write to all four components of a temp with one index is 0x001000F2: kFour is 2, kMask is 0,
// the mask 0xF sits in bits 4 to 7, kTemp is 0, and index_dimension 1 is at bit 20.
struct OperandToken {
  ComponentCount component_count : 2;
  ComponentSelection selection : 2;
  u32 components : 8;  // A mask, a swizzle or one component, by `selection`.
  OperandType type : 8;
  u32 index_dimension : 2;
  u32 index_representations : 9;  // Three bits for each index.
  u32 is_extended : 1;
};

// The extended operand token that carries source modifiers.
struct ModifierToken {
  static constexpr u32 kType = 1;
  u32 type : 6;
  // Both modifiers may be set. The absolute value is then taken first and negated after, so 0xC1
  // stands for -|x|.
  u32 negate : 1;
  u32 absolute : 1;
  u32 reserved : 23;
  u32 is_extended : 1;
};

}  // namespace qel::graphics::dxbc
