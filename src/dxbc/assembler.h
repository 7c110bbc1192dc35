/*
 * Turns calls such as OpAdd into shader tokens at the end of a vector, in the order of the calls.
 * The inline arithmetic calls hand an opcode, the destination and pointers to the sources to a
 * private helper, chosen by whether the operation works on floats, signed integers or unsigned
 * ones, or converts between types. Nothing tracks open blocks, so the caller has to close what
 * OpIf, OpLoop and OpSwitch open. A caller with a single vector must emit its declarations before
 * its instructions.
 */
#pragma once

#include <qel/types.h>

#include <initializer_list>
#include <string_view>
#include <vector>

#include "dxbc/operands.h"
#include "dxbc/statistics.h"
#include "dxbc/tokens.h"

namespace qel::graphics::dxbc {

// Appends Shader Model 5.1 instructions to the caller's vector and counts them in the caller's
// statistics. It validates nothing and never changes a token of an earlier instruction.
class Assembler {
  using D = const Dest&;
  using S = const Src&;

 public:
  // Only the two addresses are kept, so both objects must outlive the assembler. Tokens may be
  // appended to the same vector by other means between calls.
  Assembler(std::vector<u32>& code, Statistics& statistics)
      : code_(&code), statistics_(&statistics) {}

  // Float arithmetic.
  void OpAdd(D dest, S a, S b, bool saturate = false) {
    // The list holds addresses of the caller's operands. Temporaries passed as `a` or `b` are
    // fine, since they live until the full call expression ends.
    Float(Opcode::kAdd, dest, {&a, &b}, saturate);
  }
  void OpMul(D dest, S a, S b, bool saturate = false) {
    Float(Opcode::kMul, dest, {&a, &b}, saturate);
  }
  void OpDiv(D dest, S a, S b, bool saturate = false) {
    Float(Opcode::kDiv, dest, {&a, &b}, saturate);
  }
  void OpMin(D dest, S a, S b, bool saturate = false) {
    Float(Opcode::kMin, dest, {&a, &b}, saturate);
  }
  // When one operand of a min or max is NaN the result is the other one, so a max with 0 also
  // turns NaN into 0.
  void OpMax(D dest, S a, S b, bool saturate = false) {
    Float(Opcode::kMax, dest, {&a, &b}, saturate);
  }
  void OpMAD(D dest, S a, S b, S c, bool saturate = false) {
    Float(Opcode::kMAD, dest, {&a, &b, &c}, saturate);
  }
  void OpFrc(D dest, S a, bool saturate = false) { Float(Opcode::kFrc, dest, {&a}, saturate); }
  void OpExp(D dest, S a, bool saturate = false) { Float(Opcode::kExp, dest, {&a}, saturate); }
  void OpLog(D dest, S a, bool saturate = false) { Float(Opcode::kLog, dest, {&a}, saturate); }
  void OpRcp(D dest, S a, bool saturate = false) { Float(Opcode::kRcp, dest, {&a}, saturate); }
  void OpRSQ(D dest, S a, bool saturate = false) { Float(Opcode::kRSQ, dest, {&a}, saturate); }
  void OpSqrt(D dest, S a, bool saturate = false) { Float(Opcode::kSqrt, dest, {&a}, saturate); }
  // Rounds to nearest with ties to even: 2.5 gives 2 and 3.5 gives 4. For -1.5, OpRoundNI gives -2
  // and OpRoundZ gives -1.
  void OpRoundNE(D dest, S a, bool saturate = false) {
    Float(Opcode::kRoundNE, dest, {&a}, saturate);
  }
  void OpRoundNI(D dest, S a, bool saturate = false) {
    Float(Opcode::kRoundNI, dest, {&a}, saturate);
  }
  void OpRoundZ(D dest, S a, bool saturate = false) {
    Float(Opcode::kRoundZ, dest, {&a}, saturate);
  }
  void OpDerivRTXCoarse(D dest, S a, bool saturate = false) {
    Float(Opcode::kDerivRTXCoarse, dest, {&a}, saturate);
  }
  void OpDerivRTXFine(D dest, S a, bool saturate = false) {
    Float(Opcode::kDerivRTXFine, dest, {&a}, saturate);
  }
  void OpDerivRTYCoarse(D dest, S a, bool saturate = false) {
    Float(Opcode::kDerivRTYCoarse, dest, {&a}, saturate);
  }
  // Comparisons write a mask per component, 0xFFFFFFFF or 0, so they take no `saturate`. An OpAnd
  // with 0x3F800000, the bits of 1.0, turns the mask into 1.0 or 0.0.
  void OpEQ(D dest, S a, S b) { Float(Opcode::kEQ, dest, {&a, &b}); }
  void OpNE(D dest, S a, S b) { Float(Opcode::kNE, dest, {&a, &b}); }
  // For a > b use OpLT(b, a), and for a <= b use OpGE(b, a). An OpNot of OpLT is no substitute for
  // OpGE: with a NaN operand both comparisons are false.
  void OpGE(D dest, S a, S b) { Float(Opcode::kGE, dest, {&a, &b}); }
  void OpLT(D dest, S a, S b) { Float(Opcode::kLT, dest, {&a, &b}); }
  void OpSinCos(D sin, D cos, S angle, bool saturate = false);
  // A dot product writes its one sum to each component that the destination selects, and reads the
  // same source components whatever that selection is.
  void OpDP2(D dest, S a, S b, bool saturate = false);
  void OpDP4(D dest, S a, S b, bool saturate = false);

  // Signed integer arithmetic.
  void OpIAdd(D dest, S a, S b) { Int(Opcode::kIAdd, dest, {&a, &b}); }
  void OpIEq(D dest, S a, S b) { Int(Opcode::kIEq, dest, {&a, &b}); }
  void OpINE(D dest, S a, S b) { Int(Opcode::kINE, dest, {&a, &b}); }
  void OpILT(D dest, S a, S b) { Int(Opcode::kILT, dest, {&a, &b}); }
  void OpIMax(D dest, S a, S b) { Int(Opcode::kIMax, dest, {&a, &b}); }
  void OpIMin(D dest, S a, S b) { Int(Opcode::kIMin, dest, {&a, &b}); }
  // Shifts use the low five bits of each count, so a shift by 32 leaves the value as it was
  // instead of clearing it.
  void OpIShL(D dest, S a, S b) { Int(Opcode::kIShL, dest, {&a, &b}); }
  void OpIMAD(D dest, S a, S b, S c) { Int(Opcode::kIMAD, dest, {&a, &b, &c}); }
  // Extracts a field and extends its sign: width 4 and offset 4 take 0xF from 0xF0 and give -1,
  // where OpUBFE gives 15. Width uses five bits, so 32 acts as 0.
  void OpIBFE(D dest, S width, S offset, S value) {
    Int(Opcode::kIBFE, dest, {&width, &offset, &value});
  }

  // Unsigned integer arithmetic and logic.
  void OpAnd(D dest, S a, S b) { UInt(Opcode::kAnd, dest, {&a, &b}); }
  void OpOr(D dest, S a, S b) { UInt(Opcode::kOr, dest, {&a, &b}); }
  void OpXOr(D dest, S a, S b) { UInt(Opcode::kXOr, dest, {&a, &b}); }
  void OpUShR(D dest, S a, S b) { UInt(Opcode::kUShR, dest, {&a, &b}); }
  void OpUGE(D dest, S a, S b) { UInt(Opcode::kUGE, dest, {&a, &b}); }
  void OpULT(D dest, S a, S b) { UInt(Opcode::kULT, dest, {&a, &b}); }
  void OpUMax(D dest, S a, S b) { UInt(Opcode::kUMax, dest, {&a, &b}); }
  void OpUMin(D dest, S a, S b) { UInt(Opcode::kUMin, dest, {&a, &b}); }
  void OpNot(D dest, S a) { UInt(Opcode::kNot, dest, {&a}); }
  void OpBFRev(D dest, S a) { UInt(Opcode::kBFRev, dest, {&a}); }
  // Counts from the top bit, so 0x00010000 gives 15, not 16. OpFirstBitLo counts from the bottom.
  // Both give 0xFFFFFFFF for 0.
  void OpFirstBitHi(D dest, S a) { UInt(Opcode::kFirstBitHi, dest, {&a}); }
  void OpFirstBitLo(D dest, S a) { UInt(Opcode::kFirstBitLo, dest, {&a}); }
  void OpUMAD(D dest, S a, S b, S c) { UInt(Opcode::kUMAD, dest, {&a, &b, &c}); }
  void OpUBFE(D dest, S width, S offset, S value) {
    UInt(Opcode::kUBFE, dest, {&width, &offset, &value});
  }
  // Replaces `width` bits of `base` at `offset`: width 8, offset 8, insert 0x12 and base
  // 0xFFFFFFFF give 0xFFFF12FF.
  void OpBFI(D dest, S width, S offset, S insert, S base) {
    UInt(Opcode::kBFI, dest, {&width, &offset, &insert, &base});
  }
  void OpUDiv(D quotient, D remainder, S a, S b);
  // Splits the 64-bit product: 0x10000 times 0x10000 gives 1 in `high` and 0 in `low`.
  void OpUMul(D high, D low, S a, S b);

  // Conversions and moves.
  void OpFToI(D dest, S a) { Convert(Opcode::kFToI, 0, dest, a); }
  // Float to integer conversions truncate toward zero and clamp to the target's range. Here -1.7
  // gives 0, while OpFToI gives -1. NaN gives 0 in both.
  void OpFToU(D dest, S a) { Convert(Opcode::kFToU, 0, dest, a); }
  void OpF32ToF16(D dest, S a) { Convert(Opcode::kF32ToF16, 0, dest, a); }
  // The 1 sets bit 0 of `integer_bits`, because the source is an integer here. OpF16ToF32 passes
  // it too: its source is a half-float bit pattern, not a 32-bit float.
  void OpIToF(D dest, S a) { Convert(Opcode::kIToF, 1, dest, a); }
  void OpUToF(D dest, S a) { Convert(Opcode::kUToF, 1, dest, a); }
  void OpF16ToF32(D dest, S a) { Convert(Opcode::kF16ToF32, 1, dest, a); }
  void OpMov(D dest, S source, bool saturate = false);
  // Selects per component, and a set bit anywhere in `test` counts as nonzero. Comparison masks
  // work directly, but a float -0.0, which is 0x80000000, also selects `if_nonzero`.
  void OpMovC(D dest, S test, S if_nonzero, S if_zero, bool saturate = false);

  // Flow control. `test_nonzero` chooses between the _nz and the _z form.
  void OpIf(bool test_nonzero, S test);
  void OpElse() { Emit(Opcode::kElse); }
  void OpEndIf() { Emit(Opcode::kEndIf); }
  void OpLoop();
  void OpBreak() { Emit(Opcode::kBreak); }
  void OpContinue() { Emit(Opcode::kContinue); }
  void OpEndLoop() { Emit(Opcode::kEndLoop); }
  void OpSwitch(S selector);
  void OpCase(S literal);
  void OpDefault();
  void OpEndSwitch() { Emit(Opcode::kEndSwitch); }
  void OpRet();
  void OpRetC(bool test_nonzero, S test);
  // EmitFlowOp takes the source before the flag, the reverse of the order here. Its flag defaults
  // to false, so leaving it out would choose the _z form.
  void OpDiscard(bool test_nonzero, S test) { EmitFlowOp(Opcode::kDiscard, test, test_nonzero); }
  void OpEmitStream(D stream);
  void OpCutStream(D stream);

  // Loads and stores. The address of OpLd has the mip level in w; u, v and w are texel offsets.
  void OpLd(D dest, S address, S resource, i32 u = 0, i32 v = 0, i32 w = 0);
  void OpLdMS(D dest, S address, S resource, S sample_index, i32 u = 0, i32 v = 0);
  void OpLdRaw(D dest, S byte_address, S resource);
  void OpLdUAVTyped(D dest, S address, u32 address_components, S view);
  void OpStoreRaw(D view, S byte_address, S value);
  void OpStoreUAVTyped(D view, S address, u32 address_components, S value);
  void EmitAtomicOp(Opcode opcode, D view, S address, u32 address_components, S value);

  // Sampling.
  void OpSampleL(D dest, S coordinates, u32 coordinate_components, S resource, S sampler, S lod,
                 i32 u = 0, i32 v = 0, i32 w = 0);
  // A biased sample starts from the implicit derivatives of a pixel quad, so it needs a pixel
  // shader. OpSampleL and OpSampleD state their level or derivatives.
  void OpSampleB(D dest, S coordinates, u32 coordinate_components, S resource, S sampler, S bias,
                 i32 u = 0, i32 v = 0, i32 w = 0);
  void OpSampleD(D dest, S coordinates, u32 coordinate_components, S resource, S sampler,
                 S x_derivatives, S y_derivatives, u32 derivative_components, i32 u = 0, i32 v = 0,
                 i32 w = 0);
  void OpLOD(D dest, S coordinates, u32 coordinate_components, S resource, S sampler);

  // Declarations of resources; their operands come from Src::DclCB and its kin. `return_type`
  // applies to all four components.
  void OpDclConstantBuffer(S buffer, u32 size_vectors,
                           ConstantBufferAccessPattern access_pattern = {}, u32 space = 0);
  void OpDclSampler(S sampler, SamplerMode mode = {}, u32 space = 0);
  void OpDclResource(ResourceDimension dimension, ResourceReturnType return_type, S resource,
                     u32 space = 0);
  void OpDclResourceRaw(S resource, u32 space = 0);
  void OpDclUnorderedAccessViewTyped(ResourceDimension dimension, u32 flags,
                                     ResourceReturnType return_type, S view, u32 space = 0);
  void OpDclUnorderedAccessViewRaw(u32 flags, S view, u32 space = 0);

  // Declarations of inputs and outputs.
  void OpDclInput(D input);
  void OpDclInputSGV(D input, Name name);
  // An SIV is a value the pipeline interprets, such as the position. An SGV is one the pipeline
  // generates itself, such as a vertex ID.
  void OpDclInputSIV(D input, Name name);
  void OpDclInputPS(InterpolationMode interpolation, D input);
  void OpDclInputPSSGV(D input, Name name);
  void OpDclInputPSSIV(InterpolationMode interpolation, D input, Name name);
  void OpDclOutput(D output);
  void OpDclOutputSIV(D output, Name name);

  // These two return the position of the count in the code, for a caller that learns it later.
  std::size_t OpDclTemps(u32 count);
  // The result is an index, not a pointer, because later appends can reallocate the vector. It
  // stays right only while nothing is inserted before it.
  std::size_t OpDclMaxOutputVertexCount(u32 count);

  // Other declarations. Those with a field in the statistics also set it.
  void OpDclIndexableTemp(u32 index, u32 size, u32 components);
  void OpDclGlobalFlags(u32 flags);
  void OpDclStream(D stream);
  void OpDclGSInputPrimitive(Primitive primitive);
  void OpDclGSOutputPrimitiveTopology(PrimitiveTopology topology);
  void OpDclInputControlPointCount(u32 count);
  void OpDclTessDomain(TessellatorDomain domain);
  void OpDclThreadGroup(u32 x, u32 y, u32 z);

  // A comment block, which is not counted as an instruction.
  void Comment(std::string_view text);

  // The generic emitters count only `instruction_count`. Bit i of `integer_bits` says that source
  // i is an integer, which decides how modifiers are folded into a literal.
  void EmitAluOp(Opcode opcode, u32 integer_bits, D dest, S a, bool saturate = false);
  // Bit 0 stands for `a` and bit 1 for `b`. Negating the literal 0x3F800000 shows why it matters:
  // the float result is 0xBF800000, the integer one 0xC0800000.
  void EmitAluOp2(Opcode opcode, u32 integer_bits, D dest, S a, S b, bool saturate = false);
  void EmitAluOp3(Opcode opcode, u32 integer_bits, D dest, S a, S b, S c, bool saturate = false);
  void EmitAluOp4(Opcode opcode, u32 integer_bits, D dest, S a, S b, S c, S d,
                  bool saturate = false);
  void EmitAluOpDualDest1(Opcode opcode, u32 integer_bits, D dest0, D dest1, S a,
                          bool saturate = false);
  void EmitAluOpDualDest2(Opcode opcode, u32 integer_bits, D dest0, D dest1, S a, S b,
                          bool saturate = false);
  void EmitFlowOp(Opcode opcode, S source, bool test_nonzero = false);
  void EmitSampleOp(Opcode opcode, D dest, S coordinates, u32 coordinate_components, S resource,
                    S sampler, S extra, i32 u, i32 v, i32 w);

 private:
  class Instruction;
  using Sources = std::initializer_list<const Src*>;

  Instruction Begin(Opcode opcode, u32 flags = 0);
  Instruction BeginDeclaration(Opcode opcode, u32 control = 0, u32 flags = 0);
  void Emit(Opcode opcode);
  // Both lists are views of arrays that die with the calling expression, so neither may be stored
  // for later use.
  void Alu(Opcode opcode, u32 integer_bits, std::initializer_list<const Dest*> dests,
           Sources sources, bool saturate);
  void Float(Opcode opcode, D dest, Sources sources, bool saturate = false);
  void Int(Opcode opcode, D dest, Sources sources);
  void UInt(Opcode opcode, D dest, Sources sources);
  void Convert(Opcode opcode, u32 integer_bits, D dest, S source);
  void Dot(Opcode opcode, u32 mask, D dest, S a, S b, bool saturate);

  std::vector<u32>* code_;
  Statistics* statistics_;
};

}  // namespace qel::graphics::dxbc
