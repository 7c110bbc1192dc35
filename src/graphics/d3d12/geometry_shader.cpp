/*
 * Builds a complete DXBC container for the geometry shader that a key describes. One
 * GeometryShaderLayout assigns the registers, and the reflection data, signatures, declarations
 * and program are all derived from it, which keeps them consistent with each other. The
 * declarations are assembled first, the program follows in the same code vector, and the container
 * is written last. The shader takes a point, a triangle or a line with adjacency and emits a
 * triangle strip.
 */
#include "graphics/d3d12/geometry_shader.h"

#include <algorithm>
#include <cstddef>

#include "dxbc/container.h"
#include "graphics/d3d12/geometry_shader_program.h"
#include "graphics/pipeline/shader/dxbc/system_constants.h"

namespace qel::graphics::d3d12 {

namespace {

using dxbc::Dest;
using dxbc::Name;
using dxbc::SignatureElement;

// The offsets come from the structure itself, so they follow changes to its fields. The buffer
// size is measured from the end of the radius constant, which must therefore stay behind the
// diameter. It is rounded up to whole 16-byte registers: a radius offset of 128 would end at 136
// and give 144.
constexpr u32 kDiameterOffset = offsetof(SystemConstants, point_constant_diameter);
constexpr u32 kToRadiusOffset = offsetof(SystemConstants, point_screen_diameter_to_ndc_radius);
constexpr u32 kFloat2Size = 2 * sizeof(float);
// The clip planes and the viewport transform come before the two point constants.
constexpr u32 kConstantsSize = round_up(kToRadiusOffset + kFloat2Size, 16u);

dxbc::Reflection MakeReflection(const GeometryShaderLayout& layout) {
  dxbc::Reflection reflection{dxbc::kCompileFlagsDefault | dxbc::kCompileFlagAllResourcesBound};
  // Only point lists declare the constant buffer, so the other kinds must not describe or bind
  // one.
  if (!layout.is_point_list) return reflection;
  constexpr std::string_view kBufferName = "pl_system_cbuffer";
  reflection.types = {{"float2", dxbc::VariableBaseType::kFloat, 2}};
  reflection.constant_buffers = {
      {kBufferName,
       0,
       kConstantsSize,
       {{"pl_point_constant_diameter", kDiameterOffset, kFloat2Size, 0},
        {"pl_point_screen_diameter_to_ndc_radius", kToRadiusOffset, kFloat2Size, 0}}}};
  reflection.bindings = {dxbc::Binding::ForConstantBuffer(kBufferName, 0, 0)};
  return reflection;
}

// Elements of one name are numbered in order.
void AddElement(dxbc::Signature& signature, const char* name, u32 reg, u32 mask = 0b1111,
                Name system_value = Name::kUndefined) {
  // The semantic index is the number of earlier elements with the same name, so the third TEXCOORD
  // gets index 2. The order of the calls therefore matters.
  const u32 index = u32(std::ranges::count(signature, name, &SignatureElement::semantic_name));
  signature.push_back({name, index, system_value, dxbc::ComponentType::kFloat, reg, mask, mask});
}

dxbc::Signature MakeInputs(const GeometryShaderLayout& layout) {
  dxbc::Signature inputs;
  for (u32 i = 0; i < layout.key.interpolator_count; ++i) AddElement(inputs, "TEXCOORD", i);
  AddElement(inputs, "SV_Position", layout.position_input, 0b1111, Name::kPosition);
  for (u32 i = 0; i < layout.distance_register_count; ++i) {
    const u32 reg = layout.first_distance_input + i;
    // Clip and cull distances can share a register. Masks of 0b0011 and 0b0100 give two elements
    // with the same register number, and an empty mask gives none.
    if (const u32 mask = layout.ClipMask(i))
      AddElement(inputs, "SV_ClipDistance", reg, mask, Name::kClipDistance);
    if (const u32 mask = layout.CullMask(i))
      AddElement(inputs, "SV_CullDistance", reg, mask, Name::kCullDistance);
  }
  if (layout.key.point_size_input) {
    AddElement(inputs, "PLPSIZE", layout.point_size_input, 0b0001);
    // The element keeps its place in the signature, but only point lists read it. The empty read
    // mask makes WriteDeclarations leave out its declaration.
    if (!layout.is_point_list) inputs.back().read_mask = 0;
  }
  return inputs;
}

dxbc::Signature MakeOutputs(const GeometryShaderLayout& layout) {
  dxbc::Signature outputs;
  for (u32 i = 0; i < layout.key.interpolator_count; ++i) AddElement(outputs, "TEXCOORD", i);
  if (layout.key.point_coordinates_output)
    AddElement(outputs, "PLSPRITETEXCOORD", layout.point_coordinates_output, 0b0011);
  AddElement(outputs, "SV_Position", layout.position_output, 0b1111, Name::kPosition);
  // Cull distances have no output element, so they end at this stage. Unlike for the inputs, an
  // empty mask is not filtered out here.
  for (u32 i = 0; i < layout.clip_register_count; ++i) {
    AddElement(outputs, "SV_ClipDistance", layout.first_clip_output + i, layout.ClipMask(i),
               Name::kClipDistance);
  }
  return outputs;
}

// Kinds other than points and rectangles arrive as lines with adjacency, which supply four
// vertices per primitive.
dxbc::Primitive InputPrimitive(GeometryShaderKind kind) {
  if (kind == GeometryShaderKind::kPointList) return dxbc::Primitive::kPoint;
  return kind == GeometryShaderKind::kRectangleList ? dxbc::Primitive::kTriangle
                                                    : dxbc::Primitive::kLineWithAdjacency;
}

void WriteDeclarations(const GeometryShaderLayout& layout, const dxbc::ContainerContents& contents,
                       dxbc::Assembler& a) {
  a.OpDclGlobalFlags(dxbc::kGlobalFlagAllResourcesBound);
  // The declaration counts registers of four floats, so 144 bytes would be declared as 9.
  if (layout.is_point_list) a.OpDclConstantBuffer(dxbc::Src::DclCB(0, 0, 0), kConstantsSize / 16);
  for (const SignatureElement& element : contents.inputs) {
    const Dest input = Dest::V2D(layout.vertex_count, element.register_index, element.read_mask);
    if (element.system_value == Name::kPosition) {
      a.OpDclInputSIV(input, Name::kPosition);
    } else if (element.read_mask) {
      a.OpDclInput(input);
    }
  }
  // The count has to cover every temporary register that WriteGeometryShaderProgram uses.
  a.OpDclTemps(GeometryShaderTempCount(layout));
  a.OpDclGSInputPrimitive(InputPrimitive(layout.key.kind));
  // The topology and the outputs below belong to this stream, so it is declared before them.
  a.OpDclStream(Dest::M(0));
  a.OpDclGSOutputPrimitiveTopology(dxbc::PrimitiveTopology::kTriangleStrip);
  for (const SignatureElement& element : contents.outputs) {
    const Dest output = Dest::O(element.register_index, element.mask);
    if (element.system_value == Name::kUndefined) {
      a.OpDclOutput(output);
    } else {
      a.OpDclOutputSIV(output, element.system_value);
    }
  }
  // Four strip vertices make two triangles, enough for one quad per input primitive. A program
  // that emits more needs a higher limit.
  a.OpDclMaxOutputVertexCount(4);
}

}  // namespace

void GenerateGeometryShader(GeometryShaderKey key, std::vector<u32>& container) {
  const GeometryShaderLayout layout(key);
  dxbc::ContainerContents contents{.program_type = dxbc::ProgramType::kGeometry,
                                   .reflection = MakeReflection(layout),
                                   .inputs = MakeInputs(layout),
                                   .outputs = MakeOutputs(layout)};
  std::vector<u32> code;
  // The assembler updates the statistics in `contents` as it appends code, so both must outlive it
  // and the container can only be written once the program is complete.
  dxbc::Assembler assembler(code, contents.statistics);
  WriteDeclarations(layout, contents, assembler);
  WriteGeometryShaderProgram(layout, assembler);
  // Set after the last instruction, because the vector grows while the assembler writes.
  contents.code = code;
  dxbc::WriteContainer(contents, container);
}

}  // namespace qel::graphics::d3d12
