/*
 * Writes the body of the geometry shader for one layout. Tests that can drop the whole primitive
 * come first, because nothing has been emitted yet and they are free to overwrite r0. Then four
 * vertices are emitted as one strip, by a path chosen from the primitive kind. On the point path
 * r0.xy keeps the radii for all corners, and on the rectangle path r0.xyz keeps the vertex order,
 * so the helpers work in other components or registers. GeometryShaderTempCount has to cover every
 * temporary used here.
 */
#include "graphics/d3d12/geometry_shader_program.h"

#include <cstddef>

#include "graphics/pipeline/shader/dxbc/system_constants.h"

namespace qel::graphics::d3d12 {

namespace {

using dxbc::Dest;
using dxbc::Index;
using dxbc::Src;
using dxbc::Swizzle;

constexpr u32 kX = 0b0001, kY = 0b0010, kZ = 0b0100, kW = 0b1000;

// The row of the system constants that holds the byte at `offset`.
constexpr Src ConstantRow(std::size_t offset, u32 swizzle = Src::kXYZW) {
  // The division drops the position inside the 16-byte row, so a constant in the upper half of a
  // row has to be selected by swizzle, as kDiameterToRadius does with zw.
  return Src::CB(0, 0, u32(offset / 16), swizzle);
}

constexpr Src ClipPlane(u32 index) {
  return ConstantRow(offsetof(SystemConstants, user_clip_planes) + 16 * index);
}
constexpr Src kNdcScale = ConstantRow(offsetof(SystemConstants, ndc_scale));
constexpr Src kNdcOffset = ConstantRow(offsetof(SystemConstants, ndc_offset));
constexpr Src kConstantDiameter = ConstantRow(offsetof(SystemConstants, point_constant_diameter));
constexpr Src kDiameterToRadius =
    ConstantRow(offsetof(SystemConstants, point_screen_diameter_to_ndc_radius), Swizzle("zw"));

// Components of r0, which every program uses for its tests and small values.
constexpr Src R0(u32 component) { return Src::R(0).Select(component); }

// The C++ branches and loops are settled while generating, so the shader holds only the
// instructions that its key needs. Only the Op calls for returns and ifs branch on the GPU.
class ProgramWriter {
 public:
  ProgramWriter(const GeometryShaderLayout& layout, dxbc::Assembler& assembler)
      : layout_(layout), a_(assembler) {}

  void Write() {
    RejectNaN();
    RejectCulled();
    if (layout_.is_point_list) {
      ExpandPoint();
    } else if (layout_.key.kind == GeometryShaderKind::kRectangleList) {
      ExpandRectangle();
    } else {
      // Quad vertices run around the perimeter, but a strip zigzags. The order 0, 1, 3, 2 gives
      // the triangles 0-1-3 and 1-3-2, which share the diagonal.
      for (const u32 vertex : {0, 1, 3, 2}) EmitInputVertex(vertex);
    }
    a_.OpCutStream(Dest::M(0));
    a_.OpRet();
  }

 private:
  Src Position(Index vertex = 0) const { return Src::V2D(vertex, layout_.position_input); }
  Dest ClipOutput(u32 index) const {
    // The mask leaves out cull distances that share the last register. With three clip distances
    // and a kill value, only xyz is written.
    return Dest::O(layout_.first_clip_output + index, layout_.ClipMask(index));
  }

  // The vertex shader kills a whole primitive by giving one vertex a NaN position.
  void RejectNaN() {
    for (u32 vertex = 0; vertex < layout_.vertex_count; ++vertex) {
      // Only NaN differs from itself. The four results are then folded into r0.x, first zw into
      // xy, then y into x.
      a_.OpNE(Dest::R(0), Position(vertex), Position(vertex));
      a_.OpOr(Dest::R(0, kX | kY), Src::R(0), Src::R(0, Swizzle("zw")));
      a_.OpOr(Dest::R(0, kX), R0(0), R0(1));
      a_.OpRetC(true, R0(0));
    }
  }

  // Cull distances apply to the guest's primitive, so they are tested here and not passed on.
  void RejectCulled() {
    // When the sprite's corners are tested, the user distances of its center are skipped here, and
    // only the kill value remains.
    for (u32 cull = layout_.culls_corners ? layout_.user_cull_count : 0; cull < layout_.cull_count;
         ++cull) {
      // With three clip distances and a kill value, the kill value has index 3, which is w of the
      // first distance register.
      const u32 index = layout_.clip_count + cull;
      for (u32 vertex = 0; vertex < layout_.vertex_count; ++vertex) {
        const Src distance =
            Src::V2D(vertex, layout_.first_distance_input + index / 4).Select(index % 4);
        a_.OpLT(Dest::R(0, vertex ? kY : kX), distance, Src::LF(0));
        // The primitive is dropped only if this distance is negative at every vertex, so r0.x
        // gathers the results while r0.y takes each new one.
        if (vertex) a_.OpAnd(Dest::R(0, kX), R0(0), R0(1));
      }
      a_.OpRetC(true, R0(0));
    }
  }

  void CopyInterpolators(Index vertex) {
    for (u32 i = 0; i < layout_.key.interpolator_count; ++i)
      a_.OpMov(Dest::O(i), Src::V2D(vertex, i));
  }

  void CopyClipDistances(Index vertex) {
    for (u32 i = 0; i < layout_.clip_register_count; ++i) {
      a_.OpMov(ClipOutput(i), Src::V2D(vertex, layout_.first_distance_input + i));
    }
  }

  void SetPointCoordinates(float x, float y) {
    if (!layout_.key.point_coordinates_output) return;
    a_.OpMov(Dest::O(layout_.point_coordinates_output, kX | kY), Src::LF(x, y, 0, 0));
  }

  // Emitting leaves the output registers undefined, so each vertex writes all of its outputs
  // again, even those that do not change. A relative index is read from r0, which must stay intact
  // here.
  void EmitInputVertex(Index vertex) {
    CopyInterpolators(vertex);
    SetPointCoordinates(0, 0);
    a_.OpMov(Dest::O(layout_.position_output), Position(vertex));
    CopyClipDistances(vertex);
    a_.OpEmitStream(Dest::M(0));
  }

  void ExpandPoint() {
    ComputePointRadius();
    for (u32 plane = 0; layout_.culls_corners && plane < layout_.user_cull_count; ++plane)
      RejectCulledCorners(plane);
    for (u32 corner = 0; corner < 4; ++corner) EmitPointCorner(corner);
  }

  // Leaves the radii in clip space in r0.xy, or drops a point without area.
  void ComputePointRadius() {
    Src diameter = kConstantDiameter;
    if (layout_.key.point_size_input) {
      // The size is negative when the guest's shader did not write it.
      const Src size = Src::V2D(0, layout_.point_size_input, Src::kXXXX);
      a_.OpGE(Dest::R(0, kX), size, Src::LF(0));
      // A size that fails the test, zero not being one, selects the constant diameter, which can
      // differ between the axes.
      a_.OpMovC(Dest::R(0, kX | kY), R0(0), size, diameter);
      diameter = Src::R(0);
    }
    for (u32 axis = 0; axis < 2; ++axis) {
      // Returning when the comparison is false also drops a NaN diameter. The result goes to r0.z
      // because r0.xy may hold the diameter.
      a_.OpLT(Dest::R(0, kZ), Src::LF(0), diameter.Select(axis));
      a_.OpRetC(false, R0(2));
    }
    a_.OpMul(Dest::R(0, kX | kY), diameter, kDiameterToRadius);
    // The later division by w cancels this factor and keeps the size on screen. With w = 4, a
    // radius of 0.1 becomes 0.4 here and 0.1 again after the division.
    a_.OpMul(Dest::R(0, kX | kY), Src::R(0), Position().Select(3));
  }

  // The corners are top left, top right, bottom left, bottom right.
  void ComputeCorner(u32 corner, const Dest& x, const Dest& y) {
    a_.OpAdd(x, Position().Select(0), corner & 1 ? R0(0) : -R0(0));
    a_.OpAdd(y, Position().Select(1), corner & 2 ? -R0(1) : R0(1));
  }

  // Completes the corner in the temporary's xy and undoes the host's viewport transform, because
  // the planes are in the guest's clip space.
  void ToGuestClipSpace(u32 temp) {
    for (const u32 mask : {kZ, kW}) a_.OpMov(Dest::R(temp, mask), Position());
    for (const u32 mask : {kX | kY, kZ}) {
      // The host position is guest * scale + offset * w, so the offset goes first, then the scale.
      // With scale 0.5, offset 0.25 and w = 2, a host x of 1.5 gives (1.5 - 0.5) / 0.5 = 2. w
      // itself must stay unchanged, as each step reads it.
      a_.OpMAD(Dest::R(temp, mask), -kNdcOffset, Src::R(temp, Src::kWWWW), Src::R(temp));
      a_.OpDiv(Dest::R(temp, mask), Src::R(temp), kNdcScale);
    }
  }

  // A sprite is dropped only if all four corners are outside this same plane. The distance
  // overwrites r2.x, so each corner is computed anew, and r3.x gathers the results.
  void RejectCulledCorners(u32 plane) {
    const Src is_outside = Src::R(2, Src::kXXXX);
    const Src are_all_outside = Src::R(3, Src::kXXXX);
    for (u32 corner = 0; corner < 4; ++corner) {
      ComputeCorner(corner, Dest::R(2, kX), Dest::R(2, kY));
      ToGuestClipSpace(2);
      a_.OpDP4(Dest::R(2, kX), Src::R(2), ClipPlane(plane));
      a_.OpLT(Dest::R(2, kX), Src::R(2), Src::LF(0));
      if (corner == 0) {
        a_.OpMov(Dest::R(3, kX), is_outside);
      } else {
        a_.OpAnd(Dest::R(3, kX), are_all_outside, is_outside);
      }
    }
    a_.OpRetC(true, are_all_outside);
  }

  void EmitPointCorner(u32 corner) {
    const Src xy = Src::R(0, Swizzle("zw"));
    CopyInterpolators(0);
    SetPointCoordinates(float(corner & 1), float(corner >> 1));
    ComputeCorner(corner, Dest::R(0, kZ), Dest::R(0, kW));
    a_.OpMov(Dest::O(layout_.position_output, kX | kY), xy);
    a_.OpMov(Dest::O(layout_.position_output, kZ | kW), Position());
    if (layout_.clips_corners) {
      // The conversion overwrites all four components of its temporary, so it works on a copy in
      // r1. In r0 it would destroy the radii that the next corners need.
      a_.OpMov(Dest::R(1, kX | kY), xy);
      ToGuestClipSpace(1);
      for (u32 i = 0; i < layout_.clip_count; ++i) {
        // Plane 5 goes to y of the second clip register.
        a_.OpDP4(ClipOutput(i / 4).Mask(1u << (i % 4)), Src::R(1), ClipPlane(i));
      }
    } else {
      CopyClipDistances(0);
    }
    a_.OpEmitStream(Dest::M(0));
  }

  void ExpandRectangle() {
    OrderRectangleCorners();
    // The strip's two triangles share the edge between its second and third vertices, so these
    // have to be the ends of the diagonal.
    for (u32 i = 0; i < 3; ++i) EmitInputVertex(Index::Relative(0, i));
    for (u32 i = 0; i < layout_.key.interpolator_count; ++i) ExtrapolateFourthCorner(Dest::O(i), i);
    SetPointCoordinates(0, 0);
    ExtrapolateFourthCorner(Dest::O(layout_.position_output), layout_.position_input);
    for (u32 i = 0; i < layout_.clip_register_count; ++i) {
      ExtrapolateFourthCorner(ClipOutput(i), layout_.first_distance_input + i);
    }
    a_.OpEmitStream(Dest::M(0));
  }

  // Leaves the three vertex indices in r0.xyz, rotated so that the first is opposite the longest
  // edge, which is the diagonal. Rotation keeps the winding.
  void OrderRectangleCorners() {
    // r0[i] is the squared length of the edge opposite vertex i.
    constexpr u32 kToScratch[] = {Swizzle("xy"), Swizzle("xxy"), Swizzle("xxxy")};
    constexpr u32 kFromScratch[] = {Swizzle("xy"), Swizzle("yz"), Swizzle("zw")};
    for (u32 i = 0; i < 3; ++i) {
      // The difference is written to components i and i + 1, and its squared length then replaces
      // component i. Earlier lengths lie below i and survive, so r0 alone is enough.
      a_.OpAdd(Dest::R(0, (kX | kY) << i), Position((i + 2) % 3).Swizzled(kToScratch[i]),
               -Position((i + 1) % 3).Swizzled(kToScratch[i]));
      a_.OpDP2(Dest::R(0, kX << i), Src::R(0, kFromScratch[i]), Src::R(0, kFromScratch[i]));
    }
    a_.OpLT(Dest::R(0, kW), R0(1), R0(0));
    // This overwrites the first length, which the else branch no longer needs: there, only the
    // other two can be the longest.
    a_.OpLT(Dest::R(0, kX), R0(2), R0(0));
    a_.OpAnd(Dest::R(0, kX), R0(3), R0(0));
    a_.OpIf(true, R0(0));
    a_.OpMov(Dest::R(0, kX | kY | kZ), Src::LU(0, 1, 2, 0));
    a_.OpElse();
    a_.OpLT(Dest::R(0, kX), R0(2), R0(1));
    // For vertices (0, 3), (0, 0), (4, 0) the squared lengths are 16, 25, 9. The first test fails,
    // 9 < 25 holds, and the order is 1, 2, 0. The fourth corner is then (4, 0) + (0, 3) - (0, 0) =
    // (4, 3).
    a_.OpMovC(Dest::R(0, kX | kY | kZ), R0(0), Src::LU(1, 2, 0, 0), Src::LU(2, 0, 1, 0));
    a_.OpEndIf();
  }

  // The corner opposite the first: second + third - first.
  void ExtrapolateFourthCorner(const Dest& output, u32 input) {
    const auto corner = [&](u32 i) { return Src::V2D(Index::Relative(0, i), input); };
    // The sum is built in r1 because r0 holds the vertex indices that all later calls still read.
    const Dest sum = Dest::R(1, output.write_mask);
    a_.OpAdd(sum, -corner(0), corner(1));
    a_.OpAdd(sum, Src::R(1), corner(2));
    a_.OpMov(output, Src::R(1));
  }

  const GeometryShaderLayout& layout_;
  dxbc::Assembler& a_;
};

}  // namespace

u32 GeometryShaderTempCount(const GeometryShaderLayout& layout) {
  // The count is the highest register index plus one. Corner culling uses r2 and r3, so it needs
  // four even though r1 stays unused.
  if (layout.culls_corners) return 4;
  return layout.clips_corners || layout.key.kind == GeometryShaderKind::kRectangleList ? 2 : 1;
}

void WriteGeometryShaderProgram(const GeometryShaderLayout& layout, dxbc::Assembler& assembler) {
  ProgramWriter(layout, assembler).Write();
}

}  // namespace qel::graphics::d3d12
