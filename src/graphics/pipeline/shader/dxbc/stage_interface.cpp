// The inputs and outputs of each stage. Every one appears twice, as a signature element and as a
// declaration, so the two are written side by side.

#include <algorithm>

#include "dxbc/container.h"
#include "graphics/pipeline/shader/dxbc/emitters.h"

namespace qel::graphics::dxbc {
namespace {

// What a domain shader must declare about its patch, as chosen by the host vertex shader type.
struct Tessellation {
  TessellatorDomain domain;
  u32 control_points;
};

// Types indexed by control point get one point per corner, 3 or 4. Types indexed by patch get a
// single point. Other types yield no value, which the caller has to handle.
std::optional<Tessellation> FindTessellation(HostVertexShaderType type) {
  switch (type) {
    case HostVertexShaderType::kTriangleDomainCPIndexed:
      return Tessellation{TessellatorDomain::kTriangle, 3};
    case HostVertexShaderType::kTriangleDomainPatchIndexed:
      return Tessellation{TessellatorDomain::kTriangle, 1};
    case HostVertexShaderType::kQuadDomainCPIndexed:
      return Tessellation{TessellatorDomain::kQuad, 4};
    case HostVertexShaderType::kQuadDomainPatchIndexed:
      return Tessellation{TessellatorDomain::kQuad, 1};
    default:
      return std::nullopt;
  }
}

// Builds the signature of the tessellation factors, edges first and then the inside. Each factor
// takes the x component of its own register, so a quad uses registers 0 to 5 and a triangle 0 to
// 3.
Signature GetPatchConstants(TessellatorDomain domain) {
  Signature signature;
  const auto add = [&](const char* name, Name system_value, u32 count) {
    for (u32 i = 0; i < count; ++i) {
      // The registers continue across both calls of `add`, while the semantic index starts again
      // at 0 for each name.
      const u32 reg = signature.size();
      signature.push_back({name, i, system_value, ComponentType::kFloat, reg, 0b0001});
    }
  };
  const bool is_quad = domain == TessellatorDomain::kQuad;
  add("SV_TessFactor", is_quad ? Name::kQuadEdgeTessFactor : Name::kTriEdgeTessFactor,
      is_quad ? 4 : 3);
  add("SV_InsideTessFactor", is_quad ? Name::kQuadInsideTessFactor : Name::kTriInsideTessFactor,
      is_quad ? 2 : 1);
  return signature;
}

// Returns the number of control points.
u32 DeclareTessellation(TranslationContext& c, Assembler& a, Signature& patch_constants) {
  std::optional<Tessellation> tessellation =
      FindTessellation(c.vertex_modification().host_vertex_shader_type);
  if (tessellation) {
    patch_constants = GetPatchConstants(tessellation->domain);
  } else {
    // After reporting, it goes on with a triangle and one control point, so the declarations can
    // still be written. The patch constant signature stays empty in this case.
    c.report_error("Unsupported host vertex shader type in WritePatchConstantSignature", true);
    c.report_error("Unsupported host vertex shader type in WriteShaderCode", true);
    tessellation = {TessellatorDomain::kTriangle, 1};
  }
  a.OpDclInputControlPointCount(tessellation->control_points);
  a.OpDclTessDomain(tessellation->domain);
  return tessellation->control_points;
}

void DeclareDomainInputs(const TranslationContext& c, Assembler& a, u32 control_points,
                         Signature& inputs) {
  const bool uses_index = c.layout.control_point_index_used;
  // The element stays in the signature even if the shader does not read it. Only its read mask
  // becomes empty, and the declaration below is left out.
  inputs.push_back({"PLVERTEXID", 0, Name::kUndefined, ComponentType::kFloat, 0, 1, uses_index});
  // The domain point gets a declaration but no element in the input signature.
  if (c.layout.domain_point_used != 0) a.OpDclInput(Dest::VDomain(c.layout.domain_point_used));
  if (uses_index) a.OpDclInput(Dest::VICP(control_points, 0, 0b0001));
}

void DeclareVertexInputs(const TranslationContext& c, Assembler& a, Signature& inputs) {
  // Without any registers there is nowhere to put the index, so it is marked as unread and not
  // declared.
  const bool uses_index = c.register_count != 0;
  inputs.push_back({"SV_VertexID", 0, Name::kVertexID, ComponentType::kUInt, 0, 1, uses_index});
  if (uses_index) a.OpDclInputSGV(Dest::V(0, 0b0001), Name::kVertexID);
}

void DeclareDistances(const TranslationContext& c, Assembler& a, Signature& outputs) {
  const VertexShaderModification modification = c.vertex_modification();
  // One bit per distance, so four per register.
  u32 clip_bits = FirstComponents(modification.clip_distance_count());
  // Cull distances follow the clip distances without a gap and may share a register with them.
  // With 6 clip and 1 cull distance, the first register holds clip 0b1111, and the second clip
  // 0b0011 and cull 0b0100.
  u32 cull_bits = FirstComponents(modification.cull_distance_count())
                  << modification.clip_distance_count();
  // The semantic indices count registers used per kind, not single distances. A kind that is
  // absent from a register does not use up an index.
  u32 clip_index = 0;
  u32 cull_index = 0;
  // Runs until both masks are shifted out, so with no distances at all it declares nothing.
  for (u32 reg = c.layout.out_distances; clip_bits | cull_bits;
       ++reg, clip_bits >>= 4, cull_bits >>= 4) {
    const auto add = [&](const char* name, Name system_value, u32& index, u32 mask) {
      if (mask == 0) return;
      outputs.push_back({name, index++, system_value, ComponentType::kFloat, reg, mask});
      a.OpDclOutputSIV(Dest::O(reg, mask), system_value);
    };
    add("SV_ClipDistance", Name::kClipDistance, clip_index, clip_bits & 0b1111);
    add("SV_CullDistance", Name::kCullDistance, cull_index, cull_bits & 0b1111);
  }
}

void DeclareVertexOutputs(const TranslationContext& c, Assembler& a, Signature& outputs) {
  // The registers below the position are the interpolators. Their semantic index equals the
  // register number, and DeclarePixelInputs() numbers its elements in the same way, so the two
  // have to change together.
  for (u32 reg = 0; reg < c.layout.out_position; ++reg) {
    outputs.push_back({"TEXCOORD", reg, Name::kUndefined, ComponentType::kFloat, reg});
    a.OpDclOutput(Dest::O(reg));
  }
  outputs.push_back(
      {"SV_Position", 0, Name::kPosition, ComponentType::kFloat, c.layout.out_position});
  a.OpDclOutputSIV(Dest::O(c.layout.out_position), Name::kPosition);
  DeclareDistances(c, a, outputs);
  // The size has a register of its own and uses only its x component.
  if (c.vertex_modification().output_point_size) {
    const u32 reg = c.layout.out_point_size;
    outputs.push_back({"PLPSIZE", 0, Name::kUndefined, ComponentType::kFloat, reg, 0b0001});
    a.OpDclOutput(Dest::O(reg, 0b0001));
  }
}

void DeclarePixelInputs(const TranslationContext& c, Assembler& a, Signature& inputs) {
  using enum InterpolationMode;
  const PixelShaderModification modification = c.pixel_modification();
  const InterfaceLayout& layout = c.layout;

  ForEachBit(modification.interpolator_mask, [&](u32 i) {
    // Dereferenced without a check: each bit of the interpolator mask must have a register in the
    // layout.
    const u32 reg = *c.FindInterpolatorRegister(i);
    // An interpolator beyond the shader's registers has no place to be copied to. It stays in the
    // signature with an empty read mask but is not declared.
    const u32 read_mask = i < c.register_count ? 0b1111 : 0;
    inputs.push_back(
        {"TEXCOORD", reg, Name::kUndefined, ComponentType::kFloat, reg, 0b1111, read_mask});
    const bool is_centroid = modification.interpolators_centroid >> i & 1;
    if (read_mask != 0) a.OpDclInputPS(is_centroid ? kLinearCentroid : kLinear, Dest::V(reg));
  });

  // Present only when the modification asks for point coordinates, so unlike the position it does
  // not appear as an unread element.
  if (modification.param_gen_point) {
    inputs.push_back({"PLSPRITETEXCOORD", 0, Name::kUndefined, ComponentType::kFloat,
                      layout.in_point_coordinates, 0b0011, 0b0011});
    a.OpDclInputPS(kLinear, Dest::V(layout.in_point_coordinates, 0b0011));
  }

  // The full position is in the signature, but only the components that are used are read and
  // declared.
  inputs.push_back({"SV_Position", 0, Name::kPosition, ComponentType::kFloat, layout.in_position,
                    0b1111, layout.position_used});
  if (layout.position_used != 0) {
    // At sample rate the position has to be that of the sample being shaded and not that of the
    // pixel.
    a.OpDclInputPSSIV(c.is_sample_rate() ? kLinearNoPerspectiveSample : kLinearNoPerspective,
                      Dest::V(layout.in_position, layout.position_used), Name::kPosition);
  }

  // The face is in x of this register and the sample index in y, so the two declarations must keep
  // separate masks.
  const u32 reg = layout.in_face_and_sample;
  inputs.push_back({"SV_IsFrontFace", 0, Name::kIsFrontFace, ComponentType::kUInt, reg, 0b0001,
                    layout.front_face_used});
  if (layout.front_face_used) a.OpDclInputPSSGV(Dest::V(reg, 0b0001), Name::kIsFrontFace);

  // Only one sample of a pixel may export to memory.
  const bool uses_sample_index = c.is_sample_rate() && c.exports_memory();
  if (uses_sample_index) {
    inputs.push_back(
        {"SV_SampleIndex", 0, Name::kSampleIndex, ComponentType::kUInt, reg, 0b0010, 0b0010});
    a.OpDclInputPSSGV(Dest::V(reg, 0b0010), Name::kSampleIndex);
  }
  // Coverage has no signature element here, just a declaration. The interlock path needs it for
  // its samples, and the sample index is compared against it to choose the one sample that
  // exports.
  if (c.uses_rov() || uses_sample_index) a.OpDclInput(Dest::VCoverage());
}

void DeclarePixelOutputs(const TranslationContext& c, Assembler& a, Signature& outputs) {
  ForEachBit(c.shader.color_targets_written(), [&](u32 i) {
    // The target number is both the semantic index and the output register.
    outputs.push_back({"SV_Target", i, Name::kUndefined, ComponentType::kFloat, i});
    a.OpDclOutput(Dest::O(i));
  });
  if (c.tests_alpha()) {
    // Coverage and depth are not in numbered registers, so their elements carry kNoRegister.
    outputs.push_back({"SV_Coverage", 0, Name::kUndefined, ComponentType::kUInt, kNoRegister, 1});
    a.OpDclOutput(Dest::OMask());
  }
  // The conversion to float24 needs a depth output even if the guest shader does not write one.
  if (c.shader.writes_depth() || c.pixel_modification().converts_depth_to_float24()) {
    const Dest depth = c.DepthOutput();
    // The semantic name has to agree with the kind of depth operand that is declared, so it is
    // derived from the operand.
    const char* name = depth.type == OperandType::kOutputDepth ? "SV_Depth" : "SV_DepthLessEqual";
    outputs.push_back({name, 0, Name::kUndefined, ComponentType::kFloat, kNoRegister, 1});
    a.OpDclOutput(depth);
  }
}

}  // namespace

// Puts the container together from code that has already been translated. The declarations come
// last in time but precede the code in the program, so they are assembled into a buffer of their
// own. The helpers fill the signatures while they write the matching declarations.
void WriteShaderContainer(TranslationContext& c, std::span<const u32> code,
                          std::vector<u32>& container) {
  ContainerContents contents;
  std::vector<u32> declarations;
  // Counts into the same statistics as the code, which is why those are copied into the contents
  // only after the last declaration.
  Assembler a(declarations, c.statistics);

  // Runs before the global flags so that the control point count and the domain lead the
  // declarations. Other stages have no control points and leave the patch constants empty.
  const u32 control_points =
      c.is_domain_shader() ? DeclareTessellation(c, a, contents.patch_constants) : 0;
  a.OpDclGlobalFlags(c.forces_early_depth_stencil() ? kGlobalFlagForceEarlyDepthStencil : 0);
  c.resources.Declare(a);

  if (c.is_pixel_shader()) {
    contents.program_type = ProgramType::kPixel;
    DeclarePixelInputs(c, a, contents.inputs);
    // On the interlock path the shader stores color and depth to the EDRAM itself, so it has no
    // outputs to declare.
    if (!c.uses_rov()) DeclarePixelOutputs(c, a, contents.outputs);
  } else if (c.is_domain_shader()) {
    contents.program_type = ProgramType::kDomain;
    DeclareDomainInputs(c, a, control_points, contents.inputs);
    DeclareVertexOutputs(c, a, contents.outputs);
  } else {
    contents.program_type = ProgramType::kVertex;
    DeclareVertexInputs(c, a, contents.inputs);
    DeclareVertexOutputs(c, a, contents.outputs);
  }

  // The count is final here, because the code that takes the temps has been generated before.
  a.OpDclTemps(c.temp_count());
  if (c.shader.temps_dynamically_addressed()) {
    // The array needs at least one element, even for a shader that uses no registers.
    a.OpDclIndexableTemp(0, std::max(c.register_count, 1u), 4);
  }

  contents.reflection = c.resources.Reflect();
  // Set after the last declaration, since the vector grows until then.
  contents.declarations = declarations;
  contents.code = code;
  contents.feature_flags = c.resources.GetFeatureFlags();
  contents.statistics = c.statistics;
  WriteContainer(contents, container);
}

}  // namespace qel::graphics::dxbc
