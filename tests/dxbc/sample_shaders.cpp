/*
 * Assembles a vertex, domain, geometry, pixel and compute shader and pairs each with translator
 * options. Each function fills in the signatures, emits declarations and then code through the
 * shader's assembler, and returns the finished shader. kVertexOutputs ties the stages together: it
 * is what the vertex and domain shaders output, what the geometry shader takes and outputs, and
 * what the geometry and pixel options point to as the previous outputs. Because of those pointers
 * it has to outlive the returned shaders.
 */
#include "dxbc/sample_shaders.h"

namespace qel::test {

namespace {

using namespace graphics::dxbc;
using enum ComponentType;
using enum ResourceDimension;

// These ranges match declarations in PixelShader: the unbounded texture array in space 1, then t4
// and t5 (two registers from 4) for the 3D and cube textures, then the unbounded samplers. Its t0,
// t1 and t3 are in no range, so both kinds of binding occur in one shader.
constexpr HeapRange kHeapRanges[] = {
    {RegisterClass::kResource, 1, 0, kUnbounded, 3, 0},
    {RegisterClass::kResource, 0, 4, 2, 4, 7},
    {RegisterClass::kSampler, 0, 0, kUnbounded, 5, 0},
};

// The clip and cull distances share register 2, with clip in x and y and cull in z, so a write to
// o2 can touch both. The registers run from 0 to 3, which the copy loop in GeometryShader relies
// on.
const Signature kVertexOutputs = {
    {"TEXCOORD", 0, Name::kUndefined, kFloat, 0},
    {"SV_Position", 0, Name::kPosition, kFloat, 1},
    {"SV_ClipDistance", 0, Name::kClipDistance, kFloat, 2, 0b0011},
    {"SV_CullDistance", 0, Name::kCullDistance, kFloat, 2, 0b0100},
    {"PLPSIZE", 0, Name::kUndefined, kFloat, 3, 0b0001},
};

// The dispatch loop of a translated guest shader, dead code included.
void WriteDispatchLoop(Assembler& a) {
  a.OpLoop();
  // The switch sits directly in the loop, so a continue in a case must leave the switch and
  // restart the loop, while a break leaves just the switch.
  a.OpSwitch(Src::R(0, Src::kYYYY));
  a.OpCase(Src::LU(0));
  a.OpCase(Src::LU(4));
  a.OpIf(true, Src::R(0));
  a.OpContinue();
  a.OpElse();
  a.OpRetC(false, Src::R(1));
  a.OpEndIf();
  a.OpContinue();
  // Dead code up to the next label, since the continue above is unconditional. It includes a loop
  // without an exit, which still has to be translated.
  a.OpIf(false, Src::R(0));
  a.OpLoop();
  a.OpEndLoop();
  a.OpEndIf();
  a.OpBreak();
  a.OpDefault();
  // This break belongs to the inner loop; the one after OpEndLoop belongs to the switch.
  a.OpLoop();
  a.OpBreak();
  a.OpEndLoop();
  a.OpBreak();
  a.OpCase(Src::LU(1));
  // Both arms leave the case, so control never reaches the end of the switch by falling out of
  // this if.
  a.OpIf(true, Src::R(0));
  a.OpRet();
  a.OpElse();
  a.OpBreak();
  a.OpEndIf();
  a.OpEndSwitch();
  // The loop runs again only through a continue; a break from the switch arrives here and ends it.
  a.OpBreak();
  a.OpEndLoop();
}

SampleShader VertexShader() {
  TestShader shader(ProgramType::kVertex);
  shader.contents.inputs = {{"SV_VertexID", 0, Name::kVertexID, kUInt, 0, 1, 1}};
  shader.contents.outputs = kVertexOutputs;
  Assembler a = shader.assembler();
  a.OpDclConstantBuffer(Src::DclCB(0, 1, 1), 256, ConstantBufferAccessPattern::kDynamicIndexed);
  a.OpDclResourceRaw(Src::DclT(0, 0, 0));
  a.OpDclUnorderedAccessViewRaw(0, Src::DclU(0, 0, 0));
  a.OpDclInputSGV(Dest::V(0, 1), Name::kVertexID);
  a.OpDclOutputSIV(Dest::O(1), Name::kPosition);
  a.OpDclTemps(2);
  a.OpDclIndexableTemp(0, 4, 4);
  a.Comment("exec");
  a.OpLdRaw(Dest::R(0, 0b0111), Src::V(0), Src::T(0, 0));
  a.OpLdRaw(Dest::R(1, 0b1000), Src::V(0), Src::U(0, 0, Src::kXXXX));
  // One instruction combines relative indices on both sides, a negated absolute value, a literal
  // and saturation. The destination row is r0.y + 2.
  a.OpMAD(Dest::X(0, Index::Relative(0, 1, 2)), -Src::CB(0, 1, Index::Relative(0, 0)).Abs(),
          Src::X(0, 3), Src::LF(1), true);
  WriteDispatchLoop(a);
  a.OpDerivRTXCoarse(Dest::R(1), Src::R(0));
  // The first destination takes the high half of the product; the low half is dropped.
  a.OpUMul(Dest::R(0, 0b0011), Dest::Null(), Src::R(0), -Src::R(1));
  a.OpStoreRaw(Dest::U(0, 0, 0b0011), Src::R(0), Src::R(1));
  a.EmitAtomicOp(Opcode::kAtomicOr, Dest::U(0, 0, 0), Src::R(0), 1, Src::R(1));
  // Row 255 is the last of the 256 declared. The mask writes x and z, thus one clip distance and
  // the cull distance.
  a.OpDP4(Dest::O(2, 0b0101), Src::R(0), Src::CB(0, 1, 255));
  a.OpRet();
  return {shader, {.stage = Stage::kVertex, .write_point_size = true}};
}

SampleShader DomainShader() {
  TestShader shader(ProgramType::kDomain);
  shader.contents.inputs = {{"PLVERTEXID", 0, Name::kUndefined, kFloat, 0, 1, 1}};
  shader.contents.outputs = kVertexOutputs;
  Assembler a = shader.assembler();
  a.OpDclInputControlPointCount(3);
  a.OpDclTessDomain(TessellatorDomain::kTriangle);
  a.OpDclInput(Dest::VDomain(0b0111));
  a.OpDclInput(Dest::VICP(3, 0, 1));
  // Control point 2 is the last of the three that are declared.
  a.OpMul(Dest::O(1), Src::VDomain(), Src::VICP(2, 0, Src::kXXXX));
  a.OpUToF(Dest::O(0, 0b0110), Src::VPrim());
  a.OpRet();
  return {shader, {.stage = Stage::kDomain, .partitioning = Partitioning::kFractionalEven}};
}

SampleShader GeometryShader() {
  TestShader shader(ProgramType::kGeometry);
  shader.contents.inputs = shader.contents.outputs = kVertexOutputs;
  Assembler a = shader.assembler();
  a.OpDclTemps(1);
  a.OpDclGSInputPrimitive(Primitive::kTriangle);
  a.OpDclStream(Dest::M(0));
  a.OpDclGSOutputPrimitiveTopology(PrimitiveTopology::kTriangleStrip);
  a.OpDclMaxOutputVertexCount(4);
  // Copies output register i from the vertex whose index is in component i of r0, so each
  // component serves once as a relative index.
  for (u32 i = 0; i < 4; ++i) a.OpMov(Dest::O(i), Src::V2D(Index::Relative(0, i), i));
  a.OpEmitStream(Dest::M(0));
  a.OpCutStream(Dest::M(0));
  a.OpRet();
  return {shader, {.stage = Stage::kGeometry, .previous_outputs = &kVertexOutputs}};
}

SampleShader PixelShader() {
  TestShader shader(ProgramType::kPixel);
  shader.contents.inputs = {
      {"TEXCOORD", 0, Name::kUndefined, kFloat, 0},
      {"PLSPRITETEXCOORD", 0, Name::kUndefined, kFloat, 1, 0b0011},
      {"SV_Position", 0, Name::kPosition, kFloat, 2},
      {"SV_IsFrontFace", 0, Name::kIsFrontFace, kUInt, 3, 0b0001},
      {"SV_SampleIndex", 0, Name::kSampleIndex, kUInt, 3, 0b0010},
  };
  shader.contents.outputs = {{"SV_Target", 2, Name::kUndefined, kUInt, 2},
                             {"SV_Depth", 0, Name::kUndefined, kFloat, kNoRegister, 1}};
  Assembler a = shader.assembler();
  a.OpDclGlobalFlags(kGlobalFlagRefactoringAllowed);
  a.OpDclSampler(Src::DclS(0, 0, kUnbounded));
  a.OpDclResource(kTexture2DArray, ResourceReturnType::kFloat, Src::DclT(0, 0, kUnbounded), 1);
  a.OpDclResource(kTexture3D, ResourceReturnType::kFloat, Src::DclT(1, 4, 4));
  a.OpDclResource(kTextureCube, ResourceReturnType::kFloat, Src::DclT(2, 5, 5));
  a.OpDclResource(kTexture2DMS, ResourceReturnType::kUInt, Src::DclT(3, 0, 0));
  a.OpDclResource(kTexture2D, ResourceReturnType::kFloat, Src::DclT(4, 1, 1));
  a.OpDclResource(kBuffer, ResourceReturnType::kUInt, Src::DclT(5, 3, 3));
  a.OpDclUnorderedAccessViewTyped(kBuffer, kUAVFlagRasterizerOrdered, ResourceReturnType::kUInt,
                                  Src::DclU(0, 1, 1));
  a.OpDclInputPS(InterpolationMode::kLinearCentroid, Dest::V(0));
  a.OpDclInputPSSIV(InterpolationMode::kLinearNoPerspectiveSample, Dest::V(2), Name::kPosition);
  a.OpDclInputPSSGV(Dest::V(3, 0b0011), Name::kIsFrontFace);
  a.OpDclInput(Dest::VCoverage());
  a.OpDclTemps(2);
  const Src sampler = Src::S(0, Index::Relative(1, 0));
  const Src array = Src::T(0, Index::Relative(1, 1));
  a.OpSampleB(Dest::R(0), Src::V(0), 3, array, sampler, Src::V(1), 1, -1);
  // The offset of -8 here and the 7 in the load from t1 below are the two ends of the range that
  // immediate offsets can have.
  a.OpSampleD(Dest::R(0, 0b1010), Src::V(0), 3, Src::T(1, 4), sampler, Src::R(0), Src::R(1), 3, 0,
              0, -8);
  a.OpSampleL(Dest::R(0, 0b0001), Src::V(0), 3, Src::T(2, 5), Src::S(0, 2), Src::LF(0));
  // The second component of this result is the level before clamping.
  a.OpLOD(Dest::R(0, 0b0001), Src::V(0), 3, array.Select(1), sampler);
  a.OpLdMS(Dest::R(1), Src::R(0), Src::T(3, 0), Src::V(3, Src::kYYYY), 1, 0);
  a.OpLd(Dest::R(1, 0b0011), Src::R(0), Src::T(4, 1), 0, 7);
  a.OpLd(Dest::R(1, 0b0100), Src::R(0), Src::T(5, 3));
  a.OpDerivRTXFine(Dest::R(0, 0b0011), Src::V(2));
  a.OpDiscard(true, Src::V(3));
  a.OpLdUAVTyped(Dest::R(0), Src::R(1), 1, Src::U(0, 1));
  // This return lies between the load and the store of the rasterizer-ordered view, so one path
  // ends the shader after only the first of the two accesses.
  a.OpRetC(true, Src::R(0));
  a.OpStoreUAVTyped(Dest::U(0, 1), Src::R(1), 1, Src::R(0));
  a.OpMov(Dest::O(2), Src::R(0));
  a.OpMov(Dest::ODepthLE(), Src::R(0));
  a.OpMov(Dest::OMask(), Src::VCoverage());
  a.OpMov(Dest::OStencilRef(), Src::R(1));
  a.OpRet();
  return {shader,
          {.stage = Stage::kPixel,
           .heap_ranges = kHeapRanges,
           .previous_outputs = &kVertexOutputs,
           .round_depth_to_unorm24 = true,
           .has_interlock = true,
           .has_denorm_flush = true}};
}

SampleShader ComputeShader() {
  TestShader shader(ProgramType::kCompute);
  Assembler a = shader.assembler();
  a.OpDclUnorderedAccessViewTyped(kTexture2D, 0, ResourceReturnType::kFloat, Src::DclU(0, 0, 0));
  a.OpDclInput(Dest::VThreadID(0b0011));
  a.OpDclTemps(2);
  a.OpDclThreadGroup(40, 16, 1);
  // Quotients go to r0.xy and remainders to r0.zw. The xyxy swizzle is needed because each
  // destination reads the source components that its mask selects: an id of (100, 5) gives (1, 0,
  // 20, 5).
  a.OpUDiv(Dest::R(0, 0b0011), Dest::R(0, 0b1100), Src::VThreadID(Swizzle("xyxy")), Src::LU(80));
  a.OpF16ToF32(Dest::R(1, 0b0111), Src::R(0));
  a.OpBFI(Dest::R(1, 0b1000), Src::LU(3), Src::LU(4), Src::R(0), Src::R(1));
  WriteDispatchLoop(a);
  a.OpStoreUAVTyped(Dest::U(0, 0), Src::R(0), 2, Src::R(1));
  a.OpRet();
  return {shader, {.stage = Stage::kCompute}};
}

}  // namespace

std::vector<SampleShader> SampleShaders() {
  return {VertexShader(), DomainShader(), GeometryShader(), PixelShader(), ComputeShader()};
}

}  // namespace qel::test
