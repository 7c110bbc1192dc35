/*
 * Translates arithmetic, comparison, bit and conversion instructions into SPIR-V through one
 * table. Each row of kOperations gives the type and number of the sources and the function that
 * builds the result. TranslateArithmetic finds the row by opcode, reads the operands, loads the
 * sources, calls the function once for each destination that is written, and stores the results.
 * The functions only see loaded values, so masks, swizzles and register access stay out of them.
 * Many of them exist to give a defined result where SPIR-V has none.
 */
#include "dxbc/spirv/arithmetic.h"

#include <array>

namespace qel::graphics::dxbc::spirv {

namespace {

using enum DataType;
using Sources = const Value*;

// The operation is a template argument, so each instance is a plain function whose pointer fits in
// the table.
template <spv::Op op>
Value Operator(Sources s) {
  return Binary(op, s[0], s[1]);
}

template <GLSLstd450 function>
Value Function1(Sources s) {
  return Call(function, {s[0]});
}

template <GLSLstd450 function>
Value Function2(Sources s) {
  return Call(function, {s[0], s[1]});
}

template <spv::Op op>
Value ToFloat(Sources s) {
  return Unary(op, Scalar::kFloat, s[0]);
}

template <spv::Op op>
Value Derivative(Sources s) {
  // The coarse and fine derivative instructions need this capability, so only shaders that use
  // them declare it.
  s[0].builder->AddCapability(spv::CapabilityDerivativeControl);
  return Unary(op, Scalar::kFloat, s[0]);
}

template <spv::Op op>
Value Comparison(Sources s) {
  // True is all ones and false is 0, for each component. The table uses the unordered test for kNE
  // and ordered ones for the other float comparisons, so with a NaN only kNE is true.
  return Select(Compare(op, s[0], s[1]), s[0].UInt(~0u), s[0].UInt(0));
}

Value MultiplyAdd(Sources s) { return s[0] * s[1] + s[2]; }

// Adds the products from x onwards into a single component. The number of terms is the width of
// the sources, which source_mask in the table sets, not the destination.
Value Dot(Sources s) {
  const Value products = s[0] * s[1];
  Value sum = products[0];
  for (u32 i = 1; i < products.width; ++i) sum = sum + products[i];
  return sum;
}

// SPIR-V leaves the result undefined for NaN and outside the integer's range.
Value FloatToSigned(Sources s) {
  const Value x = s[0];
  // NMax returns the operand that is a number, so both a NaN and a value below the range become
  // -2^31 before the conversion.
  const Value converted =
      Unary(spv::OpConvertFToS, Scalar::kUInt, Call(GLSLstd450NMax, {x, x.Float(-0x1p31f)}));
  // The largest signed integer has no exact float, so the test is against 2^31. For example, 3e9
  // gives 0x7FFFFFFF, -3e9 gives 0x80000000 and -1.5 gives -1.
  const Value saturated = Select(Compare(spv::OpFOrdGreaterThanEqual, x, x.Float(0x1p31f)),
                                 x.UInt(0x7FFFFFFF), converted);
  return Select(Unary(spv::OpIsNan, Scalar::kBool, x), x.UInt(0), saturated);
}

Value FloatToUnsigned(Sources s) {
  const Value x = s[0];
  // NMax with 0 turns negative values and NaN into 0. The ordered comparison below is false for
  // NaN, so no separate test is needed; 5e9 gives 0xFFFFFFFF.
  const Value converted =
      Unary(spv::OpConvertFToU, Scalar::kUInt, Call(GLSLstd450NMax, {x, x.Float(0)}));
  return Select(Compare(spv::OpFOrdGreaterThanEqual, x, x.Float(0x1p32f)), x.UInt(~0u), converted);
}

// The half-float functions of GLSL.std.450 work on a pair packed in one word, so a vector has to
// go through them one component at a time.
Value ForEachComponent(Value vector, Value (*function)(Value)) {
  Value components[4];
  for (u32 i = 0; i < vector.width; ++i) components[i] = function(vector[i]);
  return Compose({components, vector.width});
}

Value FloatToHalf(Value x) {
  // The first component lands in the low 16 bits, and the 0 beside it clears the high ones: 1.0
  // becomes 0x3C00.
  return Call(GLSLstd450PackHalf2x16, Scalar::kUInt, 1, {Compose({x, x.Float(0)})});
}

Value HalfToFloat(Value x) { return Call(GLSLstd450UnpackHalf2x16, Scalar::kFloat, 2, {x})[0]; }

// Shift counts, field widths and offsets use their low five bits.
Value BitCount(Value count) { return count & count.UInt(31); }

// Width 5 gives 31. Widths 0 and 32 both give an empty mask.
Value FieldMask(Value width) { return (width.UInt(1) << BitCount(width)) - width.UInt(1); }

// The sources are the width, the offset and the value. Moving the field to the top and back copies
// its sign bit: width 4 and offset 8 in 0xF00 give 0xF, then 0xF0000000, then 0xFFFFFFFF.
Value ExtractSigned(Sources s) {
  const Value width = BitCount(s[0]);
  const Value unused = BitCount(width.UInt(32) - width);
  // This shift is arithmetic too, so a field that reaches past bit 31 is filled up with the sign
  // of the value.
  const Value low = Binary(spv::OpShiftRightArithmetic, s[2], BitCount(s[1]));
  // With width 0 nothing would be shifted out, and the whole shifted value would come back without
  // this case.
  return Select(IsZero(width), width.UInt(0),
                Binary(spv::OpShiftRightArithmetic, low << unused, unused));
}

// The sources are the width, the offset, the bits to insert and the base. Width 4, offset 8 and
// 0xAB on a base of all ones give 0xFFFFFBFF: the mask 0xF00 keeps only the B.
Value InsertField(Sources s) {
  const Value offset = BitCount(s[1]);
  const Value mask = FieldMask(s[0]) << offset;
  return (s[2] << offset & mask) | (s[3] & ~mask);
}

Value FirstBitHigh(Sources s) {
  // FindUMsb counts from the lowest bit, but the result here counts from the highest: 0x10000
  // gives 31 - 16 = 15. Zero has no set bit and gives all ones.
  return Select(IsZero(s[0]), s[0].UInt(~0u), s[0].UInt(31) - Call(GLSLstd450FindUMsb, {s[0]}));
}

template <spv::Op op>
Value Divide(Sources s) {
  const Value by_zero = IsZero(s[1]);
  // Select computes both of its values, so the division runs even for a zero divisor. Replacing
  // that divisor with 1 keeps it defined, and all ones is then chosen for quotient and remainder
  // alike.
  return Select(by_zero, s[0].UInt(~0u), Binary(op, s[0], Select(by_zero, s[1].UInt(1), s[1])));
}

Value MultiplyHigh(Sources s) {
  Builder& builder = *s[0].builder;
  const Id type = s[0].type();
  // OpUMulExtended returns a structure with the low half as member 0 and the high half as member
  // 1. 0x80000000 times 4 gives the high half 2. The low half comes from OpIMul in the table's
  // second function.
  const Id halves = builder.Emit(spv::OpUMulExtended, builder.Type(spv::OpTypeStruct, {type, type}),
                                 {s[0].id, s[1].id});
  return {&builder, builder.Emit(spv::OpCompositeExtract, type, {halves, 1}), Scalar::kUInt,
          s[0].width};
}

struct Operation {
  Opcode opcode;
  DataType type;
  // At most 4, the size of the source arrays in TranslateArithmetic.
  u32 source_count;
  // The result for the first destination, and for the second if there is one.
  Value (*first)(Sources);
  Value (*second)(Sources) = nullptr;
  // The components read from each source, if not those of the destination.
  u32 source_mask = 0;
};

// clang-format off
constexpr Operation kOperations[] = {
    {Opcode::kMov,   kBits,  1, [](Sources s) { return s[0]; }},
    {Opcode::kMovC,  kBits,  3, [](Sources s) { return Select(IsNonZero(s[0]), s[1], s[2]); }},

    {Opcode::kAdd,   kFloat, 2, [](Sources s) { return s[0] + s[1]; }},
    {Opcode::kMul,   kFloat, 2, [](Sources s) { return s[0] * s[1]; }},
    {Opcode::kMAD,   kFloat, 3, MultiplyAdd},
    {Opcode::kDiv,   kFloat, 2, Operator<spv::OpFDiv>},
    {Opcode::kRcp,   kFloat, 1, [](Sources s) { return Binary(spv::OpFDiv, s[0].Float(1), s[0]); }},
    {Opcode::kDP2,   kFloat, 2, Dot, nullptr, 0b0011},
    {Opcode::kDP4,   kFloat, 2, Dot, nullptr, 0b1111},
    {Opcode::kMin,   kFloat, 2, Function2<GLSLstd450NMin>},
    {Opcode::kMax,   kFloat, 2, Function2<GLSLstd450NMax>},
    {Opcode::kFrc,   kFloat, 1, Function1<GLSLstd450Fract>},
    {Opcode::kExp,   kFloat, 1, Function1<GLSLstd450Exp2>},
    {Opcode::kLog,   kFloat, 1, Function1<GLSLstd450Log2>},
    {Opcode::kRSQ,   kFloat, 1, Function1<GLSLstd450InverseSqrt>},
    {Opcode::kSqrt,  kFloat, 1, Function1<GLSLstd450Sqrt>},
    {Opcode::kSinCos,  kFloat, 1, Function1<GLSLstd450Sin>, Function1<GLSLstd450Cos>},
    {Opcode::kRoundNE, kFloat, 1, Function1<GLSLstd450RoundEven>},
    {Opcode::kRoundNI, kFloat, 1, Function1<GLSLstd450Floor>},
    {Opcode::kRoundZ,  kFloat, 1, Function1<GLSLstd450Trunc>},
    {Opcode::kDerivRTXCoarse, kFloat, 1, Derivative<spv::OpDPdxCoarse>},
    {Opcode::kDerivRTXFine,   kFloat, 1, Derivative<spv::OpDPdxFine>},
    {Opcode::kDerivRTYCoarse, kFloat, 1, Derivative<spv::OpDPdyCoarse>},

    {Opcode::kEQ,  kFloat,   2, Comparison<spv::OpFOrdEqual>},
    {Opcode::kNE,  kFloat,   2, Comparison<spv::OpFUnordNotEqual>},
    {Opcode::kGE,  kFloat,   2, Comparison<spv::OpFOrdGreaterThanEqual>},
    {Opcode::kLT,  kFloat,   2, Comparison<spv::OpFOrdLessThan>},
    {Opcode::kIEq, kInteger, 2, Comparison<spv::OpIEqual>},
    {Opcode::kINE, kInteger, 2, Comparison<spv::OpINotEqual>},
    {Opcode::kILT, kInteger, 2, Comparison<spv::OpSLessThan>},
    {Opcode::kULT, kInteger, 2, Comparison<spv::OpULessThan>},
    {Opcode::kUGE, kInteger, 2, Comparison<spv::OpUGreaterThanEqual>},

    {Opcode::kIAdd, kInteger, 2, Operator<spv::OpIAdd>},
    {Opcode::kIMAD, kInteger, 3, MultiplyAdd},
    {Opcode::kUMAD, kInteger, 3, MultiplyAdd},
    {Opcode::kUMul, kInteger, 2, MultiplyHigh, Operator<spv::OpIMul>},
    {Opcode::kUDiv, kInteger, 2, Divide<spv::OpUDiv>, Divide<spv::OpUMod>},
    {Opcode::kIMin, kInteger, 2, Function2<GLSLstd450SMin>},
    {Opcode::kIMax, kInteger, 2, Function2<GLSLstd450SMax>},
    {Opcode::kUMin, kInteger, 2, Function2<GLSLstd450UMin>},
    {Opcode::kUMax, kInteger, 2, Function2<GLSLstd450UMax>},

    {Opcode::kAnd,   kInteger, 2, Operator<spv::OpBitwiseAnd>},
    {Opcode::kOr,    kInteger, 2, Operator<spv::OpBitwiseOr>},
    {Opcode::kXOr,   kInteger, 2, Operator<spv::OpBitwiseXor>},
    {Opcode::kNot,   kInteger, 1, [](Sources s) { return ~s[0]; }},
    {Opcode::kIShL,  kInteger, 2, [](Sources s) { return s[0] << BitCount(s[1]); }},
    {Opcode::kUShR,  kInteger, 2, [](Sources s) { return s[0] >> BitCount(s[1]); }},
    {Opcode::kUBFE,  kInteger, 3, [](Sources s) { return s[2] >> BitCount(s[1]) & FieldMask(s[0]); }},
    {Opcode::kIBFE,  kInteger, 3, ExtractSigned},
    {Opcode::kBFI,   kInteger, 4, InsertField},
    {Opcode::kBFRev, kInteger, 1, [](Sources s) { return Unary(spv::OpBitReverse, Scalar::kUInt, s[0]); }},
    {Opcode::kFirstBitHi, kInteger, 1, FirstBitHigh},
    {Opcode::kFirstBitLo, kInteger, 1, Function1<GLSLstd450FindILsb>},

    {Opcode::kFToI,     kFloat,   1, FloatToSigned},
    {Opcode::kFToU,     kFloat,   1, FloatToUnsigned},
    {Opcode::kIToF,     kInteger, 1, ToFloat<spv::OpConvertSToF>},
    {Opcode::kUToF,     kInteger, 1, ToFloat<spv::OpConvertUToF>},
    {Opcode::kF32ToF16, kFloat,   1, [](Sources s) { return ForEachComponent(s[0], FloatToHalf); }},
    {Opcode::kF16ToF32, kInteger, 1, [](Sources s) { return ForEachComponent(s[0], HalfToFloat); }},
};
// clang-format on

constexpr auto kOperationsByOpcode = [] {
  // Opcodes without a row stay null. A row whose opcode is 256 or more fails to compile, because
  // the table is built in a constant expression.
  std::array<const Operation*, 256> table{};
  for (const Operation& operation : kOperations) table[u32(operation.opcode)] = &operation;
  return table;
}();

// The test is a range, so it depends on the order of the values in Opcode. A derivative outside
// the range would not get the zero result in other stages.
bool IsDerivative(Opcode opcode) {
  return opcode >= Opcode::kDerivRTXCoarse && opcode <= Opcode::kDerivRTYCoarse;
}

}  // namespace

bool TranslateArithmetic(InstructionReader& instruction, Registers& registers, Stage stage) {
  const Opcode opcode = instruction.opcode();
  // Nothing has been read from the instruction yet, so after false the caller can still hand it to
  // another translator.
  if (u32(opcode) >= kOperationsByOpcode.size() || !kOperationsByOpcode[u32(opcode)]) return false;
  const Operation& operation = *kOperationsByOpcode[u32(opcode)];

  // Elements of a braced list are evaluated from left to right, which keeps the two reads in
  // encoding order.
  const Dest dests[] = {instruction.ReadDest(),
                        operation.second ? instruction.ReadDest() : Dest::Null()};
  Src sources[4];
  for (u32 i = 0; i < operation.source_count; ++i) sources[i] = instruction.ReadSrc();

  // Both results come before either store, because a destination may also be a source.
  Value results[2] = {};
  for (u32 d = 0; d < 2; ++d) {
    // A null destination has the mask 0, so kSinCos with one null destination emits only the other
    // function.
    if (!dests[d].write_mask) continue;
    // The sources are loaded again for each destination, because the two write masks can differ.
    const u32 mask = operation.source_mask ? operation.source_mask : dests[d].write_mask;
    Value values[4];
    for (u32 i = 0; i < operation.source_count; ++i)
      values[i] = registers.Load(sources[i], mask, operation.type);
    // Derivatives exist only in pixel shaders here. Elsewhere the result is 0, and since
    // Derivative is not called, its capability is not added either.
    const bool is_zero = IsDerivative(opcode) && stage != Stage::kPixel;
    results[d] = is_zero ? values[0].UInt(0) : (d ? operation.second : operation.first)(values);
  }
  for (u32 d = 0; d < 2; ++d)
    registers.Store(dests[d], results[d], instruction.has_flag(kOpcodeFlagSaturate));
  return true;
}

}  // namespace qel::graphics::dxbc::spirv
