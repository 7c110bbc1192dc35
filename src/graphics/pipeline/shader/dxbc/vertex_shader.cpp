// What surrounds the guest code of a vertex or domain shader.

#include "graphics/pipeline/shader/dxbc/emitters.h"

namespace qel::graphics::dxbc {
namespace {

// As the w of a position, it makes the host drop every primitive that uses the vertex.
constexpr Src kQuietNaN = Src::LU(0x7FC00000);
constexpr u32 kVertexKillComponent = 0b100;

void LoadVertexIndex(TranslationContext& c) {
  Assembler& a = c.a;
  ResourceTable& resources = c.resources;
  const ScratchTemp t(c);
  const TempComponent index = t.x();

  // A line loop is drawn as a strip with one more vertex, which repeats the first.
  const Src vertex_id = Src::V(0, Src::kXXXX);
  // The comparison gives all ones or 0, so the AND keeps every index but the closing one, which
  // becomes 0. With 5 vertices and closing index 5, the sixth vertex reads vertex 0 again.
  a.OpINE(index, vertex_id, resources.SystemScalar(&SystemConstants::line_loop_closing_index));
  a.OpAnd(index, vertex_id, index);

  EmitEndianSwap(c, resources.SystemScalar(&SystemConstants::vertex_index_endian),
                 std::array{t.Mask(0b0001)});
  // The order matters: the offset applies to the swapped index, the mask wraps the sum, and only
  // then is it clamped. The guest receives the result as a float in r0.x.
  a.OpIAdd(index, index, resources.SystemScalar(&SystemConstants::vertex_index_offset));
  a.OpAnd(index, index, Src::LU(xenos::kVertexIndexMask));
  a.OpUMax(index, index, resources.SystemScalar(&SystemConstants::vertex_index_min_max, 0));
  a.OpUMin(index, index, resources.SystemScalar(&SystemConstants::vertex_index_min_max, 1));
  a.OpUToF(index, index);
  a.OpMov(c.GuestRegister(0, 0b0001), index);
}

// Puts the domain point's `components` into r0.
void LoadDomainPoint(TranslationContext& c, u32 components, u32 r0_mask, u32 swizzle) {
  // Without guest registers there is no r0 to write, and the domain point stays undeclared.
  if (c.register_count == 0) return;
  c.layout.domain_point_used = components;
  c.a.OpMov(c.GuestRegister(0, r0_mask), Src::VDomain(swizzle));
}

struct GuestComponent {
  u32 reg;
  u32 component;
};

// Puts the index of each control point where the guest expects it.
void LoadControlPoints(TranslationContext& c, std::initializer_list<GuestComponent> targets) {
  u32 control_point = 0;
  for (const auto [reg, component] : targets) {
    // Targets are listed by ascending register, so the first one out of range ends the list. With
    // a single guest register, the indexed quad domain gets only r0.z.
    if (reg >= c.register_count) break;
    c.layout.control_point_index_used = true;
    c.a.OpMov(c.GuestRegister(reg, 1u << component), Src::VICP(control_point++, 0, Src::kXXXX));
  }
}

// The guest may have done parts of the perspective division, which the host always does itself.
void UndoPerspectiveDivision(TranslationContext& c) {
  Assembler& a = c.a;
  const Temp position = c.position_temp;
  c.IfSystemFlag(SystemFlagVtxW0Fmt, false);
  a.OpDiv(position.w(), kOne, position.w());
  a.OpEndIf();
  c.IfSystemFlag(SystemFlagVtxXyFmt);
  a.OpMul(position.xy(), position, position.w());
  a.OpEndIf();
  c.IfSystemFlag(SystemFlagVtxZFmt);
  a.OpMul(position.z(), position.z(), position.w());
  a.OpEndIf();
}

// Four distances share a register, so number 5 is y of the second one.
Dest Distance(const TranslationContext& c, u32 number) {
  return Dest::O(c.layout.out_distances + number / 4, 1u << (number % 4));
}

// A NaN position kills the primitive with one vertex, a negative cull distance only with all.
void EmitVertexKill(TranslationContext& c) {
  const VertexShaderModification modification = c.vertex_modification();
  // The cull distance follows the clip distances, so its number equals their count.
  const Dest cull_distance = Distance(c, modification.user_clip_plane_count);
  if (!(c.shader.point_outputs_written() & kVertexKillComponent)) {
    // The modification has this output whether or not the guest can kill, so it needs a value; 0
    // culls nothing.
    if (modification.vertex_kill_and) c.a.OpMov(cull_distance, kZero);
    return;
  }
  const ScratchTemp t(c);
  const TempComponent is_killed = t.x();
  // Drops the sign bit, so that -0.0 does not count as a kill. Any other nonzero value does.
  c.a.OpAnd(is_killed, c.point_size_temp.z(), Src::LU(0x7FFFFFFF));
  if (modification.vertex_kill_and) {
    c.a.OpMovC(cull_distance, is_killed, Src::LF(-1.0f), kZero);
  } else {
    c.a.OpMovC(c.position_temp.w(), is_killed, kQuietNaN, c.position_temp.w());
  }
}

}  // namespace

// Registers are cleared before the inputs are loaded, since these overwrite parts of r0 and r1.
// The interpolator outputs, which lie below out_position, are cleared in case the guest leaves
// some unwritten.
void EmitVertexShaderPrologue(TranslationContext& c) {
  for (u32 i = 0; i < c.register_count; ++i) c.a.OpMov(c.GuestRegister(i), kZero);
  for (u32 reg = 0; reg < c.layout.out_position; ++reg) c.a.OpMov(Dest::O(reg), kZero);

  switch (c.vertex_modification().host_vertex_shader_type) {
    case HostVertexShaderType::kVertex:
      if (c.register_count != 0) LoadVertexIndex(c);
      break;
    case HostVertexShaderType::kTriangleDomainCPIndexed:
      // The swizzle reverses the barycentric coordinates: r0.x receives z and r0.z receives x.
      LoadDomainPoint(c, 0b111, 0b0111, Swizzle("zyx"));
      LoadControlPoints(c, {{1, 0}, {1, 1}, {1, 2}});
      break;
    case HostVertexShaderType::kTriangleDomainPatchIndexed:
      LoadDomainPoint(c, 0b111, 0b0111, Swizzle("zyx"));
      LoadControlPoints(c, {{1, 0}});
      break;
    case HostVertexShaderType::kQuadDomainCPIndexed:
      LoadDomainPoint(c, 0b011, 0b0011, Swizzle("xy"));
      LoadControlPoints(c, {{0, 2}, {1, 0}, {1, 1}, {1, 2}});
      break;
    case HostVertexShaderType::kQuadDomainPatchIndexed:
      // Only r0.y and r0.z are written, from the domain's x and y, which leaves r0.x for the patch
      // index.
      LoadDomainPoint(c, 0b011, 0b0110, Swizzle("xxy"));
      LoadControlPoints(c, {{0, 0}});
      break;
    default:
      c.report_error("Unsupported host vertex shader type in StartVertexOrDomainShader", true);
  }
}

void EmitVertexShaderEpilogue(TranslationContext& c) {
  Assembler& a = c.a;
  ResourceTable& resources = c.resources;
  const VertexShaderModification modification = c.vertex_modification();
  const Temp position = c.position_temp;

  UndoPerspectiveDivision(c);
  // The planes are in the guest's clip space, so they come before the viewport correction.
  for (u32 i = 0; i < modification.user_clip_plane_count; ++i) {
    a.OpDP4(Distance(c, i), position,
            resources.SystemVector(&SystemConstants::user_clip_planes, 4 * i));
  }
  a.OpMul(position.xyz(), position, resources.SystemVector(&SystemConstants::ndc_scale));
  // The offset is multiplied by w because the host divides by it afterwards. With x = 2, w = 4,
  // scale 0.5 and offset 0.25, x becomes 2 and ends as 0.5, the same as 0.5 * 0.5 + 0.25.
  a.OpMAD(position.xyz(), resources.SystemVector(&SystemConstants::ndc_offset), position.w(),
          position);
  // Has to follow every use of w, which it may replace with NaN, and precede the copy to the
  // output.
  EmitVertexKill(c);

  a.OpMov(Dest::O(c.layout.out_position), position);
  if (modification.output_point_size) {
    a.OpMov(Dest::O(c.layout.out_point_size, 0b0001), c.point_size_temp.x());
  }
}

}  // namespace qel::graphics::dxbc
